// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _snapDirty, setSnapDirty } from '../sharing/ask-for-pass';
import { refreshSyncStatus } from './status';

test('a new account gets everything anew: the computers a full copy, the phones a snapshot', async () => {
  let account = 'first-account';
  fakeBridge({
    'storage:set': () => true,
    'relay:status': () => ({ ok: true, account }) as never,
    'sync:status': () => ({
      ok: true,
      deviceId: 'me',
      paired: true,
      folder: '',
      lastPush: null,
      lastPull: null,
    }),
  });
  state.config = { accountId: account, coParentSeeded: { partner: 5 } };
  await refreshSyncStatus();
  expect(state.config.coParentSeeded).toEqual({ partner: 5 });
  setSnapDirty(false);
  await refreshSyncStatus();
  expect(_snapDirty).toBe(false);
  account = 'second-account';
  await refreshSyncStatus();
  expect(state.config).toMatchObject({ accountId: account });
  expect([state.config.coParentSeeded, _snapDirty]).toEqual([undefined, true]);
});
