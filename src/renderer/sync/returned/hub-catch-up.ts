// What the family's leading phone publishes, for the other parent's computer, the family's archive and one that came out of a
// backup. Some of it never reaches their mailbox: a folder that was the admin's own when it was made and was shared later, and
// what lies in it. What this computer lacks comes in as ops like all others, but is no news to anybody.

import type { FamilyDocument } from '../../../shared/document';
import { BUILT_IN_PLACES } from '../../../shared/leaving';
import {
  asId,
  asText,
  asTime,
  isRecord,
  listIn,
  put,
  type Fields,
} from '../../../shared/ops-reducer/foreign';
import { wellFormed } from '../../../shared/well-formed';
import { call } from '../../core/hooks';
import { state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { toSave } from '../../core/records/to-save';
import { isAdmins, isUnheardByPhones } from '../../sharing/author';
import { keepsArchive } from '../../sharing/stays-here';
import type { Arrivals } from '../arrivals';
import { accountsSeen } from '../status';

export interface CatchUp {
  ops: Fields[];
  /** What the co-parent had and no longer may have. */
  dropFolders: string[];
  dropMoments: string[];
}

/**
 * How often to look whether a phone leads by now. While a computer writes the snapshot there is nothing in it to catch up from,
 * and it would be read whole after every change in the family. In another account this computer looks at once.
 */
const LOOK_AGAIN = 3_600_000;

let looked = { at: 0, accountsSeen: 0 };
let hasForced = false;
/** The projection that was taken last; the relay hears that it was seen once all of it is saved. */
let _hubCatchUpTag = '';

export async function _hubCatchUp(arrivals: Arrivals): Promise<Fields[]> {
  if (!state.config.isCoParent && !keepsArchive() && !(isOfBackup() && isUnheardByPhones())) return [];
  const isKnown = Math.abs(Date.now() - looked.at) < LOOK_AGAIN && looked.accountsSeen === accountsSeen;
  if (isKnown) return [];
  // What was lost here is in one that was seen already.
  const force = state.config._lostRecords === 'gone' && !hasForced;
  const answer = await kinhaven.relay.hubSnapshot(force ? { force } : {}).catch(() => null);
  if (!answer?.ok) return [];
  hasForced ||= force;
  _sync.phoneLeads = answer.changed || !(answer.none || answer.notHub);
  if (!answer.changed && answer.notHub) looked = { at: Date.now(), accountsSeen };
  if (!answer.changed || !answer.snap) return [];
  const plan = _hubCatchUpPlan(answer.snap, state);
  drop(plan, arrivals);
  if (isOfBackup()) {
    // The phones have them, and needn't hear of them from here.
    for (const { kind, id } of plan.ops) if (!kind) put((state.config._fromPhones ??= {}), asId(id), true);
    toSave('config');
  }
  _hubCatchUpTag = answer.tag;
  return plan.ops.map(wellFormed);
}

/** Whether this computer of hers came out of a backup: a phone may lead since that was made. */
function isOfBackup(): boolean {
  return !!_sync.relay.replaces && isAdmins();
}

/** To call once everything is saved. */
export function hubCatchUpSaved(): void {
  const tag = _hubCatchUpTag;
  _hubCatchUpTag = '';
  if (tag) void kinhaven.relay.hubSnapshotSeen(tag).catch(() => undefined);
}

/** Only adds, but for what the projection itself takes back. */
export function _hubCatchUpPlan(
  projection: Fields | null | undefined,
  document: Pick<FamilyDocument, 'config' | 'events'> | null | undefined,
): CatchUp {
  const plan: CatchUp = { ops: [], dropFolders: [], dropMoments: [] };
  if (projection?.cp !== 1 || !document) return plan;
  const { config, events } = document;
  const known = new Set(config.folders?.map(({ id }) => id));
  const held = new Set(events.map(({ id }) => id));
  const [deadFolders, deadMoments] = [config.deletedFolders ?? {}, config.deletedMoments ?? {}];
  // They are about the co-parent. The family's own computers keep what they have.
  const [withdrawnFolders, withdrawn] =
    keepsArchive() || isOfBackup()
      ? [new Set<string>(), new Set<string>()]
      : [idsIn(projection, 'withdrawnFolders'), idsIn(projection, 'withdrawn')];
  plan.dropFolders = [...withdrawnFolders].filter((id) => known.has(id) && !BUILT_IN_PLACES.has(id));
  plan.dropMoments = [...withdrawn].filter((id) => held.has(id));

  const listed = new Set<string>();
  for (const folder of listIn(projection, 'folders').filter(isRecord)) {
    const id = asId(folder.id);
    if (!id) continue;
    listed.add(id);
    const isSettled = BUILT_IN_PLACES.has(id) || known.has(id) || Object.hasOwn(deadFolders, id);
    if (!isSettled && !withdrawnFolders.has(id) && folder.reach !== 'local')
      plan.ops.push(folderOp(id, folder));
  }
  for (const row of listIn(projection, 'timeline').filter(isRecord)) {
    const id = asId(row.id);
    if (!id || held.has(id) || Object.hasOwn(deadMoments, id) || withdrawn.has(id)) continue;
    const folderId = asId(row.folderId);
    if (withdrawnFolders.has(folderId) || Object.hasOwn(deadFolders, folderId)) continue;
    // A folder that nobody lists is no home here.
    if (folderId && !BUILT_IN_PLACES.has(folderId) && !known.has(folderId) && !listed.has(folderId)) continue;
    plan.ops.push(momentOf(id, folderId, row));
  }
  return plan;
}

/** Without a tombstone: what is shared again comes back by the same road. Files stay on disk. */
function drop({ dropFolders, dropMoments }: CatchUp, arrivals: Arrivals): void {
  if (!dropFolders.length && !dropMoments.length) return;
  const { config } = state;
  const [folders, moments] = [new Set(dropFolders), new Set(dropMoments)];
  config.folders = config.folders?.filter(({ id }) => !folders.has(id));
  for (const id of folders) {
    delete config.folderVisibility?.[id];
    delete config.folderReach?.[id];
  }
  state.events = state.events.filter(({ id, folderId }) => !moments.has(id) && !folders.has(folderId ?? ''));
  for (const id of folders) call('folderRemoved', id);
  arrivals.events = arrivals.settings = true;
  toSave('events', 'config');
}

function folderOp(id: string, { name, icon, cp }: Fields): Fields {
  const folder = { id, name: asText(name) || 'Folder', icon: asText(icon) || '📁', visibility: 'family' };
  return { kind: 'folder-op', _role: roleOf(cp), folder };
}

export function momentOf(id: string, folderId: string, row: Fields): Fields {
  const { snap } = row;
  return {
    id,
    ts: row.ts || 0,
    type: asText(row.type) || 'note',
    title: asText(row.title),
    text: asText(row.caption),
    kidId: row.kidId || null,
    folderId: folderId || null,
    _role: roleOf(row.cp),
    ...(row.kidName ? { kidName: row.kidName } : {}),
    // The bytes come with the phones' media.
    ...(row.hasPhoto ? { photo: 1 } : {}),
    ...(row.hasVideo ? { _videoPending: true } : {}),
    ...(asTime(row.addedAt) ? { addedAt: row.addedAt } : {}),
    ...(row.folderOnly ? { folderOnly: true } : {}),
    ...(row.pe ? { photoEdited: true } : {}),
    ...(asTime(row.peAt) ? { photoEditedAt: row.peAt } : {}),
    ...(row.dt ? { dest: 'timeline' } : {}),
    ...(row.imported ? { source: 'import' } : {}),
    ...(snap ? { imp: 'snapchat' } : {}),
    ...(snap && row.ov ? { ov: 1 } : {}),
    ...(snap && asText(row.tsSrc) ? { tsSrc: row.tsSrc } : {}),
    ...(row.nl === 'out' ? { newsletterExclude: true } : {}),
    ...(row.nl === 'sent' ? { newsletterPublished: true } : {}),
  };
}

function roleOf(madeByCoParent: unknown): 'admin' | 'coparent' {
  return madeByCoParent ? 'coparent' : 'admin';
}

function idsIn(projection: Fields, key: string): Set<string> {
  return new Set(listIn(projection, key).filter((id): id is string => typeof id === 'string' && id !== ''));
}
