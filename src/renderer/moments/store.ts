// The one door through which a single moment enters the archive, and the edit of its caption.

import type { Moment } from '../../shared/document';
import { HERE_ONLY, toast, uid } from '../core/basics';
import { withBoth } from '../core/forms/both-texts';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';
import { heldMoment } from '../sharing/about';
import { NOT_SAVED, keepChange } from '../sharing/change';
import { tellOfMoment } from '../sharing/once-shared';
import { defaultScope, isShared } from '../sharing/scopes';
import { isFilmHereOnly, staysHere } from '../sharing/stays-here';
import { _archiveOfferMoment } from './archive-offer';
import { wordsOf } from './moment';

/** For somebody who is writing about a moment that another device deletes. The words stay where they are. */
export const DELETED_MEANWHILE = 'This moment was deleted while you were writing about it';

/** What only the page's memory holds. The next save that succeeds writes it too. */
const unsaved = new WeakSet<Moment>();

/**
 * Completes the record, shows it at once, stores it and lets it travel; done when it is stored. `received`: it repeats
 * another device's work, so this computer has nothing to offer on. Bulk imports append to the store themselves and save it
 * once.
 */
export async function addEvent(fields: Partial<Moment>, options?: { received?: boolean }): Promise<Moment> {
  const [moment] = await addEvents([fields], options);
  return moment!;
}

/** The same for what a parent adds together. */
export async function addEvents(all: Partial<Moment>[], { received = false } = {}): Promise<Moment[]> {
  const moments = all.map(completed);
  state.events.push(...moments);
  const saved = await keepChange('events', { draw: redrawMoments });
  for (const moment of moments) {
    if (!saved) unsaved.add(moment);
    else if (!received) void _archiveOfferMoment(moment).catch(() => undefined);
  }
  return moments;
}

function completed(fields: Partial<Moment>): Moment {
  const moment = fields as Moment;
  moment.id ||= uid();
  moment.ts ||= new Date().toISOString();
  moment.addedAt ||= Date.now();
  moment.type ||= 'moment';
  moment.scope ||= defaultScope(moment.type);
  // Shared with the other parent, it is still nobody else's.
  if (moment.type === 'health-record') moment.newsletterExclude ??= true;
  return moment;
}

/** What to say after `addEvent`: the message, or the truth when the moment got no further, or not even on the disk. */
export function saidOf(moment: Moment, message: string): string {
  if (unsaved.has(moment)) return NOT_SAVED;
  if (!message || !isShared(moment)) return message;
  if (staysHere(moment)) return `${message} — ${HERE_ONLY}`;
  return isFilmHereOnly(moment) ? `${message} — the film stays on this computer` : message;
}

/** What to say after a change to a moment. An archive tells nobody of it, also where the photo itself is on the phones. */
export function saidOfChange(moment: Moment, message: string): string {
  return isShared(moment) && staysHere() ? `${message} — ${HERE_ONLY}` : saidOf(moment, message);
}

export async function updateEventText(id: string, text: string, shown?: string): Promise<void> {
  const moment = momentById(id);
  if (!moment) return;
  if (!(await keepCaption(moment, text, shown))) toast(NOT_SAVED);
  else if (text) toast(saidOfChange(moment, 'Context added ✓'));
}

/**
 * Answers whether the disk took it. `shown`: what it said when the parent began to write. What the other parent has written since
 * stays too.
 */
export function keepCaption(moment: Moment, text: string, shown = wordsOf(moment)): Promise<boolean> {
  moment.text = withBoth(shown, wordsOf(moment), text);
  moment.editedTs = new Date().toISOString();
  return keepChange('events', { tell: () => tellOfMoment(moment, 'event-cap'), draw: redrawMoments });
}

export function momentById(id: string | undefined): Moment | undefined {
  return id ? heldMoment(id) : undefined;
}

/** Draws the visible view again if it shows moments; the others are drawn when they are opened. */
export function redrawMoments(): void {
  const { view } = state;
  if (['timeline', 'health', 'gallery'].includes(view) || view.startsWith('folder-')) refreshCurrentView();
}
