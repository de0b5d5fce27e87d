// A record of the family as it stands in its file.

/** How many members of a list become one text. */
const PART = 25;

/** The record as indented JSON. A long list comes in parts: in one piece a timeline takes several times as long. */
export function* textOf(value: unknown): Iterable<string> {
  const list = Array.isArray(value) ? (value as unknown[]) : [];
  if (list.length <= PART) {
    const text = JSON.stringify(value, null, 2) as string | undefined;
    if (text === undefined) throw new TypeError('There is nothing to save.');
    return yield text;
  }
  for (let at = 0; at < list.length; at += PART)
    yield (at === 0 ? '[' : ',') + JSON.stringify(list.slice(at, at + PART), null, 2).slice(1, -2);
  yield '\n]';
}

/**
 * What is still whole of a long list whose file was damaged. Each member begins and ends on a line of its own, two blanks in.
 * Where a text has signs that nobody can write, the end of another member may stand behind them.
 */
export function* wholeIn(damaged: string): Iterable<unknown> {
  const [begin, end] = ['\n  {\n', '\n  }'];
  for (let at = damaged.indexOf(begin); at >= 0;) {
    const next = damaged.indexOf(begin, at + 1);
    const member = damaged.slice(at, next < 0 ? undefined : next);
    at = next;
    if (member.includes('\ufffd')) continue;
    try {
      yield JSON.parse(member.slice(0, member.lastIndexOf(end) + end.length));
    } catch {
      // The damage is here.
    }
  }
}
