// Where things stand in a text. Lines and segments are looked up by position, so that a text made of one endless line or
// of thousands of dates costs no more than a letter.

/** A stretch of text, from its first character to just past its last. */
export interface Span {
  start: number;
  end: number;
}

export interface Layout {
  text: string;
  /** Where the line that holds a position starts and ends. */
  lineAt: (position: number) => Span;
  /** Sentences and lines, whichever are shorter, without the blank ones. */
  segments: readonly Span[];
  /** The place in `segments` of the one that holds a position, or -1. */
  segmentAt: (position: number) => number;
}

export function layoutOf(text: string): Layout {
  const lineStarts = [0, ...Array.from(text.matchAll(/\n/g), ({ index }) => index + 1)];
  const segments = segmentsOf(text);
  const segmentStarts = segments.map(({ start }) => start);
  return {
    text,
    lineAt: (position) => {
      const place = placeOf(lineStarts, position);
      return { start: lineStarts[place] ?? 0, end: (lineStarts[place + 1] ?? text.length + 1) - 1 };
    },
    segments,
    segmentAt: (position) => {
      const place = placeOf(segmentStarts, position);
      return position < (segments[place]?.end ?? 0) ? place : -1;
    },
  };
}

/** A full stop ends a sentence only before a blank: `9.30am` stays whole. And so does `with Dr. A. Shah`. */
function segmentsOf(text: string): Span[] {
  const ends = Array.from(
    text.matchAll(
      /(?<!\b(?:Mrs?|Ms|Prof|Rev|Dr)(?:\.\s[A-Z])?|\b(?:[A-Z]\.[A-Z]|Jr)|(?<![A-Z]\w*\s)St)[.!?](?=\s|$)|[\n\r]/g,
    ),
    ({ index }) => index + 1,
  );
  const segments: Span[] = [];
  let start = 0;
  for (const end of [...ends, text.length]) {
    if (text.slice(start, end).trim()) segments.push({ start, end });
    start = end;
  }
  return segments;
}

/** The place of the last entry that isn't past `value`, or -1. */
export function placeOf(ascending: readonly number[], value: number): number {
  let low = 0;
  let high = ascending.length;
  while (low < high) {
    const middle = (low + high) >> 1;
    if (ascending[middle]! <= value) low = middle + 1;
    else high = middle;
  }
  return low - 1;
}

/** Calls `make` once for each key. */
export function remember<Key, Value>(make: (key: Key) => Value): (key: Key) => Value {
  const made = new Map<Key, Value>();
  return (key) => {
    if (!made.has(key)) made.set(key, make(key));
    return made.get(key)!;
  };
}

export function groupBy<Item, Key>(items: Iterable<Item>, keyOf: (item: Item) => Key): Map<Key, Item[]> {
  const groups = new Map<Key, Item[]>();
  for (const item of items) {
    const key = keyOf(item);
    const group = groups.get(key);
    if (group) group.push(item);
    else groups.set(key, [item]);
  }
  return groups;
}
