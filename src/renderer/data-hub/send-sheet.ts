// An import on its way to the family, on the computer that keeps the archive: a sheet for each, under the import's result and
// in the hub. It says at any moment who will see it, how much has gone, and what stays here and why.

import type { ImportRunSummary, ImportSize } from '../../shared/bridge/import-cloud';
import { grouped } from '../../shared/counts';
import { $, reasonOf, toast } from '../core/basics';
import { call } from '../core/hooks';
import { html, update, type Html } from '../core/markup';
import { HOST } from '../core/state';
import { _sync } from '../core/sync-state';
import { _folderIsAdminOnly, folderById } from '../sharing/folders';
import { partsOf } from './export-parts';
import { _pendingImport } from './import-box';
import { holdOf, letBothSee, opensFolder } from './let-both-see';
import { _icGB, _icHeldLines, _icHeldWords, _icStopWords, some, STATE_WORDS, whyNotSent } from './send-words';
import { progressBar } from './words';

const POLL_MS = 1500;
const SHOWN = 5;
/** Where the admin keeps the folder to themselves. */
const HOW_TO_SHARE = html`To have a photo on your phones, press <b>📁 Move to…</b> below it and choose a
  folder that both parents see.`;

/** The newest first. */
let runs: ImportRunSummary[] = [];
const sizes = new Map<string, ImportSize>();
const polls = new Map<string, ReturnType<typeof setInterval>>();
/** Those that were sent from here and haven't stopped yet. */
const sending = new Set<string>();

export async function loadImportRuns(): Promise<void> {
  const answer = await kinhaven.importCloud.status().catch(() => null);
  if (answer?.ok) runs = answer.runs.toSorted((a, b) => (b.createdAt || 0) - (a.createdAt || 0));
}

/** How many things of a folder went to the family's cloud by an import, as of the last look; another look begins. */
export function _icSentInto(folderId: string): number {
  void loadImportRuns();
  const own = runs.filter(({ folder }) => folder.id === folderId);
  return own.reduce((sum, { counts }) => sum + counts.sent, 0);
}

/** Brings the data hub's word on imports and its list of them up to date. */
export async function _icHubRefresh(): Promise<void> {
  // First, as what it knows already stands above everything else.
  call('_snapHubRefresh');
  await loadImportRuns();
  update($('icImportLine'), _icImportLine());
  // An import that brought nothing new has lost its folder again, and there is nothing to send.
  const isOffered = ({ id }: ImportRunSummary['folder']) => !!folderById(id) && mayGo(id);
  const shown = runs
    .filter(({ state, folder, runId }) => (state !== 'new' || isOffered(folder)) && !isUnderImport(runId))
    .slice(0, SHOWN);
  update($('icRuns'), drawRuns(shown));
  for (const { runId } of shown) void renderIcSheet(runId);
}

/** The import that came in last shows above, with its sheet. */
function isUnderImport(runId: string): boolean {
  return sheetsOf(runId).some((sheet) => sheet.closest('#importPickResult'));
}

function drawRuns(shown: readonly ImportRunSummary[]): Html {
  if (!shown.length) return html``;
  return html`<h3>Sent to your family</h3>
    <div class="runs">
      ${shown.map(
        ({ runId }) =>
          html`<section class="framed" data-ic-run="${runId}" data-key="${runId}" data-live></section>`,
      )}
    </div>`;
}

export function _icImportLine(): Html {
  if (call('_snapOffered'))
    return html`<b>👻 Snapchat</b> goes straight to your family’s cloud — none of it is kept on this computer.
      <b>Everything else</b> lands on this computer and uploads nothing until you choose
      <b>☁️ Send to your family</b>; “Back up everything” below copies it too.`;
  return html`<b>Imports land on this computer</b> — importing uploads nothing. After an import you can choose
    <b>☁️ Send to your family</b>. Only what you send reaches your phones and uses your family’s cloud
    storage; everything else stays on this computer and uses none of it. They’re part of this computer’s
    archive, so “Back up everything” below copies them too.`;
}

/**
 * Whether a press on Send can bring an import into that folder to the family. What a computer sends that joined as the
 * archive reaches both parents: a folder that the admin has closed on a phone stays closed.
 */
export function mayGo(folderId: string): boolean {
  if (!_sync.relay.coParent || !_folderIsAdminOnly(folderId)) return true;
  const own = runs.filter(({ folder }) => folder.id === folderId);
  const isMadeNow = _pendingImport?.folderId === folderId && _pendingImport.folderCreated;
  return own.every(({ ledger }) => !ledger) && (isMadeNow || own.some(({ folder }) => folder.minted));
}

