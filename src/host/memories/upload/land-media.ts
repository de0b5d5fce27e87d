// The objects of one memory: the original, two smaller pictures and what was drawn over it. Each is written down as it lands,
// so that what broke off goes on there.

import { readFile } from 'node:fs/promises';
import { MEDIA_CHUNK } from '../../../shared/media-objects';
import { ZipError } from '../../imports/zip/snap-stream';
import { type MediaSource, mimeOf } from '../../relay/media/upload';
import { smallerPictures } from '../../runs/smaller-pictures';
import { tierKeys } from '../../runs/tier-keys';
import { hold, type ItemCall, workFile } from './item-call';
import { fileOf, findSource } from './item-source';
import type { Stopped } from '../tools/pass-tools';
import { _srPut } from './put-tier';
import { readCaption } from './read-caption';
import { isStreamPart, type Tier } from '../tools/records';

const JPEG = 'image/jpeg';

export async function landMedia(call: ItemCall, path: string, id: string): Promise<Stopped | null> {
  const { passing, run, item, upload } = call;
  const isVideo = item.kind === 'video';
  const mime = mimeOf(item.name, isVideo);
  const put = (tier: Tier, source: MediaSource | null | undefined, type: string) =>
    land(call, tier, tierKeys[tier](id), source, type);

  const overlay = await overlayFile(call);
  const cuts = await cutPictures(call, path);
  try {
    if (isVideo) {
      // A clip without a still is a black square on a phone: both are there before anything goes.
      const [px, tile] = [await cuts?.px, await cuts?.tile];
      if ((!px && !item.tiers.px) || (!tile && !item.tiers.tile)) return hold(call, 'no-poster');
      await put('tile', tile, JPEG);
      await put('px', px, JPEG);
    }
    await put('orig', { path }, mime);
    await put('px', await cuts?.px, JPEG);
    await put('tile', await cuts?.tile, JPEG);
  } finally {
    await Promise.all([cuts?.px, cuts?.tile]);
  }

  if (overlay) await put('ov', { path: overlay }, 'image/png');
  const stopped = item.tiers.ov ? null : await upload.attachOverlay?.();
  if (stopped) return stopped;
  const n = Math.max(1, Math.ceil(item.size / MEDIA_CHUNK));
  passing._srWrite(run, { i: item.i, p: { st: 'media', mime, ...(isVideo && { n }) } });
  return null;
}

/** A smaller picture that this computer can't make counts as landed: the phones do without. */
async function land(
  { passing, run, item, upload }: ItemCall,
  tier: Tier,
  key: string,
  source: MediaSource | null | undefined,
  mime: string,
): Promise<void> {
  if (item.tiers[tier]) return;
  const { ctx, _srWrite } = passing;
  if (source) await _srPut(ctx, upload.timings, tier, key, source, mime, upload.headers);
  ctx.check();
  const p = tier === 'ov' && item.ovMiss ? { ovMiss: null } : undefined;
  _srWrite(run, { i: item.i, t: { [tier]: true }, p });
}

/** They are cut while the original travels; of a clip from its still, where the system can make one. */
async function cutPictures(call: ItemCall, path: string) {
  const { passing, item, upload } = call;
  const { tiers, kind } = item;
  if (tiers.px && tiers.tile) return null;
  const from = performance.now();
  const still =
    kind === 'video' ? await passing.archive._makeVideoPoster(path, workFile(call, '.poster.jpg')) : path;
  const cuts = still ? smallerPictures(passing.archive, still, tiers) : null;
  const { timings } = upload;
  if (timings)
    void Promise.all([cuts?.px, cuts?.tile]).then(
      () => void (timings.gen = (timings.gen ?? 0) + performance.now() - from),
    );
  return cuts;
}

/** The file with the memory's overlay if that is still to go up, or its words to be read. Null when there is none. */
async function overlayFile(call: ItemCall): Promise<string | null> {
  const { passing, run, item, upload } = call;
  const { i, ov, tiers, cap } = item;
  const isDone = tiers.ov && (cap !== undefined || isStreamPart(run.parts[item.pt]));
  if (!ov || isDone) return null;
  const path = await fileOfOverlay();
  if (typeof path !== 'string') {
    if (item.ovMiss !== path.missing) passing._srWrite(run, { i, p: { ovMiss: path.missing } });
    return null;
  }
  await readCaption(passing, run, item, () => readFile(path), upload.timings);
  return path;

  async function fileOfOverlay(): Promise<string | { missing: string }> {
    const source = findSource(run, upload.readers, ov!);
    if (typeof source === 'string') return { missing: source };
    try {
      return (await fileOf(source, () => workFile(call, '-ov.png'))).path;
    } catch (error) {
      // The photo is whole all the same.
      if (error instanceof ZipError) return { missing: 'unreadable-entry' };
      throw error;
    }
  }
}
