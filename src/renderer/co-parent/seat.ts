// The family's one place for a second parent. The relay knows whether it is taken; until it has answered, this computer
// goes by what the first steps of the family noted.

import { saveConfig, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { refresh } from '../core/views';

export interface Seat {
  joined: boolean;
  /** While nobody has joined: an invite waits to be used. */
  hasSecret: boolean;
}

/** The relay's last answer; null until it has given one. */
export let _cpSeatDesk: Seat | null = null;

/** Asks the relay. A question that fails leaves the last answer as it was. */
export async function _refreshCpSeat(): Promise<void> {
  if (state.config.isCoParent || _sync.relay.archiveOnly) return;
  const answer = await kinhaven.relay.coparentStatus().catch(() => null);
  if (!answer?.ok) return;
  const held = _cpSeatDesk;
  _cpSeatDesk = { joined: answer.joined === true, hasSecret: answer.hasSecret === true };
  const isNews = held?.joined !== _cpSeatDesk.joined || held.hasSecret !== _cpSeatDesk.hasSecret;
  if (_cpSeatDesk.joined) noteJoined();
  // Each drawing of the settings asks again: only news may draw them.
  if (isNews) refresh('settings');
}

export function hasCoParent(): boolean {
  return _cpSeatDesk ? _cpSeatDesk.joined : noted() === 'auto';
}

export function isInviteWaiting(): boolean {
  return _cpSeatDesk ? !_cpSeatDesk.joined && _cpSeatDesk.hasSecret : noted() === 'invited';
}

/** Without a connection the settings go by it, and would wait for somebody who joined long ago. */
function noteJoined(): void {
  if (noted() === 'auto') return;
  (state.config.onboard ??= {})['coparent'] = 'auto';
  void saveConfig();
}

function noted(): string | boolean | undefined {
  return state.config.onboard?.['coparent'];
}
