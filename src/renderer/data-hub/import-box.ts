// The one import that a parent has chosen, that runs, or that has ended. It lives here and not on the page, so that it is
// still there for whoever looked at something else meanwhile: in the guide of its source, and in the hub once it runs.

import type { ImportSource } from '../../shared/bridge/import-data';
import { $ } from '../core/basics';
import { html, update, type Html } from '../core/markup';
import { refresh } from '../core/views';
import type { SourceGuide } from './sources';

export interface PendingImport {
  /** As the host named it. */
  path: string;
  kind: ImportSource['kind'];
  folderName: string;
  folderId: string;
  /** It was made for this import. */
  folderCreated: boolean;
  /** On a computer that keeps the archive a parent may send the import to the family afterwards. */
  cloud?: true;
}

export interface ImportBox {
  guide: SourceGuide;
  /** What was found, and what will be done with it. */
  ready?: Html;
  /** The words of the button that brings it in; none when there is nothing to begin. */
  go?: string;
  stage: 'choosing' | 'running' | 'ended';
  /** How far it is, or how it went. It is asked again at each drawing: the folder that it tells of may have changed. */
  said?: () => Html;
}

/** What the go button brings in. It stays through every failure, so that it can be tried again. */
export let _pendingImport: PendingImport | null = null;

let box: ImportBox | null = null;
/** What has come in since the page started, by its path. */
const broughtIn = new Set<string>();

export function setPendingImport(pending: PendingImport | null): void {
  _pendingImport = pending;
}

export function markBroughtIn(path: string): void {
  broughtIn.add(path);
}

export function isBroughtIn(path: string): boolean {
  return broughtIn.has(path);
}

export function importBox(): ImportBox | null {
  return box;
}

/** While one import runs no other source can be chosen. */
export function isImporting(): boolean {
  return box?.stage === 'running';
}

export function showImportBox(next: ImportBox | null): void {
  box = next;
  // The buttons of all guides hang on it, and the hub shows what runs.
  refresh('data');
  if (next?.ready) $('importPickResult')?.scrollIntoView({ block: 'nearest' });
}

/** Says how far the import is that runs. */
export function tellImport(said: () => Html): void {
  if (!box) return;
  box.said = said;
  update($('importProg'), said());
}

export function drawImportBox({ ready, go, stage, said }: ImportBox): Html {
  const isRunning = stage === 'running';
  return html`<div class="work framed">
    ${ready && html`<p>${ready}</p>`}
    ${
      go &&
      html`<button id="importGoBtn" class="button gold" data-do="runPendingImport" ${isRunning && 'disabled'}>
        ${isRunning ? 'Working…' : go}
      </button>`
    }
    <div id="importProg">${said?.()}</div>
    ${isRunning && html`<p class="quiet">You can look at something else meanwhile. Leave Kinhaven open.</p>`}
  </div>`;
}
