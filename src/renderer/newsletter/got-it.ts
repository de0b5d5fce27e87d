// Nobody gets the same issue twice by a second press, because somebody else was added after the first, or because the other
// parent was faster.

import { ask } from '../core/forms/dialogs';
import { fateOfMoment, type Fate } from '../moments/newsletter';
import { momentById } from '../moments/store';
import { _nlMeta, type DraftMeta } from './draft';
import type { Issue } from './issue';

/** One mail of a draft: when it was sent or is to be, to how many, and how many of them it didn't reach. */
interface Mailing {
  at: number;
  count: number;
  failed: number;
}

/** By draft and address: the latest. */
const had = new WeakMap<DraftMeta, Map<string, Mailing>>();

export function noteMail(meta: DraftMeta, to: readonly string[], at: number, failed = 0): void {
  const mailings = had.get(meta) ?? new Map<string, Mailing>();
  const mailing = { at, count: to.length, failed };
  for (const address of to) mailings.set(address.toLowerCase(), mailing);
  had.set(meta, mailings);
}

/**
 * Asks before moments go out that another issue has brought already, or will bring. What this draft did itself is no reason to
 * ask, nor is an issue that was called off.
 */
export async function mayGoOut(meta: DraftMeta, { items }: Issue): Promise<boolean> {
  const fates = had.has(meta) ? [] : items.map(({ id }) => fateOfMoment(momentById(id)));
  const used = QUESTIONS.flatMap(([fate, words, asks, yes]) => {
    const count = fates.filter((each) => each === fate).length;
    const isAll = count === items.length;
    const said = count === 1 && !isAll ? words.replace(/^were/, 'was') : words;
    return count ? [{ which: isAll ? 'All' : count, said, asks, yes }] : [];
  });
  const [first, ...others] = used;
  if (!first) return true;
  const { which, said, asks, yes } = first;
  const more = others.map((each) => `, and ${each.which} ${each.said}`);
  return !!(await ask(`${which} of these moments ${said}${more.join('')}. ${asks}`, yes, { isMild: true }));
}

/** What became of them, what is asked then, and the button that does it. */
const QUESTIONS: readonly [Fate, words: string, asks: string, yes: string][] = [
  ['sent', 'already went out in a newsletter', 'Send them again?', 'Send again'],
  ['used', 'went into a newsletter on another device', 'Send them in this one too?', 'Send too'],
  ['scheduled', 'will go out in a newsletter that is scheduled', 'Send them in this one too?', 'Send too'],
  ['saved', 'were saved as a PDF', 'Send them by e-mail too?', 'Send too'],
];

/** A mail that is called off reaches nobody. */
export function forgetScheduled(at: number): void {
  const mailings = _nlMeta && had.get(_nlMeta);
  for (const [address, mailing] of mailings ?? []) if (mailing.at === at) mailings!.delete(address);
}

/**
 * Those who are to get it now, nobody when the parent leaves the question. Who has it, or will get it, gets it again only if
 * the parent says so.
 */
export async function withoutSecondMail(meta: DraftMeta, to: string[]): Promise<string[]> {
  const mailings = had.get(meta);
  const others = to.filter((address) => !mailings?.has(address.toLowerCase()));
  if (others.length === to.length) return to;
  const earlier = new Set(to.flatMap((address) => mailings?.get(address.toLowerCase()) ?? []));
  const isAgain = await ask(secondMail(to.length, others.length, [...earlier]), 'Send to all again', {
    isMild: true,
  });
  if (isAgain === null) return [];
  return isAgain ? to : others;
}

function secondMail(picked: number, others: number, earlier: readonly Mailing[]): string {
  const sum = (of: (mailing: Mailing) => number) => earlier.reduce((all, mailing) => all + of(mailing), 0);
  const failed = sum((mailing) => mailing.failed);
  const onlyOthers = others ? '\n\n(Cancel = only to the others.)' : '';
  // The relay tells how many, and not who.
  if (failed)
    return `This newsletter didn’t reach ${failed} of the ${sum(({ count }) => count)} it was sent to, and nobody can tell which. Send it to everyone you picked again?${onlyOthers}`;
  return others
    ? `${picked - others} of them already have this newsletter, or will get it at its time. Send it to them again?${onlyOthers}`
    : 'Everyone you picked already has this newsletter, or will get it at its time. Send it to them again?';
}
