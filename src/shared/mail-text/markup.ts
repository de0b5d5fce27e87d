// Takes markup out of an e-mail. Written without patterns such as /<style[\s\S]*?<\/style>/, which take the square of the
// length of an e-mail that opens thousands of elements and closes none.

/** Each of these elements, with all that it holds, becomes a blank. */
export function withoutElements(html: string, names: readonly string[]): string {
  const opening = new RegExp(`<(${names.join('|')})(?![\\w-])`, 'gi');
  const closings = new Map(names.map((name) => [name, new RegExp(`</${name}\\s*>`, 'gi')]));
  const kept: string[] = [];
  let from = 0;
  for (let match; (match = opening.exec(html));) {
    const name = match[1]!.toLowerCase();
    const closing = closings.get(name);
    if (!closing) continue;
    closing.lastIndex = opening.lastIndex;
    if (closing.test(html)) {
      kept.push(html.slice(from, match.index));
      from = opening.lastIndex = closing.lastIndex;
    } else closings.delete(name);
  }
  return [...kept, html.slice(from)].join(' ');
}

/** What stands between two marks, marks included, gives way to a text or to what `by` makes of it. */
export function replaceBetween(
  text: string,
  open: string,
  close: string,
  by: string | ((between: string) => string),
): string {
  const kept: string[] = [];
  let from = 0;
  for (;;) {
    const start = text.indexOf(open, from);
    const end = start < 0 ? -1 : text.indexOf(close, start + open.length);
    if (end < 0) break;
    kept.push(
      text.slice(from, start),
      typeof by === 'string' ? by : by(text.slice(start + open.length, end)),
    );
    from = end + close.length;
  }
  return [...kept, text.slice(from)].join('');
}
