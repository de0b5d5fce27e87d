// What syncing brings to the page.

import { actions } from '../core/actions';
import { provide } from '../core/hooks';
import { stampChange } from '../sharing/latest';
import { isKeptBeside } from '../sharing/others-have';
import { holdSync, syncNow } from './cycle';
import { syncAccept, syncGenerate, syncPickFolder, syncShowAccept } from './sheet/folder-pane';
import { askToLinkUp, enterFamilyCode } from './sheet/link-up';
import * as relay from './sheet/relay-pane';
import { resyncNowDesk } from './sheet/roster-lines';
import { cpResendFullCopy } from './returned/seeding';
import { closeSync, makeSyncSheet, openSync, syncSetMode, syncUnpair, unlockKeystore } from './sheet/sheet';
import { refreshSyncStatus } from './status';

export function sync(): void {
  makeSyncSheet();
  provide({ refreshSyncStatus, syncNow, holdSync, openSync, stampChange, isKeptBeside, askToLinkUp });
  actions({
    openSync: () => openSync(),
    closeSync,
    syncSetMode: ({ dataset }) => syncSetMode(dataset['mode'] === 'folder' ? 'folder' : 'relay'),
    syncNow: () => syncNow(true),
    syncUnpair,
    openKeystore: async () => (await askToLinkUp()) || unlockKeystore(),
    resyncNowDesk,
    cpResendFullCopy: (button) => cpResendFullCopy(button as HTMLButtonElement),
    relayEnable: async () => (await askToLinkUp()) || relay.relayEnable(),
    syncAnew: async () => {
      await openSync('relay');
      await relay.relayEnable(true);
    },
    enterFamilyCode,
    relayConnect: relay.relayConnect,
    toggleRelayCustom: relay.toggleRelayCustom,
    relayGenerate: relay.relayGenerate,
    relayShowAccept: relay.relayShowAccept,
    acceptRelayCode: relay.relayAccept,
    syncPickFolder,
    syncGenerate,
    syncShowAccept,
    acceptFolderCode: syncAccept,
  });
}
