// What a backup says while it runs and how it went. The archive on this computer is never touched by one, and whoever reads
// of a failure is told so.

import { fmtBytes } from '../../shared/bytes';
import type { BackupProgress, FailedBackup, FinishedBackup } from '../../shared/bridge/backup';
import { grouped } from '../../shared/counts';
import { html, type Html } from '../core/markup';
import { HOST, KH_WIN } from '../core/state';
import { now, pluralOf, progressBar } from './words';

export function progressLine({ phase, done, total, bytes, totalBytes }: BackupProgress): Html {
  // It begins at nothing and then takes minutes on a large drive: a count would seem to hang.
  if (phase === 'verify') return now('Checking the backup…');
  const far = `${grouped(done)} of ${grouped(total)}`;
  const [words, part] =
    phase === 'readable'
      ? [`Laying the photos out by date… ${far}`, done / total]
      : [`Copying… ${far} files · ${fmtBytes(bytes)} of ${fmtBytes(totalBytes)}`, bytes / totalBytes];
  const percent = Math.min(100, Math.round((part || 0) * 100));
  return html`<p class="now">${words}</p>
    ${progressBar('Backup', percent, { far })}`;
}

export function failedLine({ error, incomplete, dest }: FailedBackup): Html {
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

export function mismatchLine({ dest }: FinishedBackup): Html {
  return html`<p role="status">
    <span class="bad"
      >⚠️ Kinhaven checked the folder afterwards and it doesn’t match what it set out to copy. Please run this
      again, ideally onto a different drive.</span
    >
    ${reveal(dest, 'Show the folder')}
  </p>`;
}

export function finishedLines(answer: FinishedBackup): Html {
  const { dest, files, bytes, external, media, captions, readable, skipped, duplicates } = answer;
  // Windows doesn't tell a drive that is plugged in from a disk inside the computer.
  const where = external && !KH_WIN && ' to your external drive';
  const tip = external
    ? KH_WIN && 'it’s safest on a drive that you can unplug'
    : 'copy it onto an external drive for real safety';
  return html`<p class="now" role="status">
      ✅ Backed up — ${grouped(files)} files (${fmtBytes(bytes)})${where}.
      ${reveal(dest, 'Show the folder')}${tip && html`<small class="faint"> · tip: ${tip}</small>`}
    </p>
    ${
      media > 0 &&
      signed(
        '📅',
        html`${grouped(media)} photos and videos in <b>date order</b>${
            captions > 0 && `, ${grouped(captions)} named with your captions`
          }
          — open <b>Your archive.html</b> in there on any computer.
          <span class="quiet">${LAID_OUT[readable] ?? LAID_OUT.page}</span>`,
      )
    }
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
