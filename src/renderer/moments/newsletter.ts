// What a parent decides about a moment and the newsletter, and what stays once an issue has gone out.

import type { Milliseconds, Moment, Newsletter, NewsletterItem } from '../../shared/document';
import { toast } from '../core/basics';
import { dateAndTime } from '../core/dates';
import { saveConfig, saveEvents, saveNewsletters, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { refresh } from '../core/views';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { keepChange } from '../sharing/change';
import { tellOfMoment } from '../sharing/once-shared';
import { hasWords } from './readiness';
import { momentById } from './store';

/** The issue as it went out; one without its page or head is remembered only by its moments. */
export interface SentIssue {
  items: readonly NewsletterItem[];
  html?: string;
  meta?: Pick<Newsletter, 'title' | 'month' | 'year' | 'kidId' | 'scheduledFor' | 'asPdf'> | null;
}

/** What became of an issue, or of those that a moment was in. `used`: by another device, which alone knows whether it was mailed. */
export type Fate = 'sent' | 'scheduled' | 'saved' | 'used' | 'called off';

/** Null for a draft that a phone has saved. */
export function fateOf({ sent, calledOff, asPdf, scheduledFor = 0 }: Newsletter): Fate | null {
  if (sent === false) return null;
  if (calledOff) return 'called off';
  if (asPdf) return 'saved';
  return scheduledFor > Date.now() ? 'scheduled' : 'sent';
}

/** Those that this computer has scheduled: this account's relay has them, or had. */
export function issuesWaiting(): Newsletter[] {
  const { account: here } = _sync.relay;
  return state.newsletters.filter(
    (issue) => fateOf(issue) === 'scheduled' && (issue.account ?? here) === here,
  );
}

/** Null while no newsletter has used it. */
export function fateOfMoment(moment: Moment | undefined): Fate | null {
  if (!moment?.newsletterPublished) return null;
  const issues = state.newsletters.filter(({ publishedEventIds }) => publishedEventIds?.includes(moment.id));
  const fates = new Set(issues.map(fateOf));
  // A mail counts more than a PDF. What another device has made isn't in this archive.
  return (['sent', 'scheduled', 'saved', 'called off'] as const).find((fate) => fates.has(fate)) ?? 'used';
}

/** What is said of moments that are deleted while they wait there: the relay has that newsletter already, pictures and all. */
export function stillGoes({ scheduledFor = 0 }: Newsletter, count = 1): string {
  const there = `in the newsletter that is scheduled for ${dateAndTime(scheduledFor)}`;
  return count === 1
    ? `It is ${there}, and still goes out with that. To keep it back, cancel that newsletter.`
    : `They are ${there}, and still go out with that. To keep them back, cancel that newsletter.`;
}

/** An issue of the archive has gone out now, whatever became of it before. */
export function noteSent(issue: Newsletter, at: Milliseconds | undefined): void {
  Object.assign(issue, { sent: true, sentAt: at });
  delete issue.scheduledFor;
  delete issue.calledOff;
  delete issue.asPdf;
}

export async function toggleNewsletterReady(id: string): Promise<void> {
  const moment = momentById(id);
  if (!moment) return;
  if (!moment.photo) return toast('Need a photo for the newsletter');
  if (!hasWords(moment)) return toast("Add a caption first — that's what goes in the newsletter");
  if (moment.newsletterPublished) return toast('This already went out in a newsletter');
  moment.newsletterExclude = !moment.newsletterExclude;
  const exclude = moment.newsletterExclude;
  await keepChange('events', {
    tell: () => tellOfMoment(moment, 'event-nl'),
    draw: () => refresh('timeline'),
    say: exclude ? 'Left out of the newsletter' : 'Back in the newsletter ✓',
  });
}

/** Called once an issue has really gone out, never for a preview: its moments are used, and the next one is timed. */
export async function markNewsletterSent({ items, html, meta }: SentIssue): Promise<void> {
  const now = Date.now();
  const published = new Set(items.flatMap(({ id }) => id || []));
  if (useUp(published)) {
    await saveEvents();
    refresh('timeline');
  }
  if (html && items.length && meta) {
    const { title, month, year, kidId, scheduledFor, asPdf } = meta;
    state.newsletters.push({
      id: `nl-${now}`,
      sentAt: now,
      title,
      month,
      year,
      publishedEventIds: [...published],
      items: JSON.parse(JSON.stringify(items)) as NewsletterItem[],
      html,
      sent: true,
      ...(kidId && { kidId }),
      ...(scheduledFor && { scheduledFor, account: _sync.relay.account }),
      ...(asPdf && { asPdf }),
    });
    await saveNewsletters();
  }
  await saveConfig();
  syncPushSoon();
}

/**
 * Notes that a newsletter with these moments has gone out, and tells the other parent, whose own would bring the same photos
 * to the same relatives. Answers whether any of them was unused. The caller saves moments and settings.
 */
export function useUp(ids: ReadonlySet<string>): boolean {
  state.config.lastNewsletterAt = Date.now();
  const used = state.events.filter(({ id, newsletterPublished }) => ids.has(id) && !newsletterPublished);
  for (const moment of used) {
    moment.newsletterPublished = true;
    tellOfMoment(moment, 'event-nl');
  }
  return used.length > 0;
}
