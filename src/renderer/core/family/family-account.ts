// The family's account on the relay, and the e-mail address that goes with it.

import type { OtherFamily } from '../../../shared/bridge/relay-account';
import { toast } from '../basics';
import { ask, askForHost, tell } from '../forms/dialogs';
import { pageMayClose } from '../forms/closing';
import { savesSettled } from '../records/saving';
import { saveConfig, state } from '../state';
import { _sync } from '../sync-state';

/** Said before this computer goes to another family. */
export const OPENS_AGAIN =
  'Kinhaven closes for a moment and opens again, so let a backup or an import finish first.';

const SET_ASIDE = `everything that is here is set aside on this computer, whole. While you are with the other family it isn’t shown and nobody there gets any of it; it comes back when you return. ${OPENS_AGAIN}`;
const OTHER_FAMILY = `This leads to another family than the one that is open here.\n\nOnce you go there, ${SET_ASIDE}`;
const SAME_CHILDREN = {
  title: 'Whose Kinhaven is that?',
  message: 'This leads to another account, with the same children as your family’s.',
  detail: `If it is your own family’s, begun anew on a phone or on another relay, everything that your family has on this computer comes along.\n\nIf it is somebody else’s, such as that of a parent who lives apart from you, ${SET_ASIDE}`,
  buttons: ['My own family’s', 'Somebody else’s', 'Cancel'],
  default: 2,
  cancel: 2,
};

/**
 * Asks before a code or an invite leads to another family than the one whose records are here. Answers whether they make way;
 * null when the parent stays.
 */
export async function askWhoseItIs({ needsConfirm }: OtherFamily): Promise<boolean | null> {
  if (needsConfirm === 'other-family') return (await ask(OTHER_FAMILY, 'Go to that family')) || null;
  return [false, true][await askForHost(SAME_CHILDREN)] ?? null;
}

/** Ends the app and opens it again with the family that this computer has moved to. */
export async function startAnew(): Promise<void> {
  if (!(await pageMayClose())) return tell('The other family opens the next time that you start Kinhaven.');
  toast('Kinhaven opens again in a moment, with the other family…');
  await savesSettled();
  await kinhaven.relay.startAnew();
}

/**
 * Makes sure that the family has a relay account; answers whether it got one now. Without one this time, the next start
 * tries again.
 */
export async function ensureRelayAccount(): Promise<boolean> {
  if (isRegistered(state.config.accountId)) return false;
  // An account of its own would cut this computer off from the one that it shares a folder with.
  const { paired, folder } = await kinhaven.sync.status();
  if (paired && folder) return false;
  const answer = await kinhaven.relay.register();
  if (!answer.ok) return false;
  noteAccount(answer.account);
  await saveConfig();
  return true;
}

/** Notes which account this computer is in now. The caller saves the settings. */
export function noteAccount(account: string): void {
  const { config } = state;
  // Whoever follows to another account finds an empty mailbox there that lets nobody in, whatever they were sent before.
  if (account !== config.accountId) {
    delete config._letIn;
    delete config.coParentSeeded;
    delete config._heardUntil;
  }
  config.accountId = account;
  config.inboxAddress = addressOf(account);
}

/** Where the family forwards its mail to; null before it is registered. The account in use wins over what is stored. */
export function inboxAddress(): string | null {
  const { inboxAddress: stored, accountId } = state.config;
  if (isRegistered(_sync.relay.account)) return addressOf(_sync.relay.account);
  return stored || (isRegistered(accountId) ? addressOf(accountId) : null);
}

/** The address under which the relay receives a family's mail. */
function addressOf(account: string): string {
  return `kinhaven-${account}@${kinhavenSettings.inboundMailDomain}`;
}

export function isRegistered(account: string | undefined): account is string {
  return (account?.length ?? 0) > 8;
}
