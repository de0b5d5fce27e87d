// Whoever is taken off the newsletter may still get one that is scheduled: the relay holds it, with everyone it was for.

import { ask } from '../core/forms/dialogs';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { dateAndTime } from '../newsletter/scheduled';

/** Called before contacts change. What it answers is called after that, and tells the parent if it matters. */
export function watchReceivers(): () => Promise<void> {
  const before = receivers();
  return async () => {
    const now = receivers();
    const left = [...before].filter(([address]) => !now.has(address)).map(([, name]) => name);
    if (!left.length) return;
    const answer = await kinhaven.relay.newsletterScheduled().catch(() => null);
    const [next] = (answer?.ok && answer.jobs) || [];
    if (!next) return;
    const question = `${left.join(', ')} may still get the newsletter that is scheduled for ${dateAndTime(next.sendAt)}: it goes to everyone who was picked for it. To leave somebody out, cancel it and schedule it again.`;
    if (await ask(question, 'Show it', { no: 'Leave it', isMild: true })) switchView('newsletter');
  };
}

/** Names by address. */
function receivers(): Map<string, string> {
  const on = state.people.filter(({ canReceive, email }) => canReceive && email?.includes('@'));
  return new Map(on.map(({ name, email = '' }) => [email.trim().toLowerCase(), name || email]));
}
