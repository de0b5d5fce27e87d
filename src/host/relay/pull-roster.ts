// The family's devices as the relay sees them, and the full copy that a new or returning one is owed.

import type { relayMailbox, Roster } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import { _archiveRefusal, type Binding } from './binding';
import { linked } from './push-sealed';
import { JSON_TYPE } from './request';

const LIMIT = 15_000;

export function rosterChannels(
  binding: Binding,
): Pick<Handlers<typeof relayMailbox>, 'relay:devices' | 'relay:seed-request' | 'relay:device-seeded'> {
  return {
    'relay:devices': () =>
      linked(binding, async (at) => {
        const answer = await binding.ask('GET /v1/devices', { at, limit: LIMIT });
        if (!answer.ok) throw new Error(`devices ${answer.status}`);
        const { devices = {}, roster = {} } = answer.json<Partial<Roster>>();
        const self = binding._deviceId();
        noteRole(binding, devices[self]?.role);
        return { ok: true, devices, roster, self };
      }),
    'relay:seed-request'() {
      if (binding._isArchiveOnly()) return _archiveRefusal('Request a full family copy');
      return linked(binding, async (at) => {
        const asking = { at, tells: ['device'] as const, headers: JSON_TYPE, limit: LIMIT };
        const answer = await binding.ask('POST /v1/device/seed-request', asking);
        if (!answer.ok) throw new Error(`seed-request ${answer.status}`);
        return { ok: true, pending: answer.json<{ pending: boolean }>().pending === true };
      });
    },
    'relay:device-seeded'({ deviceId }) {
      if (binding._isArchiveOnly()) return _archiveRefusal('Confirm a family copy was sent');
      return linked(binding, async (at) => {
        if (!deviceId) throw new Error('no device id');
        const answer = await binding.ask('POST /v1/device/seeded', { at, body: { deviceId }, limit: LIMIT });
        if (!answer.ok) throw new Error(`seeded ${answer.status}`);
        return { ok: true };
      });
    },
  };
}

/**
 * A pairing code says nothing of whose it is, and may let in another computer of the co-parent's; or one of the admin's that came out
 * of his backup.
 */
function noteRole(binding: Binding, role: unknown): void {
  const isHis = role === 'coparent';
  const isHers = role === 'admin' && !!binding._syncMeta().replaces;
  if ((!isHis && !isHers) || isHis === binding._isCoParentDevice()) return;
  binding.updateSyncMeta((meta) => {
    Object.assign(meta, { joinedViaInvite: isHis, coParentDevice: isHis });
    if (isHers) delete meta.coParentAccess;
  });
}
