// Whoever is taken off the newsletter may still get one that is scheduled: the relay holds it, with everyone it was for.

import { $ } from '../core/basics';
import { dateAndTime } from '../core/dates';
import { ask } from '../core/forms/dialogs';
import { switchView } from '../core/views';
import { watchSubscribers } from './recipients';

/** Called before contacts change here. What it answers is called after that, and tells the parent if it matters. */
export function watchReceivers(): () => Promise<void> {
  const whoLeft = watchSubscribers();
  return async () => {
    const left = whoLeft();
    if (!left.length) return;
    const answer = await kinhaven.relay.newsletterScheduled().catch(() => null);
    const jobs = (answer?.ok && answer.jobs) || [];
    if (jobs.length) await offerScheduled(mayStillGet(left, ...jobs.map(({ sendAt }) => sendAt)));
  };
}

export function mayStillGet(names: readonly string[], ...sendAt: readonly number[]): string {
  const when = sendAt.map(dateAndTime).join(' and ');
  return sendAt.length === 1
    ? `${names.join(', ')} may still get the newsletter that is scheduled for ${when}: it goes to everyone who was picked for it. To leave somebody out, cancel it and schedule it again.`
    : `${names.join(', ')} may still get the newsletters that are scheduled for ${when}: they go to everyone who was picked for them. To leave somebody out, cancel them and schedule them again.`;
}

/** Asks whether to show it, where it can be called off, and does. Answers as `ask` does. */
export async function offerScheduled(question: string): Promise<boolean | null> {
  const isShown = await ask(question, 'Show it', { no: 'Leave it', isMild: true });
  if (isShown) switchView('newsletter');
  // The parent may have been far down in a draft there.
  if (isShown) $('mainview')?.scrollTo(0, 0);
  return isShown;
}
