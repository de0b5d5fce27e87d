// The sync sheet: the one dialog where a parent turns syncing on, lets a phone or another computer in, sees whether they
// keep up, and ends it again.

import { $, toast } from '../../core/basics';
import { hideDialog, keepDialog, openConfirm, showDialog } from '../../core/forms/dialogs';
import { call } from '../../core/hooks';
import { html } from '../../core/markup';
import { HOST } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { folderPane } from './folder-pane';
import { askForCode, hideCodes } from './pairing-codes';
import { relayPane, showRelayField } from './relay-pane';
import { clearSeen, updatePhoneSeen } from './roster-lines';
import './sheet.css';
import { fillSheet } from './sheet-fields';
import { refreshSyncStatus } from '../status';

const SHEET = 'syncSheet';

/** Called once: the lines of the sheet are kept up to date while it is closed. */
export function makeSyncSheet(): void {
  keepDialog(
    SHEET,
    html`<h2 id="syncTitle">Turn on Sync</h2>
      <section id="syncKeystore" hidden></section>
      <p class="quiet">
        So you can <b>capture moments from your phone on the go</b>, and
        <b>share the medical log, schedule and milestones with your partner's computer</b>. Always end-to-end
        encrypted — what you mark private isn’t sent to your partner.
      </p>
      <p id="syncArchive" class="small" hidden>
        💻 This computer keeps your family’s archive: photos that you add by hand go to your phones, imports
        once you send them, and whatever else you add or change here stays on this computer only.
      </p>
      <div class="segments" role="group" aria-label="How to sync">
        <button id="syncTabRelay" data-do="syncSetMode" data-mode="relay">☁ Sync anywhere</button>
        <button id="syncTabFolder" data-do="syncSetMode" data-mode="folder">📁 Via a shared folder</button>
      </div>
      ${relayPane()} ${folderPane()}
      <div class="sync-lines">
        <p id="syncStatus" role="status"></p>
        <p id="syncPhone"></p>
        <p id="syncMachine"></p>
        <div id="syncResync" class="row" hidden>
          <span id="syncResyncText"></span>
          <button id="syncResyncButton" class="button small" data-do="resyncNowDesk">⟳ Re-sync now</button>
        </div>
      </div>
      <div class="end">
        <button id="syncUnpair" class="button bare" data-do="syncUnpair" hidden>Unpair</button>
        <button class="button" data-do="closeSync">Done</button>
        <button id="syncNowButton" class="button" data-do="syncNow">Sync now</button>
      </div>`,
    { width: 680, className: 'sync-sheet', onClose: hideCodes },
  );
}

/** On the pane of how this computer syncs, or on the one that is asked for. */
export async function openSync(mode?: 'relay'): Promise<void> {
  await refreshSyncStatus();
  const { folder, relay } = _sync;
  syncSetMode(mode ?? (folder.paired && !relay.url ? 'folder' : 'relay'));
  showRelayField(false);
  hideCodes();
  fillSheet();
  clearSeen();
  if (relay.paired) void updatePhoneSeen();
  showDialog(SHEET);
}

/** Asks the parent for the password that the keystore waits for. */
export async function unlockKeystore(): Promise<void> {
  if (_sync.relay.keystore === 'none') {
    // Nobody but the other parent's computer has the key of a family that only shares a folder.
    syncSetMode('folder');
    return askForCode('Folder');
  }
  const answer = await kinhaven.secrets.unlock();
  await refreshSyncStatus();
  fillSheet();
  if (!answer.ok) return toast(answer.error || 'That didn’t work. Please try again.');
  await call('syncNow', true);
}

export function closeSync(): void {
  hideDialog(SHEET);
}

export function syncSetMode(mode: 'relay' | 'folder'): void {
  _sync.mode = mode;
  for (const [tab, pane, own] of [
    ['syncTabRelay', 'syncRelayPane', 'relay'],
    ['syncTabFolder', 'syncFolderPane', 'folder'],
  ] as const) {
    $(tab)?.classList.toggle('on', own === mode);
    $(tab)?.setAttribute('aria-pressed', String(own === mode));
    $(pane)!.hidden = own !== mode;
  }
}

/** Asks first: the family's key is forgotten with it, and on the computer that made it nobody else may have it. */
export function syncUnpair(): void {
  openConfirm(
    `Stop syncing this ${HOST}?\nEverything that is on it stays. It forgets your family’s key, so to sync again it needs a fresh pairing code or invite, and devices paired with it have to be paired anew.`,
    unpair,
    'Unpair',
  );
}

async function unpair(): Promise<void> {
  const { folder, relay } = _sync;
  if (relay.paired || relay.url) {
    const answer = await kinhaven.relay.unpair();
    if (!answer.ok) return toast(answer.error || 'That didn’t work. Please try again.');
  }
  if (folder.paired) await kinhaven.sync.unpair();
  await refreshSyncStatus();
  hideCodes();
  clearSeen();
  fillSheet();
  toast('Disconnected — sharing stopped');
}
