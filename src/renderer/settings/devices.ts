// The family's devices as the relay last heard of them: one that is stuck on an old version stands out.

import type { Roster } from '../../shared/bridge/relay-mailbox';
import { asTime } from '../../shared/ops-reducer/foreign';
import { agoText } from '../core/basics';

type Kind = 'phone' | 'computer' | 'unknown';
type Seen = Partial<Roster['devices'][string]>;
type Member = Partial<Roster['roster'][string]>;

const SIGNS = { phone: '📱 Phone', computer: '💻 Family computer', unknown: '❔ Device' };

export interface DeviceLine {
  who: string;
  id: string;
  /** Its version and when it was last active. */
  state: string;
}

export function deviceLines({ devices, roster, self }: Roster): DeviceLine[] {
  return Object.entries(devices).map(([id, seen]) => {
    const version = versionOf(seen);
    const at = asTime(seen.at);
    return {
      who: id === self ? '💻 This computer' : SIGNS[_devKindDesk(seen, roster[id])],
      id: id.slice(0, 8),
      state: `${version ? `v${version}` : 'version unknown (older build)'} · active ${at ? agoText(at) : 'never'}`,
    };
  });
}

/** As the relay has it; else by the version: the phones count their builds. */
export function _devKindDesk(seen: Seen, member?: Member): Kind {
  if (member?.kind === 'phone') return 'phone';
  if (member?.kind === 'desktop') return 'computer';
  const version = versionOf(seen);
  if (/^\d+\.\d/.test(version)) return 'computer';
  return /^\d+$/.test(version) ? 'phone' : 'unknown';
}

/** Each device says its own, so only what looks like a version counts as one. */
function versionOf({ v }: Seen): string {
  const version = String((typeof v === 'string' || typeof v === 'number') && v).replace(/^kinhaven-v/i, '');
  return /^v?(\d[\w.+-]{0,30})$/.exec(version)?.[1] ?? '';
}
