// What the download window brings and asks for: clicks with their links, the export's list of parts, and which part it is to
// press next. A signed link stays in memory; no line of the journal or the log holds one.

import type { Failure } from '../../shared/result';
import { _srNeedsClick } from './asking';
import { linkLifetime } from './tools/link-lifetime';
import { _srHostOf } from './tools/links';
import { _srMapOf } from './tools/live-state';
import { partLabel, partNumberOf } from './export/names';
import { isStreamPart, type SnapRun, type StreamPart } from './tools/records';
import type { RunLoop } from './run-loop';
import { isAllTried, noteDownload } from './stream/in-vain';
import { letRest } from './stream/resting';
import { _srHeadOf, _srNextPart, _srResumeRoom } from './stream/part-queue';
import { SR_PRESS_TIMES, SR_RESUME_REASONS } from './tools/tuning';
import type { CaughtDownload, WantedPart } from './window/engine-side';
import { _srGB, _srSizeOf } from './tools/words';

type Verdict = 'starting' | 'queued' | 'already';

export interface Clicked {
  ok: true;
  pt: number;
  num: number | null;
  label: string;
  verdict: Verdict;
  st: StreamPart['st'];
}

/** The part whose "Download" the window should press now. */
export function _srAutoWant(loop: RunLoop, runId: string): WantedPart | null {
  const run = windowRun(loop, runId);
  if (!run || ['done', 'held', 'paused'].includes(run.state) || loop.pauseRequest(runId)) return null;
  const head = _srHeadOf(loop, run);
  if (!head?.auto || !head.label) return null;
  const part = run.parts[head.pt] as StreamPart;
  return {
    label: head.label,
    n: head.n,
    reason: head.reason ?? head.st,
    recent: part.pressTimes?.slice(-SR_PRESS_TIMES) ?? [],
  };
}

/** The signed-in page lists the parts of its exports. Those of one are taken: the run's own, or the newest. */
export function _srAutoListed(
  loop: RunLoop,
  runId: string,
  rows: readonly { name: string; sizeText: string | null }[],
): { ok: boolean; added: number } {
  const run = windowRun(loop, runId);
  if (!run || run.state === 'done' || run.state === 'held') return { ok: false, added: 0 };
  const idsOf = (names: readonly string[]) => names.flatMap((name) => exportIdOf(name) ?? []);
  const own = idsOf(run.parts.filter(isStreamPart).map(({ label }) => label));
  const wanted = run.parts.length > 0 ? own[0] : newest(idsOf(rows.map(({ name }) => name)));
  const kept = rows.filter(({ name }) => wanted !== undefined && exportIdOf(name) === wanted);
  let added = 0;
  for (const { name, sizeText } of kept) {
    const [label, num] = [partLabel(name), partNumberOf(name)];
    const known = partOf(run, label);
    const listing = { listed: true, listedAt: loop.now() };
    // A parent may have been faster than the look at the page.
    if (known && !known.listed) loop._srWrite(run, { pt: known.pt, pp: listing });
    if (!label || num === null || known) continue;
    addPart(loop, run, {
      label,
      num,
      st: 'needs-click',
      reason: 'not-yet',
      total: _srSizeOf(sizeText ?? ''),
      clicks: 0,
      presses: 0,
      ...listing,
    });
    added++;
  }
  if (added > 0) {
    loop._srLog(`signed in: the export lists ${kept.length} part(s) — ${added} new, each fetched in turn`);
    loop._srCompact(run);
    loop._srProgress(run);
  }
  return { ok: true, added };
}

export function _srAutoPressed(loop: RunLoop, runId: string, label: string): void {
  const run = loop._srLoad(runId);
  const part = run && partOf(run, label);
  if (!part) return;
  const { pt, num, reason = null, presses = 0, pressTimes = [] } = part;
  if (SR_RESUME_REASONS.has(reason)) {
    const resume = _srResumeRoom(loop, run, part);
    const [room, need] = [Math.max(0, resume.room), resume.need];
    loop._srLog(
      `part ${num ?? '?'}: pressed again after it was ${reason} — room ${_srGB(room)}, needs ${_srGB(need)} (bytes ${room}/${need})`,
    );
  }
  const pressedAt = loop.now();
  const times = [...pressTimes, pressedAt].slice(-SR_PRESS_TIMES);
  loop._srWrite(run, { pt, pp: { presses: presses + 1, pressedAt, pressTimes: times } });
}

/** A press of the window led to a link that brings no part. */
export function _srAutoRefused(loop: RunLoop, runId: string, label: string): void {
  const run = loop._srLoad(runId);
  const part = run && partOf(run, label);
  if (!part) return;
  noteDownload(loop, run, part, false);
  _srNeedsClick(loop, run, part.pt, 'expired-link');
  // Nothing else will come that the landed memories could wait for.
  if (isAllTried(run)) loop._srKick(runId);
}

