// The file of a long list, read a few hundred members at a time: other work goes on between them, and many small texts take
// two thirds of the time of one that holds the whole timeline.

/** `}` and `,` on a line that is indented once: there a member of the list ends, and nothing else does. */
const END = [10, 32, 32, 125, 44];
const START = [91, 10, 32, 32, 123];
const GROUP = 64 * 1024;

/** Throws for a list that is damaged or written another way, at the latest when the last members are asked for. */
export function* membersIn(
  file: Uint8Array,
  decoder: { decode(part: Uint8Array): string },
): Generator<unknown[], void> {
  if (!isAt(file, 0, START)) throw new SyntaxError('This list is written another way.');
  let from = 1;
  for (let end = endBehind(file, GROUP); end > 0; end = endBehind(file, from + GROUP)) {
    yield JSON.parse(`[${decoder.decode(file.subarray(from, end))}]`) as unknown[];
    from = end + 1;
  }
  yield JSON.parse(`[${decoder.decode(file.subarray(from))}`) as unknown[];
}

/** The comma behind the first member that ends after a place; 0 when none does. */
function endBehind(file: Uint8Array, place: number): number {
  for (let at = file.indexOf(44, place); at > 0; at = file.indexOf(44, at + 1))
    if (isAt(file, at - 4, END)) return at;
  return 0;
}

function isAt(file: Uint8Array, place: number, signs: readonly number[]): boolean {
  return signs.every((sign, i) => file[place + i] === sign);
}
