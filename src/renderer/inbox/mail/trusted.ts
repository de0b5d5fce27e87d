// Whose mail the relay lets into the family's mailbox. The list lives there, where phones change it too: it is read before each
// change, and each answer takes the place of what this computer knew.

import { toast } from '../../core/basics';
import { inboxAddress } from '../../core/family/family-account';
import { saveConfig, state } from '../../core/state';
import { asText } from '../../../shared/ops-reducer/foreign';
import { addressesIn, familyWriters } from '../../people/writers';
import { keepsArchive } from '../../sharing/stays-here';
import { _renderInboxBlockedTopDesk } from '../blocked-view';
import { _inboxBlockedDesk, forgetTrusted, notSaved } from '../blocked';

const UNREACHED =
  'Can’t reach the relay — the trusted-senders list lives there. Try again when you’re online.';

/** Whether the list has been read since the page began. */
let _allowSyncedDesk = false;

export function trustedSenders(): readonly string[] {
  return state.config.emailAllowlist ?? [];
}

/** Answers whether it could be read. */
export async function _fetchAllowlistDesk(): Promise<boolean> {
  const allow = listOf(await kinhaven.relay.allowlist().catch(() => null));
  if (!allow) return false;
  _allowSyncedDesk = true;
  keep(allow);
  return true;
}

/** Answers the list as it now stands; null when it couldn't be written. */
export async function _pushAllowlistDesk(allow: readonly string[]): Promise<string[] | null> {
  return listOf(await kinhaven.relay.allowlistSet(allow).catch(() => null));
}

/** Answers whether the sender is trusted now. */
export function trustSender(address: string): Promise<boolean> {
  return change((list) => {
    if (!list.includes(address)) return [...list, address];
    toast('Already in list');
    return null;
  }, `✓ Added ${address}`);
}

export async function distrustSender(address: string): Promise<boolean> {
  const isDone = await change((list) => list.filter((each) => each !== address), '✓ Removed');
  // Also when the next newsletter goes to them.
  if (isDone) letInNoMore([address]);
  return isDone;
}

/**
 * Lets in whoever the app says may write, each only once: whom somebody takes off the list stays off. Whoever was turned away
 * already is left to the card that asks about them: it tells that their mail is lost.
 */
export async function letWritersIn(writers = familyWriters()): Promise<void> {
  const { config } = state;
  const due = addressesIn(writers).filter((each) => !config._letIn?.includes(each));
  if (!due.length || !inboxAddress() || keepsArchive()) return;
  const asked = _inboxBlockedDesk.map(({ from }) => from.toLowerCase());
  const isDone = await change((list) => {
    const missing = due.filter((each) => !list.includes(each) && !asked.includes(each));
    return missing.length ? [...list, ...missing] : null;
  });
  if (isDone) letInNoMore(due);
}

/** By itself, that is: a parent still may. */
function letInNoMore(addresses: readonly string[]): void {
  const { config } = state;
  config._letIn = [...new Set([...(config._letIn ?? []), ...addresses])];
  void saveConfig();
}

/** What a parent has just changed among the contacts. Whom the relay can't let in now, it does once it is reached. */
export async function changeWriters(started: readonly string[], stopped: readonly string[]): Promise<void> {
  if (!inboxAddress() || !(started.length || stopped.length)) return;
  if (keepsArchive()) return toast(notSaved());
  const { config } = state;
  const changed = [...started, ...stopped];
  const isDone = await change((list) => [...list.filter((each) => !changed.includes(each)), ...started]);
  const others = (config._letIn ?? []).filter((each) => !changed.includes(each));
  config._letIn = [...others, ...(isDone ? changed : stopped)];
  void saveConfig();
  if (!stopped.length) return;
  const who = stopped.join(', ');
  toast(
    isDone
      ? `✓ Your inbox takes no more mail from ${who}`
      : `Can’t reach the relay — your inbox still takes mail from ${who}. Remove them in “Email settings” when you’re online.`,
  );
}

/** One after the other: each writes the whole list, and must know what the one before has made of it. Quiet unless `said`. */
function change(by: (list: readonly string[]) => string[] | null, said = ''): Promise<boolean> {
  const tell = (words: string): void => {
    if (said) toast(words);
  };
  const changed = lastChange.then(async () => {
    if (!(await _fetchAllowlistDesk())) {
      tell(_allowSyncedDesk ? notSaved() : UNREACHED);
      return false;
    }
    const wanted = by(trustedSenders());
    if (!wanted) return true;
    const allow = await _pushAllowlistDesk(wanted);
    if (!allow) {
      tell(notSaved());
      return false;
    }
    keep(allow);
    // The relay has forgotten that it turned them away.
    forgetTrusted(allow);
    _renderInboxBlockedTopDesk();
    tell(said);
    return true;
  });
  lastChange = changed.catch(() => false);
  return changed;
}

let lastChange: Promise<unknown> = Promise.resolve();

function keep(allow: string[]): void {
  state.config.emailAllowlist = allow;
  void saveConfig();
}

function listOf(answer: { allow: unknown } | null): string[] | null {
  return Array.isArray(answer?.allow) ? answer.allow.map(asText).filter(Boolean) : null;
}
