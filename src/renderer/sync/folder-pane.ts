// "Via a shared folder": the sheet's controls for syncing through a folder that a cloud drive copies.

import { toast } from '../core/basics';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { askForCode, codePlaces, hideCodes, pastedCode, qrOf, showCode } from './pairing-codes';
import { fillSheet } from './sheet-fields';
import { refreshSyncStatus } from './status';

export function folderPane(): Html {
  return html`<div id="syncFolderPane" class="sync-pane" hidden>
    <section>
      <h3>1 · A folder you both sync</h3>
      <div class="row">
        <button class="button" data-do="syncPickFolder">Choose shared folder</button>
        <span id="syncFolderPath" class="small quiet">none chosen</span>
      </div>
      <p class="small quiet">
        Pick a folder inside iCloud Drive, Dropbox or OneDrive that both of you can see.
      </p>
    </section>
    <section>
      <h3>2 · Pair your devices</h3>
      <div class="row">
        <button class="button" data-do="syncGenerate">Create a pairing code</button>
        <span class="faint">— or —</span>
        <button class="button" data-do="syncShowAccept">Enter partner's code</button>
      </div>
    </section>
    ${codePlaces('Folder', 'Paste the pairing code from the other device', 'Pair this device')}
  </div>`;
}

export async function syncPickFolder(): Promise<void> {
  const answer = await kinhaven.sync.pickFolder();
  if (!answer.ok) {
    if (!answer.canceled) toast(answer.error || 'That folder couldn’t be used. Please try again.');
    return;
  }
  await refreshSyncStatus();
  fillSheet();
  toast('Shared folder set');
}

export async function syncGenerate(): Promise<void> {
  const answer = await kinhaven.sync.pairGenerate();
  if (!answer.ok) return toast('Could not create code');
  showCode(
    'Folder',
    html`${qrOf(answer)}
      <div>
        <p>On your partner's computer, open Family Sync → "Enter partner's code" and type this.</p>
        <code>${answer.code}</code>
      </div>`,
  );
  await refreshSyncStatus();
}

export function syncShowAccept(): void {
  askForCode('Folder');
}

export async function syncAccept(): Promise<void> {
  const code = pastedCode('Folder');
  if (!code) return toast('Paste the code first');
  const answer = await kinhaven.sync.pairAccept(code);
  if (!answer.ok) return toast(answer.error || 'Pairing failed');
  hideCodes();
  await refreshSyncStatus();
  fillSheet();
  toast('Paired ✓');
  await call('syncNow', true);
}
