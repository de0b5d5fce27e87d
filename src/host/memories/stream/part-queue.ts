// Which part of an export is read next, and which one is asked for. It is always a single one: a link lives for minutes, and
// a parent who is asked for one thing at a time knows what to do.

import type { QueueHead } from '../../../shared/bridge/snap-run';
import type { Engine } from '../tools/engine';
import { _srIsSnapHost } from '../tools/links';
import type { Reporting } from '../tools/pass-tools';
import { isStreamPart, type SnapPart, type SnapRun, type StreamPart } from '../tools/records';
import { _srCapFor, _srHasRoom } from '../tools/room';
import { SR_RESUME_REASONS, SR_RESUME_ROOM_FRAC } from '../tools/tuning';
import { _srGB } from '../tools/words';
import { firstOf, isInVain } from './in-vain';
import { isResting } from './resting';

export interface HeadPart extends Omit<QueueHead, 'autoStop'> {
  pt: number;
  label: string;
}

/** The part to be read next, of those that have a link: the one whose click was told so, else the first of the export. */
export function _srNextPart(
  engine: Pick<Engine, '_srUrls' | '_srSlot' | '_srRests'>,
  run: SnapRun,
): StreamPart | null {
  const { _srUrls, _srSlot } = engine;
  const { runId, parts } = run;
  const links = _srUrls.get(runId);
  const isReady = (part: SnapPart | undefined): part is StreamPart =>
    isStreamPart(part) &&
    part.st === 'queued' &&
    Boolean(links?.has(part.pt)) &&
    !isResting(engine, run, part);
  const claimed = parts[_srSlot.get(runId) ?? -1];
  if (isReady(claimed)) return claimed;
  // It has begun, or lost its link.
  _srSlot.delete(runId);
  return firstOf(parts.filter(isReady));
}

/** The part whose turn it is. */
export function _srHeadOf(engine: Engine, run: SnapRun): HeadPart | null {
  if (run.mode !== 'stream') return null;
  const open = run.parts.filter(isStreamPart).filter(({ st }) => st !== 'done');
  const rests = (part: StreamPart) => isResting(engine, run, part);
  const head =
    open.find(({ st }) => st === 'streaming') ??
    _srNextPart(engine, run) ??
    firstOf(open.filter((part) => !isInVain(part) && !rests(part))) ??
    firstOf(open.filter(rests)) ??
    firstOf(open);
  if (!head) return null;

  const { pt, num, label, st } = head;
  const reason = head.reason ?? null;
  const needs = st === 'needs-click' || st === 'error';
  // A pass that is under way first asks for a fresh link by itself.
  const isOwed = needs && engine._srHooks.has(run.runId) && _srHeadRefreshable(engine, run, head);
  const hasRoom = !needs || _srHasRoom(engine, run, head);
  const waits = needs && hasRoom && SR_RESUME_REASONS.has(reason) && !_srResumeRoom(engine, run, head).ok;
  const isWanted = needs && !isOwed && hasRoom && !waits && !rests(head) && run.state !== 'paused';
  const auto = isWanted && !isInVain(head) && engine._srAutoOn(run.runId);
  // Nobody is called to a run that first has to go on.
  const isStopped = run.state === 'held' || run.state === 'interrupted';
  return {
    pt,
    n: num,
    label,
    st,
    reason,
    ask: isWanted && !auto && !isStopped,
    room: hasRoom && !waits,
    wait: rests(head) ? 'service' : waits ? 'room' : null,
    auto,
  };
}

/** Whether the head's link is still to be asked for again without a click: once each time that its turn comes. */
export function _srHeadRefreshable(
  { settings, _srChains, _srRefAt }: Pick<Engine, 'settings' | '_srChains' | '_srRefAt'>,
  { runId, parts }: SnapRun,
  { pt, st }: StreamPart,
): boolean {
  const firstHop = _srChains.get(runId)?.get(pt)?.[0];
  if (st !== 'needs-click' || !firstHop || !_srIsSnapHost(settings, firstHop)) return false;
  const last = _srRefAt.get(runId)?.get(pt);
  if (last === undefined) return true;
  const others = parts.filter(isStreamPart).filter((part) => part.pt !== pt && part.st === 'done');
  return Math.max(0, ...others.map(({ doneAt }) => doneAt ?? 0)) > last;
}

/** Whether a part that was cut off has room enough to get somewhere when it is fetched again. */
export function _srResumeRoom(
  engine: Pick<Engine, 'tuning' | '_srBufs' | '_srFreeBytes'>,
  { runId }: SnapRun,
  { total, resumeAt = 0 }: StreamPart,
): { ok: boolean; room: number; need: number; cap: number } {
  const { SR_BUF_MARGIN, SR_RESUME_ROOM_MIN } = engine.tuning;
  const held = engine._srBufs.get(runId)?.bytes ?? 0;
  const { cap } = _srCapFor(engine, total, engine._srFreeBytes(), held);
  const room = cap - SR_BUF_MARGIN - held;
  const rest = total > 0 ? Math.max(0, total - resumeAt) : Infinity;
  const share = Math.max(SR_RESUME_ROOM_MIN, Math.ceil(cap * SR_RESUME_ROOM_FRAC));
  const need = Math.min(share, cap - SR_BUF_MARGIN, rest);
  return { ok: room >= need, room, need, cap };
}

/** Has the part fetched whose turn it is: by the window itself, or by asking a parent, once for each turn. Never fails. */
export function _srAskHead(reporting: Reporting, run: SnapRun): void {
  try {
    const head = _srHeadOf(reporting, run);
    if (head?.auto) reporting.snapWindow()?.autoKick();
    else if (head?.wait === 'room') sayWaiting(reporting, run, head);
    else if (head?.ask) askFor(reporting, run, head);
  } catch {
    // It is asked for again at the next news of the run.
  }
}

function sayWaiting(engine: Engine, run: SnapRun, { pt, n, reason }: HeadPart): void {
  const part = run.parts[pt] as StreamPart;
  const turn = [pt, part.presses ?? 0, part.clicks].join(':');
  if (engine._srRoomSaid.get(run.runId) === turn) return;
  engine._srRoomSaid.set(run.runId, turn);
  const { room, need } = _srResumeRoom(engine, run, part);
  engine._srLog(
    `part ${n ?? '?'}: ${reason} — waiting for room on this Mac before it is fetched again (room ${_srGB(Math.max(0, room))}, needs ${_srGB(need)}; nobody is asked)`,
  );
}

function askFor(
  reporting: Reporting,
  { runId, parts }: SnapRun,
  { pt, n, label, st, ...head }: HeadPart,
): void {
  const turn = [pt, (parts[pt] as StreamPart).clicks || 1, head.reason ?? ''].join(':');
  if (reporting._srAsked.get(runId) === turn) return;
  reporting._srAsked.set(runId, turn);
  const reason = head.reason ?? st;
  reporting._srLog(`part ${n ?? '?'}: asking for a click (${reason}) — the only part asked for`);
  const window = reporting.snapWindow();
  if (window?.status().open) window.show();
  reporting._snapWinEmit({ type: 'needs-click', runId, part: n, label, reason });
}
