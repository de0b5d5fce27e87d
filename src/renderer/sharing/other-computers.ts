// The family's other computers, as the relay's list has them, and what each has heard.

import type { Roster } from '../../shared/bridge/relay-mailbox';
import type { Milliseconds } from '../../shared/document';
import { asTime } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';

export type Device = Roster['roster'][string];

const DAY = 86_400_000;

export function isPhone(deviceId: string): boolean {
  return deviceId.startsWith('phone-');
}

export function otherComputers({ roster, self }: Roster): [id: string, device: Device][] {
  return Object.entries(roster).filter(([id, { kind }]) => id !== self && !isPhone(id) && kind !== 'phone');
}

/** Now, by the relay's clock: what it says of its devices can't be told from this computer's, which may be wrong. */
export function relayTime({ devices, self }: Roster): number {
  return asTime(devices[self]?.at) || Date.now();
}

/**
 * Whether it broke or was sold, and its backup lives on here. Opened once more, it counts again until it is off for a day. This
 * computer may have been in the family long before that.
 */
export function isReplaced(id: string, answer: Roster): boolean {
  const { roster, devices, self } = answer;
  const lastOn = asTime(devices[id]?.at);
  return (
    id === _sync.relay.replaces && lastOn <= Math.max(asTime(roster[self]?.joinedAt), relayTime(answer) - DAY)
  );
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
