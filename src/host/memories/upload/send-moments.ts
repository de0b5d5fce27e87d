// Tells the family of the memories that have landed, each a moment in the run's one folder.

import { MEDIA_CHUNK } from '../../../shared/media-objects';
import type { Moment } from '../../../shared/document/index';
import { _archiveLeanMoment } from '../../relay/media/lean-moment';
import type { Stop } from '../../runs/answers';
import { inEnvelopes, postOps } from '../../runs/post-moments';
import { _srFolderProposed, SR_FOLDER_ICON } from './family-folder';
import { baseName } from '../export/names';
import type { Passing } from '../tools/pass-tools';
import { hasLanded, type SnapItem, type SnapRun } from '../tools/records';

type Sending = Pick<Passing, 'ctx' | 'now' | '_srWrite' | '_srHold' | '_srLoadAll'>;

/** Answers why the pass must stop, if it must. What wasn't taken stays landed, for another time. */
export async function _srSend(
  sending: Sending,
  run: SnapRun,
  batch: readonly SnapItem[],
): Promise<Stop | null> {
  const { ctx, now, _srWrite, _srHold } = sending;
  const ready = batch.filter(hasLanded);
  if (ready.length === 0) return null;
  if (run.folderSent === 0 && !_srFolderProposed(sending, run.folder.id, run.account)) {
    const stop = await postOps(ctx, [folderProposal(run, now())], true);
    if (stop) return stop === 'too-large' ? 'interrupted' : stop;
    _srWrite(run, { r: { folderSent: now() } });
  }
  const stop = await inEnvelopes(
    ready,
    (group) => sendTogether(sending, run, group),
    ({ i }) => _srHold(run, i, 'too-large'),
  );
  return stop ?? null;
}

async function sendTogether(
  { ctx, now, _srWrite }: Sending,
  run: SnapRun,
  group: readonly SnapItem[],
): Promise<Stop | 'too-large' | undefined> {
  // It may have been held while others were on their way.
  const items = group.filter(hasLanded);
  if (items.length === 0) return undefined;
  const stop = await postOps(
    ctx,
    items.map((item) => momentOf(item, run, now)),
    true,
  );
  if (stop) return stop;
  const at = now();
  _srWrite(run, {
    s: Object.fromEntries(items.map(({ id }) => [id!, at])),
    sn: Object.fromEntries(items.flatMap(({ snapId, id }) => (snapId ? [[snapId, id!]] : []))),
    done: items.map(({ i }) => i),
  });
  return undefined;
}

/** The admin alone sees it, until a parent opens it. */
function folderProposal({ runId, folder: { id, name } }: SnapRun, ts: number): object {
  const folder = { id, name, icon: SR_FOLDER_ICON, visibility: 'custom' };
  return { id: `snapfolder-${runId}`, kind: 'folder-op', folder, ts };
}

function momentOf(item: SnapItem, run: SnapRun, now: () => number): Moment {
  const { kind: type, cap: text, ts, mime = '', snapId, tsSrc, tiers } = item;
  const id = item.id!;
  const n = item.n ?? Math.max(1, Math.ceil(item.size / MEDIA_CHUNK));
  const extra = {
    source: 'import',
    newsletterExclude: true,
    imp: 'snapchat',
    snapId,
    tsSrc,
    ...(tiers.ov && { ov: 1 }),
  };
  return _archiveLeanMoment(
    { id, ts: new Date(ts ?? now()).toISOString(), type, text, folderId: run.folder.id, folderOnly: true },
    mime,
    extra,
    type === 'video' ? { mediaId: id, n, name: baseName(item.name), mime } : null,
    now,
  );
}
