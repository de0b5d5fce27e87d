// Whose mail the relay lets into the family's mailbox. The list lives there, where phones change it too: it is read before the
// first change, and each answer takes the place of what this computer knew.

import { toast } from '../../core/basics';
import { saveConfig, state } from '../../core/state';
import { asText } from '../../../shared/ops-reducer/foreign';
import { _renderInboxBlockedTopDesk } from '../blocked-view';
import { forgetTrusted, notSaved } from '../blocked';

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

export function distrustSender(address: string): Promise<boolean> {
  return change((list) => list.filter((each) => each !== address), '✓ Removed');
}

/** One after the other: each writes the whole list, and must know what the one before has made of it. */
function change(by: (list: readonly string[]) => string[] | null, said: string): Promise<boolean> {
  const changed = lastChange.then(async () => {
    if (!_allowSyncedDesk && !(await _fetchAllowlistDesk())) {
      toast(UNREACHED);
      return false;
    }
    const wanted = by(trustedSenders());
    if (!wanted) return true;
    const allow = await _pushAllowlistDesk(wanted);
    if (!allow) {
      toast(notSaved());
      return false;
    }
    keep(allow);
    // The relay has forgotten that it turned them away.
    forgetTrusted(allow);
    _renderInboxBlockedTopDesk();
    toast(said);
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
