// The newsletters that the relay will send by itself.

import type { ScheduledEmail } from '../../shared/bridge/relay-rail';
import type { Newsletter } from '../../shared/document';
import { $, toast } from '../core/basics';
import { dateAndTime } from '../core/dates';
import { ask } from '../core/forms/dialogs';
import { html, update, type Html } from '../core/markup';
import { saveNewsletters, state } from '../core/state';
import { refresh } from '../core/views';
import { issuesWaiting } from '../moments/newsletter';
import { NOT_SAVED } from '../sharing/change';
import { forgetScheduled } from './got-it';
import { subjectOf } from './issue';
import { draftAgain } from './saved-drafts';

/** Only the computer that made it has its draft. */
const CANCELED_HERE = 'Canceled — edit & reschedule it on the computer where it was made';

let jobs: readonly ScheduledEmail[] = [];

/** In the newsletter's view and in the dialog that publishes, which opens only while there is a draft. */
const PLACES = ['nlJobs', 'pubJobs'];

/** Without any, or without an answer, the places don't show. */
export async function pubLoadScheduled(): Promise<void> {
  const waiting = issuesWaiting();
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
  if (answer?.ok) await takeBack(waiting.filter((issue) => !jobs.some(isOf(issue))));
}

/** Whoever comes back to the window may find that the other parent has called one off. */
export async function lookForCalledOff(): Promise<void> {
  if (issuesWaiting().length) await pubLoadScheduled();
}

/** Whether a mail that waits at the relay is this issue. */
export function isOf({ scheduledFor }: Newsletter): (job: ScheduledEmail) => boolean {
  return ({ sendAt }) => sendAt === scheduledFor;
}

/** The relay doesn't know them any more. Before their time only another computer can have called them off. */
async function takeBack(issues: readonly Newsletter[]): Promise<void> {
  const now = issues.length ? await kinhaven.relay.time().catch(() => null) : null;
  const calledOff = issues.filter(({ scheduledFor = 0 }) => now && scheduledFor > now);
  if (!calledOff.length) return;
  for (const issue of calledOff) {
    issue.calledOff = true;
    forgetScheduled(issue.scheduledFor!);
    await draftAgain(issue);
  }
  const isSaved = await saveNewsletters();
  toast(isSaved ? 'Your scheduled newsletter was called off on another computer' : NOT_SAVED);
  refresh('newsletter');
  refresh('timeline');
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
  const ofSubject = state.newsletters.filter(
    (each) => job && subjectOf({ title: '', ...each }) === job.subject,
  );
  const issue = ofSubject.findLast((each) => job && isOf(each)(job));
  // Of one that an earlier version has scheduled only the subject is known.
  const again = issue ?? ofSubject.at(-1);
  toast(again ? 'Canceled — edit & reschedule any time' : CANCELED_HERE);
  if (job) forgetScheduled(job.sendAt);
  if (issue) issue.calledOff = true;
  if (issue && !(await saveNewsletters())) toast(NOT_SAVED);
  if (again) await draftAgain(again);
  refresh('newsletter');
  await pubLoadScheduled();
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
