// Connecting a phone: what it is good for, and the code that it scans.

import { $, toast } from '../core/basics';
import { _copyText } from '../core/clipboard';
import { openDialog, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, render, type Html } from '../core/markup';
import { HOST, phoneInstallStep } from '../core/state';
import { _sync } from '../core/sync-state';
import { keepsArchive } from '../sharing/stays-here';
import { _onboardAutoDetect } from '../today/onboard';

interface PairingCode {
  qr: string | null;
  qrTarget: string;
  opensLanding: boolean;
}

let dialog: Dialog | null = null;
/** Lets whoever has it into the family, so it is kept no longer than it shows. */
let _phoneLink = '';

export async function openPhone(): Promise<void> {
  closePhone();
  if (!_sync.relay.paired && (await call('askToLinkUp'))) return;
  if (keepsArchive()) return tellArchive();
  const own = (dialog = openDialog(steps(), {
    width: 760,
    onClose() {
      dialog = null;
      _phoneLink = '';
      call('onboardLookAgain');
    },
  }));
  own.veil.id = 'phoneVeil';
  try {
    await call('refreshSyncStatus');
    if (dialog !== own) return;
    if (!_sync.relay.paired) {
      closePhone();
      if (!_sync.relay.keystore) toast('Turn on Sync first — then show the code');
      return void call('openSync', 'relay');
    }
    // A co-parent's own phone is one that comes after the first look, and the tour leads here before he has seen Today.
    void _onboardAutoDetect();
    const answer = await kinhaven.relay.pairGenerate();
    if (dialog !== own) return;
    if (answer.ok) showCode(answer);
    else tellProblem(answer.error || 'could not create a code');
  } catch (error) {
    if (dialog === own) tellProblem(`could not start — ${(error as Error).message}`);
  }
}

export function closePhone(): void {
  dialog?.close();
}

export async function copyPhoneLink(): Promise<void> {
  const way = HOST === 'Mac' ? 'text or AirDrop it' : 'email or text it';
  await _copyText(_phoneLink, `Link copied — ${way} to your phone, then open it`);
}

function showCode({ qr, qrTarget, opensLanding }: PairingCode): void {
  _phoneLink = qrTarget;
  $('phoneCopyLink')!.hidden = !qrTarget;
  render(
    $('qrBox'),
    html`${qr ? html`<img src="${qr}" alt="Code to scan with the phone" />` : 'no picture'}`,
  );
  say(opensLanding ? '📷 scan from inside the Kinhaven app' : 'scan to pair');
}

function tellProblem(words: string): void {
  render($('qrBox'), html`no code`);
  say(words);
}

function say(words: string): void {
  $('qrStatus')!.textContent = words;
}

function tellArchive(): void {
  openDialog(
    html`<p class="question">
        This computer is your family's archive — it keeps a full copy of your photos, but it isn't the
        family's main device.
      </p>
      <p>
        To add a phone, use the phone that already has your family: Settings → 👥 Co-parent → invite. This
        computer will keep everything backed up either way.
      </p>
      <div class="end"><button class="button gold" data-do="closeDialog">OK</button></div>`,
    { width: 480 },
  );
}

function steps(): Html {
  return html`<h2>Use Kinhaven on your phone</h2>
    <div class="phone-steps">
      <p class="quiet">
        Catch the moment where it happens: your phone brings photos, first words and doses home by itself.
      </p>
      <h3>Step 1 · 📱 Get the app on the phone</h3>
      <p id="phoneInstallStep">${phoneInstallStep()}</p>
      <h3>Step 2 · 📲 Scan this code from the app</h3>
      <div class="phone-code">
        <div id="qrBox">setting up...</div>
        <p id="qrStatus" role="status">turning on sync...</p>
        <button id="phoneCopyLink" class="link" data-do="copyPhoneLink" hidden>
          can't scan? copy the link
        </button>
      </div>
      <p>Open Kinhaven on the phone, tap “📷 Scan the code to connect” and point it at the code.</p>
      <h3>Step 3 · 💾 Then everything comes home</h3>
      <p>What you capture arrives here, encrypted on the way, and stays on this computer.</p>
    </div>
    <div class="end"><button class="button" data-do="closePhone">Done</button></div>`;
}
