// Reads the text of a record. A long list is taken apart at the ends of its members: many small texts take two thirds of
// the time of one that holds the whole timeline.

import { decodeText } from '../message';

/** `}` and `,` on a line that is indented once: there a member of the list ends, and nothing else does. */
const END = [10, 32, 32, 125, 44];
const GROUP = 64 * 1024;

export function readJson(bytes: Uint8Array): unknown {
  const isList = bytes.length > GROUP && decodeText(bytes.subarray(0, 5)) === '[\n  {';
  try {
    if (isList) return readList(bytes);
  } catch {
    // Written another way.
  }
  return JSON.parse(decodeText(bytes));
}

function readList(bytes: Uint8Array): unknown[] {
  const list: unknown[] = [];
  const decoder = new TextDecoder();
  const take = (from: number, to?: number): void => {
    const text = decoder.decode(bytes.subarray(from, to));
    for (const member of JSON.parse(`[${text}${to ? ']' : ''}`) as unknown[]) list.push(member);
  };
  let from = 1;
  for (let end = endBehind(bytes, GROUP); end > 0; end = endBehind(bytes, from + GROUP)) {
    take(from, end);
    from = end + 1;
  }
  take(from);
  return list;
}

/** The comma behind the first member that ends after a place; 0 when none does. */
function endBehind(bytes: Uint8Array, place: number): number {
  for (let at = bytes.indexOf(44, place); at > 0; at = bytes.indexOf(44, at + 1))
    if (END.every((sign, i) => bytes[at - 4 + i] === sign)) return at;
  return 0;
}
