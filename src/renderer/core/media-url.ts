// Turns the path of a stored file into an address that the page can show.

/**
 * A data URL stays as it is; nothing gives the empty text, and so does an address of the web: whoever has it would learn
 * when it is shown. Safe inside `url('…')` of a style too.
 */
export function mediaUrl(path: string | null | undefined): string {
  if (!path || /^https?:/i.test(path)) return '';
  if (/^(data|blob|file):/i.test(path)) return path;
  const network = /^\\\\([^\\/]+)[\\/](.*)$/s.exec(path);
  if (network) return `file://${encoded(network[1])}/${encoded(network[2])}`;
  const drive = /^([a-z]:)[\\/](.*)$/is.exec(path);
  if (drive) return `file:///${drive[1]}/${encoded(drive[2])}`;
  return `file://${path.split('/').map(encodedName).join('/')}`;
}

/** The rest of a Windows path, which separates its names with either slash. */
function encoded(path = ''): string {
  return path.split(/[\\/]/).map(encodedName).join('/');
}

function encodedName(name: string): string {
  return encodeURIComponent(name.replace(/\p{Surrogate}/gu, '\uFFFD')).replace(
    /['()]/g,
    (sign) => `%${sign.charCodeAt(0).toString(16)}`,
  );
}
