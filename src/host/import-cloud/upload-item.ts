// One photo or clip on its way up: three objects, each written down as it lands, so that what broke off goes on there.

import { existsSync, statSync } from 'node:fs';
import type { Media } from '../archive/media';
import type { Pictures } from '../archive/pictures';
import type { Places } from '../archive/places';
import { MEDIA_CHUNK } from '../../shared/media-objects';
import type { MediaContext } from '../relay/media/context';
import { _putObject, mimeOf, UnreadableFile, type MediaSource } from '../relay/media/upload';
import { uploadFailure, type Failed } from '../runs/answers';
import { smallerPictures } from '../runs/smaller-pictures';
import { tierKeys } from '../runs/tier-keys';
import { findPoster } from './posters';
import { isQueued, type ImportRun, type KnownItem, type Tier } from './run-record';
import type { ImportCloudRuns } from './runs';
import type { Timeline } from './timeline';

export interface Uploading {
  ctx: MediaContext;
  run: ImportRun;
  runs: ImportCloudRuns;
  archive: Pick<Places, 'insideData'> &
    Pick<Pictures, 'decodeImage'> &
    Pick<Media, '_makeVideoPoster' | 'canMakePosters'>;
  timeline: () => Timeline;
  /** The smaller pictures of the next photo. */
  ahead?: { path: string; cuts: ReturnType<typeof smallerPictures> };
}

/** The item is "media" afterwards, or held. Answers why the whole run has to stop, if it has. */
export async function _icUploadItem(
  uploading: Uploading,
  item: KnownItem,
  next?: KnownItem,
): Promise<Extract<Failed, { stop: unknown }> | undefined> {
  const { run, runs } = uploading;
  const path = item.kind === 'video' ? item.path : photoNow(uploading, item);
  if (!isThere(uploading, path)) return runs._icHold(run, item, 'file-missing') as undefined;
  try {
    await (item.kind === 'video' ? uploadVideo(uploading, item) : uploadPhoto(uploading, item, path, next));
  } catch (error) {
    const failed = error instanceof UnreadableFile ? { hold: 'file-missing' as const } : uploadFailure(error);
    if ('stop' in failed) return failed;
    if (isQueued(item)) runs._icHold(run, item, failed.hold);
  }
  return undefined;
}

/** What is sent lies in the archive. The journal may have come out of a backup, and names what whoever had it wrote. */
function isThere({ archive }: Uploading, path: string): boolean {
  return archive.insideData(path) && existsSync(path);
}

/** As the parent sees it who sends it: it may have been edited since it came in. */
function photoNow({ archive, timeline }: Uploading, { id, path }: KnownItem): string {
  const { photo, photoEdited } = timeline().get(id) ?? {};
  return photoEdited && archive.insideData(photo) ? photo : path;
}

async function uploadPhoto(
  uploading: Uploading,
  item: KnownItem,
  path: string,
  next?: KnownItem,
): Promise<void> {
  const { archive, ahead } = uploading;
  const mime = mimeOf(path, false);
  // Cutting takes longer than sending: it goes on while this photo and the one before travel.
  const { px, tile } = ahead?.path === path ? ahead.cuts : smallerPictures(archive, path, item.tiers);
  delete uploading.ahead;
  if (next?.kind === 'photo') {
    const following = photoNow(uploading, next);
    if (isThere(uploading, following))
      uploading.ahead = { path: following, cuts: smallerPictures(archive, following, next.tiers) };
  }
  await land(uploading, item, 'orig', { path }, mime);
  await land(uploading, item, 'px', await px);
  await land(uploading, item, 'tile', await tile);
  finish(uploading, item, { mime });
}

async function uploadVideo(uploading: Uploading, item: KnownItem): Promise<void> {
  const { run, runs, archive, timeline } = uploading;
  const { path, tiers } = item;
  if (!tiers.tile || !tiers.px) {
    const poster = findPoster(archive, item, timeline()) ?? (await archive._makeVideoPoster(path));
    // A clip without a still is a black square on a phone: both are there before anything goes.
    const cuts = poster ? smallerPictures(archive, poster, tiers) : null;
    const [px, tile] = [await cuts?.px, await cuts?.tile];
    if ((!px && !tiers.px) || (!tile && !tiers.tile)) {
      if (isQueued(item)) runs._icHold(run, item, 'no-poster');
      return;
    }
    await land(uploading, item, 'tile', tile);
    await land(uploading, item, 'px', px);
  }
  const mime = mimeOf(path, true);
  await land(uploading, item, 'orig', { path }, mime);
  finish(uploading, item, { mime, n: Math.max(1, Math.ceil(statSync(path).size / MEDIA_CHUNK)) });
}

/** A smaller picture that this computer can't make counts as landed: the phones do without. */
async function land(
  { ctx, run, runs }: Uploading,
  item: KnownItem,
  tier: Tier,
  source: MediaSource | null | undefined,
  mime = 'image/jpeg',
): Promise<void> {
  // A parent may have deleted it while the one before was on its way.
  if (item.tiers[tier] || !isQueued(item)) return;
  const reserved: Record<string, string> = run.plan ? { 'x-import-run': run.plan.reserveId } : {};
  if (source) await _putObject(ctx, tierKeys[tier](item.id), source, mime, { 'x-private': '1', ...reserved });
  ctx.check();
  runs._icWrite(run, { i: run.at.get(item.id)!, t: { [tier]: true } });
  if (item.reason === 'deleted-on-mac') runs.noteOrphans(run, item);
}

function finish({ run, runs }: Uploading, item: KnownItem, media: Pick<KnownItem, 'mime' | 'n'>): void {
  if (isQueued(item)) runs._icWrite(run, { i: run.at.get(item.id)!, p: { st: 'media', ...media } });
}
