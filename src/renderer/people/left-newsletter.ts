// Whoever is taken off the newsletter may still get one that is scheduled: the relay holds it, with everyone it was for.

import { ask } from '../core/forms/dialogs';
import { switchView } from '../core/views';
import { dateAndTime } from '../newsletter/scheduled';
import { watchSubscribers } from './recipients';

/** Called before contacts change here. What it answers is called after that, and tells the parent if it matters. */
export function watchReceivers(): () => Promise<void> {
  const whoLeft = watchSubscribers();
  return async () => {
    const left = whoLeft();
    if (!left.length) return;
    const answer = await kinhaven.relay.newsletterScheduled().catch(() => null);
    const [next] = (answer?.ok && answer.jobs) || [];
    if (next) await offerScheduled(mayStillGet(left, next.sendAt));
  };
}

export function mayStillGet(names: readonly string[], sendAt: number): string {
  return `${names.join(', ')} may still get the newsletter that is scheduled for ${dateAndTime(sendAt)}: it goes to everyone who was picked for it. To leave somebody out, cancel it and schedule it again.`;
}

/** Asks whether to show it, where it can be called off. */
export async function offerScheduled(question: string): Promise<void> {
  if (await ask(question, 'Show it', { no: 'Leave it', isMild: true })) switchView('newsletter');
}
