// From the chosen source to moments in their folder: the host files the photos, the page makes the moments of them.

import { grouped } from '../../shared/counts';
import { reasonOf, toast } from '../core/basics';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { _removeEmptyImportFolder } from '../folders/actions';
import { redrawMoments } from '../moments/store';
import { keepChange } from '../sharing/change';
import { folderById } from '../sharing/folders';
import { keepsArchive } from '../sharing/stays-here';
import { _onboard } from '../today/onboard';
import { _showImportChoice, landingFolder } from './choice';
import { nextPart, partCameIn } from './export-parts';
import {
  _pendingImport,
  importBox,
  isImporting,
  markBroughtIn,
  setPendingImport,
  showImportBox,
  tellImport,
  type PendingImport,
} from './import-box';
import {
  allThereLine,
  alreadyThere,
  failedLine,
  noFolderLine,
  nothingLine,
  partialLine,
  partsLeft,
  progressLine,
  runOf,
  successLine,
  unsavedLine,
  type Landed,
} from './import-lines';
import { addMoments, fillCaptions, fillDates } from './import-moments';
import { loadImportRuns, renderIcSheet } from './send-sheet';
import type { SourceGuide } from './sources';
import { now, pluralOf } from './words';

/** What came in and isn't safely on the timeline yet. Another try begins there, and not with the files. */
let unsaved: { pending: PendingImport; landed: Landed } | null = null;
/** The disk refused moments of an import, this one or an earlier one. */
let isBehind = false;

let _importListenerBound = false;
let _captionRereadStarted = false;

export async function runPendingImport(): Promise<void> {
  const pending = _pendingImport;
  const box = importBox();
  if (!pending || !box || isImporting()) return;
  _bindImportProgress();
  showImportBox({ ...box, stage: 'running', said: () => now('Starting…') });
  try {
    const landed = unsaved?.pending === pending ? unsaved.landed : await bringIn(pending, box.guide);
    if (!landed) return;
    unsaved = { pending, landed };
    isBehind ||= landed.answer.items.length + landed.captions + landed.dates > 0;
    if (!(await keepChange('events', { draw: redraw })) && isBehind)
      return void end(unsavedLine, 'Try again');
    unsaved = null;
    isBehind = false;
    await tellResult(landed, pending);
  } catch (error) {
    end(() => html`<p class="bad" role="status">Something went wrong: ${reasonOf(error)}</p>`, 'Try again');
  }
}

export async function bringInNextPart(): Promise<void> {
  const box = importBox();
  const next = nextPart();
  if (!next || !box || isImporting()) return;
  await _showImportChoice(await kinhaven.importData.inspect(next), box.guide);
  await runPendingImport();
}

/** The parent has read how it went, or doesn't want to try again. */
export async function putImportAway(): Promise<void> {
  const pending = _pendingImport;
  if (isImporting()) return;
  setPendingImport(null);
  showImportBox(null);
  if (pending?.folderCreated) await _removeEmptyImportFolder(pending.folderId);
}

/** Captions that an import couldn't read are tried again once, some time after the app has opened. */
export async function rereadImportCaptions(): Promise<void> {
  if (_captionRereadStarted) return;
  _captionRereadStarted = true;
  const answer = await kinhaven.importData.rereadCaptions().catch(() => null);
  const filled = answer?.ok && !answer.running ? fillCaptions(answer.captionFilled) : 0;
  if (!filled) return;
  await keepChange('events', {
    draw: redraw,
    say: `${grouped(filled)} ${pluralOf(filled, 'caption')} read from your imports ✓`,
  });
}

/** Null when nothing came in, which is told. */
async function bringIn(pending: PendingImport, guide: SourceGuide): Promise<Landed | null> {
  if (!(await hasFolder(pending, guide))) return end(noFolderLine, 'Try again');
  if (keepsArchive()) pending.cloud = true;
  const { path, folderId, folderName, folderCreated: minted, cloud } = pending;
  const answer = await kinhaven.importData.ingest(
    path,
    folderName,
    cloud && { folderId, folderName, minted },
  );
  if (!answer.ok && !answer.partial) return end(() => failedLine(answer.error), 'Try again');
  // What the host has filed it answers again at the next try.
  if (!(await hasFolder(pending, guide))) return end(noFolderLine, 'Try again');
  addMoments(answer.items, pending.folderId);
  return { answer, captions: fillCaptions(answer.captionFilled), dates: fillDates(answer.dateFilled) };
}

/** A parent may have deleted the folder meanwhile, and outside of one the import would go to the family's phones. */
async function hasFolder(pending: PendingImport, guide: SourceGuide): Promise<boolean> {
  if (folderById(pending.folderId)) return true;
  const folder = await landingFolder(guide);
  if (folder) Object.assign(pending, folder);
  return !!folder;
}

async function tellResult(landed: Landed, pending: PendingImport): Promise<void> {
  const { answer, captions, dates } = landed;
  const { added, skipped, failed } = answer;
  if (!answer.ok) return void end(() => partialLine(landed, pending), 'Try again');
  // A part without photos may have told of those that came before.
  if (!added && !skipped && !captions && !dates)
    return void end(() => nothingLine(landed), failed ? 'Try again' : 'Try another');
  if (!added && pending.folderCreated) await _removeEmptyImportFolder(pending.folderId);
  if (_pendingImport === pending) setPendingImport(null);
  // Whoever reads that a download is in may delete it.
  const isAllIn = !failed && !answer.capped && !answer.leftOut;
  if (isAllIn && !(pending.kind === 'folder' && partsLeft(answer).length)) markBroughtIn(pending.path);
  const runId = (added && runOf(answer)) || '';
  if (runId) await loadImportRuns();
  partCameIn(pending.path, runId, partsLeft(answer));
  end(() => (added ? successLine(landed, pending) : allThereLine(landed)));
  if (added) toast(`Imported ${grouped(added)} ${pluralOf(added, 'item')} ✓`);
  else if (alreadyThere(answer)) toast('Already in your archive ✓');
  if (runId) void renderIcSheet(runId, { size: true });
  _onboard()['import'] = true;
  await keepChange('config');
}

/** Without a word for the button there is nothing left to do. */
function end(said: () => Html, go?: string): null {
  const { guide, ready } = importBox()!;
  showImportBox({ guide, stage: 'ended', said, ...(go && { ready, go }) });
  return null;
}

function _bindImportProgress(): void {
  if (_importListenerBound) return;
  _importListenerBound = true;
  kinhaven.importData.onProgress((progress) => {
    const line = isImporting() && progressLine(progress);
    if (line) tellImport(() => line);
  });
}

function redraw(): void {
  redrawMoments();
  call('renderFolderStrip');
}
