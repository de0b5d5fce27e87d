// The places of the sync sheet where a pairing code is shown or typed: one of each in both panes. A code lets whoever has
// it into the family, so it stays on the page no longer than it shows.

import type { Result } from '../../../shared/result';
import { $, toast } from '../../core/basics';
import { call } from '../../core/hooks';
import { html, render, type Html } from '../../core/markup';
import { drawMainButton, fillSheet } from './sheet-fields';
import { refreshSyncStatus } from '../status';

export type Pane = 'Relay' | 'Folder';

export interface PairingCode {
  code: string;
  qr: string | null;
  /** Scanned by a phone without the app, it leads to the download. */
  opensLanding?: boolean;
}

export function codePlaces(pane: Pane, placeholder: string, join: string): Html {
  return html`<div id="sync${pane}Code" class="sync-code" hidden></div>
    <div id="sync${pane}Enter" class="sync-enter" hidden>
      <input
        id="sync${pane}Paste"
        class="field"
        placeholder="${placeholder}"
        aria-label="${placeholder}"
        autocomplete="off"
        spellcheck="false"
        data-on-enter="accept${pane}Code"
      />
      <button class="button gold" data-do="accept${pane}Code">${join}</button>
    </div>`;
}

function showCode(pane: Pane, content: Html): void {
  hideCodes();
  const place = $(`sync${pane}Code`);
  render(place, content);
  place!.hidden = false;
  // A code that a small window cuts off can't be scanned.
  place!.scrollIntoView({ block: 'nearest' });
  $('syncUnpair')!.hidden = false;
}

export function qrOf({ qr }: PairingCode): Html {
  return html`${qr && html`<img src="${qr}" alt="Pairing code to scan" />`}`;
}

export function askForCode(pane: Pane): void {
  hideCodes();
  $(`sync${pane}Enter`)!.hidden = false;
  drawMainButton();
  setTimeout(() => $(`sync${pane}Paste`)?.focus(), 50);
}

/** This end shows a code: `draw` says how it is used. */
export async function offerCode(
  pane: Pane,
  make: () => Promise<Result<PairingCode>>,
  { refused, draw }: { refused: (error?: string) => string; draw: (offer: PairingCode) => Html },
): Promise<void> {
  const answer = await make();
  if (!answer.ok) return toast(refused(answer.error));
  showCode(pane, draw(answer));
  await refreshSyncStatus();
}

/** The other end takes in what was pasted. */
export async function enterCode(
  pane: Pane,
  accept: (code: string) => Promise<Result>,
  joined: string,
): Promise<void> {
  const code = $<HTMLInputElement>(`sync${pane}Paste`)?.value.trim();
  if (!code) return toast('Paste the code first');
  const answer = await accept(code);
  if (!answer.ok && answer.canceled) return;
  if (!answer.ok) return toast(answer.error || 'Pairing failed');
  hideCodes();
  await refreshSyncStatus();
  fillSheet();
  toast(joined);
  await call('syncNow', true);
}

export function hideCodes(): void {
  for (const pane of ['Relay', 'Folder'] as const) {
    const [shown, asked] = [$(`sync${pane}Code`), $(`sync${pane}Enter`)];
    if (!shown || !asked) continue;
    shown.hidden = asked.hidden = true;
    shown.replaceChildren();
    $<HTMLInputElement>(`sync${pane}Paste`)!.value = '';
  }
  drawMainButton();
}
