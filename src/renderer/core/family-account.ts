// The family's account on the relay, and the e-mail address that goes with it.

import { saveConfig, state } from './state';
import { _sync } from './sync-state';

/**
 * Makes sure that the family has a relay account; answers whether it got one now. Without one this time, the next start
 * tries again.
 */
export async function ensureRelayAccount(): Promise<boolean> {
  if (isRegistered(state.config.accountId)) return false;
  const answer = await kinhaven.relay.register();
  if (!answer.ok) return false;
  noteAccount(answer.account);
  await saveConfig();
  return true;
}

/** Notes which account this computer is in now. The caller saves the settings. */
export function noteAccount(account: string): void {
  const { config } = state;
  // Whoever follows to another account finds an empty mailbox there, whatever they were sent before.
  if (account !== config.accountId) {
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
