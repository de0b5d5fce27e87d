// The form of the text that the app's other features read.

/** Some 700 pages. What follows in a document made to be endless is left out. */
export const LETTER_MAX = 2_000_000;

/** Without blanks at line ends, and with one empty line at most between two others. */
export function tidy(text: string): string {
  // Each run of blanks is looked at from its beginning only: a document may hold millions in a row.
  return foldLines(text.slice(0, LETTER_MAX).replace(/(?<![ \t])[ \t]+(?=\r?\n)/g, ''));
}

export function foldLines(text: string): string {
  return text
    .replaceAll('\r\n', '\n')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}
