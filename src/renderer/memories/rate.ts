// How long a run still takes, as far as that can be measured: what it got through over the last minutes, against what is left.

import type { SnapSummary } from '../../shared/bridge/snap-run';

/** When the page heard of it, and how many bytes were over by then. What can't go or was there already takes hardly any time. */
type Sample = readonly [at: number, over: number];

const WINDOW_MS = 15 * 60_000;
/** Memories land one by one, a long clip after minutes: a shorter look says nothing of the pace. */
const SHORTEST_MS = 60_000;

const _snapRates = new Map<string, Sample[]>();

export function _snapSample({ runId, state, bytes }: SnapSummary, now = Date.now()): void {
  const last = _snapRates.get(runId)?.at(-1);
  // A run that stood still, or counts anew, begins its measure anew.
  const goesOn = state === 'running' && last && bytes.over >= last[1];
  const samples = goesOn ? _snapRates.get(runId)! : [];
  if (state === 'running') samples.push([now, bytes.over]);
  while (samples.length > 2 && now - samples[0]![0] > WINDOW_MS) samples.shift();
  _snapRates.set(runId, samples);
}

/** In bytes a second; null while it can't be told. */
export function _snapRateOf(runId: string): number | null {
  const [first, last] = [_snapRates.get(runId)?.[0], _snapRates.get(runId)?.at(-1)];
  if (!first || !last || last[0] - first[0] < SHORTEST_MS) return null;
  return (last[1] - first[1]) / ((last[0] - first[0]) / 1000) || null;
}

/** In bytes; null when that can't be known. */
export function _snapRemaining({ source, bytes, buffer, queue = [] }: SnapSummary): number | null {
  if (source !== 'window') return bytes.left;
  let left = buffer?.used ?? 0;
  for (const { st, total, received } of queue) {
    if (st === 'done') continue;
    if (total <= 0) return null;
    left += Math.max(0, st === 'streaming' ? total - received : total);
  }
  return left;
}

export function _snapEtaText(seconds: number): string {
  if (!(seconds > 0) || !Number.isFinite(seconds)) return '';
  if (seconds < 45 * 60) return `about ${5 * Math.max(1, Math.round(seconds / 300))} minutes`;
  if (seconds < 90 * 60) return 'about an hour';
  if (seconds < 36 * 3600) return `about ${Math.round(seconds / 3600)} hours`;
  return `about ${Math.round(seconds / 86_400)} days`;
}

/** Blank when nothing can be said. */
export function _snapEtaLine(run: SnapSummary, rate: number | null): string {
  const left = _snapRemaining(run);
  const words = rate && left ? _snapEtaText(left / rate) : '';
  if (!words) return '';
  const which = run.source === 'window' ? ' (for the parts clicked so far)' : '';
  return `⏱ ${words[0]!.toUpperCase()}${words.slice(1)} left at your connection’s speed${which}.`;
}
