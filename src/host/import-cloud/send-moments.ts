// Tells the phones of what has landed: small moments that name their media, many to an envelope.

import { basename } from 'node:path';
import type { Moment } from '../../shared/document/index';
import type { MediaContext } from '../relay/media/context';
import { _archiveLeanMoment } from '../relay/media/lean-moment';
import type { OutboxFile } from '../relay/media/outbox-file';
import type { Stop } from '../runs/answers';
import { inEnvelopes, postOps } from '../runs/post-moments';
import { hasLanded } from './run-record';
import { _icEvidence, keepsOf, type Timeline } from './timeline';
import { _icFolderVis, folderIcon, readerOf, type Lane } from './folder-plan';
import type { ImportRun, KnownItem } from './run-record';
import type { ImportCloudRuns } from './runs';

export interface Posting {
  ctx: MediaContext;
  run: ImportRun;
  runs: ImportCloudRuns;
  dataDir: string;
  lane: Lane;
  timeline: () => Timeline;
  outboxFile: Pick<OutboxFile, '_archiveQueueDel'>;
}

/** Items that landed. Answers why the run has to stop, if it has. */
export async function _icSendMoments(
  posting: Posting,
  batch: readonly KnownItem[],
): Promise<Stop | 'admin-only-folder' | undefined> {
  const { run, runs, lane } = posting;
  const ready = batch.filter(hasLanded);
  if (!ready.length) return undefined;
  if (wasClosed(posting)) return 'admin-only-folder';
  const stop = lane.create && (await tellFolder(posting));
  if (stop) return stop;
  return inEnvelopes(
    ready,
    (group) => sendGroup(posting, group),
    (item) => runs._icHold(run, item, 'too-large'),
  );
}

async function tellFolder(posting: Posting): Promise<Stop | undefined> {
  const { ctx, run, runs, lane } = posting;
  // Another part of the export may have told them. A second word would undo what the admin says of it meanwhile.
  const parts = runs
    ._icLoadAll()
    .filter(({ folder, account }) => folder.id === run.folder.id && account === run.account);
  if (parts.some(({ folderSent }) => folderSent)) return undefined;
  // Perhaps only the answer to it was lost, and the admin has closed the folder since. A new one is open without a word.
  const mayBeKnown = lane.vis === 'family' && parts.some(({ folderOffered }) => folderOffered);
  runs._icWrite(run, { r: { folderOffered: true } });
  const stop = await postOps(ctx, [folderCreate(posting, mayBeKnown)], lane.priv);
  if (stop) return stop === 'too-large' ? 'interrupted' : stop;
  runs._icWrite(run, { r: { folderSent: ctx.now() } });
  return undefined;
}

async function sendGroup(
  posting: Posting,
  group: readonly KnownItem[],
): Promise<Stop | 'admin-only-folder' | 'too-large' | undefined> {
  const { ctx, run, runs, lane, outboxFile } = posting;
  // Hours may have passed since the run began, and a parent has moved, hidden or closed something.
  if (wasClosed(posting)) return 'admin-only-folder';
  const timeline = posting.timeline();
  const keeps = keepsOf(posting.dataDir, readerOf(ctx));
  for (const item of group.filter(hasLanded)) {
    const reason = _icEvidence(runs, run, item, timeline, keeps);
    if (reason) runs._icHold(run, item, reason);
  }
  const items = group.filter(hasLanded);
  if (!items.length) return undefined;

  const ids = items.map(({ id }) => id);
  runs._icWrite(run, { i: ids.map((id) => run.at.get(id)!), p: { offered: true } });
  const moments = items.map((item) => momentOf(item, run, timeline.get(item.id), ctx.now));
  const stop = await postOps(ctx, moments, lane.priv);
  if (stop) return stop;
  // Deleted here while they were on their way: the phones have them now.
  for (const { id, reason } of items) if (reason === 'deleted-on-mac') outboxFile._archiveQueueDel(id);
  const at = ctx.now();
  runs._icWrite(run, { s: Object.fromEntries(ids.map((id) => [id, at])) });
  return undefined;
}

/** The admin keeps the folder to themselves now, and this computer's lane leads to both parents. */
function wasClosed({ lane, dataDir, run }: Posting): boolean {
  return !lane.priv && _icFolderVis(dataDir, run.folder.id) !== 'family';
}

function folderCreate({ run, ctx, lane, dataDir }: Posting, mayBeKnown: boolean) {
  const { id, name } = run.folder;
  const visibility = !mayBeKnown && { visibility: lane.vis };
  const folder = { id, name, icon: folderIcon(dataDir, id), ...visibility };
  return { id: `impfolder-${run.runId}`, kind: 'folder-op', folder, ts: ctx.now() };
}

function momentOf(item: KnownItem, run: ImportRun, found: Moment | undefined, now: () => number): Moment {
  const { id, path, kind, n = 1, mime = '' } = item;
  const { addedAt, kidId, text, tags, type } = found ?? {};
  const known = {
    id,
    ts: isoTime(found?.ts, item.takenAt, now()),
    addedAt,
    kidId,
    text,
    tags,
    type: kind === 'video' ? kind : type || 'photo',
    folderId: run.folder.id,
    folderOnly: true,
  };
  const video = kind === 'video' ? { mediaId: id, n, name: basename(path), mime } : null;
  return _archiveLeanMoment(known, mime, { source: 'import', newsletterExclude: true }, video, now);
}

/** The first that is a time. */
function isoTime(...times: (string | number | null | undefined)[]): string {
  const dates = times.flatMap((time) => (time === undefined || time === null ? [] : new Date(time)));
  return dates.find((date) => !Number.isNaN(date.getTime()))!.toISOString();
}
