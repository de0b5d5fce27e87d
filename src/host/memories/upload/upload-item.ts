// One memory on its way to the family: found where the run saw it, known by its bytes, and uploaded.

import { open } from 'node:fs/promises';
import { embeddedTakenMs } from '../../archive/taken-date';
import { _icVideoVerdict } from '../../runs/media-sizes';
import { _srClaim } from './claims';
import { mediaId, sha256File } from './content-id';
import { hold, type ItemCall, workFile } from './item-call';
import { fileOf, findSource } from './item-source';
import { landMedia } from './land-media';
import type { ItemUpload, Passing, Stopped } from '../tools/pass-tools';
import { hasLanded, type SnapItem, type SnapRun } from '../tools/records';
import { utcDay } from '../export/row-index';
import { SNIFF_BYTES, sniffMedia } from './sniff';
import { whyFailed } from './upload-failure';

/** The memory has landed afterwards, or is held, or a repeat. Answers why the whole pass must stop, if it must. */
export async function _srItem(
  passing: Passing,
  run: SnapRun,
  item: SnapItem,
  upload: ItemUpload,
): Promise<Stopped | null> {
  const call: ItemCall = { passing, run, item, upload, claims: [], made: [] };
  try {
    return await _srItemRun(call);
  } catch (error) {
    const failed = whyFailed(error);
    return 'stop' in failed ? failed : hold(call, failed.hold);
  } finally {
    for (const file of call.made) passing._srRemoveOwned(file);
    for (const claim of call.claims) claim.release();
  }
}

async function _srItemRun(call: ItemCall): Promise<Stopped | null> {
  const { passing, run, item, upload, claims } = call;
  const { _srWrite, _srSentAnywhere } = passing;
  const { seen, readers, timings } = upload;
  const { i, snapId } = item;
  if (hasLanded(item)) return null;

  await _srClaim(seen, 'snap', snapId, claims, timings);
  const known = seen.snap.get(snapId) ?? _srSentAnywhere(null, snapId, run.account);
  if (known !== null) return repeats(call, { reason: 'same-memory', dupOf: known });

  const from = performance.now();
  const source = findSource(run, readers, item);
  if (typeof source === 'string') return hold(call, source);
  const { path, sha = await sha256File(path) } = await fileOf(source, () => workFile(call, `.${item.ext}`));
  const isMedia = sniffMedia(await headOf(path), item.type);
  if (timings) timings.hash = performance.now() - from;
  if (!isMedia) return hold(call, 'not-media');

  const id = mediaId(passing.namespace, sha);
  await _srClaim(seen, 'id', id, claims, timings);
  const twin = seen.id.get(id) ?? _srSentAnywhere(id, null, run.account);
  if (twin !== null) return repeats(call, { reason: 'same-content', dupOf: twin, id });
  // What landed under another id is none of this one's.
  if (item.id !== id) _srWrite(run, { i, p: { id, sha, ...(item.id !== null && { tiers: {} }) } });
  if (item.kind === 'video' && _icVideoVerdict(item.size) === 'too-big') return hold(call, 'too-big');
  takeOwnTime(call, path);

  const stopped = await landMedia(call, path, id);
  if (hasLanded(item)) {
    seen.id.set(id, i);
    seen.snap.set(snapId, i);
  }
  return stopped;
}

/** The family has it already, or gets it from another place of this export. */
function repeats(
  { passing, run, item }: ItemCall,
  p: Pick<SnapItem, 'reason' | 'dupOf'> & { id?: string },
): null {
  passing._srWrite(run, { i: item.i, p: { st: 'dup', ...p } });
  return null;
}

/** Where only the day is known, the file itself may know more. */
function takeOwnTime({ passing, run, item }: ItemCall, path: string): void {
  if (item.tsSrc !== 'day') return;
  const ts = embeddedTakenMs(path, passing.now);
  if (ts !== null && utcDay(ts) === item.fileDate)
    passing._srWrite(run, { i: item.i, p: { ts, tsSrc: 'media' } });
}

async function headOf(path: string): Promise<Uint8Array> {
  const file = await open(path);
  try {
    const { buffer, bytesRead } = await file.read(Buffer.alloc(SNIFF_BYTES), 0, SNIFF_BYTES, 0);
    return buffer.subarray(0, bytesRead);
  } finally {
    await file.close();
  }
}
