// Nobody gets the same issue twice by a second press, because somebody else was added after the first, or because the other
// parent was faster.

import { ask } from '../core/dialogs';
import { momentById } from '../moments/store';
import { _nlMeta, type DraftMeta } from './draft';
import type { Issue } from './issue';

/** By draft and address: when its mail was sent or is to be. */
const had = new WeakMap<DraftMeta, Map<string, number>>();

export function noteMail(meta: DraftMeta, to: readonly string[], at: number): void {
  const times = had.get(meta) ?? new Map<string, number>();
  for (const address of to) times.set(address.toLowerCase(), at);
  had.set(meta, times);
}

/** Asks before moments go out that another issue has brought already. What this draft did itself is no reason to ask. */
export async function mayGoOut(meta: DraftMeta, { items }: Issue): Promise<boolean> {
  const used = had.has(meta) ? 0 : items.filter(({ id }) => momentById(id)?.newsletterPublished).length;
  if (!used) return true;
  const which = used === items.length ? 'All' : used;
  const question = `${which} of these moments already went out in a newsletter. Send them again?`;
  return !!(await ask(question, 'Send again', { isMild: true }));
}

/** A mail that is called off reaches nobody. */
export function forgetScheduled(at: number): void {
  const times = _nlMeta && had.get(_nlMeta);
  for (const [address, time] of times ?? []) if (time === at) times!.delete(address);
}

/**
 * Those who are to get it now, nobody when the parent leaves the question. Who has it, or will get it, gets it again only if
 * the parent says so.
 */
export async function withoutSecondMail(meta: DraftMeta, to: string[]): Promise<string[]> {
  const times = had.get(meta);
  const others = to.filter((address) => !times?.has(address.toLowerCase()));
  if (others.length === to.length) return to;
  const question = others.length
    ? `${to.length - others.length} of them already have this newsletter, or will get it at its time. Send it to them again?\n\n(Cancel = only to the others.)`
    : 'Everyone you picked already has this newsletter, or will get it at its time. Send it to them again?';
  const isAgain = await ask(question, 'OK', { isMild: true });
  if (isAgain === null) return [];
  return isAgain ? to : others;
}
