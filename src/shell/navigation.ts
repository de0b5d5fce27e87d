/** Where a page of the app may go by itself: files of this computer and its own local servers. */
export function mayNavigateTo(address: string): boolean {
  try {
    const { protocol, hostname } = new URL(address);
    return protocol === 'file:' || (protocol === 'http:' && hostname === 'localhost');
  } catch {
    return false;
  }
}
