// The families that this computer has left for another one: each lies whole on it, and opens again as it was.

import type { LeftFamily } from '../../../shared/bridge/relay-account';
import { toast } from '../basics';
import { ask } from '../forms/dialogs';
import { OPENS_AGAIN, startAnew } from './family-account';
import { html, type Html } from '../markup';

export let leftFamilies: readonly LeftFamily[] = [];

/** Answers whether there are others than were known. */
export async function findLeftFamilies(): Promise<boolean> {
  const before = JSON.stringify(leftFamilies);
  leftFamilies = await kinhaven.relay.leftFamilies();
  return JSON.stringify(leftFamilies) !== before;
}

/** Parents who have parted have the same children: what tells their families apart is whose they are. */
export function familyName({ children, own }: Omit<LeftFamily, 'account'>): string {
  const names = children.join(', ');
  const theirs = names ? `the family of ${names}` : 'the family without children';
  return own ? `your own Kinhaven${names && ` (${names})`}` : theirs;
}

export function wayBack(left: LeftFamily): Html {
  const { account } = left;
  const family = familyName(left);
  return html`<button
    class="button"
    data-do="returnToFamily"
    data-account="${account}"
    data-family="${family}"
  >
    Return to ${family}
  </button>`;
}

export async function returnToFamily({ dataset }: HTMLElement): Promise<void> {
  const question = `Return to ${dataset['family']}?\n\nIt opens as it was left. What is open now is set aside on this computer in the same way. ${OPENS_AGAIN}`;
  if (!(await ask(question, 'Return'))) return;
  const answer = await kinhaven.relay.returnTo(dataset['account'] ?? '');
  if (answer.ok) await startAnew();
  else toast(answer.error ?? 'That didn’t work. Please try again.');
}
