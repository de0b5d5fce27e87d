/** The first address in a From text, in lower case; blank when there is none. */
export function _senderEmail(from: string | null | undefined): string {
  // The look behind keeps a long text without an address from being searched again from each of its letters.
  const address = /(?<![a-z0-9._%+-])[a-z0-9._%+-]+@[a-z0-9.-]+\.[a-z]{2,}/i;
  return address.exec(from ?? '')?.[0].toLowerCase() ?? '';
}
