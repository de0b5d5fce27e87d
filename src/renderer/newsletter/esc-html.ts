/** For pages that leave the app: newsletters, cards, mails. An apostrophe stays: attributes there stand in double quotes. */
export function escHtml(value: string | number | null | undefined): string {
  return String(value ?? '')
    .replaceAll('&', '&amp;')
    .replaceAll('<', '&lt;')
    .replaceAll('>', '&gt;')
    .replaceAll('"', '&quot;');
}
