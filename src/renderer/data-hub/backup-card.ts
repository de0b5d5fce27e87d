// "Back up everything": the places that can take a copy of the whole archive, how far it is, and the way back.

import { fmtBytes } from '../../shared/bytes';
import type { BackupDestination, FinishedBackup } from '../../shared/bridge/backup';
import { $, reasonOf, toast } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { html, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { missingInBackup } from '../notices/missing-in-backup';
import { keepChange } from '../sharing/change';
import { failedLine, finishedLines, mismatchLine, progressLine } from './backup-lines';
import { hubCard } from './hub-card';
import { restoreBlock } from './restore';
import { now } from './words';

/** A backup needs a little more than the archive. */
const SPARE = 1.02;

/** The places of the last listing; a button names its place by where it stands here. Null until they are known. */
let _bkDests: readonly BackupDestination[] | null = null;
/** 0 when it isn't known. */
let _bkArchiveBytes = 0;
let _bkBusy = false;
let _bkProgBound = false;
/** Where the running backup goes; blank for a place that isn't in the list. */
let chosen: string | null = null;
/** How far the backup is, or how it went. */
let said: Html = html``;

export function backupCard(): Html {
  return hubCard(
    '💾',
    'Back up everything',
    html`<p>
      One click copies your <b>entire archive</b> — every photo, video, folder, calendar, list and record — to
      a place you choose, and lays the photos out
      <b>by the date they were taken, named with your captions</b>, next to a single page that opens on any
      computer. <b>That's your export too: no lock-in, ever.</b>
    </p>`,
    html`<div class="work">
        <h3>Where should it go?</h3>
        ${missingInBackup()}
        <div id="bkDests" aria-busy="${String(_bkBusy)}">${drawDests()}</div>
        <p id="bkLast" class="quiet">${lastBackup()}</p>
        <div id="bkProg">${said}</div>
        <p id="bkOpen" class="quiet" ${!_bkBusy && 'hidden'}>Leave Kinhaven open until it is done.</p>
      </div>
      ${restoreBlock()}`,
  );
}

/** Asks which places there are now. */
export async function renderBackupDests(): Promise<void> {
  if (!$('bkDests')) return;
  const answer = await kinhaven.backup.destinations().catch(() => null);
  _bkDests = answer?.destinations ?? [];
  _bkArchiveBytes = answer?.archiveBytes ?? 0;
  paint();
}

/** Backs up to that place of the list; where there is none, the host asks for a folder. */
export async function runBackup(index: number): Promise<void> {
  if (_bkBusy) return;
  _bkBusy = true;
  const dest = _bkDests?.[index]?.path;
  chosen = dest ?? '';
  bindProgress();
  say(now(dest ? 'Starting…' : 'Choose where to keep it…'));
  try {
    const answer = await kinhaven.backup.run(dest ? { dest } : {});
    if (answer.ok) await tellFinished(answer);
    else say(answer.canceled ? html`` : failedLine(answer));
  } catch (error) {
    say(html`<p class="bad" role="status">Something went wrong: ${reasonOf(error)}</p>`);
  }
  _bkBusy = false;
  chosen = null;
  paint();
}

export function isBackingUp(): boolean {
  return _bkBusy;
}

export async function revealBackup(dir: string): Promise<void> {
  if (!(await kinhaven.backup.reveal(dir).catch(() => false))) toast('Could not open that folder');
}

/** What didn't match what is here is no backup, and the last one stays the last. */
async function tellFinished(answer: FinishedBackup): Promise<void> {
  say(answer.verified ? finishedLines(answer) : mismatchLine(answer));
  if (!answer.verified) return;
  state.config.lastBackupAt = Date.now();
  await keepChange('config', { say: 'Backup complete ✓' });
}

function bindProgress(): void {
  if (_bkProgBound) return;
  _bkProgBound = true;
  kinhaven.backup.onProgress((progress) => {
    if (_bkBusy) say(progressLine(progress));
    // One that began elsewhere ends there, and would seem to go on here for ever.
    else update($('bkProg'), progressLine(progress));
  });
}

function say(line: Html): void {
  said = line;
  paint();
}

function paint(): void {
  $('bkDests')?.setAttribute('aria-busy', String(_bkBusy));
  $('bkOpen')?.toggleAttribute('hidden', !_bkBusy);
  update($('bkDests'), drawDests());
  update($('bkLast'), html`${lastBackup()}`);
  update($('bkProg'), said);
}

function lastBackup(): string {
  const { lastBackupAt } = state.config;
  return lastBackupAt ? `Last backed up ${fmtWhen(lastBackupAt)}` : 'Never backed up yet';
}

function drawDests(): Html {
  if (!_bkDests) return html`<p class="quiet">Looking for drives…</p>`;
  const hasDrive = _bkDests.some(({ kind }) => kind === 'external');
  return html`${!hasDrive && plugIn()} ${_bkDests.map(drawDest)}
  ${way(-1, '📂', html`<b>Somewhere else…</b>`)}`;
}

function plugIn(): Html {
  return html`<p class="hint">
    <b>🔌 Plug in an external drive</b> and it appears here. A drive in a drawer survives anything that
    happens to this computer — it is the safest home for a
    backup${_bkArchiveBytes > 0 && `, and your archive needs about ${fmtBytes(_bkArchiveBytes)}`}.
  </p>`;
}

function drawDest({ kind, name, icon, why, free }: BackupDestination, at: number): Html {
  const isTight = free !== undefined && free < _bkArchiveBytes * SPARE;
  const room =
    free !== undefined
      ? `${fmtBytes(free)} free${isTight ? ' — not enough room' : ''}`
      : kind === 'cloud' && _bkArchiveBytes > 0 && `needs ${fmtBytes(_bkArchiveBytes)} of your plan`;
  return way(
    at,
    icon,
    html`<b>${name}</b><small>${why}${room && html` · <span>${room}</span>`}</small>`,
    isTight,
  );
}

function way(at: number, icon: string, words: Html, isTight = false): Html {
  const isChosen = chosen === (_bkDests?.[at]?.path ?? '');
  return html`<button
    class="way ${isTight && 'tight'} ${isChosen && 'first'}"
    data-do="runBackup"
    data-at="${at}"
    ${isChosen && html`aria-current="true"`}
    ${_bkBusy && html`aria-disabled="true"`}
  >
    <span aria-hidden="true">${icon}</span><span>${words}</span>
  </button>`;
}
