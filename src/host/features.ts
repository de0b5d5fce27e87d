// Everything that the page can ask of the host. A feature joins with one import and one line. What it wants to begin once
// the window is open (a socket, a probe, the updater) it adds to `afterStart`.

import type { AnyHandlers } from '../shared/bridge/table';
import type { Config } from '../shared/document';
import { createArchive } from './archive/archive';
import { backupChannels } from './backup/backup';
import { createDestinations } from './backup/destinations';
import { calendarChannels } from './calendar/store';
import type { AfterStart } from './core/after-start';
import { diagnosticsChannels, type ErrorLog } from './core/error-log';
import type { Host } from './core/host';
import { mailPagesChannels } from './core/mail-pages';
import { createStore, storageChannels } from './core/store';
import { createVault, secretsChannels } from './core/vault';
import { createDocuments } from './documents/documents';
import { emailChannels } from './email/email';
import { memoriesChannels } from './memories/memories';
import { newsletterChannels } from './newsletter-export/newsletter';
import { createImportRuns, importCloudChannels } from './import-cloud/import-cloud';
import { createImports } from './imports/imports';
import { createPhonePage } from './phone-page/phone-page';
import { drainChannels } from './relay/media/drain';
import { createRelayMedia } from './relay/media/media';
import { mailboxChannels } from './relay/push-pull';
import { createRelay } from './relay/relay';
import { speechChannels } from './speech/speech';
import { createSyncMeta } from './sync/sync-meta';
import { syncChannels } from './sync-folder/transport';
import { powerChannels } from './system/display-awake';
import { mailChannels } from './system/mail';
import { systemChannels } from './system/system';
import { apiChannels } from './system/web-request';
import { createUpdater } from './updater/updater';
import { workspaceChannels } from './workspace/workspace';

export function features(
  host: Host,
  errors: ErrorLog,
  afterStart: AfterStart,
  /** Brings the app's window forward. */
  showWindow?: () => void,
): AnyHandlers[] {
  const store = createStore(host);
  const { tellDamaged } = store;
  const vault = createVault({ ...host, keystore: host.shell.keystore, tellDamaged });
  const meta = createSyncMeta({ ...host, tellDamaged });
  // The keystore is slow on some systems: it answers while the window opens. What is damaged is known before the page asks.
  void vault.opened().then(() => [vault._syncKey(), meta._syncMeta()]);
  const archive = createArchive(host);
  const documents = createDocuments(host, archive);
  const relay = createRelay({
    ...host,
    vault,
    meta,
    keystore: host.shell.keystore,
    restart() {
      host.shell.relaunchAfterExit();
      host.shell.quit();
    },
  });
  const importRuns = createImportRuns(host);
  const relayMedia = createRelayMedia({ ...host, ...relay, archive, imports: importRuns });
  /** The exports and folders that a parent chose or was shown since the app started. */
  const offeredSources = new Set<string>();
  const imports = createImports(host, {
    archive,
    documents,
    offered: offeredSources,
    isArchiveOnly: () => relay.binding._isArchiveOnly(),
    keepForCloud: (...run) => importRuns._icCreateFromIngest(...run),
  });
  afterStart.add('[import] nothing was cleared away:', imports.removeStale);
  afterStart.add('[ws] open skipped:', relay.open);
  const deletedMoments = () => (store.get('config') as Config | null)?.deletedMoments ?? {};
  /** What a parent chose in a dialog while the app runs. */
  const pickedPaths = new Set<string>();
  host.shell.onQuitBegin(relay.socket._closeRelaySocket);
  const phone = createPhonePage(host, archive);
  host.shell.onQuitBegin(phone.stop);
  const places = createDestinations(host);
  afterStart.add('[drives] not asked for:', places.prepare);
  const updater = createUpdater(host);
  afterStart.add('[updater] init skipped:', updater.initAutoUpdate);
  return [
    storageChannels(store, host),
    mailPagesChannels(host, store),
    calendarChannels(host, store, relay.binding.relayNow),
    archive.channels,
    documents.channels,
    backupChannels(host, places),
    newsletterChannels(host, pickedPaths),
    speechChannels(host),
    secretsChannels(vault),
    syncChannels({
      ...host,
      vault,
      meta,
      media: archive,
      deletedMoments,
      pickFolder: (message) => host.shell.pickFolder(message),
    }),
    relay.channels,
    mailboxChannels({ ...host, binding: relay.binding, archive, deletedMoments }),
    relayMedia.channels,
    drainChannels({ ...host, ...relay, ...relayMedia, archive }),
    imports.channels,
    importCloudChannels({ ...host, ...relay, ...relayMedia, archive, runs: importRuns }),
    memoriesChannels({ ...host, ...relay, ...relayMedia, archive, documents, offered: offeredSources }),
    systemChannels(host, { pickedPaths, showWindow }),
    powerChannels(host),
    mailChannels(host),
    emailChannels({ ...host, store, vault, archive, documents }),
    apiChannels(),
    phone.channels,
    workspaceChannels(),
    updater.channels,
    diagnosticsChannels(host, errors, {
      deviceId: () => meta._deviceId(),
      wsState: relay.socket._relayWsState,
    }),
  ];
}
