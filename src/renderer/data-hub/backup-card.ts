// "Back up everything": the places that can take a copy of the whole archive, how far it is, and the way back.

import { fmtBytes } from '../../shared/bytes';
import type {
  BackupDestination,
  BackupProgress,
  FailedBackup,
  FinishedBackup,
} from '../../shared/bridge/backup';
import { $, toast } from '../core/basics';
import { fmtWhen } from '../core/dates';
import { html, update, type Html } from '../core/markup';
import { HOST, state } from '../core/state';
import { keepChange } from '../sharing/change';
import { hubCard } from './hub-card';
import { restoreBlock } from './restore';
import { grouped, pluralOf, reasonOf } from './words';

/** A backup needs a little more than the archive. */
const SPARE = 1.02;

/** The places of the last listing; a button names its place by where it stands here. Null until they are known. */
let _bkDests: readonly BackupDestination[] | null = null;
/** 0 when it isn't known. */
let _bkArchiveBytes = 0;
let _bkBusy = false;
let _bkProgBound = false;
/** The place that the running backup goes to: its number in the list, or -1 for another one. */
let chosen: number | null = null;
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
        <div id="bkDests" aria-busy="${String(_bkBusy)}">${drawDests()}</div>
        <p id="bkLast" class="quiet">${lastBackup()}</p>
        <div id="bkProg">${said}</div>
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
  chosen = index;
  bindProgress();
  const dest = _bkDests?.[index]?.path;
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
  kinhaven.backup.onProgress((progress) => say(progressLine(progress)));
}

function say(line: Html): void {
  said = line;
  paint();
}

function paint(): void {
  $('bkDests')?.setAttribute('aria-busy', String(_bkBusy));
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
  const isChosen = at === chosen;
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

function now(words: string): Html {
  return html`<p class="now" role="status">${words}</p>`;
}

function progressLine({ phase, done, total, bytes, totalBytes }: BackupProgress): Html {
  // It begins at nothing and then takes minutes on a large drive: a count would seem to hang.
  if (phase === 'verify') return now('Checking the backup…');
  const far = `${grouped(done)} of ${grouped(total)}`;
  const [words, part] =
    phase === 'readable'
      ? [`Laying the photos out by date… ${far}`, done / total]
      : [`Copying… ${far} files · ${fmtBytes(bytes)} of ${fmtBytes(totalBytes)}`, bytes / totalBytes];
  const percent = Math.min(100, Math.round((part || 0) * 100));
  return html`<p class="now">${words}</p>
    <div
      class="progress"
      role="progressbar"
      aria-label="Backup"
      aria-valuenow="${percent}"
      aria-valuetext="${far}"
      style="--part: ${percent}%"
    ></div>`;
}

function failedLine({ error, incomplete, dest }: FailedBackup): Html {
  return html`<p role="status">
    <span class="bad"
      >Couldn’t finish the backup. ${error || 'Something went wrong — please try again.'}</span
    >
    ${
      incomplete &&
      html`What did copy has been kept and marked as unfinished — nothing was thrown away.
      ${dest && reveal(dest, 'Show it')}.`
    }
    Your archive on this computer is untouched.
  </p>`;
}

function mismatchLine({ dest }: FinishedBackup): Html {
  return html`<p role="status">
    <span class="bad"
      >⚠️ Kinhaven checked the folder afterwards and it doesn’t match what it set out to copy. Please run this
      again, ideally onto a different drive.</span
    >
    ${reveal(dest, 'Show the folder')}
  </p>`;
}

function finishedLines(answer: FinishedBackup): Html {
  const { dest, files, bytes, external, media, captions, readable, skipped, duplicates } = answer;
  return html`<p class="now" role="status">
      ✅ Backed up — ${grouped(files)} files (${fmtBytes(bytes)})${external && ' to your external drive'}.
      ${reveal(dest, 'Show the folder')}${
        !external && html`<small class="faint"> · tip: copy it onto an external drive for real safety</small>`
      }
    </p>
    ${signed(
      '📅',
      html`${grouped(media)} photos and videos in <b>date order</b>${
          captions > 0 && `, ${grouped(captions)} named with your captions`
        }
        — open <b>Your archive.html</b> in there on any computer.
        <span class="quiet">${LAID_OUT[readable] ?? LAID_OUT.page}</span>`,
    )}
    ${
      skipped > 0 &&
      signed(
        '⚠️',
        html`<span class="gilt">
          ${grouped(skipped)} ${pluralOf(skipped, 'file')} couldn’t be read on this ${HOST} (listed in
          backup-manifest.json) — usually a photo that was moved or deleted after it was linked. Everything
          else is complete.
        </span>`,
      )
    }
    ${
      duplicates > 0 &&
      html`<p class="quiet">
        ${duplicates === 1 ? 'One file was an exact copy' : `${grouped(duplicates)} files were exact copies`}
        of photos already in the backup, so the by-date folder and the page list each photo once. The extra
        copies are kept inside kinhaven-data.
      </p>`
    }`;
}

/** The promise is the same for every drive. How it is kept shows only where it costs room, or where a folder is missing. */
const LAID_OUT: Record<string, string> & { page: string } = {
  copy: 'This drive can’t share one file under two names, so the by-date folder holds real copies and the backup is about twice the size.',
  link: 'The by-date folder costs no extra space.',
  page: 'This drive would need to store everything twice to have a by-date folder as well, so the page does the ordering instead — the files themselves are all dated correctly.',
};

function signed(sign: string, words: Html): Html {
  return html`<p class="signed"><span aria-hidden="true">${sign}</span><span>${words}</span></p>`;
}

function reveal(dir: string, words: string): Html {
  return html`<button class="link" data-do="revealBackup" data-dir="${dir}">${words}</button>`;
}
