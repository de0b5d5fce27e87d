// "Do you know them?": a card above the family's mail, and the dialog in which a parent answers for each sender.

import { actions } from '../core/actions';
import { $ } from '../core/basics';
import { openDialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, render, type Html } from '../core/markup';
import {
  _inboxBlockedDesk,
  _inboxBlockedFullDesk,
  decideOn,
  readBlocked,
  type BlockedSender,
} from './blocked';
import './blocked.css';

export function blockedSenders(): void {
  actions({
    openInboxBlockedDesk,
    answerForSender: ({ dataset: { id = '', answer } }) =>
      _inboxBlockedActDesk(id, answer === 'allow' ? 'allow' : 'ignore'),
  });
}

/** Only where a parent or the app's start is behind it: it isn't for the look every ten seconds. */
export async function fetchInboxBlockedDesk(): Promise<void> {
  if (!(await readBlocked())) return;
  _renderInboxBlockedTopDesk();
  // Contacts come from other devices too, and the relay can't always be reached.
  await call('letWritersIn');
}

/** Fills its place in the inbox, between the toolbar and the mail. */
export function _renderInboxBlockedTopDesk(): void {
  const place = $('inboxBlockedTop');
  if (!place) return;
  const senders = _inboxBlockedDesk;
  place.classList.add('card');
  place.hidden = !senders.length;
  render(place, senders.length ? cardOf(senders) : html``);
}

export function openInboxBlockedDesk(): void {
  const { veil } = openDialog(answers(), { width: 620, className: 'turned-away' });
  veil.id = 'inboxBlockedVeil';
}

export async function _inboxBlockedActDesk(id: string, action: 'allow' | 'ignore'): Promise<void> {
  await decideOn(id, action);
  render(document.querySelector('#inboxBlockedVeil .dialog'), answers());
  _renderInboxBlockedTopDesk();
  call('renderAllowlist');
}

function cardOf(senders: readonly BlockedSender[]): Html {
  const [{ name, from }] = senders as [BlockedSender];
  const words =
    senders.length > 1
      ? html`📨 <b>${senders.length} people</b> tried to email your inbox and were turned away — none of them
          is on your trusted-senders list.<br /><span class="quiet">Do you know any of them?</span>`
      : html`📨 <b>${name || from}</b> tried to email your inbox and was turned away — they are not on your
          trusted-senders list.<br /><span class="quiet">Do you know them?</span>`;
  return html`<p>${words}</p>
    <button class="button small" data-do="openInboxBlockedDesk">Have a look</button>`;
}

function answers(): Html {
  if (!_inboxBlockedDesk.length)
    return html`<h2>All done ✓</h2>
      <p>Nobody is waiting on an answer.</p>
      <div class="end"><button class="button" data-do="closeDialog">Close</button></div>`;
  return html`<div class="titled">
      <h2>Do you know these senders?</h2>
      <button class="button small" data-do="closeDialog">Done</button>
    </div>
    <p class="quiet">
      These emails were turned away because the sender isn’t on your trusted list. Nothing was delivered and
      nobody was told. Allow anyone you recognise and their next email will land.
    </p>
    ${
      _inboxBlockedFullDesk &&
      html`<p class="note">
        ⚠️ This list is full, so newer senders aren’t being recorded. Clear a few below.
      </p>`
    }
    <ul>
      ${_inboxBlockedDesk.map(rowOf)}
    </ul>`;
}

function rowOf({ id, name, from, subject, n, last }: BlockedSender): Html {
  const time = new Date(last || Date.now()).toLocaleString(undefined, {
    day: 'numeric',
    month: 'short',
    hour: 'numeric',
    minute: '2-digit',
  });
  return html`<li data-key="${id}">
    <div>
      <p>${name && html`<b>${name}</b> `}<span class="quiet">${from}</span></p>
      ${subject && html`<p>“${subject}”</p>`}
      <p class="small quiet">${n > 1 && `${n} emails · `}last tried ${time}</p>
    </div>
    <button
      class="button small"
      data-do="answerForSender"
      data-id="${id}"
      data-answer="allow"
      aria-label="I know them — allow: ${name || from}"
    >
      ✓ I know them — allow
    </button>
    <button
      class="button small bare"
      data-do="answerForSender"
      data-id="${id}"
      data-answer="ignore"
      aria-label="Not them: ${name || from}"
    >
      Not them
    </button>
  </li>`;
}
