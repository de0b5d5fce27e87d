// What a backup says of itself to whoever opens it years later, without the app.

import type { FinishedBackup } from '../../shared/bridge/backup';
import { fmtBytes } from '../../shared/bytes';
import { grouped } from '../../shared/counts';
import type { PlanStats } from './export-plan';

type Failing = { why: string; fix: string };

export interface ReadMe {
  stamp: string;
  files: number;
  bytes: number;
  stats: PlanStats;
  readable: FinishedBackup['readable'];
  readableWhy: string;
  unreadable: number;
  verified: boolean;
  webSite: string;
}

const AGAIN = 'run "Back up everything" again';
const NOT_THE_ONLY_COPY = 'it is not a complete backup and must not be your only copy';

export function startText(webSite: string): string {
  return marker(webSite, [
    'THIS BACKUP IS STILL BEING WRITTEN — OR IT STOPPED PART-WAY',
    'If Kinhaven is still copying, leave this folder be. This note disappears by itself when the backup finishes.',
    `If it is not (the app was closed, the computer restarted, the drive was unplugged), this folder holds only part of your archive. Everything that did copy has been kept, and the photos inside kinhaven-data/ are ordinary files that open now, but ${NOT_THE_ONLY_COPY}.`,
    `What to do: ${AGAIN} for a fresh, complete copy, then delete this folder.`,
  ]);
}

export function haltText(
  { why, fix }: Failing,
  went: { files: number; expected: number; bytes: number; totalBytes: number },
  webSite: string,
): string {
  const { files, expected, bytes, totalBytes } = went;
  return marker(webSite, [
    'THIS BACKUP DID NOT FINISH',
    `${why}\nIt stopped after ${grouped(files)} of ${grouped(expected)} files (${fmtBytes(bytes)} of ${fmtBytes(totalBytes)}).`,
    `WHAT THIS FOLDER IS\nEverything that did copy, kept exactly as it was. Nothing was thrown away, and the photos in kinhaven-data/ open now, but ${NOT_THE_ONLY_COPY}.`,
    `WHAT TO DO\n${fix}\nThen ${AGAIN}. That makes a fresh, complete copy, and after it you can delete this folder.`,
  ]);
}

export function failureText({ why, fix }: Failing, webSite: string): string {
  return marker(webSite, [
    'THIS BACKUP DID NOT FINISH',
    why,
    `Everything that did copy has been kept and nothing was thrown away, but ${NOT_THE_ONLY_COPY}.`,
    `${fix}\nThen ${AGAIN}, and delete this folder once that finishes.`,
  ]);
}

export function readMeText(about: ReadMe): string {
  const { stamp, files, bytes, stats, unreadable, verified, webSite } = about;
  const media = stats.media ? ` · ${grouped(stats.media)} photos and videos` : '';
  return paragraphs([
    `KINHAVEN BACKUP — ${stamp}\n${grouped(files)} files · ${fmtBytes(bytes)}${media}`,
    'This folder is a complete copy of your family’s archive.\nStore it somewhere safe: an external hard drive at home is ideal.',
    `WHERE YOUR PHOTOS ARE\n${wherePhotosAre(about)}`,
    'NOTHING IS LOCKED IN\nEvery photo and video here is an ordinary file. This folder stays your family’s archive even if you stop using Kinhaven.',
    `TO RESTORE (same computer or a brand-new one)
1. Install Kinhaven from ${webSite} and open it.
2. On a new computer choose "Restore from a backup" on the first screen. On one that you use already, open Settings, then "Reclaim your data", then "Restore from a backup".
3. Point it at this folder. Kinhaven swaps the backup in and restarts with everything as before.
   (It reads kinhaven-data/, so leave that folder as it is.)`,
    'On a new computer everything comes back, but the secure link to your phone and the rest of the family is set up again: choose "Enter a code" when Kinhaven asks for it, and paste the pairing code from your phone. It takes two minutes.',
    'WHY THIS FOLDER HOLDS NO PASSWORDS OR KEYS\nYour family’s encryption key stays on your computer, in its own keychain, never on a drive that can be lost or lent. That is why a restore asks you to link the computer up again, and why someone who finds this drive gets the archive but never your account.',
    unreadable > 0 &&
      `NOT EVERYTHING COPIED\n${grouped(unreadable)} file(s) could not be read or copied and are listed in backup-manifest.json. Usually that is a photo imported from another folder that was moved or deleted after it was linked. Everything else is complete.`,
    !verified &&
      `PLEASE RUN THIS AGAIN\nKinhaven looked over this folder after writing it, and what landed does not match what it set out to copy. Nothing on your computer was changed. Please ${AGAIN}, ideally onto a different drive.`,
    `Your data never left your own devices. That's the point. — ${webSite}`,
  ]);
}

function wherePhotosAre({ stats, readable, readableWhy }: ReadMe): string {
  const { duplicates, undated } = stats;
  const duplicateNote =
    duplicates > 0 &&
    `(${duplicates === 1 ? 'One file turned out to be an exact copy of a photo' : `${grouped(duplicates)} files turned out to be exact copies of photos`} already in this backup, since syncing can save the same photo twice. Each photo is listed once; extra copies are untouched inside kinhaven-data.)`;
  if (readable === 'link' || readable === 'copy')
    return joined([
      'Open "Your archive.html": one page with every photo and video in date order, with the captions you wrote. It needs no app and no internet.',
      'Or browse "Photos by date" in Finder or any other file manager: year, then month, every file named for the day it was taken.',
      undated > 0 &&
        `(${grouped(undated)} of these had no record of when they were taken, so they carry the day they arrived on this computer.)`,
      duplicateNote,
      readable === 'link'
        ? 'These take no extra room: they are the same files as those in kinhaven-data, under a readable name.'
        : 'Because of how this drive is formatted they are real second copies, which makes this backup about twice the size.',
    ]);
  const noRoom = readableWhy === 'ENOSPC' || readableWhy === 'EDQUOT';
  return joined([
    'Open "Your archive.html": it is the easiest way to find anything.',
    'The photos themselves are inside kinhaven-data/ as ordinary files. Each carries the date it was actually taken, so sorting that folder by date in Finder or any other file manager puts the story in order.',
    readable === 'page' &&
      `(This drive is formatted in a way that allows a second, by-date folder only by storing everything twice, and ${noRoom ? 'there is not enough room for that' : 'this would have doubled the size of the backup'}. The page does the same job without costing the space.)`,
    duplicateNote,
  ]);
}

function marker(webSite: string, parts: string[]): string {
  return paragraphs([...parts, `Your archive on your computer was not changed in any way. — ${webSite}`]);
}

function paragraphs(parts: (string | false)[]): string {
  return `${parts.filter(Boolean).join('\n\n')}\n`;
}

function joined(lines: (string | false)[]): string {
  return lines.filter(Boolean).join('\n');
}
