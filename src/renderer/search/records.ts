// What a search finds: one record for each thing that the family has saved, and for each answer about the app itself.

import type { DayText } from '../../shared/document';

/** Their groups, in the order in which they show. */
export const _SEARCH_KINDS = {
  moment: { label: 'Moments', icon: '🕰️' },
  health: { label: 'Health', icon: '💊' },
  gallery: { label: 'Gallery', icon: '🎨' },
  calendar: { label: 'Calendar', icon: '📅' },
  email: { label: 'Inbox emails', icon: '✉️' },
  letter: { label: 'Letters & Cards', icon: '💌' },
  list: { label: 'Lists', icon: '📝' },
  contact: { label: 'Family & contacts', icon: '👪' },
  folder: { label: 'Folders', icon: '📁' },
  newsletter: { label: 'Newsletters', icon: '📰' },
  help: { label: 'How-to & app help', icon: '❓' },
} as const;

export type SearchKind = keyof typeof _SEARCH_KINDS;

export interface SearchRecord {
  kind: SearchKind;
  /** In milliseconds; 0 for what has no date. */
  ts: number;
  icon: string;
  title: string;
  /** The title as `folded` writes it, from the first time on that somebody looks for it. */
  said?: string;
  subtitle: string;
  snippet: string;
  /** The words by which it is found, as `folded` writes them. */
  hay: string;
  nav: Target;
}

/** Where a hit leads: a view and what to do there, or a card of the app's help. */
export interface Target {
  view?: string;
  /** What is shown there, by its own id. */
  id?: string;
  calDate?: DayText;
  emailId?: string;
  lcId?: string;
  /** `todo`, `shopping`, `notes` or a custom list's id. */
  listsTab?: string;
  shopCatId?: string | undefined;
  recipeListId?: string | undefined;
  helpIdx?: number;
  faqIdx?: number;
}

export const SNIPPET = 240;

/** Joins what is there with single spaces. */
export function _sStr(...parts: unknown[]): string {
  return parts.filter(Boolean).join(' ');
}

/**
 * What is alike for whoever searches: small letters, the apostrophes of phones and of keyboards, "Zoë" and "Zoe". Composed again,
 * so that each letter stays in its place, and those of other scripts stay whole.
 */
export function folded(text: string): string {
  const small = text.toLowerCase().replaceAll('’', "'");
  return /[\u00c0-\u1fff]/.test(small)
    ? small
        .normalize('NFD')
        .replace(/[\u0300-\u036f]/g, '')
        // Their stroke is no sign of its own: "Łucja" and "Lucja", "Søren" and "Soren".
        .replaceAll('ł', 'l')
        .replaceAll('ø', 'o')
        .normalize('NFC')
    : small;
}

/** The words by which a record is found. */
export function hayOf(...parts: unknown[]): string {
  return folded(_sStr(...parts));
}

/**
 * What is found is made once, and anew when what it was made of says something else. `words`: all that it was made of, as it
 * is now.
 */
export function madeOnce<Made>(): (from: object, words: readonly unknown[], make: () => Made) => Made {
  const known = new WeakMap<object, { words: readonly unknown[]; made: Made }>();
  return (from, words, make) => {
    let held = known.get(from);
    if (!held?.words.every((word, i) => word === words[i])) known.set(from, (held = { words, made: make() }));
    return held.made;
  };
}
