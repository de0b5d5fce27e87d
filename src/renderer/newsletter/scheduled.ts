// The newsletters that the relay will send by itself.

import type { ScheduledEmail } from '../../shared/bridge/relay-rail';
import { $, toast } from '../core/basics';
import { writeDate, writeTime } from '../core/dates';
import { ask } from '../core/dialogs';
import { html, update, type Html } from '../core/markup';
import { saveNewsletters, state } from '../core/state';
import { NOT_SAVED } from '../sharing/change';
import { drawBody } from './draft-view';
import { forgetScheduled } from './got-it';
import { subjectOf } from './issue';
import { draftAgain } from './saved-drafts';

let jobs: readonly ScheduledEmail[] = [];

/** In the newsletter's view and in the dialog that publishes, which opens only while there is a draft. */
const PLACES = ['nlJobs', 'pubJobs'];

/** Without any, or without an answer, the places don't show. */
export async function pubLoadScheduled(): Promise<void> {
  const answer = await kinhaven.relay.newsletterScheduled().catch(() => null);
  jobs = (answer?.ok && answer.jobs) || [];
  for (const id of PLACES) {
    const place = $(id);
    if (place) place.hidden = !jobs.length;
    update(
      place,
      html`<h3>⏳ Scheduled</h3>
        ${jobs.map(rowOf)}`,
    );
  }
}

/** The issue stays in the archive with a mark, and its moments stay used. */
export async function pubCancelJob(id: string): Promise<void> {
  const question = 'Cancel this scheduled newsletter? You can then edit the moments and reschedule it.';
  if (!(await ask(question, 'Cancel newsletter', { no: 'Keep it' }))) return;
  const job = jobs.find(({ jobId }) => jobId === id);
  const { ok, error } = await kinhaven.relay
    .newsletterCancel(id)
    .catch((failure: Error) => ({ ok: false, error: failure.message }));
  if (!ok) return toast(`Cancel failed: ${error || 'unknown'}`);
  toast('Canceled — edit & reschedule any time');
  if (job) {
    forgetScheduled(job.sendAt);
    const ofSubject = state.newsletters.filter((each) => subjectOf({ title: '', ...each }) === job.subject);
    const issue = ofSubject.findLast(({ scheduledFor }) => scheduledFor === job.sendAt);
    if (issue) issue.calledOff = true;
    if (issue && !(await saveNewsletters())) toast(NOT_SAVED);
    // Of one that an earlier version has scheduled only the subject is known.
    const again = issue ?? ofSubject.at(-1);
    if (again) await draftAgain(again);
    drawBody();
  }
  await pubLoadScheduled();
}

/** "12 Jan 2027, 8:00 am" */
export function dateAndTime(at: number): string {
  return `${writeDate(at, { day: 'numeric', month: 'short', year: 'numeric' })}, ${writeTime(at)}`;
}

function rowOf({ jobId, subject, sendAt, recipients }: ScheduledEmail): Html {
  return html`<div class="row" data-key="${jobId}">
    <div>
      <b>${subject || 'Newsletter'}</b>
      <p class="quiet small">
        ${dateAndTime(sendAt)} · ${recipients} ${recipients === 1 ? 'recipient' : 'recipients'}
      </p>
    </div>
    <button class="button small" data-do="pubCancelJob" data-id="${jobId}">Cancel</button>
  </div>`;
}
