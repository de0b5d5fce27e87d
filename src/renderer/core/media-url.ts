// Turns the path of a stored file into an address that the page can show.

/**
 * A data URL stays as it is; nothing gives the empty text, and so does an address of the web: whoever has it would learn
 * when it is shown. Safe inside `url('…')` of a style too.
 */
export function mediaUrl(path: string | null | undefined): string {
  if (!path || /^https?:/i.test(path)) return '';
  if (/^(data|blob|file):/i.test(path)) return path;
  const network = /^\\\\([^\\/]+[\\/].*)$/s.exec(path);
  if (network) return `file://${encodedWindows(network[1])}`;
  const drive = /^([a-z]:)([\\/].*)$/is.exec(path);
  if (drive) return `file:///${drive[1]}${encodedWindows(drive[2])}`;
  return `file://${encoded(path)}`;
}

/** There either slash separates names. */
function encodedWindows(path = ''): string {
  return encoded(path.replaceAll('\\', '/'));
}

function encoded(path: string): string {
  return encodeURIComponent(path.replace(/\p{Surrogate}/gu, '\uFFFD'))
    .replaceAll('%2F', '/')
    .replace(/['()]/g, (sign) => `%${sign.charCodeAt(0).toString(16)}`);
}
