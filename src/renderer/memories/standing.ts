// What a run that is under way is doing right now, as its sheet tells it.

import type { QueuedPart, QueueHead, SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowStatus } from '../../shared/bridge/snap-window';
import { HOST } from '../core/state';
import { _snapLater, _snapNeeds } from './parts';
import { _snapGB, _snapStop, type Stop } from './words';

export interface Standing {
  run: SnapSummary;
  /** The download window, when it is this run's. */
  window: SnapWindowStatus | null;
  isOpen: boolean;
  isWindowRun: boolean;
  /** Its export can't be fetched any more: no click brings anything. */
  isGone: boolean;
  isGoing: boolean;
  queue: readonly QueuedPart[];
  streaming?: QueuedPart;
  asked?: QueueHead;
  later: readonly QueuedPart[];
  stop: Stop | null;
  /** Every part that the run knows of has come. */
  isAllIn: boolean;
  /** The window presses "Download" by itself, and nobody is asked. */
  isAutoOn: boolean;
  /** The number of the part that it fetches. */
  fetching: number | null;
  /** The service is busy, broken or out of reach, and nothing else is left to do. */
  isOut: boolean;
}

export function standingOf(run: SnapSummary, status: SnapWindowStatus | null): Standing {
  const { state, auto, head } = run;
  const isGoing = state === 'running' || state === 'awaiting-parts';
  // A part on whose way the app ended is the next one.
  const queue = (run.queue ?? []).map((part) =>
    part.st === 'streaming' && !isGoing ? { ...part, st: 'queued' as const } : part,
  );
  const window = status?.runId === run.runId ? status : null;
  const isOpen = !!window?.open;
  const isWindowRun = run.source === 'window';
  const isGone = run.stands === 'gone';
  const [asked] = isGone ? [] : _snapNeeds(run);
  const isAutoOn = isWindowRun && isOpen && !!auto?.on && !auto.stopped && !asked;
  const isOut = head?.wait === 'service' || (isAutoOn && auto?.phase === 'busy');
  const streaming = queue.find(({ st }) => st === 'streaming');
  return {
    run,
    window,
    isOpen,
    isWindowRun,
    isGone,
    isGoing,
    queue,
    streaming,
    asked,
    later: isWindowRun && !isGone && run.stands !== 'ended' ? _snapLater(run) : [],
    stop: _snapStop(run),
    isAllIn: queue.length > 0 && queue.every(({ st }) => st === 'done'),
    isAutoOn,
    fetching: (isAutoOn && head?.auto && head.n) || null,
    isOut: isOut && !streaming && run.counts.queued === 0,
  };
}

const NOTHING_COMES = 'Nothing comes from Snapchat right now — Kinhaven tries again by itself.';

export function statusLine(standing: Standing): string {
  const { run, streaming, fetching, stop, isOut } = standing;
  switch (run.state) {
    case 'running':
      if (run.pausing) return 'Pausing — what is on its way goes first.';
      if (streaming) return `Sending part ${streaming.n ?? ''} to your family’s cloud…`;
      if (isOut) return NOTHING_COMES;
      return fetching ? `Fetching Part ${fetching} from Snapchat…` : 'Sending to your family’s cloud…';
    case 'awaiting-parts':
      return isOut ? NOTHING_COMES : waitingLine(standing);
    case 'needs-click':
      if (standing.isGone)
        return `What has come goes to the family as soon as this ${HOST} reaches your family’s cloud.`;
      return standing.isWindowRun ? 'Waiting for a click in the Snapchat window.' : 'Stopped.';
    default:
      return stop?.say ?? (run.state === 'paused' ? 'Paused.' : 'Stopped.');
  }
}

function waitingLine({ run, isOpen, isAutoOn, isAllIn, queue, asked, fetching, later }: Standing): string {
  const { everListed, phase } = run.auto ?? {};
  if (isAutoOn) {
    if (!everListed && (phase === 'sign-in' || phase === 'looking'))
      return 'Sign in to Snapchat in the window — that’s it. Kinhaven fetches each file in turn.';
    if (fetching) return `Fetching Part ${fetching} from Snapchat…`;
    if (!queue.length) return 'Finding your files on Snapchat…';
    return isAllIn ? 'Everything Snapchat listed is in.' : 'Getting the next part…';
  }
  if (!isOpen) return 'Waiting for the next part.';
  if (!queue.length) return 'Sign in, then click Download on every file.';
  if (isAllIn && !asked) return 'Everything you’ve clicked is in.';
  return !asked && later.length ? 'Getting the next part…' : 'Waiting for your click in the Snapchat window.';
}

/** As long as nobody has told it otherwise. */
const STEADY_BYTES = 1_500_000_000;

/** How the memories come through this computer, and what they take of its disk. */
export function bufferLine({ state, buffer }: SnapSummary): string {
  const { mode, max = 0, base = 0, used = 0, downloading } = buffer ?? {};
  const isFull = state === 'running' && max > 0 && used >= 0.8 * max;
  if (mode === 'full')
    return downloading === false
      ? `⚡ This part is on your ${HOST} — sending it to your family’s cloud as fast as your internet uploads.`
      : `⚡ This part fits on your ${HOST} — downloading it at full speed, then sending it to your family’s cloud from here.`;
  const most = _snapGB(base || max || STEADY_BYTES);
  if (mode === 'steady')
    return isFull
      ? `🐢 Slow and steady — this ${HOST} holds at most ${most} at a time, sending as fast as your internet uploads.`
      : `🐢 Slow and steady — at most ${most} on this ${HOST}, straight to your family’s cloud.`;
  return isFull
    ? `⏳ Sending as fast as your internet uploads — this ${HOST} holds at most ${_snapGB(max)} at a time.`
    : `☁️ Straight to your family’s cloud — at most ${most} on this ${HOST}.`;
}
