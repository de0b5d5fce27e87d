// The relay as a family's computers ask it who was there and when, for tests in which one of them is off for a while.

import type { Role } from '../../../shared/document';
import type { Answers } from '../../core/fake-bridge';
import type { Op } from './fake-family';

export const DAY = 86_400_000;
/** It keeps no longer what waits for a computer. */
const KEPT = 30 * DAY;

interface Member {
  role: Role;
  joinedAt: number;
  at: number;
  rejoinedAt?: number;
  seedDue?: { at: number } | null;
}

export type Relay = ReturnType<typeof createRelay>;

export function createRelay() {
  const members: Member[] = [];
  return {
    /** To whom full copies go. */
    deliver: (_ops: Op[], _from: number): void => undefined,
    /** The answers for one more computer, whose clock is so far ahead. */
    join(role: Role, skew: number): Answers {
      const self = members.length;
      members.push({ role, joinedAt: 0, at: 0 });
      const now = () => (members[self]!.at = Date.now() - skew);
      return {
        'relay:time': now,
        'relay:devices': () => {
          now();
          const all = members.map((member, i) => [i, member] as const);
          return structuredClone({
            ok: true,
            self: `${self}`,
            roster: Object.fromEntries(all),
            devices: Object.fromEntries(all),
          });
        },
        'relay:push-full': ({ events }) => {
          this.deliver(events as Op[], self);
          return { ok: true, count: events.length, blobs: 1 };
        },
        'relay:device-seeded': ({ deviceId }) => {
          members[Number(deviceId)]!.seedDue = null;
          return { ok: true };
        },
        'storage:damaged': () => [],
      };
    },
    /** A family whose computers joined one after the other, long ago. */
    begin(now: number): void {
      for (const [i, { role }] of members.entries())
        members[i] = { role, joinedAt: now - 900 * DAY + i, at: now };
    },
    /** Answers whether a computer that is back was off for so long that nothing waits for it. */
    isBack(computer: number, now: number): boolean {
      const member = members[computer]!;
      const wasAway = now - member.at > KEPT;
      Object.assign(member, { at: now }, wasAway && { rejoinedAt: now, seedDue: { at: now } });
      return wasAway;
    },
  };
}
