// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { refreshSyncStatus } from './status';

test('computers that were sent a full copy in a former account get another in the new one', async () => {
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
  account = 'second-account';
  await refreshSyncStatus();
  expect(state.config).toMatchObject({ accountId: account });
  expect(state.config.coParentSeeded).toBeUndefined();
});
