// What a parent does with a run of memories, and what the page shows of the answer. What the run then does it tells by itself.

import type { SnapPass, SnapSummary } from '../../shared/bridge/snap-run';
import type { SnapWindowStatus } from '../../shared/bridge/snap-window';
import { reasonOf, toast } from '../core/basics';
import { call } from '../core/hooks';
import { _snapRender, _snapTake, entry, isEmpty, reload } from './entry';

export function snapOpenIntro(): void {
  entry._snapIntro = true;
  _snapRender();
}

export function snapCloseIntro(): void {
  entry._snapIntro = false;
  _snapRender();
}

export async function snapOpenWindow(): Promise<void> {
  if (entry._snapBusy) return;
  entry._snapBusy = 'opening';
  _snapRender();
  try {
    const answer = await kinhaven.snapWindow.open();
    if (answer.ok) {
      takeAnswer(answer);
      if (answer.run) entry._snapFocus = answer.run.runId;
      entry._snapIntro = false;
    } else toast(`Couldn’t open Snapchat — ${answer.error || answer.skipped || 'try again'}`);
  } catch (error) {
    toast(`Couldn’t open Snapchat — ${reasonOf(error)}`);
  }
  entry._snapBusy = null;
  _snapRender();
}

export async function snapUseFiles(): Promise<void> {
  if (entry._snapBusy) return;
  const chosen = await kinhaven.importData.pickSource().catch(() => null);
  if (!chosen?.ok || entry._snapBusy) return;
  entry._snapBusy = 'looking';
  _snapRender();
  try {
    const answer = await kinhaven.snapRun.create([chosen.path]);
    if (answer.ok) {
      _snapTake(answer);
      entry._snapFocus = answer.runId;
      entry._snapIntro = false;
    }
    if (!answer.ok || isEmpty(answer))
      toast('We couldn’t find a Snapchat export there — pick the folder or zip Snapchat gave you.');
  } catch (error) {
    toast(`Couldn’t read it — ${reasonOf(error)}`);
  }
  entry._snapBusy = null;
  _snapRender();
}

export function snapStart(runId: string): Promise<void> {
  return send(runId, () => kinhaven.snapRun.start(runId), 'Couldn’t send');
}

export function snapContinue(runId: string): Promise<void> {
  return send(runId, () => kinhaven.snapRun.continue(runId, { retryHeld: true }), 'Couldn’t carry on');
}

/** The answer comes when all is sent, or nothing more can be. */
async function send(runId: string, pass: () => Promise<SnapPass>, failed: string): Promise<void> {
  entry._snapFocus = runId;
  reloadIn(400);
  try {
    const answer = await pass();
    if ('state' in answer) _snapTake(answer as SnapSummary);
  } catch (error) {
    toast(`${failed} — ${reasonOf(error)}`);
  }
  _snapRender();
}

export async function snapPause(runId: string): Promise<void> {
  const answer = await kinhaven.snapRun.pause(runId).catch(() => null);
  if (answer && 'runId' in answer) _snapTake(answer);
  reloadIn(500);
}

export async function snapRetryPart(n: number, runId: string): Promise<void> {
  const answer = await kinhaven.snapWindow.retry(n).catch(() => null);
  if (answer?.ok) entry._snapWinSt = answer.window;
  await snapShowWindow(runId);
}

export async function snapShowWindow(runId: string): Promise<void> {
  const answer = await kinhaven.snapWindow.open(runId || undefined).catch(() => null);
  if (answer?.ok) takeAnswer(answer);
  _snapRender();
}

export async function snapFinishWindow(): Promise<void> {
  const answer = await kinhaven.snapWindow.close().catch(() => null);
  if (answer?.ok) entry._snapWinSt = answer.window;
  reloadIn(600);
}

/** The sheet was read, or what was found is for another time. */
export async function snapDone(runId: string): Promise<void> {
  const run = entry._snapRuns.find((each) => each.runId === runId);
  if (run) run.dismissed = true;
  if (entry._snapFocus === runId) entry._snapFocus = null;
  entry._snapIntro = false;
  _snapRender();
  if (!run || run.state === 'new' || run.state === 'done') return;
  const answer = await kinhaven.snapRun.close(runId).catch(() => null);
  if (answer?.ok) _snapTake(answer);
}

export function snapKeepOnMac(): void {
  call('openImportSource', 'snapchat');
}

function takeAnswer({ window, run }: { window: SnapWindowStatus; run: SnapSummary | null }): void {
  entry._snapWinSt = window;
  if (run) _snapTake(run);
}

function reloadIn(ms: number): void {
  setTimeout(() => void reload(), ms);
}
