// The memories' place in the data hub: the run that a parent should see, else the way to begin one. It follows what the host
// tells of its runs and of the window of the service.

import type { SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowEvent, SnapWindowStatus } from '../../shared/bridge/snap-window';
import { $ } from '../core/basics';
import { html, update, type Html } from '../core/markup';
import { HOST, saveConfig } from '../core/state';
import { _sync } from '../core/sync-state';
import { keepsArchive } from '../sharing/stays-here';
import { _onboard } from '../today/onboard';
import { _snapIntroHtml } from './intro';
import { _snapNudge } from './nudge';
import { _snapRateOf, _snapSample } from './rate';
import { _snapResumeBanner, _snapSheetHtml } from './sheet';

/** `dismissed`: a parent doesn't want to send it now, or has just closed it. */
type Run = SnapSummary & { dismissed?: true };

export const entry = {
  /** The newest first. */
  _snapRuns: [] as Run[],
  _snapWinSt: null as SnapWindowStatus | null,
  /** The run that a parent works with. */
  _snapFocus: null as string | null,
  /** The three steps are open. */
  _snapIntro: false,
  /** One window is opened, or one export looked through, at a time. */
  _snapBusy: null as 'opening' | 'looking' | null,
};

let _snapBound = false;

/**
 * An archive computer sends the memories on, into a folder of the admin's. One that joined by an invite can't write there,
 * and brings them in like all else.
 */
export function _snapOffered(): boolean {
  const { archiveOnly, coParent } = _sync.relay;
  return !!archiveOnly && !coParent;
}

/** Also while the hub hasn't been opened since the app started: a part may need the click of a parent who is elsewhere. */
export async function _snapHubRefresh(): Promise<void> {
  if (!keepsArchive()) return;
  // The place is empty when the hub was just drawn, and what is known needn't wait.
  if (_snapBound) _snapRender();
  _snapBind();
  await reload();
}

export async function reload(): Promise<void> {
  await _snapLoad();
  _snapRender();
}

function _snapBind(): void {
  if (_snapBound) return;
  _snapBound = true;
  kinhaven.snapRun.onProgress((run) => {
    _snapTake(run);
    _snapRender();
  });
  kinhaven.snapWindow.onEvent(follow);
}

/** Both the window and the run ask for clicks; only the window tells how it stands itself. */
function follow({ window, run }: SnapWindowEvent): void {
  if (window) entry._snapWinSt = window;
  if (run) {
    _snapTake(run);
    entry._snapFocus ??= run.runId;
  }
  _snapRender();
}

export function _snapTake(run: SnapSummary): void {
  const at = entry._snapRuns.findIndex(({ runId }) => runId === run.runId);
  if (at < 0) entry._snapRuns.unshift(run);
  else entry._snapRuns[at] = { ...entry._snapRuns[at], ...run };
  hear(run);
}

async function _snapLoad(): Promise<void> {
  const known = await kinhaven.snapRun.status().catch(() => null);
  if (known?.ok) {
    // Their ids begin with the time at which they were made.
    entry._snapRuns = known.runs.toSorted((a, b) => (a.runId < b.runId ? 1 : -1));
    entry._snapRuns.forEach(hear);
  }
  const answer = await kinhaven.snapWindow.status().catch(() => null);
  if (answer?.ok) entry._snapWinSt = answer.window;
}

function hear(run: SnapSummary): void {
  _snapSample(run);
  _snapNudge(run);
  // Today's checklist asks for it no more.
  if (!run.counts.sent || _onboard()['import']) return;
  _onboard()['import'] = true;
  void saveConfig();
}

function _snapPick(): Run | undefined {
  const { _snapRuns, _snapFocus, _snapIntro } = entry;
  const focused = _snapRuns.find(({ runId }) => runId === _snapFocus);
  // Who reads how to begin has closed what else there is.
  return focused ?? (_snapIntro ? undefined : _snapRuns.find(isUnfinished));
}

function isUnfinished(run: Run): boolean {
  return run.state !== 'done' && !run.closed && !run.dismissed && !isEmpty(run);
}

/** A folder was picked in which there were no memories: told once, it mustn't bar the door. */
export function isEmpty({ state, counts }: Run): boolean {
  return state === 'new' && counts.queued + counts.media === 0;
}

export function _snapRender(): void {
  update($('snapEntry'), _snapEntryHtml());
  _snapOldTileSync();
}

function _snapEntryHtml(): Html {
  const { _snapWinSt, _snapIntro, _snapBusy } = entry;
  if (_snapBusy === 'looking')
    return panel(
      'looking',
      html`<p role="status">🔎 Looking through your Snapchat files… large exports take a few minutes.</p>`,
    );
  const run = _snapPick();
  if (run)
    return panel(
      run.runId,
      html`${_snapResumeBanner(run, _snapWinSt)} ${_snapSheetHtml(run, _snapWinSt, _snapRateOf(run.runId))}`,
    );
  if (!_snapOffered()) return html``;
  return _snapIntro ? panel('intro', _snapIntroHtml(_snapBusy === 'opening')) : door();
}

function panel(key: string, content: Html): Html {
  return html`<section class="memories" aria-label="Snapchat" data-key="${key}">${content}</section>`;
}

function door(): Html {
  return html`<button class="way first" data-do="snapOpenIntro" data-key="door">
      <span aria-hidden="true">👻</span>
      <span><b>Bring in Snapchat</b><small>Your Memories, straight to your family’s cloud.</small></span>
      <i aria-hidden="true">›</i>
    </button>
    <button class="aside" data-do="snapKeepOnMac" data-key="keep">
      Keep them on this ${HOST} instead ›
    </button>`;
}

/** The way by which an import stays here, which the door shows as a link. */
function _snapOldTileSync(): void {
  const tile = $('snapOldTile');
  if (tile) tile.hidden = _snapOffered();
}
