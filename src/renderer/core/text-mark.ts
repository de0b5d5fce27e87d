/** Tells one long text from another in a few characters. */
export function markOf(text: string): string {
  let hash = 5381;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) ^ text.charCodeAt(i)) >>> 0;
  return `${hash.toString(36)}:${text.length}`;
}

/** Of a picture that is long its middle and its end tell it from others. */
const LOOKED_AT = 2000;

/** The same for a picture as a data URL, of which there can be hundreds; blank for none. */
export function markOfPicture(picture: unknown): string {
  if (typeof picture !== 'string' || !picture) return '';
  const middle = picture.length >> 1;
  const part = picture.slice(middle, middle + LOOKED_AT) + picture.slice(-LOOKED_AT);
  return `${markOf(part)}:${picture.length}`;
}
