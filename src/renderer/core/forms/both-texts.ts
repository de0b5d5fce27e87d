// A text in which both parents write at once keeps what each of them wrote. It is compared by lines and sentences: the words
// of one sentence are never mixed, for "5 ml twice" and "10 ml" would become "10 ml twice".

/** A sentence, or a line without a full stop, and what stands between it and the one before. */
interface Piece {
  words: string;
  gap: string;
}

/** What has become of the pieces of a text: those that are still there, by their place, and the new ones before each place. */
interface Changes {
  left: (Piece | undefined)[];
  added: Piece[][];
}

type Text = string | null | undefined;

/** A sentence ends here, and no number of a list: "1. Mix". */
const ENDED = /[^\d\s][.!?…]$/;
const GAPS = /((?<!\s)\s*\n\s*|(?<=[^\d\s][.!?…])\s+)/;
/** Two texts of 2,000 lines take a tenth of a second. Longer ones keep all lines, if not all in their order. */
const MOST_COMPARED = 4_000_000;

/**
 * `shown` is what both began with, and `theirs` what is there now. What one of them has taken out is gone, and where both changed
 * the same sentence, both versions stay.
 */
export function withBoth(shown: Text, theirs: Text, mine: Text): string {
  const [start, other, own] = [shown, theirs, mine].map((text) => text?.trim() ?? '') as [
    string,
    string,
    string,
  ];
  if (own === start) return other;
  if (other === start || other === own || !other) return own;
  const before = piecesOf(start);
  const [them, me] = [other, own].map((text) => changesOf(before, piecesOf(text))) as [Changes, Changes];
  const theirNew = new Set(them.added.flat().map(({ words }) => words));
  const both = them.added.flatMap((added, at) => {
    const more = me.added[at]!.filter(({ words }) => !theirNew.has(words));
    const [there, here] = [them.left[at], me.left[at]];
    // What stands before a sentence comes before what took its place.
    const all = here && !there ? [...more, ...added] : [...added, ...more];
    // One of them may only have broken the lines.
    return there && here ? [...all, there.gap === before[at]!.gap ? here : there] : all;
  });
  return joined(both);
}

/** Its sentences, and its lines without a full stop. */
export function piecesIn(text: string): Set<string> {
  return new Set(piecesOf(text.trim()).map(({ words }) => words));
}

export function without(text: string, pieces: ReadonlySet<string>): string {
  return joined(piecesOf(text.trim()).filter(({ words }) => !pieces.has(words)));
}

function changesOf(before: readonly Piece[], after: readonly Piece[]): Changes {
  const left: Changes['left'] = [];
  const added: Piece[][] = [...before, null].map(() => []);
  if (before.length * after.length > MOST_COMPARED) return { left, added: added.with(0, [...after]) };
  const common = commonFrom(before, after);
  let at = 0;
  for (let j = 0; j < after.length;) {
    const piece = after[j]!;
    const most = common[at]![j]!;
    if (before[at]?.words === piece.words) {
      left[at++] = piece;
      j++;
    } else if (common[at + 1]?.[j + 1] === most) {
      // It took the place of that one.
      added[at++]!.push(piece);
      j++;
    } else if (common[at + 1]?.[j] === most) at++;
    else {
      added[at]!.push(piece);
      j++;
    }
  }
  return { left, added };
}

/** How many pieces two texts have in common from any two places on. */
function commonFrom(before: readonly Piece[], after: readonly Piece[]): Uint16Array[] {
  const common = [...before, null].map(() => new Uint16Array(after.length + 1));
  for (let i = before.length - 1; i >= 0; i--)
    for (let j = after.length - 1; j >= 0; j--)
      common[i]![j] =
        before[i]!.words === after[j]!.words
          ? common[i + 1]![j + 1]! + 1
          : Math.max(common[i + 1]![j]!, common[i]![j + 1]!);
  return common;
}

function piecesOf(text: string): Piece[] {
  const parts = text ? ['', ...text.split(GAPS)] : [];
  return parts.flatMap((gap, i) => (i % 2 ? [] : { gap, words: parts[i + 1]! }));
}

function joined(pieces: readonly Piece[]): string {
  return pieces.reduce((text, { gap, words }) => {
    if (!text) return words;
    // Without its full stop one would run into the next.
    const isApart = gap.includes('\n') || (gap && ENDED.test(text));
    return `${text}${isApart ? gap : '\n'}${words}`;
  }, '');
}
