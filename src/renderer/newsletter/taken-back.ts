// Another device has deleted or hidden what is in a newsletter that is scheduled, or has taken somebody off who gets it. It goes out as
// it is all the same, unless a parent calls it off: nothing here does that by itself.

import type { Newsletter } from '../../shared/document';
import { clip } from '../../shared/ics-parse/lines';
import { toast } from '../core/basics';
import { areHandsFull, handsFree } from '../core/forms/dialogs';
import { saveNewsletters } from '../core/state';
import { fateOf, issuesWaiting, stillGoes } from '../moments/newsletter';
import { mayStillGet, offerScheduled } from '../people/left-newsletter';
import { mayGo } from '../sharing/door';
import { isOf } from './scheduled';

/** How many characters of a caption tell which moment is meant. */
const CAPTION = 80;

let isAsking = false;

/** One question for all that came of an issue. What arrives while it stands open has the next one. */
export async function askOfTakenBack(): Promise<void> {
  if (isAsking || !issuesWaiting().some(isToAsk)) return;
  isAsking = true;
  try {
    await askOfAll();
  } finally {
    isAsking = false;
  }
}

function isToAsk({ takenBack, takenOff }: Newsletter): boolean {
  return !!takenBack?.length || !!takenOff?.length;
}

async function askOfAll(): Promise<void> {
  for (let issue = await nextToAsk(); issue; issue = await nextToAsk()) {
    const { takenBack = [], takenOff = [], scheduledFor = 0 } = issue;
    const question = [whatIsBack(issue), takenOff.length && mayStillGet(takenOff, scheduledFor)].filter(
      Boolean,
    );
    const isShown = question.length > 0 && (await offerScheduled(question.join('\n\n')));
    // Nobody waited for this question, and a click that was meant for the page is no answer: the next pass asks again.
    if (isShown === null) return;
    issue.takenBack = issue.takenBack?.filter((id) => !takenBack.includes(id));
    issue.takenOff = issue.takenOff?.filter((name) => !takenOff.includes(name));
    await saveNewsletters();
    if (isShown && fateOf(issue) === 'sent') toast('That newsletter has gone out meanwhile');
  }
}

/** Anew for each question: the one before may have stood open until this one went out. */
async function nextToAsk(): Promise<Newsletter | undefined> {
  await handsFree();
  const answer = await kinhaven.relay.newsletterScheduled().catch(() => null);
  // On a slow line somebody may be writing again by now.
  if (areHandsFull()) return nextToAsk();
  const jobs = (answer?.ok && answer.jobs) || [];
  return issuesWaiting().find((issue) => isToAsk(issue) && jobs.some(isOf(issue)));
}

/** Blank where all of it may go again. It has left the timeline, so the first is named as the newsletter has it. */
function whatIsBack(issue: Newsletter): string {
  const { takenBack = [], items = [] } = issue;
  const back = items.filter(({ id = '' }) => takenBack.includes(id) && !mayGo(id, 'relatives'));
  if (!back.length) return '';
  const others = back.length - 1;
  const { text } = back[0]!;
  const first = text ? `The moment “${clip(text, CAPTION)}”` : 'A moment';
  return `${first}${others ? ` and ${others} more were` : ' was'} deleted or made private on another device. ${stillGoes(issue, back.length)}`;
}
