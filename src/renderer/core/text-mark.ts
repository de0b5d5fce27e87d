/** Tells one long text from another in a few characters. */
export function markOf(text: string): string {
  let hash = 5381;
  for (let i = 0; i < text.length; i++) hash = (Math.imul(hash, 33) ^ text.charCodeAt(i)) >>> 0;
  return `${hash.toString(36)}:${text.length}`;
}