/** No parent has pressed Send for it. */
export function isUnsent(runId: string): boolean {
  const { state = 'new' } = runs.find((run) => run.runId === runId) ?? {};
  return state === 'new' && !sending.has(runId);
}

/** Fills every sheet of that run. `size`: what it would send is measured anew. */
export async function renderIcSheet(runId: string, { size = false } = {}): Promise<void> {
  const places = sheetsOf(runId);
  if (!places.length) return stopPolling(runId);
  const run = await kinhaven.importCloud.status(runId).catch(() => null);
  if (!run?.ok) return;
  // A parent may have seen to what held it since, or moved and deleted some of it.
  const { hold, summary } = sizes.get(runId) ?? {};
  const isMeasured = hold === null && summary?.counts.queued === run.counts.queued;
  if (run.state === 'new' && !sending.has(runId) && (size || !isMeasured)) {
    for (const place of places) if (!place.hasChildNodes()) update(place, drawMeasuring());
    const measured = await kinhaven.importCloud.size(runId).catch(() => null);
    if (measured?.ok) sizes.set(runId, measured);
    else sizes.delete(runId);
  }
  for (const place of sheetsOf(runId)) update(place, _icSheetHtml(run, sizes.get(runId)));
  for (const line of document.querySelectorAll<HTMLElement>(`[data-unsent="${CSS.escape(runId)}"]`))
    line.hidden = !isUnsent(runId);
  // One that was cut off goes on by itself.
  if (run.state === 'running' || run.state === 'interrupted' || sending.has(runId)) poll(runId);
  else stopPolling(runId);
}

/** Send, Resume, and another try for what was held. */
export async function icSend(runId: string, retryHeld: boolean): Promise<void> {
  if (sending.has(runId)) return;
  // Resume and another try are for that part alone: of one that came in since nobody has said that it may go.
  const parts = isUnsent(runId) ? partsOf(runId) : [];
  sending.add(runId);
  const size = sizes.get(runId);
  // After a restart nothing is known yet of one that was held or paused.
  if (size ? opensFolder(size) : _sync.relay.coParent) {
    void renderIcSheet(runId);
    const isOpen = await letBothSee(runId, parts);
    if (!isOpen) sending.delete(runId);
    if (!isOpen) return renderIcSheet(runId);
  }
  const sent = sendRun(runId, retryHeld);
  for (const part of parts) if (isUnsent(part)) void sendRun(part, false);
  await sent;
}

async function sendRun(runId: string, retryHeld: boolean): Promise<void> {
  sending.add(runId);
  poll(runId);
  setTimeout(() => void renderIcSheet(runId), 300);
  try {
    const answer = await kinhaven.importCloud.run(runId, { retryHeld });
    if (!answer.ok && answer.error) toast(`Couldn’t send it — ${whyNotSent(answer.error)}`);
  } catch (error) {
    toast(`Couldn’t send it — ${reasonOf(error)}`);
  }
  sending.delete(runId);
  stopPolling(runId);
  await loadImportRuns();
  await renderIcSheet(runId, { size: true });
  update($('icImportLine'), _icImportLine());
}

export async function icPause(runId: string): Promise<void> {
  await kinhaven.importCloud.pause(runId).catch(() => undefined);
  setTimeout(() => void renderIcSheet(runId), 400);
}

export function _icSheetHtml(run: ImportRunSummary, size?: ImportSize): Html {
  const { state, reason, folder, held, bigVideos, limits, bytes } = run;
  const isNew = state === 'new';
  if (isNew && !size)
    return html`<h3>☁️ Send to your family</h3>
      <p>We couldn’t work out what would be sent. Open this page again in a moment.</p>
      ${buttonOf(run)}`;
  // What was measured before the press holds until the run has looked by itself.
  const known = isNew || !run.folderVis ? size : undefined;
  const origin = known?.folderOrigin ?? run.folderOrigin;
  const vis = known && opensFolder(known) ? 'family' : (known?.folderVis ?? run.folderVis);
  const hold = isNew && size ? holdOf(size) : null;
  const stays = [
    ..._icHeldLines(held, bigVideos, limits),
    ...(isNew && size
      ? _icHeldLines(size.wouldHold, 0, size.limits).map((each) => `${each} — won’t be sent`)
      : []),
  ];
  const part = bytes.total
    ? Math.min(100, Math.round((bytes.done / bytes.total) * 100))
    : state === 'done'
      ? 100
      : 0;
  const staysHere = (isNew ? hold : reason) === 'admin-only-folder';
  const stopped = state === 'held' || state === 'interrupted' ? _icStopWords(reason) : '';
  return html`<h3>☁️ Send to your family</h3>
    <div class="lines">
      ${
        state !== 'new' &&
        html`<p><b>${STATE_WORDS[state]}</b> — ${progressOf(run)}.${stopped && ` ${stopped}`}</p>`
      }
      ${isNew && size && sizeLine(size)}${isNew && size && !hold && restLine(run.runId)}
      ${
        !staysHere &&
        html`<p>
          It lands in <b>📁 ${folder.name || size?.folder.name || 'its folder'}</b>${
            origin === 'new' && ' — a new folder on your phones'
          }
          · ${whoSees(origin, vis)}.
        </p>`
      }
      ${
        size &&
        hold &&
        html`<p class="bad">
          This computer can’t send it as it is: ${_icStopWords(hold)}
          ${_icHeldWords(hold, size.count, size.limits)}.
        </p>`
      }
      ${staysHere && html`<p>${HOW_TO_SHARE}</p>`}
    </div>
    ${!isNew && progressBar('Sent to your family', part, { isDone: state === 'done' })}
    ${
      stays.length > 0 &&
      html`<ul class="figures">
        ${stays.map((line) => html`<li>${line}</li>`)}
      </ul>`
    }
    ${buttonOf(run, size)}`;
}

