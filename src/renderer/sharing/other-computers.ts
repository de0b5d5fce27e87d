// The family's other computers, as the relay's list has them, and what each has heard.

import type { Roster } from '../../shared/bridge/relay-mailbox';
import type { Milliseconds } from '../../shared/document';
import { asTime } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';

export type Device = Roster['roster'][string];

const DAY = 86_400_000;

export function isPhone(deviceId: string): boolean {
  return deviceId.startsWith('phone-');
}

export function otherComputers({ roster, self }: Roster): [id: string, device: Device][] {
  return Object.entries(roster).filter(([id, { kind }]) => id !== self && !isPhone(id) && kind !== 'phone');
}

/** Since when a device is owed what it missed; 0 when it missed nothing. */
export function owedSince({ seedDue, rejoinedAt }: Device): Milliseconds {
  return Math.max(asTime(seedDue?.at), asTime(rejoinedAt));
}

/**
 * Until when all of them have heard everything; 0 while somebody waits for a full copy. A copy may still lie on the relay when
 * its computer wasn't seen for a day after it went out.
 */
export async function heardByAll(): Promise<Milliseconds> {
  const answer = await kinhaven.relay.devices().catch(() => null);
  if (!answer?.ok) return 0;
  const { coParentSeeded: seeded = {}, _heardUntil: told = {} } = state.config;
  const heardBy = otherComputers(answer).map(([id, device]) => {
    const at = asTime(answer.devices[id]?.at);
    const sentAt = Math.max(owedSince(device), asTime(seeded[id]), asTime(told[id]));
    return device.seedDue || at < sentAt + DAY ? 0 : at;
  });
  return Math.min(Infinity, ...heardBy);
}
