// The two ways to the file that a service handed out: the app looks among the downloads, or a parent points at it.

import type { FoundImport } from '../../shared/bridge/import-data';
import { $, reasonOf } from '../core/basics';
import { html, type Html } from '../core/markup';
import { refresh } from '../core/views';
import { _showImportChoice } from './choice';
import { isBroughtIn, isImporting, showImportBox } from './import-box';
import { ANYWHERE, guideOf, type SourceGuide } from './sources';
import { ending, sizeOf } from './words';

/** What the last look found. The buttons name an item by its place here, so no file's name ever gets into one. */
let _importFound: readonly FoundImport[] = [];

/** The guide from which the last look was made, and what it says in place of a list. */
let look: { sourceId: string; says?: string } | null = null;

/** Counts the choices: the host's answer to an earlier one comes too late. */
let chosen = 0;

export async function _scanImportsFor(sourceId: string): Promise<void> {
  const own = (look = { sourceId, says: '🔎 Looking in your Downloads…' });
  refresh('data');
  const answer = await kinhaven.importData.scanDownloads().catch(() => null);
  if (look !== own) return;
  _importFound = answer?.ok ? answer.items : [];
  look = { sourceId, ...(!_importFound.length && { says: nothingFound(sourceId, !!answer?.ok) }) };
  refresh('data');
  $('importFound')?.scrollIntoView({ block: 'nearest' });
}

export async function useFoundImport(position: number, sourceId: string): Promise<void> {
  const item = _importFound[position];
  const guide = guideOf(sourceId);
  if (!item || !guide || isImporting()) return;
  const own = ++chosen;
  tell(guide, html`<p role="status">Checking that file…</p>`);
  try {
    const answer = await kinhaven.importData.inspect(item.path);
    if (own === chosen) await _showImportChoice(answer, guide);
  } catch (error) {
    if (own === chosen) tell(guide, refusal(`Couldn’t read that: ${ending(reasonOf(error))}`));
  }
}

export async function pickImportSource(sourceId: string): Promise<void> {
  const guide = guideOf(sourceId);
  if (!guide || isImporting()) return;
  const own = ++chosen;
  try {
    const answer = await kinhaven.importData.pickSource();
    if (own !== chosen || (!answer.ok && answer.canceled)) return;
    if (answer.ok) await _showImportChoice(answer, guide);
    else tell(guide, refusal(`Couldn’t open that — ${ending(answer.error)}`));
  } catch (error) {
    if (own === chosen) tell(guide, refusal(`Something went wrong: ${ending(reasonOf(error))}`));
  }
}

/** Whether a list shows, which needs more room than a word. */
export function hasFound(sourceId: string): boolean {
  return look?.sourceId === sourceId && !look.says;
}

/** What the last look from this guide found. */
export function drawFound(sourceId: string): Html {
  if (look?.sourceId !== sourceId) return html``;
  if (look.says) return html`<p role="status">${look.says}</p>`;
  const rows = _importFound.map((item, at) => ({ item, at }));
  const matches = rows.filter(({ item }) => item.guess === sourceId);
  const others = rows.filter(({ item }) => item.guess !== sourceId);
  const row = (each: (typeof rows)[number]): Html => foundRow(each.item, each.at, sourceId);
  return html`${
    !matches.length &&
    sourceId !== ANYWHERE &&
    html`<p>I didn’t spot a ${guideOf(sourceId)?.name} file by name, but here’s what’s in your Downloads:</p>`
  }
  ${matches.map(row)}
  ${
    others.length > 0 &&
    html`<p class="quiet small">${matches.length ? 'Other things I found' : 'Recent downloads'}</p>`
  }
  ${others.map(row)}`;
}

function foundRow({ kind, path, name, guess, sizeBytes }: FoundImport, at: number, sourceId: string): Html {
  const source = guess && guideOf(guess);
  const icon = guess ? (source?.icon ?? '📦') : kind === 'zip' ? '📦' : '📁';
  const size = kind === 'zip' && sizeOf(sizeBytes);
  return html`<div class="way ${guess === sourceId && 'first'}">
    <span aria-hidden="true">${icon}</span>
    <span>
      <b class="cut" title="${name}">${name}</b>
      <small>
        ${kind === 'zip' ? 'ZIP file' : 'Folder'}${size && ` · ${size}`}${
          guess && html` · ${icon} looks like ${source?.name ?? guess}`
        }${isBroughtIn(path) && ' · ✅ brought in'}
      </small>
    </span>
    <button
      class="button small"
      data-do="useFoundImport"
      data-at="${at}"
      data-source="${sourceId}"
      aria-label="Use ${name}"
      ${isImporting() && 'disabled'}
    >
      Use this ✓
    </button>
  </div>`;
}

function nothingFound(sourceId: string, hasLooked: boolean): string {
  if (!hasLooked) return 'Couldn’t look automatically — use “Choose the file manually” below.';
  const name = (sourceId !== ANYWHERE && guideOf(sourceId)?.name) || 'the app';
  return `I couldn’t spot a download yet. Once ${name} finishes preparing your file and you’ve downloaded it, come back — or use “Choose the file manually” below.`;
}

function tell(guide: SourceGuide, said: Html): void {
  showImportBox({ guide, stage: 'choosing', said: () => said });
}

function refusal(words: string): Html {
  return html`<p class="bad" role="status">${words}</p>`;
}
