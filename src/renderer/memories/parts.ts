// The parts of an export in words: each by its own number, as nobody knows how many there will be.

import type { QueuedPart, QueueHead, SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowStatus } from '../../shared/bridge/snap-window';
import { _snapGB } from './words';

type Numbered = { n: number | null };

/** "3", or a question mark for a part without a number. */
export function numberOf(part: Numbered | null | undefined): string {
  return String(part?.n ?? '?');
}

/** The one part that a parent is asked for, if any. */
export function _snapNeeds({ head }: SnapSummary): QueueHead[] {
  return head?.ask ? [head] : [];
}

/** Those that must still be fetched, and whose turn comes later. */
export function _snapLater({ queue = [], head }: SnapSummary): QueuedPart[] {
  const isHeadTold = head && (head.ask || head.auto || head.wait || !head.room);
  return queue.filter(
    ({ st, n }) => (st === 'needs-click' || st === 'error') && !(isHeadTold && n === head.n),
  );
}

export function _snapLaterLine(later: readonly Numbered[], isAutoOn: boolean): string {
  if (!later.length) return '';
  const numbers = _snapList(later.map(({ n }) => n));
  if (later.length === 1)
    return isAutoOn ? `Then Part ${numbers}.` : `Part ${numbers}: we’ll ask for it when its turn comes.`;
  return isAutoOn
    ? `Then parts ${numbers}, one at a time.`
    : `Parts ${numbers}: we’ll ask for each when its turn comes.`;
}

/** "2, 4–6 and 9" */
export function _snapList(numbers: readonly (number | null)[]): string {
  const stretches: (number | null)[][] = [];
  for (const n of numbers) {
    const stretch = stretches.at(-1);
    const last = stretch?.at(-1);
    if (n !== null && typeof last === 'number' && n === last + 1) stretch!.push(n);
    else stretches.push([n]);
  }
  const pieces = stretches.flatMap((stretch) =>
    stretch.length > 2 ? `${stretch[0]}–${stretch.at(-1)}` : stretch.map((n) => numberOf({ n })),
  );
  const last = pieces.pop() ?? '';
  return pieces.length ? `${pieces.join(', ')} and ${last}` : last;
}

/** "Parts: 1 ✓ · 2 ✓ · 3 sending (412 MB) · next: 4, 5" */
export function _snapPartsLine(queue: readonly QueuedPart[]): string {
  const streaming = queue.find(({ st }) => st === 'streaming');
  const next = queue.filter(({ st }) => st === 'queued');
  const pieces = queue.filter(({ st }) => st === 'done').map((part) => `${numberOf(part)} ✓`);
  if (streaming) pieces.push(`${numberOf(streaming)} sending (${_snapGB(streaming.received)})`);
  if (next.length) pieces.push(`next: ${next.map(numberOf).join(', ')}`);
  if (!pieces.length) return '';
  const waits = next.some(({ reason }) => reason === 'no-disk-space' || reason === 'paused');
  return `Parts: ${pieces.join(' · ')}${waits ? ' (waiting)' : ''}`;
}

/** What became of the parent's last click; blank when it says nothing. */
export function _snapClickLine(window: SnapWindowStatus | null): string {
  const { st, part } = window?.lastClick ?? {};
  if (!part) return '';
  switch (st) {
    case 'starting':
      return `👆 Got it — starting Part ${part}.`;
    case 'queued':
      return `👆 Got it — Part ${part} is in line.`;
    case 'already':
      return `👆 Part ${part} is already in — no need to click it again.`;
    default:
      return '';
  }
}

/** A link had expired before anybody could tell which part it was, and no click has worked since. */
export function _snapWinStub(window: SnapWindowStatus | null): boolean {
  if (!window) return false;
  const worked = window.clicks.filter(({ st }) => st === 'starting' || st === 'queued' || st === 'already');
  return newestOf(window.needsClick) > newestOf(worked);
}

function newestOf(clicks: readonly { n: number }[]): number {
  return Math.max(0, ...clicks.map(({ n }) => n));
}
