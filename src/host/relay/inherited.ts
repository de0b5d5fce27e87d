// What waits on the relay for this parent's other computers. A new one may stand in for one that broke, and what the phones have
// sent to that one since, they tell nobody again: so it reads that once. It stays there all the same, as that computer may
// still be in use.

import type { Roster } from '../../shared/bridge/relay-mailbox';
import { asTime, isRecord } from '../../shared/ops-reducer/foreign';
import type { Listed } from '../sync/sync-meta';
import type { Binding, Link } from './binding';

export interface Inherited {
  /** What is still to be read here. Rejects while the relay can't tell. */
  left(link: Link): Promise<readonly Listed[]>;
  /** These are safe here, or can't be had. */
  settle(ids: ReadonlySet<string>): void;
}

export function createInherited(binding: Binding): Inherited {
  async function find(link: Link): Promise<Listed[]> {
    async function ask<Answer extends object>(path: string): Promise<Partial<Answer>> {
      // It says who asks, or the other one would seem to be in use.
      const tells = ['device', 'version', 'kind'] as const;
      const answer = await binding.ask(`GET /v1/${path}`, { at: link, tells, limit: 15_000 });
      if (answer.status >= 500) throw new Error(`${path} ${answer.status}`);
      return answer.ok ? answer.json<Answer>() : {};
    }
    const self = binding._deviceId();
    const { devices = {}, roster = {} } = await ask<Roster>('devices');
    if (!devices[self]) throw new Error('The relay doesn’t know this computer yet.');
    const { role } = devices[self];
    // A former co-parent's computers stay on the list, but none of them has been let in since the place was taken again.
    const seat = role === 'coparent' ? await ask<{ joinedAt: unknown }>('coparent/status') : null;
    const since = seat ? asTime(seat.joinedAt) || Infinity : 0;
    const found: Listed[] = [];
    for (const [id, { stale }] of Object.entries(roster)) {
      const its = devices[id]?.role;
      // The archive that broke may come back by a phone's code, as a computer that may do more.
      const isHers = its === role || (role === 'admin' && its === 'archive');
      const isOwn = role && isHers && asTime(devices[id]?.at) > since;
      if (!isOwn || stale || id === self || id.startsWith('phone-')) continue;
      const { items } = await ask<{ items: Listed[] }>(`pull?device=${encodeURIComponent(id)}`);
      if (Array.isArray(items)) found.push(...items.filter(isRecord));
    }
    return found;
  }

  function keep(left: Listed[], account = binding._syncMeta().relayAccount): void {
    binding.updateSyncMeta((meta) => {
      if (meta.relayAccount !== account) return;
      if (left.length) meta.inherits = left;
      else delete meta.inherits;
    });
  }

  return {
    async left(link) {
      const { inherits = [] } = binding._syncMeta();
      if (inherits !== true) return inherits;
      const found = await find(link);
      keep(found, link.account);
      return found;
    },
    settle(ids) {
      const { inherits = [] } = binding._syncMeta();
      if (inherits === true) return;
      const left = inherits.filter(({ id }) => !ids.has(id));
      if (left.length < inherits.length) keep(left);
    },
  };
}
