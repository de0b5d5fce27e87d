// The sheet that tells where the family's mail is forwarded to, and whose mail gets in.

import { $, toast } from '../../core/basics';
import { _copyText } from '../../core/clipboard';
import { openDialog } from '../../core/forms/dialogs';
import { ensureRelayAccount, inboxAddress, noteAccount } from '../../core/family/family-account';
import { html, render, update } from '../../core/markup';
import { saveConfig, state } from '../../core/state';
import { _fetchAllowlistDesk, distrustSender, trustedSenders, trustSender } from './trusted';

const VEIL = 'emailVeil';

export async function openEmailSetup(): Promise<void> {
  await ensureRelayAccount().catch(() => undefined);
  const { config } = state;
  if (config.accountId && config.accountId.length > 8 && isUnfit(config.inboxAddress)) {
    noteAccount(config.accountId);
    void saveConfig();
  }
  closeEmailSetup();
  show(inboxAddress() ?? '');
  renderAllowlist();
  void _fetchAllowlistDesk().then((isRead) => isRead && renderAllowlist());
}

/** Earlier versions made addresses that no mail reaches. */
function isUnfit(address: string | undefined): boolean {
  return !address || address.includes('.local');
}

export function closeEmailSetup(): void {
  $(VEIL)?.click();
}

export function copyEmail(): Promise<boolean> {
  return _copyText($<HTMLInputElement>('emAddress')?.value ?? '', '✓ Copied to clipboard');
}

export async function addTrustedSender(): Promise<void> {
  const field = $<HTMLInputElement>('trustedSender');
  const address = field?.value.trim().toLowerCase();
  if (!field || !address) return;
  if (!address.includes('@')) return toast('Enter a valid email');
  if (await trustSender(address)) field.value = '';
  renderAllowlist();
}

export async function removeTrustedSender(email: string): Promise<void> {
  await distrustSender(email);
  renderAllowlist();
}

/** Once the sheet is open. */
export function renderAllowlist(): void {
  update(
    $('trustedSenders'),
    html`${trustedSenders().map(
      (address) =>
        html`<li data-key="${address}">
          <span>${address}</span>
          <button
            class="button small bare"
            data-do="removeTrustedSender"
            data-email="${address}"
            aria-label="Remove: ${address}"
          >
            Remove
          </button>
        </li>`,
    )}`,
  );
}

function show(address: string): void {
  const { admin, parentEmail, parentNames } = state.config;
  const { veil, card } = openDialog(
    html`<h2>Kinhaven Inbox</h2>
      <p class="quiet">
        Forward relevant emails here and Kinhaven will parse school dates, appointments, and photos. This
        address is unique to your family.
      </p>
      <div>
        <b>Admin: ${parentNames?.admin || admin?.name}</b>
        <p class="small quiet">${admin?.email || parentEmail}</p>
      </div>
      <div class="address">
        <div>
          <h3>Your Kinhaven inbox address</h3>
          <div class="row">
            <input
              id="emAddress"
              class="field"
              readonly
              value="${address}"
              placeholder="Comes with “Sync anywhere”"
              aria-label="Your Kinhaven inbox address"
            />
            <button class="button gold" data-do="copyEmail">Copy</button>
          </div>
          <p class="small quiet">
            Forward school emails, appointment offers, and photos here. Kinhaven reads them on your computer
            and asks you to confirm.
          </p>
        </div>
        <div class="code" hidden></div>
      </div>
      <div>
        <h3>✓ Trusted senders <small>(Kinhaven will only process emails from these)</small></h3>
        <ul id="trustedSenders"></ul>
        <div class="row">
          <input
            id="trustedSender"
            class="field"
            type="email"
            placeholder="Add email address (e.g. nana@mail.example)"
            aria-label="Email address to trust"
            data-on-enter="addTrustedSender"
          />
          <button class="button" data-do="addTrustedSender">Add</button>
        </div>
      </div>
      <p class="small quiet">
        Forward emails with school dates, holidays, appointment offers, or photos to your Kinhaven inbox.
        Kinhaven reads them on your computer and asks you to confirm before adding to your calendar or filing
        them.
      </p>
      <div class="end"><button class="button" data-do="closeDialog">Done</button></div>`,
    { width: 620, className: 'mail-setup' },
  );
  veil.id = VEIL;
  if (address) void drawCode(card.querySelector<HTMLElement>('.code')!, address);
}

async function drawCode(place: HTMLElement, address: string): Promise<void> {
  const answer = await kinhaven.qrMake(`mailto:${address}`).catch(() => null);
  if (!answer?.ok) return;
  render(
    place,
    html`<img src="${answer.dataUrl}" alt="QR code of your inbox address" />
      <span class="small quiet">QR</span>`,
  );
  place.hidden = false;
}
