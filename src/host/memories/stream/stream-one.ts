// Reads one part of an export from its link to its last entry, and says how that ended. It never throws.

import { readZipStream, type StreamEntry } from '../../imports/zip/snap-stream';
import { quietly } from '../../core/quietly';
import { _srNeedsClick } from '../asking';
import { _srBufWake } from '../tools/live-state';
import type { StreamPart } from '../tools/records';
import { _srCapFor, type PartCap } from '../tools/room';
import { _srAbortErr } from '../tools/stream-error';
import { SR_HEADROOM, SR_LOW_FREE } from '../tools/tuning';
import { isDiskFull } from '../upload/upload-failure';
import { _srGB, _srHdr } from '../tools/words';
import { _srMeter } from './meter';
import { noteDownload } from './in-vain';
import { contentRange, openPart, type OpenPart, windowOf } from './open-part';
import { called, type Pass, sometimes, stopForHeld } from './pass-state';
import { _srPump, type Pump } from './pump';
import { letRest, mayPass } from './resting';
import type { EntryRecord } from './resume-point';
import { takeEntry } from './take-entry';
import { tailReplay } from './tail-files';

const PROGRESS_MS = 500;

/** How far a read has got, for whoever must say why it ended. */
interface Reading {
  /** The byte from which on the network is to prove that it fits to the tail; null once it has. */
  stitch: number | null;
  last: EntryRecord | null;
  /** The byte up to which the part had come before. */
  reach: number;
}

/** `viaHop`: its link is gone, and is asked for again where the click began. */
export async function streamOne(pass: Pass, part: StreamPart, viaHop: boolean): Promise<void> {
  const { passing, run, tails, resume } = pass;
  const { _srWrite, _srSlot, _srProgress, now } = passing;
  const { pt } = part;
  const before = part.reason && !mayPass(part.reason) ? part.reason : 'expired-link';
  const reading: Reading = { stitch: null, last: null, reach: tails.reachOf(part) };
  const abort = new AbortController();
  let pump: Pump | null = null;
  try {
    if (_srSlot.get(run.runId) === pt) _srSlot.delete(run.runId);
    _srWrite(run, { pt, pp: { st: 'streaming', reason: null, received: 0, startedAt: now() } });
    _srProgress(run);
    pass.abort = () => abort.abort();
    windowOf(passing.snapWindow());
    const opened = await openPart(
      { passing, run, tails, startOf: resume.startOf, signal: abort.signal, isStopped: pass.isStopped },
      part,
      viaHop,
      before,
    );
    if ('exp' in opened) {
      if (pass.isStopped()) throw _srAbortErr();
      return refused(pass, part, reading, opened.exp);
    }
    passing._srRests.get(run.runId)?.delete(pt);
    takeSize(pass, part, opened);
    pump = pumpOf(pass, part, opened);
    await readEntries(pass, part, opened, pump, reading);
    await readRest(pass, part, pump);
    finish(pass, part);
  } catch (error) {
    quietly(() => giveUp(pass, part, reading, error));
  } finally {
    pass.abort = null;
    abort.abort();
    pump?.drop();
    tails.tailClose(pt);
    quietly(() => resume.persistResume(part));
  }
}

/** How much may lie on the disk while this part comes down. */
export function setCap(
  { passing, run, buffer }: Pick<Pass, 'passing' | 'run' | 'buffer'>,
  part: StreamPart,
  total: number,
  free: number | null,
): PartCap {
  const decided = _srCapFor(passing, total, free, buffer.bytes);
  const { cap, mode: capMode } = decided;
  Object.assign(buffer, { cap, capMode, capMax: Math.max(buffer.capMax, cap) });
  if (part.cap !== cap || part.capMode !== capMode)
    passing._srWrite(run, { pt: part.pt, pp: { cap, capMode } });
  const size = total > 0 ? `part ${_srGB(total)}` : 'size unknown';
  passing._srLog(
    `${called(part)}: ${capMode === 'full' ? 'full speed' : 'slow and steady'} — cap ${_srGB(cap)} (${size}, ${free === null ? 'free ?' : `${_srGB(free)} free`})`,
  );
  _srBufWake(buffer);
  return decided;
}

/** What the answer says of the part's size is exact; a list or a click may have rounded it. */
function takeSize(pass: Pass, part: StreamPart, { answer }: OpenPart): void {
  const { passing, run, buffer } = pass;
  const length = answer.status === 200 ? Number(_srHdr(answer.headers, 'content-length')) : 0;
  const total = contentRange(answer)?.total ?? length;
  if (!(total > 0) || total === part.total) return;
  const wasKnown = part.total > 0;
  passing._srWrite(run, { pt: part.pt, pp: { total } });
  if (!wasKnown && buffer.capMode !== 'full') setCap(pass, part, total, passing._srFreeBytes());
}

function pumpOf(pass: Pass, part: StreamPart, { body, from, tail }: OpenPart): Pump {
  const { passing, run, buffer, tails } = pass;
  const tell = sometimes(PROGRESS_MS, () => passing._srProgress(run));
  tails.tailOpen(part, from, part.total, tail);
  const network = tails.tailTap(part, body);
  part.received = from;
  const metered = _srMeter(passing, tail ? tailReplay(tail, from, network) : network, (bytes) => {
    part.received += bytes;
    tell();
  });
  return _srPump(passing, metered, buffer);
}

