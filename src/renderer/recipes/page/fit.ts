// How large a recipe's card is set, so that it fills one page and doesn't run over it. The phones reckon the same way: a
// recipe looks the same whoever sends it. All lengths are pixels of a card 390 wide; text is counted in characters.

import type { RecipeItem } from '../../../shared/document';
import { linesOf } from './text';

/** What a card may be high. */
const PAGE = 740;
/** Smaller type than this is no pleasure to cook from. */
const SMALLEST = 0.7;
const TALLEST_PHOTO = 340;
const LEAST_PHOTO = 150;
/** What a photo needs around itself. */
const MOUNT = 23;

export interface CardFit {
  /** The scale of all type and spacing. */
  d: number;
  /** Whether there is room for the whole photo, of at most this height. Else it is cut to a strip. */
  full: boolean;
  photoMax: number;
}

export function _rcCardFitDesk(item: RecipeItem, hasPhoto: boolean): CardFit {
  const trial = Math.min(1, Math.max(SMALLEST, PAGE / heightOf(item, 1)));
  const height = heightOf(item, trial);
  const densityFor = (needed: number): number => (needed <= PAGE ? 1 : Math.max(SMALLEST, PAGE / needed));
  if (!hasPhoto) return { d: densityFor(height), full: false, photoMax: 0 };
  const room = PAGE - height - MOUNT;
  if (room >= LEAST_PHOTO) return { d: 1, full: true, photoMax: Math.min(TALLEST_PHOTO, room) };
  return { d: Math.max(SMALLEST, PAGE / (height + 186)), full: false, photoMax: 0 };
}

/** Everything but the photo. Smaller type fits more on a line. */
function heightOf({ text, ingredients, method }: RecipeItem, density: number): number {
  const more = 1 / Math.max(0.5, Math.min(1, density));
  const column = (words: string | undefined, width: number, gap: number): number => {
    const lines = linesOf(words);
    return wrapped(lines, width * more) + gap * lines.length;
  };
  const columns = Math.max(column(ingredients, 22, 0.24), column(method, 20, 0.3));
  return 175 + 28 * wrapped([text || 'Recipe'], 24 * more) + 16.4 * columns;
}

function wrapped(lines: readonly string[], width: number): number {
  return lines.reduce((height, { length }) => height + Math.ceil(Math.max(1, length) / width), 0);
}
