// Another device has deleted or hidden what is in a newsletter that is scheduled, or has taken somebody off who gets it. It goes out as
// it is all the same, unless a parent calls it off: nothing here does that by itself.

import type { Newsletter } from '../../shared/document';
import { dialogsClosed } from '../core/forms/dialogs';
import { saveNewsletters } from '../core/state';
import { issuesWaiting, stillGoes } from '../moments/newsletter';
import { mayStillGet, offerScheduled } from '../people/left-newsletter';
import { mayGo } from '../sharing/door';
import { isOf } from './scheduled';

let isAsking = false;

/** One question for all that came of an issue. What arrives while it stands open has the next one. */
export async function askOfTakenBack(): Promise<void> {
  if (isAsking || !issuesWaiting().some(isToAsk)) return;
  isAsking = true;
  try {
    await dialogsClosed();
    await askOfAll();
  } finally {
    isAsking = false;
  }
}

function isToAsk({ takenBack, takenOff }: Newsletter): boolean {
  return !!takenBack?.length || !!takenOff?.length;
}

async function askOfAll(): Promise<void> {
  const answer = await kinhaven.relay.newsletterScheduled().catch(() => null);
  const jobs = (answer?.ok && answer.jobs) || [];
  for (const issue of issuesWaiting().filter((each) => jobs.some(isOf(each)))) {
    while (isToAsk(issue)) {
      const { takenBack = [], takenOff = [], scheduledFor = 0 } = issue;
      const question = [whatIsBack(issue), takenOff.length && mayStillGet(takenOff, scheduledFor)];
      if (question.some(Boolean)) await offerScheduled(question.filter(Boolean).join('\n\n'));
      issue.takenBack = issue.takenBack?.filter((id) => !takenBack.includes(id));
      issue.takenOff = issue.takenOff?.filter((name) => !takenOff.includes(name));
      await saveNewsletters();
    }
  }
}

/** Blank where all of it may go again. It has left the timeline, so the first is named as the newsletter has it. */
function whatIsBack({ takenBack = [], items = [] }: Newsletter): string {
  const back = items.filter(({ id = '' }) => takenBack.includes(id) && !mayGo(id, 'relatives'));
  if (!back.length) return '';
  const others = back.length - 1;
  const first = back[0]!.text ? `“${back[0]!.text}”` : 'A moment';
  const more = others ? ` and ${others} more ${others === 1 ? 'moment' : 'moments'} were` : ' was';
  return `${first}${more} deleted or made private on another device. ${stillGoes(back.length)}`;
}