async function readEntries(
  pass: Pass,
  part: StreamPart,
  { from, tail }: OpenPart,
  pump: Pump,
  reading: Reading,
): Promise<void> {
  const { resume, tails, queue, running, cooling } = pass;
  reading.stitch = tail?.end ?? null;
  const spooling = {
    stopped: pass.isStopped,
    others: () => queue.hasMain() || running.size > 0 || cooling.length > 0,
    trickle: pump.trickle,
    shedTails: tails.shedTails,
    blocked: () => stopForHeld(pass),
  };
  let last: StreamEntry | null = null;
  const close = (end: number | null) => {
    if (reading.last) reading.last.end = end;
    resume.persistResume(part);
  };
  for await (const entry of readZipStream(pump, { base: from })) {
    close(entry.offset);
    if (reading.stitch !== null && entry.offset >= reading.stitch) reading.stitch = null;
    tails.tailRoll(part);
    reading.last = resume.begin(part.pt, entry.offset);
    last = entry;
    if (pass.isStopped()) throw _srAbortErr();
    const isStitched = reading.stitch !== null;
    await takeEntry(pass, entry, reading.last, { part, isStitched, spooling });
  }
  close(last?.endOffset ?? null);
}

/** The directory at the end: the transfer is to close before that of the next part opens. */
async function readRest({ passing, isStopped }: Pass, part: StreamPart, pump: Pump): Promise<void> {
  try {
    for await (const _ of pump);
  } catch {
    if (isStopped()) throw _srAbortErr();
    passing._srLog(`${called(part)}: cut off in its directory — every entry was read`);
  }
}

function finish({ passing, run, tails, flush, consumer }: Pass, part: StreamPart): void {
  const { pt, received } = part;
  passing._srUrls.get(run.runId)?.delete(pt);
  noteDownload(passing, run, part, true);
  passing._srWrite(run, { pt, pp: { st: 'done', reason: null, received, doneAt: passing.now() } });
  tails.dropTail(part);
  flush.isSoon = true;
  consumer.wake();
  passing._srProgress(run);
}

/** A join that fails says nothing against the part. */
const OF_JOIN = new Set([
  'STITCH_BAD',
  'CRC_MISMATCH',
  'SIZE_MISMATCH',
  'BAD_LOCAL',
  'UNSKIPPABLE',
  'ZIP_RANGE',
  'NOT_ZIP',
  'ENTRY_STATE',
]);
const UNREADABLE = new Set([
  'BAD_LOCAL',
  'UNSKIPPABLE',
  'ZIP_RANGE',
  'JSON_TOO_LARGE',
  'ABANDONED',
  'ENTRY_STATE',
]);

/** Whoever is asked for a part next is asked with this download in mind. */
function noteFailure({ passing, run, tails }: Pass, part: StreamPart, { reach }: Reading): void {
  noteDownload(passing, run, part, tails.reachOf(part) > reach);
}

function refused(pass: Pass, part: StreamPart, reading: Reading, reason: string): void {
  const { passing, run } = pass;
  const { pt } = part;
  const links = passing._srUrls.get(run.runId);
  if (!mayPass(reason)) return needsClick(pass, part, reading, reason);
  if (letRest(passing, run, part, reason)) {
    passing._srWrite(run, { pt, pp: { st: links?.has(pt) ? 'queued' : 'needs-click', reason } });
    return passing._srProgress(run);
  }
  links?.delete(pt);
  _srNeedsClick(passing, run, pt, reason);
}

function needsClick(pass: Pass, part: StreamPart, reading: Reading, reason: string): void {
  noteFailure(pass, part, reading);
  _srNeedsClick(pass.passing, pass.run, part.pt, reason);
}

function giveUp(pass: Pass, part: StreamPart, reading: Reading, error: unknown): void {
  const { passing, run, tails } = pass;
  const { pt, received } = part;
  // The reader's own refusal of a header that contradicts itself has no code.
  const code = error instanceof RangeError ? 'BAD_LOCAL' : ((error as NodeJS.ErrnoException).code ?? '');
  const queueAgain = (reason: string) =>
    passing._srWrite(run, { pt, pp: { st: 'queued', reason, received } });
  const forgetLink = () => passing._srUrls.get(run.runId)?.delete(pt);

  if (isDiskFull(error)) {
    const disk = {
      free: passing._srFreeBytes() ?? 0,
      need: SR_LOW_FREE + SR_HEADROOM,
      at: passing.now(),
      part: pt,
    };
    pass.stop({ stop: 'no-disk-space' });
    quietly(() => passing._srWrite(run, { r: { disk } }));
    return queueAgain('no-disk-space');
  }
  if (pass.isStopped()) return queueAgain('paused');
  if (code === 'NO_SESSION') return _srNeedsClick(passing, run, pt, 'window-closed');
  forgetLink();
  if (reading.stitch !== null && OF_JOIN.has(code)) {
    passing._srLog(
      `${called(part)}: the resume inside an entry failed its check (${code}) — the tail is dropped; it resumes from the entry's header`,
    );
    tails.dropTail(part);
    return needsClick(pass, part, reading, 'dropped');
  }
  if (code === 'NOT_ZIP' || UNREADABLE.has(code)) {
    const reason = code === 'NOT_ZIP' ? 'not-zip' : 'unreadable';
    noteFailure(pass, part, reading);
    passing._srWrite(run, { pt, pp: { st: 'error', reason } });
    return passing._srProgress(run);
  }
  needsClick(pass, part, reading, code === 'STALLED' ? 'stalled' : 'dropped');
}
