// Nobody gets the same issue twice by a second press, or because somebody else was added after the first.

import { ask } from '../core/forms/dialogs';
import { _nlMeta, type DraftMeta } from './draft';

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
