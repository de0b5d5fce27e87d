// "Via a shared folder": the sheet's controls for syncing through a folder that a cloud drive copies.

import { toast } from '../../core/basics';
import { html, type Html } from '../../core/markup';
import { askForCode, codePlaces, enterCode, offerCode, qrOf } from './pairing-codes';
import { fillSheet } from './sheet-fields';
import { refreshSyncStatus } from '../status';

export function folderPane(): Html {
  return html`<div id="syncFolderPane" class="sync-pane" hidden>
    <p id="syncFolderUnused" class="small" hidden>
      This computer uses “Sync anywhere”, and no shared folder beside it. For a folder, which reaches no
      phones, press “Unpair” first, here and on your partner's computer.
    </p>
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
  await offerCode('Folder', () => kinhaven.sync.pairGenerate(), {
    refused: () => 'Could not create code',
    draw: (offer) =>
      html`${qrOf(offer)}
        <div>
          <p>On your partner's computer, open Family Sync → "Enter partner's code" and type this.</p>
          <code>${offer.code}</code>
        </div>`,
  });
}

export function syncShowAccept(): void {
  askForCode('Folder');
}

export async function syncAccept(): Promise<void> {
  await enterCode('Folder', (code) => kinhaven.sync.pairAccept(code), 'Paired ✓');
}
