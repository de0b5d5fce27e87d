// "Sync anywhere": the sheet's controls for syncing through the family's relay.

import type { Result } from '../../../shared/result';
import { $, toast } from '../../core/basics';
import { askWhoseItIs, startAnew } from '../../core/family/family-account';
import { call } from '../../core/hooks';
import { html, type Html } from '../../core/markup';
import { askText } from '../../core/forms/small-forms';
import { _sync } from '../../core/sync-state';
import { isAdmins } from '../../sharing/author';
import { keepsArchive } from '../../sharing/stays-here';
import { askForCode, codePlaces, enterCode, offerCode, qrOf } from './pairing-codes';
import { fillSheet } from './sheet-fields';
import { refreshSyncStatus } from '../status';

const SCAN_WITH_PHONE =
  '📲 In Kinhaven on your phone, tap “📷 Scan the code to connect” and point it at this. No app on that phone yet? Its camera will take you to the download.';
const SCAN_OR_PASTE = 'Scan on your phone to join. It carries your encryption key — keep it private.';
const OTHER_RELAY =
  'This computer already belongs to a family on its relay. Pointing it at a different relay detaches it from that family — everything here stays in your files, but nothing syncs until it is connected again. Type RELAY to confirm.';

export function relayPane(): Html {
  return html`<div id="syncRelayPane" class="sync-pane">
    <section>
      <h3>1 · Turn on Sync</h3>
      <button class="button" data-do="relayEnable">☁ Turn on Sync</button>
      <p class="small quiet">
        One tap. Your captures and shared records travel encrypted between your phone, this computer, and your
        partner's — anywhere, no setup.
      </p>
      <div id="syncRelayField" hidden>
        <div class="row">
          <input
            id="syncRelayUrl"
            class="field"
            type="url"
            placeholder="https://relay.example.org"
            aria-label="Relay address"
            data-on-enter="relayConnect"
          />
          <button class="button" data-do="relayConnect">Connect</button>
        </div>
        <p class="small quiet">Self-hosting or testing? Point at your own relay.</p>
      </div>
      <button id="syncRelayMore" class="link small" data-do="toggleRelayCustom" hidden>
        Advanced: custom relay ▸
      </button>
    </section>
    <section>
      <h3>2 · Pair your devices</h3>
      <div class="row">
        <button class="button" data-do="relayGenerate">Show pairing code</button>
        <span class="faint">— or —</span>
        <button class="button" data-do="relayShowAccept">Enter a code</button>
      </div>
    </section>
    ${codePlaces('Relay', 'Paste the pairing code', 'Join this family')}
  </div>`;
}

/** `isAnew`: whatever this computer was in before, which it can't open any more. */
export async function relayEnable(isAnew = false): Promise<void> {
  if (!_sync.relay.defaultUrl) {
    showRelayField(true);
    const field = $<HTMLInputElement>('syncRelayUrl')!;
    if (field.value.trim()) return relayConnect();
    toast('Almost there — connect your relay below (deploy one, or ask me to bake yours in)');
    field.focus();
    return;
  }
  toast('Turning on Sync...');
  const answer = await kinhaven.relay.register(undefined, isAnew);
  if (!answer.ok) return toast(`Sync: ${answer.error}`);
  await begin('Sync is on ✓ — show a code to add your phone');
}

export function toggleRelayCustom(): void {
  showRelayField($('syncRelayField')?.hidden === true);
}

/** The link to it shows only where an address of one's own makes sense. */
export function showRelayField(isShown: boolean): void {
  $('syncRelayField')!.hidden = !isShown;
  $('syncRelayMore')!.hidden = !!_sync.relay.defaultUrl && !_devRelayField();
}

export async function relayConnect(): Promise<void> {
  const url = $<HTMLInputElement>('syncRelayUrl')!.value.trim();
  if (!url) return toast('Enter your relay URL');
  if (_sync.relay.paired) {
    const typed = await askText(OTHER_RELAY, 'RELAY');
    if (typed === null) return;
    if (typed.trim().toUpperCase() !== 'RELAY')
      return toast('Nothing changed — you need to type RELAY exactly.');
  }
  toast('Connecting to relay...');
  const answer = await kinhaven.relay.register(url);
  if (!answer.ok) return toast(`Relay: ${answer.error}`);
  await begin('Connected ✓ — now show a pairing code for your phone');
}

export async function relayGenerate(): Promise<void> {
  // It says there where a phone is added.
  if (keepsArchive()) return call('openPhone');
  await offerCode('Relay', () => kinhaven.relay.pairGenerate(), {
    refused: (error) => error || 'Connect to the relay first',
    draw: (offer) =>
      html`${qrOf(offer)}
        <div>
          <p>${offer.opensLanding ? SCAN_WITH_PHONE : SCAN_OR_PASTE}</p>
          ${
            isAdmins() &&
            html`<p class="small quiet">
                This code is for your own devices: it opens your private records too. Your partner gets an
                invite.
              </p>
              <button class="button small" data-do="openCoParentInvite">Invite your co-parent</button>`
          }
          <details>
            <summary class="small quiet">can't scan? show the code to paste</summary>
            <code>${offer.code}</code>
          </details>
        </div>`,
  });
}

export function relayShowAccept(): void {
  askForCode('Relay');
}

export async function relayAccept(): Promise<void> {
  await enterCode('Relay', acceptCode, 'Joined the family ✓');
}

async function acceptCode(code: string, leaves?: boolean): Promise<Result> {
  const answer = await kinhaven.relay.pairAccept(code, leaves);
  if ('needsConfirm' in answer) {
    const makesWay = await askWhoseItIs(answer);
    return makesWay === null ? { ok: false, canceled: true } : acceptCode(code, makesWay);
  }
  if (!answer.ok || !answer.restarts) return answer;
  await startAnew();
  return { ok: false, canceled: true };
}

async function begin(message: string): Promise<void> {
  await refreshSyncStatus();
  fillSheet();
  toast(message);
  await relayGenerate();
}

/** Developers try other relays on computers that have one built in. */
function _devRelayField(): boolean {
  try {
    return localStorage.getItem('kh-dev-relay') === '1';
  } catch {
    return false;
  }
}
