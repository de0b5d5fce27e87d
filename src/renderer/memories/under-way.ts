// The sheet of a run between its first memory and its last: what it does now, the one thing that it needs of a parent, and quiet
// figures.

import { grouped } from '../../shared/counts';
import { writeDate } from '../core/dates';
import { html, type Html } from '../core/markup';
import { HOST } from '../core/state';
import { _snapActBox, _snapBtns, signedLine, type Button } from './layout';
import { _snapClickLine, _snapLaterLine, _snapPartsLine, _snapWinStub, numberOf } from './parts';
import { _snapEtaLine } from './rate';
import { bufferLine, statusLine, type Standing } from './standing';
import {
  _snapGB,
  _snapHeldWords,
  _snapNeedWords,
  canGoAgain,
  lostFiles,
  memories,
  notCome,
  SNAP_AWAKE,
} from './words';

const MOST_FIGURES = 12;

export function underWaySheet(standing: Standing, rate: number | null): Html {
  return html`<h3 data-key="title">👻 Bringing in Snapchat</h3>
    ${actBox(standing)}
    <div class="lines" data-key="lines">
      <p class="now" role="status">${statusLine(standing)}</p>
      ${bodyLines(standing, rate)}
    </div>
    <div class="figures" data-key="figures">${figures(standing).map((line) => html`<p>${line}</p>`)}</div>
    ${_snapBtns(buttonsOf(standing))}`;
}

/** At most one: the most urgent. */
function actBox(standing: Standing): Html | false {
  const { run, window, isOpen, isWindowRun, isGone, isAutoOn, queue, stop, asked } = standing;
  const { runId } = run;
  const show = (n: number): Button => ({
    words: isOpen ? 'Show Snapchat' : 'Open Snapchat',
    does: 'snapRetryPart',
    rank: 'first',
    runId,
    n,
  });
  if (stop?.act) return _snapActBox(stop.act, null);
  if (!isWindowRun || isGone) return false;
  if (asked) {
    const n = numberOf(asked);
    const words =
      asked.autoStop === 'signed-out'
        ? html`<b>Snapchat needs you — sign in again</b> in the Snapchat window. Kinhaven carries on from
            there.`
        : asked.autoStop
          ? html`<b>Snapchat needs you</b> — click Download on Part ${n} in the Snapchat window.`
          : html`<b>Part ${n}’s ${_snapNeedWords(asked.reason)}.</b> Click Download on Part ${n} again in the
              Snapchat window.`;
    return _snapActBox(words, show(asked.n ?? 0));
  }
  if (_snapWinStub(window))
    return _snapActBox(html`<b>A link expired.</b> Click that Download again in the Snapchat window.`, {
      words: 'Show Snapchat',
      does: 'snapShowWindow',
      rank: 'first',
      runId,
    });
  if (isAutoOn || run.dates || !queue.length || queue.some(({ n }) => n === 1)) return false;
  return _snapActBox(
    html`<b>Click Download on Part 1 too</b> — it has the dates. What you’ve sent waits safely for it.`,
    isOpen ? null : show(1),
  );
}

function bodyLines(standing: Standing, rate: number | null): Html[] {
  const { run, window, isOpen, isWindowRun, isGoing, isOut, queue } = standing;
  // "Starting Part 1" is no news once that part is in, nor when it has to be fetched again.
  const isClickOver = queue.some(
    ({ n, st }) => st !== 'queued' && st !== 'streaming' && n === window?.lastClick?.part,
  );
  const lines = [
    isWindowRun && isGoing && !(isClickOver && window?.lastClick?.st !== 'already') && _snapClickLine(window),
    missingLine(standing),
    unlistedLine(standing),
    undatedLine(standing),
    isWindowRun && isGoing && !run.pausing && bufferLine(run),
    run.state === 'running' && !run.pausing && !isOut && _snapEtaLine(run, rate),
    (isGoing || isOpen) && `🔌 ${SNAP_AWAKE()}.`,
  ];
  return lines.flatMap((line) => (line ? signedLine(line) : []));
}

function figures(standing: Standing): string[] {
  const { run, window, isWindowRun, isAutoOn, streaming, queue, later } = standing;
  const { counts, bytes, dups, held } = run;
  const numbers = [
    `${memories(counts.sent)} sent`,
    bytes.done > 0 && _snapGB(bytes.done),
    counts.held > 0 && `${grouped(counts.held)} held`,
    dups.already > 0 && `${grouped(dups.already)} already there`,
    dups.repeats > 0 && `${grouped(dups.repeats)} duplicates skipped`,
  ];
  const refused = window?.clicks.filter(({ st }) => st === 'refused') ?? [];
  const lines = [
    numbers.filter(Boolean).join(' · '),
    _snapPartsLine(queue),
    isWindowRun && roomLine(standing),
    isAutoOn && (streaming?.presses ?? 0) > 1 && 'Snapchat’s link refreshed — carrying on.',
    _snapLaterLine(
      later.filter(({ inVain }) => !inVain),
      isAutoOn,
    ),
    _snapLaterLine(
      later.filter(({ inVain }) => inVain),
      false,
    ),
    ...refused.map(({ name }) => `“${name}” isn’t a Snapchat Memories file, so it was left alone.`),
    ...heldLines(held),
  ];
  return lines.flatMap((line) => line || []).slice(0, MOST_FIGURES);
}

