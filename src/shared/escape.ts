// Text on its way into markup, where it stays text: between tags, and in attributes that stand in quotes.

export function esc(value: unknown): string {
  // oxlint-disable-next-line typescript/no-base-to-string -- a record put here by mistake must show, not fail
  const text = value === null || value === undefined ? '' : String(value);
  return text.replace(/[&<>"']/g, (sign) => entities[sign] as string);
}

/** For pages that leave the app: newsletters, cards, mails, backups. An apostrophe stays: attributes there stand in double quotes. */
export function escHtml(value: string | number | null | undefined): string {
  return esc(value).replaceAll('&#39;', "'");
}

const entities: Record<string, string> = {
  '&': '&amp;',
  '<': '&lt;',
  '>': '&gt;',
  '"': '&quot;',
  "'": '&#39;',
};
