// Tells from the head of an answer whether the browser would save it, and under which name: early enough to stop it before
// there is a file.

/** What a browser shows in the page; it saves all else. */
const SHOWN = /^(?:text|image|audio|video)\/|^application\/(?:\S*\+)?(?:json|xml|(?:x-)?javascript|pdf)\b/i;
const ATTACHED = /^\s*(?!inline\b)[\w-]+\s*(?:;|$)/i;

/** Null for what the page shows, and where only the browser can tell; the name may be empty. */
export function savedName(url: string, type: string, disposition: string): string | null {
  if (!ATTACHED.test(disposition) && (!type || SHOWN.test(type))) return null;
  const [, encoded] = /;\s*filename\*\s*=\s*[\w-]*'[^']*'([^;\s]+)/i.exec(disposition) ?? [];
  const [, quoted, plain] = /;\s*filename\s*=\s*(?:"((?:\\.|[^"\\])*)"|([^;\s]+))/i.exec(disposition) ?? [];
  const written = encoded ?? quoted?.replace(/\\(.)/g, '$1') ?? plain ?? new URL(url).pathname;
  return decoded(written)
    .split(/[\\/]/)
    .at(-1)!
    .replace(/\p{Cc}/gu, '');
}

function decoded(written: string): string {
  try {
    return decodeURIComponent(written);
  } catch {
    return written;
  }
}