/** The service deletes an export after some days, or when it makes another: then nobody can click what is asked for. */
function unlistedLine({ run, isOpen, queue, asked }: Standing): string | false {
  if (!isOpen) return false;
  // Whoever ends it for one that is only slow loses all behind it.
  const isLast = queue.some(({ n, inVain }) => inVain && n === asked?.n);
  if (asked && (isLast || (asked.autoStop && asked.autoStop !== 'signed-out')))
    return ` If Part ${numberOf(asked)} ${isLast ? 'never comes' : 'isn’t there any more'}, press “Finish now”. A new export brings the rest.`;
  return (
    !queue.length &&
    !!run.auto?.stopped &&
    ' If Snapchat lists no files once you’re signed in, close its window and come back when its email is there.'
  );
}

/** Nothing more comes by itself, and not all is there. */
function missingLine({ run, isWindowRun, isGone, isAutoOn, isAllIn, queue, asked }: Standing): string {
  // Its window is closed.
  const isClosed = run.state === 'needs-click';
  const missing = isClosed ? notCome(run) : (run.missing?.count ?? 0);
  // A parent is asked for one that was tried in vain only when nothing else is left.
  const isAllTried = isAllIn || queue.some(({ n, inVain }) => inVain && n === asked?.n);
  const isWaiting = isClosed || (run.state === 'awaiting-parts' && isAllTried);
  if (!isWindowRun || isGone || !isWaiting || !missing) return '';
  const line = ` ${memories(missing)} Snapchat listed ${missing === 1 ? 'hasn’t' : 'haven’t'} arrived yet.`;
  return isClosed || isAutoOn || asked
    ? line
    : `${line} Click Download on any file you haven’t — it finishes by itself when the last one is in.`;
}

/** They have come, and yet none is on the phones. */
function undatedLine({ run, isGone, queue, asked }: Standing): string {
  const { state, dates, counts, goneAt } = run;
  const { media } = counts;
  // Not every export has a list with the dates.
  const isFirstIn = queue.some(({ n, st }) => n === 1 && st === 'done');
  if (isGone || isFirstIn || dates || !media || (asked?.n !== 1 && state !== 'needs-click')) return '';
  const [wait, they] = media === 1 ? ['waits', 'it goes'] : ['wait', 'they go'];
  const line = ` ${memories(media)} ${wait} safely for Part 1 — it has the dates.`;
  return goneAt
    ? `${line} From ${writeDate(goneAt, { day: 'numeric', month: 'long' })} on ${they} without it, dated by day only.`
    : line;
}

function roomLine({ run, isAutoOn }: Standing): string {
  const { head } = run;
  if (!head || head.room || head.st === 'done') return '';
  const n = numberOf(head);
  return isAutoOn
    ? `⏳ Waiting for room on this ${HOST} — Part ${n} carries on in a moment.`
    : `⏳ This ${HOST} is still sending the parts that came down — we’ll ask for Part ${n} as soon as there’s room for it.`;
}

export function heldLines(held: Record<string, number>): string[] {
  return Object.entries(held).flatMap(([reason, count]) =>
    count > 0 ? `✋ ${_snapHeldWords(reason, count)}` : [],
  );
}

function buttonsOf(standing: Standing): Button[] {
  const { run, window, isOpen, isWindowRun, isGone, isGoing, queue, stop, asked } = standing;
  const { runId, state, pausing } = run;
  const buttons: Button[] = [];
  const isFilesGone = state === 'needs-click' && !isWindowRun;
  const isHeld = state === 'held';
  if (
    state === 'paused' ||
    state === 'interrupted' ||
    isFilesGone ||
    (isHeld && (canGoAgain(run) || stop?.act))
  )
    buttons.push({ words: '▶︎ Continue', does: 'snapContinue', rank: 'first', runId });
  if (isWindowRun && !isGone && !isHeld && !asked && !_snapWinStub(window))
    buttons.push({
      words: isOpen ? 'Show Snapchat' : 'Open Snapchat again',
      does: 'snapShowWindow',
      runId,
    });
  if (isGoing)
    buttons.push({
      words: pausing ? '⏸ Pausing…' : '⏸ Pause',
      does: 'snapPause',
      runId,
      isOff: pausing,
    });
  // There may be nothing to go on with: an export is gone after some days, or was deleted while it was sent. Then a parent begins
  // with a new one.
  if ((isHeld && !canGoAgain(run)) || (isWindowRun && state === 'needs-click' && !isOpen) || lostFiles(run))
    buttons.push({ words: 'Close', does: 'snapDone', runId });
  if (isWindowRun && isOpen && queue.length)
    buttons.push({ words: 'Finish now — that’s every file', does: 'snapFinishWindow', rank: 'aside' });
  return buttons;
}
