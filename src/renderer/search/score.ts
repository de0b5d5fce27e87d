// What a typed text asks for, and how well a record answers it.

import { folded, type SearchRecord } from './records';

export interface Query {
  /** Each of them must be found. */
  tokens: string[];
  /** The whole text, with its punctuation. */
  phrase: string;
}

const DAY = 86_400_000;

/**
 * "Birthday?" asks for birthdays: the signs at the end of a word, and before the first one, don't count. Nor does whose
 * something is: "Nana's birthday" is Nana Rosemary's.
 */
export function queryOf(text: string): Query {
  const phrase = folded(text.trim());
  const words = phrase.replace(/[?!.,;:()"“”]+(?=\s|$)/g, ' ').replace(/^[?!.,;:()"“”]+/, ' ');
  const tokens = words.split(/\s+/).map((word) => word.replace(/(?<=.)'s?$/, ''));
  return { tokens: tokens.filter(Boolean), phrase };
}

/** 0: no hit. A word in the title counts most, and what is near in time comes first. */
export function _searchScore(
  record: SearchRecord,
  tokens: readonly string[],
  phrase: string,
  now = Date.now(),
): number {
  const { hay } = record;
  for (const token of tokens) if (!hay.includes(token)) return 0;
  const title = (record.said ??= folded(record.title));
  let score = 0;
  let subtitle: string | undefined;
  for (const token of tokens) {
    if (title.includes(token)) {
      score += _wordHit(title, token) ? 12 : 8;
      continue;
    }
    subtitle ??= folded(record.subtitle);
    if (!subtitle.includes(token)) score += 1.5;
    else score += _wordHit(subtitle, token) ? 5 : 3;
  }
  if (phrase.length > 1) {
    if (title === phrase) score += 40;
    else if (title.includes(phrase)) score += 25;
    else if (hay.includes(phrase)) score += 6;
  }
  const { ts } = record;
  if (ts) score += Math.max(0, 4 - Math.abs(now - ts) / DAY / 30);
  return score;
}

/** Whether a word of the text begins with the token. */
export function _wordHit(text: string, token: string): boolean {
  for (let at = text.indexOf(token); at >= 0; at = text.indexOf(token, at + 1))
    if (at === 0 || !/[a-z0-9]/.test(text[at - 1]!)) return true;
  return false;
}

/** The hits among the records, best first. */
export function hitsAmong(records: readonly SearchRecord[], { tokens, phrase }: Query): SearchRecord[] {
  const now = Date.now();
  const hits: { record: SearchRecord; score: number; ts: number }[] = [];
  for (const record of records) {
    const score = _searchScore(record, tokens, phrase, now);
    if (score > 0) hits.push({ record, score, ts: record.ts });
  }
  return hits.toSorted((a, b) => b.score - a.score || b.ts - a.ts).map(({ record }) => record);
}
