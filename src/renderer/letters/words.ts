// What is said of a letter or card wherever it shows.

import type { LettersItem } from '../../shared/document';
import { kidById } from '../core/basics';

export function kindOf({ kind }: LettersItem): { sign: string; name: string } {
  return kind === 'card' ? { sign: '🎴', name: 'Card' } : { sign: '✉', name: 'Letter' };
}

export function titleOf(item: LettersItem): string {
  return item.subject || kindOf(item).name;
}

/** From whom, for whom and on which occasion. */
export function aboutOf({ from, kidId, occasion }: LettersItem): string[] {
  const child = kidById(kidId)?.name;
  return [from ? `from ${from}` : '', child ? `for ${child}` : '', occasion ?? ''].filter(Boolean);
}