function sizeLine({ bytes, photos, videos, usage }: ImportSize): Html {
  const kinds = [photos > 0 && some(photos, 'photo'), videos > 0 && some(videos, 'video')].filter(Boolean);
  return html`<p>
      This import is <b>${_icGB(bytes)}</b>${kinds.length > 0 && ` (${kinds.join(' and ')})`}${
        usage.ok && ` · you have ${_icGB(usage.free)} free`
      }.
    </p>
    ${usage.ok && bytes > usage.free && html`<p class="bad">That’s more than your family has free</p>`}`;
}

/** The parent reads here what else a press on Send is for. */
function restLine(runId: string): Html | false {
  const isWaiting = partsOf(runId).some((part) => part !== runId && isUnsent(part));
  return isWaiting && html`<p>The other parts of this export that are here go with it.</p>`;
}

function whoSees(origin: ImportRunSummary['folderOrigin'], vis: ImportRunSummary['folderVis']): string {
  if (origin !== 'new' && origin !== 'this-run')
    return 'who can see it is whatever your admin phone says for that folder';
  return vis === 'family'
    ? '👪 both parents will see it'
    : '🔒 only you (the admin) will see it — change that on your phone any time';
}

function progressOf({ sentKinds, photos, videos, bytes }: ImportRunSummary): string {
  const parts: string[] = [];
  if (photos || !videos) parts.push(`${grouped(sentKinds.photos)} of ${some(photos, 'photo')}`);
  if (videos) parts.push(`${grouped(sentKinds.videos)} of ${some(videos, 'video')}`);
  if (bytes.total) parts.push(`${_icGB(bytes.done)} of ${_icGB(bytes.total)}`);
  return parts.join(' · ');
}

function buttonOf(
  { runId, state, retryable, held, pausing }: ImportRunSummary,
  size?: ImportSize,
): Html | false {
  // Only a Mac makes the preview pictures that videos need.
  const hopeless = HOST === 'Mac' ? 0 : (held['no-poster'] ?? 0);
  const button = (words: string, action: string, isDisabled = false): Html =>
    html`<div class="row">
      <button class="button small" data-do="${action}" data-run="${runId}" ${isDisabled && 'disabled'}>
        ${words}
      </button>
    </div>`;
  switch (state) {
    case 'new':
      return button('☁️ Send to your family', 'icSend', sending.has(runId) || !size?.count || !!holdOf(size));
    case 'running':
      return button(pausing ? '⏸ Pausing…' : '⏸ Pause', 'icPause', pausing);
    case 'paused':
    case 'interrupted':
      return button('▶︎ Resume', 'icSend', sending.has(runId));
    case 'held':
    case 'done':
      return retryable > hopeless && button('↻ Try the held ones again', 'icRetry', sending.has(runId));
  }
}

function drawMeasuring(): Html {
  return html`<h3>☁️ Send to your family</h3>
    <p class="quiet">Measuring it…</p>`;
}

function sheetsOf(runId: string): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>(`[data-ic-run="${CSS.escape(runId)}"]`)];
}

function poll(runId: string): void {
  if (!polls.has(runId))
    polls.set(
      runId,
      setInterval(() => void renderIcSheet(runId), POLL_MS),
    );
}

function stopPolling(runId: string): void {
  clearInterval(polls.get(runId));
  polls.delete(runId);
}