/** The service's page was too busy for a press of the window. */
export function _srAutoBusy(loop: RunLoop, runId: string, label: string): void {
  const run = loop._srLoad(runId);
  const part = run && partOf(run, label);
  if (!part) return;
  if (letRest(loop, run, part, 'its page is busy')) loop._srProgress(run);
  else _srAutoRefused(loop, runId, label);
}

/** A part was clicked, by a parent or by the window. Of two clicks in one instant only one hears "starting". */
export function _srClick(
  loop: RunLoop,
  runId: string,
  { name, url, total, chain }: Pick<CaughtDownload, 'name' | 'url' | 'total' | 'chain'>,
): Clicked | Failure {
  const run = windowRun(loop, runId);
  if (!run) return { ok: false, error: 'no such stream run' };
  if (!url) return { ok: false, error: 'no link' };
  const label = partLabel(name);
  const links = _srMapOf(loop._srUrls, runId, () => new Map<number, string>());
  const known = partOf(run, label);
  const isInLine = known?.st === 'queued' && links.has(known.pt);
  const isWanted = !known || (!isInLine && ['needs-click', 'error', 'queued'].includes(known.st));
  const part = known ?? addPart(loop, run, { label, num: partNumberOf(name), st: 'queued', clicks: 0 });
  const { pt, num } = part;
  // One that waits for its turn takes the link that lives longer.
  if (isWanted || isInLine) links.set(pt, url);
  if (isWanted) {
    // A fresh link is tried at once.
    const rest = loop._srRests.get(runId)?.get(pt);
    if (rest) rest.until = 0;
    const size = total > 0 ? total : part.total;
    const clickedAt = known ? part.clickedAt : loop.now();
    const pp = { st: 'queued', reason: null, total: size, clicks: part.clicks + 1, clickedAt } as const;
    loop._srWrite(run, { pt, pp });
  }
  const verdict = !isWanted ? 'already' : startsNow(loop, run, pt) ? 'starting' : 'queued';
  if (isWanted) loop._srCompact(run);

  const hops = chain.length > 0 ? chain : [url];
  if (isWanted || isInLine) _srMapOf(loop._srChains, runId, () => new Map()).set(pt, hops);
  if (isWanted) _srMapOf(loop._srUrlAt, runId, () => new Map()).set(pt, loop.now());
  loop._srLog(
    `part ${num ?? '?'} clicked (${verdict}): hosts [${hops.map(_srHostOf).join(' → ')}]; ${lifeOf(url, loop.now())}`,
  );
  if (isWanted) {
    const hooks = loop._srHooks.get(runId);
    if (hooks) hooks.wakeProducer();
    else loop._srKick(runId);
    loop._srProgress(run);
  }
  return { ok: true, pt, num, label, verdict, st: part.st };
}

/** Gives the turn to the part that comes next, if nobody has it. */
function startsNow(loop: RunLoop, run: SnapRun, pt: number): boolean {
  const { runId, state, parts } = run;
  const rests = state === 'paused' || state === 'held' || loop.pauseRequest(runId) !== null;
  if (rests || parts.some(({ st }) => st === 'streaming')) return false;
  const next = _srNextPart(loop, run);
  if (!next || loop._srSlot.has(runId)) return false;
  loop._srSlot.set(runId, next.pt);
  return next.pt === pt;
}

function lifeOf(url: string, now: number): string {
  const life = linkLifetime(url, now);
  return life
    ? `link lives ${life.lifeS ?? '?'} s, ${life.leftS} s left at the click (${life.basis})`
    : 'link states no expiry';
}

function windowRun({ _srLoad }: Pick<RunLoop, '_srLoad'>, runId: string): SnapRun | null {
  const run = _srLoad(runId);
  return run?.source === 'window' && run.mode === 'stream' ? run : null;
}

function partOf({ parts }: SnapRun, label: string): StreamPart | undefined {
  return parts.filter(isStreamPart).find((part) => part.label === label);
}

function addPart(
  { _srWrite }: RunLoop,
  run: SnapRun,
  known: Pick<StreamPart, 'label' | 'num' | 'st' | 'clicks'> & Partial<StreamPart>,
): StreamPart {
  const pt = run.parts.length;
  _srWrite(run, { addPt: { pt, kind: 'stream', path: null, total: 0, received: 0, ...known } });
  return run.parts[pt] as StreamPart;
}

/** The time of an export stands in the names of its parts. */
function exportIdOf(name: string): string | undefined {
  return /^mydata~(\d+)/.exec(name)?.[1];
}

/** Longer ids are later ones. */
function newest(ids: readonly string[]): string | undefined {
  return ids.toSorted((a, b) => a.length - b.length || (a < b ? -1 : 1)).at(-1);
}
