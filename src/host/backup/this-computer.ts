// What a restore leaves as it was: which computer this is and what lets it into its family's account. No backup holds the
// credentials, and whoever had the drive may have written the rest.

import { chmodSync, copyFileSync, existsSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import type { RestoreResult } from '../../shared/bridge/backup';
import type { MailboxSettings } from '../../shared/bridge/email';
import type { Config } from '../../shared/document/index';
import { isRecord } from '../../shared/ops-reducer/foreign';
import type { Host } from '../core/host';
import { VAULT_FILE } from '../core/machine-key';
import type { SyncMeta } from '../sync/sync-meta';
import { CREDENTIAL_FILES } from './credentials';
import { readJson } from './preflight';
import { replaceRecord } from './restored-paths';

const META = 'sync-meta.json';
const CONFIG = 'config.json';
const MAILBOX = 'email-meta.json';

export type Credentials = Extract<RestoreResult, { ok: true }>['credentials'];

/** This computer's place in its account: it goes with the credentials. */
const PLACE = [
  'relayAuthLost',
  'joinedViaInvite',
  'coParentAccess',
  'coParentDevice',
  'archiveOnly',
  'flippedAt',
  'visiting',
] as const satisfies (keyof SyncMeta)[];
const ROLE = ['isCoParent', 'archiveMachine', 'coParentAccess'] as const satisfies (keyof Config)[];

/**
 * Whether the restored data belongs to the account that this computer is in. Its credentials go on serving that account,
 * at the address where this computer knows it, and no other.
 */
export function compareAccounts(dataDir: string, restored: string, settings: Host['settings']): Credentials {
  const vault = recordIn<{ 'relay-token'?: { username?: unknown }; 'sync-key'?: object }>(
    dataDir,
    VAULT_FILE,
  );
  const { deviceId } = recordIn<SyncMeta>(dataDir, META);
  const theirs = recordIn<SyncMeta>(restored, META);
  const [here, there] = [vault['relay-token']?.username, theirs.relayAccount];
  // Parents who share a folder have a key and no account. Only this computer's own backup is surely that family's.
  const isOfFolder = !here && !there && !!vault['sync-key'];
  if (isOfFolder && deviceId && theirs.deviceId === deviceId) return 'kept';
  if (!here || !there) return 'unpaired';
  if (here !== there) return 'different-account';
  return (theirs.relayUrl ?? '') === relayOf(dataDir, settings) ? 'kept' : 'unpaired';
}

/** Makes the restored data this computer's own. `isTakenBack`: it was here until a restore. Throws when the disk refuses. */
export function settleIn(
  dataDir: string,
  restored: string,
  credentials: Credentials,
  settings: Host['settings'],
  isTakenBack = false,
): void {
  const own = recordIn<SyncMeta>(dataDir, META);
  const isKept = credentials === 'kept';
  // An older state of this very computer, or that of one that broke.
  const isOwn = isKept && recordIn<SyncMeta>(restored, META).deviceId === own.deviceId;
  // Under another computer's id this one would be handed that one's mail. Without any it makes a new one.
  change<SyncMeta>(restored, META, (meta) => {
    const replaces = isOwn ? meta.replaces : meta.deviceId;
    // What phones have sent since to the computer whose backup it is, they tell nobody again.
    const inherits = isOwn ? own.inherits : true;
    Object.assign(meta, { deviceId: own.deviceId, folder: own.folder, replaces });
    if (isKept) Object.assign(meta, pick(own, PLACE), { inherits });
    if (meta.relayUrl !== relayOf(dataDir, settings)) delete meta.relayUrl;
  });
  const settled = recordIn<Config>(dataDir, CONFIG);
  // Whoever puts an older state back on a computer that works wants it as it was. In any other case what came since is wanted, too:
  // this computer has had that, and nobody tells it again unasked. An archive reads it in what the phones publish.
  const isAsItWas = isOwn && !isTakenBack && !!settled.setupComplete;
  change<Config>(restored, CONFIG, (config) => {
    if (!config.setupComplete) return;
    config._isPutBack = true;
    if (!isKept) return;
    if (settled.setupComplete) Object.assign(config, pick(settled, ROLE));
    config._putBackAfter = isAsItWas ? settled._toldPhonesAt : undefined;
    // The phones have old words now, from the wrong backup. Where those say no time, whatever was changed here is later.
    if (isTakenBack) config._toldPhonesAt = 1;
    const lost = settled._lostRecords ?? config._lostRecords;
    config._lostRecords = isAsItWas || config.archiveMachine ? lost : 'gone';
  });
  if (!isKept) return;
  // The vault's password for a mailbox goes to whatever server stands there.
  const [mailbox, theirs] = [dataDir, restored].map((dir) => recordIn<MailboxSettings>(dir, MAILBOX));
  const isSame = (['host', 'port', 'user'] as const).every((field) => mailbox![field] === theirs![field]);
  for (const name of [...CREDENTIAL_FILES, ...(isSame ? [] : [MAILBOX])]) {
    const [from, to] = [join(dataDir, name), join(restored, name)];
    // A vault opens with its own key only.
    rmSync(to, { force: true });
    if (!existsSync(from)) continue;
    copyFileSync(from, to);
    chmodSync(to, 0o600);
  }
}

function relayOf(dataDir: string, { defaultRelay }: Host['settings']): string {
  return recordIn<SyncMeta>(dataDir, META).relayUrl ?? defaultRelay;
}

/** Empty when there is none or it can't be read. */
function recordIn<Kept extends object>(dir: string, name: string): Partial<Kept> {
  const record = readJson(join(dir, name), null);
  return isRecord(record) ? (record as Partial<Kept>) : {};
}

function change<Kept extends object>(dir: string, name: string, act: (record: Partial<Kept>) => void): void {
  const file = join(dir, name);
  // A damaged one is set aside by the app at its start, which says so.
  if (existsSync(file) && !isRecord(readJson(file, null))) return;
  const record = recordIn<Kept>(dir, name);
  const before = JSON.stringify(record);
  act(record);
  if (JSON.stringify(record) !== before) replaceRecord(file, record);
}

function pick<Kept extends object>(from: Kept, fields: readonly (keyof Kept)[]): Partial<Kept> {
  return Object.fromEntries(fields.map((field) => [field, from[field]])) as Partial<Kept>;
}
