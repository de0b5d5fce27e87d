// What of an issue goes when it goes. Weeks can lie between laying it out and sending it, or sending it again, and a parent may
// have deleted some of it since, made it private, or left it out of the newsletter on the timeline.

import type { NewsletterItem } from '../../shared/document';
import type { Leaving } from '../../shared/leaving';
import { momentById } from '../moments/store';
import { pass, thatMayGo } from '../sharing/door';

interface WithItems {
  readonly items: readonly NewsletterItem[];
}

export const NONE_LEFT = 'All of it has been deleted, made private or taken out since, so nothing was sent';

export function itemsThatMayGo<Item extends NewsletterItem>(items: readonly Item[]): Item[] {
  return itemsOfPhone(items).filter((item) => !momentById(momentOf(item))?.newsletterExclude);
}

/** The same of an issue that a phone has laid out: what belongs in it was chosen there. */
export function itemsOfPhone<Item extends NewsletterItem>(items: readonly Item[]): Item[] {
  return [...thatMayGo(items, momentOf, 'relatives')];
}

/**
 * What is made of an issue to be sent at once. That takes a while, and what a parent hides meanwhile has it made anew.
 * `leftOut`: how many items stay here.
 */
export async function madeToGo<I extends WithItems, Made>(
  issue: I,
  make: (issue: I) => Promise<Made>,
  choose: typeof itemsThatMayGo = itemsThatMayGo,
): Promise<{ made: Leaving<Made>; leftOut: number }> {
  const items = choose(issue.items);
  const made = pass(await make({ ...issue, items }), items.map(momentOf), 'relatives');
  return made ? { made, leftOut: issue.items.length - items.length } : madeToGo(issue, make, choose);
}

/** "1 moment left out …"; blank for none. */
export function whatIsLeftOut(count: number): string {
  if (!count) return '';
  return `${count} ${count === 1 ? 'moment' : 'moments'} left out: deleted, made private or taken out since`;
}

/** The same behind other words. */
export function leftOutWords(count = 0): string {
  const words = whatIsLeftOut(count);
  return words && ` · ${words}`;
}

/** Phones name the moment otherwise. */
function momentOf({ id, eventId }: NewsletterItem): string | undefined {
  return eventId ?? id;
}
