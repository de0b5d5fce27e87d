// Which child an e-mail is about.

import type { Child, InboxItem, Proposal } from '../../shared/document';
import { getMonthIndex, MONTH } from '../../shared/date-engine';
import { wordsOfMail } from '../../shared/mail-text';
import { state } from '../core/state';

/** Suggestions, pickers and other devices name a child, or say that it is for all. */
export function childNamed(name: string | undefined): Child | undefined {
  return name ? state.family.find((child) => child.name?.toLowerCase() === name.toLowerCase()) : undefined;
}

export function isForAll(name: string | undefined): boolean {
  return ['', 'family', 'all'].includes((name ?? '').toLowerCase());
}

/** What is for the whole family is for its only child. */
export function onlyChild(): Child | undefined {
  return state.family.length === 1 ? state.family[0] : undefined;
}

/**
 * Whose an e-mail is, or one of its dates, where no parent has said so: the child's whom its words name, else the one's whom
 * its sender's mail is about, else the only child's, else nobody's.
 */
export function childMeant(
  item: InboxItem,
  { title = '', ctx = '' }: Partial<Pick<Proposal, 'title' | 'ctx'>> = {},
): Child | undefined {
  const only = onlyChild();
  if (only || !state.family.length) return only;
  const here = namedIn(`${title}\n${ctx}`);
  const named = here.length ? here : namedInMail(item);
  return named.length ? onlyOf(named) : childNamed(item.suggestion?.relatedTo);
}

/** `filedUnder`: the child whom a parent has chosen for the e-mail. */
export function whoseDate(
  item: InboxItem,
  date: Pick<Proposal, 'title' | 'ctx'>,
  filedUnder: string | null = null,
): string | null {
  return filedUnder ?? childMeant(item, date)?.id ?? null;
}

/** Nobody where June alone is named: she may be the month as well. */
function onlyOf([child, ...more]: readonly Child[]): Child | undefined {
  return child && !more.length && getMonthIndex(firstNameOf(child)) < 0 ? child : undefined;
}

const OF_A_DATE = new RegExp(
  `(?:\\d(?:st|nd|rd|th)?|\\b(?:in|of|this|next|last))\\s+${MONTH}|${MONTH}\\s+\\d`,
  'gi',
);

const read = new WeakMap<InboxItem, { words: readonly unknown[]; names: ReadonlySet<string> }>();

/** Each drawing of the inbox asks for all the dates on its cards. */
function namedInMail(item: InboxItem): Child[] {
  const { subject, text, html } = item;
  const words = [subject, text, html];
  let known = read.get(item);
  if (!known?.words.every((each, i) => each === words[i])) {
    known = { words, names: namesIn(`${subject}\n${wordsOfMail(item)}`) };
    read.set(item, known);
  }
  return namedAmong(known.names);
}

function namedIn(text: string): Child[] {
  return namedAmong(namesIn(text));
}

/** The words that may be names, in small letters: Will is no child in an e-mail that says "will" as well. */
function namesIn(text: string): Set<string> {
  const words = new Set(text.replace(OF_A_DATE, ' ').match(/\p{L}[\p{L}\p{M}]*(?:-\p{L}[\p{L}\p{M}]*)*/gu));
  const names = [...words].map((word) => {
    const small = word.toLowerCase();
    const hasCapitals = small !== word.toUpperCase();
    return hasCapitals && words.has(small) ? '' : small;
  });
  return new Set(names);
}

function namedAmong(names: ReadonlySet<string>): Child[] {
  return state.family.filter((child) => names.has(firstNameOf(child) || ' '));
}

function firstNameOf({ name = '' }: Child): string {
  return name.trim().toLowerCase().split(/\s/)[0]!;
}
