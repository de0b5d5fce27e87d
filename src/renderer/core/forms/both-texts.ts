// A text in which both parents write at once keeps what each of them wrote.

/** What stands in place of the lines from one up to another. */
interface Change {
  from: number;
  to: number;
  lines: string[];
}

/** `shown` is what both began with. Where both changed the same lines, both versions stay. */
export function withBoth(shown: string, theirs: string, mine: string): string {
  if (theirs === shown || theirs === mine || !theirs) return mine;
  const before = shown.split('\n');
  const changes = [theirs, mine].map((text) => changeOf(before, text.split('\n')));
  const [first, next] = changes.toSorted((a, b) => a.from - b.from || a.to - b.to) as [Change, Change];
  if (first.to > next.from) {
    const known = new Set([...before, ...theirs.split('\n')]);
    return [theirs, ...mine.split('\n').filter((line) => !known.has(line))].join('\n');
  }
  return [
    ...before.slice(0, first.from),
    ...first.lines,
    ...before.slice(first.to, next.from),
    ...next.lines,
    ...before.slice(next.to),
  ]
    .join('\n')
    .trim();
}

function changeOf(before: readonly string[], after: readonly string[]): Change {
  const most = Math.min(before.length, after.length);
  let from = 0;
  while (from < most && before[from] === after[from]) from++;
  let same = 0;
  while (same < most - from && before.at(-1 - same) === after.at(-1 - same)) same++;
  return { from, to: before.length - same, lines: after.slice(from, after.length - same) };
}
