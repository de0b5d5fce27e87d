// The family's one place for a second parent. The relay knows whether it is taken; until it has answered, this computer
// goes by what the first steps of the family noted.

import { saveConfig, state } from '../core/state';
import { _sync, activeTransport } from '../core/sync-state';
import { refresh } from '../core/views';
import { keepsArchive } from '../sharing/stays-here';

export interface Seat {
  joined: boolean;
  /** While nobody has joined: an invite waits to be used. */
  hasSecret: boolean;
}

/** The relay's last answer; null until it has given one. */
export let _cpSeatDesk: Seat | null = null;

/** Asks the relay. A question that fails leaves the last answer as it was. */
export async function _refreshCpSeat(): Promise<void> {
  if (state.config.isCoParent || keepsArchive()) return;
  const answer = await kinhaven.relay.coparentStatus().catch(() => null);
  if (!answer?.ok) return;
  const held = _cpSeatDesk;
  _cpSeatDesk = { joined: answer.joined === true, hasSecret: answer.hasSecret === true };
  const isNews = held?.joined !== _cpSeatDesk.joined || held.hasSecret !== _cpSeatDesk.hasSecret;
  if (_cpSeatDesk.joined) noteJoined();
  // Each drawing of the settings asks again: only news may draw them.
  if (isNews) refresh('settings');
}

/** What it said holds for as long as this computer is in that family. */
export function knownSeat(): Seat | null {
  return _sync.relay.paired ? _cpSeatDesk : null;
}

export function hasCoParent(): boolean {
  return isSeatTaken() ?? false;
}

/** Undefined while nobody knows: the relay hasn't been asked, and somebody may have joined by now. */
export function isSeatTaken(): boolean | undefined {
  const told = noted();
  return knownSeat()?.joined ?? (told === 'auto' ? true : told === '' ? false : undefined);
}

export function isInviteWaiting(): boolean {
  const seat = knownSeat();
  return seat ? !seat.joined && seat.hasSecret : noted() === 'invited';
}

/** Without a connection the settings go by it, and would wait for somebody who joined long ago. */
function noteJoined(): void {
  if (state.config.onboard?.['coparent'] === 'auto') return;
  (state.config.onboard ??= {})['coparent'] = 'auto';
  void saveConfig();
}

/** Nobody is connected to a computer that doesn't sync. */
function noted(): string | boolean | undefined {
  return activeTransport() ? state.config.onboard?.['coparent'] : undefined;
}
