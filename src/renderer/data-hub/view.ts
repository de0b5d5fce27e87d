// The view "Reclaim your data": the hub, or the guide of one source in its place. All that it shows is kept in memory, so it
// can be left and come back to at any time.

import { $ } from '../core/basics';
import { html, render, update, type Html } from '../core/markup';
import { switchView } from '../core/views';
import { keepsArchive } from '../sharing/stays-here';
import { backupCard, renderBackupDests } from './backup-card';
import { calendarCard } from './calendar-card';
import './data-hub.css';
import { renderImportGuide } from './guide';
import { importBox } from './import-box';
import { importCard } from './import-card';
import { offSiteCard } from './off-site-card';
import { _icHubRefresh, renderIcSheet } from './send-sheet';
import { guideOf } from './sources';

/** `hub`, or the id of the source whose guide is open. */
let _dataView = 'hub';

export function renderDataHub(isOpened = false): void {
  if (!$('dataInner')) render($('view-data'), frame());
  const guide = guideOf(_dataView);
  $('view-data')?.classList.toggle('guiding', !!guide);
  update($('dataInner'), guide ? renderImportGuide(guide) : drawHub());
  if (!guide) {
    void renderBackupDests();
    if (keepsArchive()) void _icHubRefresh();
  }
  // Whoever comes back may have seen to what held an import.
  const sheets = `#importPickResult [data-ic-run]${isOpened ? '' : ':empty'}`;
  for (const sheet of document.querySelectorAll<HTMLElement>(sheets))
    void renderIcSheet(sheet.dataset['icRun'] ?? '');
  if (isOpened) showImport();
}

/** Whoever comes back to the guide of an import wants to know how far it is. */
function showImport(): void {
  if (importBox()?.guide.id === _dataView) $('importPickResult')?.scrollIntoView({ block: 'nearest' });
}

export function openImportSource(sourceId: string): void {
  _dataView = guideOf(sourceId) ? sourceId : 'hub';
  switchView('data');
  $('mainview')?.scrollTo(0, 0);
  $('dataInner')?.querySelector<HTMLElement>('.guide h2')?.focus({ preventScroll: true });
  showImport();
}

export function backToDataHub(): void {
  const from = _dataView;
  _dataView = 'hub';
  renderDataHub();
  $('mainview')?.scrollTo(0, 0);
  $('dataInner')?.querySelector<HTMLElement>(`.way[data-id="${from}"]`)?.focus({ preventScroll: true });
}

export function openBackupSection(): void {
  _dataView = 'hub';
  switchView('data');
  requestAnimationFrame(() => $('bkDests')?.scrollIntoView({ block: 'center', behavior: 'instant' }));
}

function drawHub(): Html {
  const isArchive = keepsArchive();
  return html`<div class="hub" data-key="hub">
    ${importCard(isArchive)} ${calendarCard()} ${backupCard()} ${offSiteCard()}
  </div>`;
}

function frame(): Html {
  return html`<header class="head">
      <div>
        <h1>Reclaim your data</h1>
        <p>bring your photos home · export · backup — all on this computer</p>
      </div>
    </header>
    <div id="dataInner"></div>`;
}
