// What is long in an e-mail lies in a file of its own, or each click on one would write the layout of all mail that the family
// ever got. The list of the inbox goes on holding it until that file is on disk, and again whatever became different since.

import type { InboxItem, MailPage } from '../../../shared/document';

const FIELDS = ['html', 'attText'] as const satisfies (keyof MailPage)[];
/** Characters from which on a text is long. */
const LONG = 1000;
const AT_ONCE = 10;

/** What the file of each e-mail holds, of those whose file was read or written by now. */
const filed = new WeakMap<Partial<InboxItem>, MailPage>();

/** The inbox as its record has it. */
export function withoutPages(inbox: readonly InboxItem[]): InboxItem[] {
  return inbox.map((item) => {
    const page = filed.get(item);
    const apart = page && FIELDS.filter((field) => page[field] !== undefined && page[field] === item[field]);
    if (!apart?.length) return item;
    const listed = { ...item, apart };
    for (const field of apart) delete listed[field];
    return listed;
  });
}

/** Whether its file has yet to be read. */
export function isAway(item: Partial<InboxItem>): boolean {
  return !!item.apart?.length && !filed.has(item);
}

/** Whether its file was there once and can't be read now. */
export function isLost(item: Partial<InboxItem>): boolean {
  return !isAway(item) && !!item.apart?.some((field) => item[field] === undefined);
}

/**
 * Whoever reads what an e-mail says waits for this first; answers whether anything came. Mail that still waits for the family
 * has its pages from the first drawing of the inbox on.
 */
export async function bringPages(...items: readonly InboxItem[]): Promise<boolean> {
  const away = items.filter(isAway);
  if (!away.length) return false;
  const pages = await kinhaven.mailPages.read(away.map(({ id }) => id));
  for (const [i, item] of away.entries()) {
    if (filed.has(item)) continue;
    const page: MailPage = {};
    for (const field of FIELDS) {
      const text: unknown = pages[i]?.[field];
      if (typeof text !== 'string') continue;
      page[field] = text;
      item[field] ??= text;
    }
    filed.set(item, page);
  }
  return true;
}

/**
 * Gives a file to each e-mail whose long texts lie in the list. Answers whether the list is shorter by that. `isDone`: nobody
 * reads it now.
 */
export async function keepPages(
  inbox: readonly InboxItem[],
  isDone: (item: InboxItem) => boolean,
): Promise<boolean> {
  let isShorter = false;
  for (const batch of batchesOf(inbox.filter(isWhole))) {
    await bringPages(...batch);
    // The disk may give a lost one at the next start: nothing is written over it.
    const whole = batch.filter((item) => !isLost(item));
    const pages = new Map(whole.map((item) => [item.id, pageOf(item)]));
    const kept = new Set(await kinhaven.mailPages.keep(Object.fromEntries(pages)));
    for (const item of whole) {
      if (!kept.has(item.id)) continue;
      filed.set(item, pages.get(item.id)!);
      if (isDone(item)) release(item);
    }
    if (kept.size) isShorter = true;
    // The disk takes no more.
    else if (whole.length) break;
  }
  return isShorter;
}

/** Leaves it as the next start finds it: thousands in memory would slow down the whole page. */
function release(item: InboxItem): void {
  const { apart = [] } = withoutPages([item])[0]!;
  for (const field of apart) delete item[field];
  item.apart = apart;
  filed.delete(item);
}

function isWhole(item: InboxItem): boolean {
  const page = filed.get(item);
  return FIELDS.some((field) => isLong(item[field]) && item[field] !== page?.[field]);
}

function pageOf(item: InboxItem): MailPage {
  return Object.fromEntries(
    FIELDS.filter((field) => isLong(item[field])).map((field) => [field, item[field]]),
  );
}

function isLong(text: string | undefined): boolean {
  return (text?.length ?? 0) > LONG;
}

/** A few at a time: the page goes on answering, and what a parent does meanwhile is saved between two. */
function* batchesOf(items: readonly InboxItem[]): Generator<InboxItem[]> {
  for (let at = 0; at < items.length; at += AT_ONCE) yield items.slice(at, at + AT_ONCE);
}
