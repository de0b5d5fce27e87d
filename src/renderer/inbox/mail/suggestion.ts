// What the app makes of the open e-mail, and all that a parent can do with it from there.

import type { InboxItem, Suggestion } from '../../../shared/document';
import { _senderEmail } from '../../../shared/mail-text';
import { $, toast } from '../../core/basics';
import { bringPages } from '../../core/records/mail-pages';
import { html, render, update, type Html } from '../../core/markup';
import { saveInbox, state } from '../../core/state';
import { peopleWithEmail } from '../../people/contacts';
import { analyzeEmail, needsAnalysis } from '../analysis';
import { getContactName } from '../screen/contacts';
import { deleteInboxItem } from '../screen/dealt-with';
import { drawInbox } from '../screen/record';
import { busy } from './busy';
import { childNamed } from '../children';
import { filingControls } from './filing-controls';
import { closeEmailModal, openEmailModal, openInboxItem } from './opened';
import { _khDeskRecipeBanner } from './save-recipe';
import { suggestedDates } from './suggested-dates';

const ADDRESS = /(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/i;

/** From the e-mail's card. */
export async function allowKinhavenSuggest(id: string): Promise<void> {
  void openEmailModal(id);
  if (openInboxItem()?.id === id) await allowKinhavenSuggestFromModal();
}

export async function allowKinhavenSuggestFromModal(): Promise<void> {
  const item = openInboxItem();
  const area = $('emailSuggestionsArea');
  const panel = $('emailSuggestions');
  if (!item || !area || !panel) return toast("Couldn't find that email — close and reopen it");
  area.hidden = false;
  await fill(panel, item);
  // In a small window it lies below the e-mail. Empty, there would be nothing yet to scroll to.
  area.scrollIntoView({ behavior: 'smooth', block: 'start' });
}

async function fill(panel: HTMLElement, item: InboxItem): Promise<void> {
  if (item.suggestion && !needsAnalysis(item)) {
    try {
      await bringPages(item);
      renderSuggestion(item);
    } catch (error) {
      render(panel, failure("Couldn't show the suggestions", error, 're-read the email'));
    }
    return;
  }
  render(panel, busy('Reading the email…'));
  try {
    await analyzeEmail(item);
    void saveInbox();
    // Another one may be open by now.
    if (openInboxItem() === item) renderSuggestion(item);
    drawInbox();
  } catch (error) {
    render(panel, failure('Analysis failed', error));
    toast((error as Error).message);
  }
}

export async function safeDeleteEmail(id: string): Promise<void> {
  if (await deleteInboxItem(id)) closeEmailModal();
}

/** Draws the panel anew. What a parent has chosen and written in it stays, until the e-mail is filed or closed. */
export function renderSuggestion(item: InboxItem): void {
  const { suggestion } = item;
  if (suggestion)
    update($('emailSuggestions'), suggestion.empty ? nothingToRead() : panelOf(item, suggestion));
}

function panelOf(item: InboxItem, suggestion: Suggestion): Html {
  const words = suggestion.tldr || suggestion.reasoning;
  const mayGo = suggestion.safeToDelete && !item.attachments?.length && !item.proposals?.length;
  return html`<p>${words || html`Couldn't summarise this one — ${again('try again')}`}</p>
    ${_khDeskRecipeBanner(item)} ${suggestedDates(item)} ${details(item, suggestion)} ${facts(suggestion)}
    ${mayGo ? nothingToKeep(item.id) : filingControls(item, suggestion)}`;
}

function nothingToRead(): Html {
  return html`<p>⚠️ This email has no readable text to analyse.</p>`;
}

function details(item: InboxItem, { location, cost, rsvp = '', origSender }: Suggestion): Html {
  const reply = ADDRESS.exec(rsvp)?.[0] ?? '';
  return html`<div class="details" data-key="details">
    ${location && html`<p>📍 <b>${location}</b></p>`} ${cost && html`<p>💲 ${cost}</p>`}
    ${
      rsvp &&
      html`<p>
        ✉️ ${rsvp}
        ${
          isStranger(reply) &&
          html`<button
            class="link"
            data-do="saveEmailAsContact"
            data-id="${item.id}"
            data-email="${reply}"
            data-name="${reply.split('@')[0]}"
          >
            ➕ Save as contact
          </button>`
        }
      </p>`
    }
    ${senderLine(item, origSender)}
  </div>`;
}

/** A forwarded e-mail names its writer in its text, where anybody can write anything: so whoever sent it is named too. */
function senderLine(
  { id, from, fromName = '' }: InboxItem,
  origSender: Suggestion['origSender'],
): Html | null {
  const sender = _senderEmail(from);
  const email = origSender ? origSender.email : sender;
  const [contact] = peopleWithEmail(email);
  const name = contact?.name || origSender?.name || (fromName.includes('@') ? '' : fromName);
  if (!email && !origSender) return null;
  const isNamed = name && name !== email.split('@')[0] && !name.includes(email || '@');
  return html`<p>
    From: ${isNamed ? html`${name} <span class="quiet">${email}</span>` : email}
    ${sender && email !== sender && html`<span class="quiet">— forwarded by ${getContactName(sender)}</span>`}
    ${
      isStranger(email) &&
      html`<button class="link" data-do="saveSenderAsContact" data-id="${id}">➕ Save as contact</button>`
    }
  </p>`;
}

function isStranger(email: string): boolean {
  return !!email && !peopleWithEmail(email).length;
}

function facts({ learn = [], relatedTo }: Suggestion): Html | null {
  if (!learn.length) return null;
  const child = childNamed(relatedTo) ?? state.family[0];
  return html`<section>
    <h4>💡 Worth remembering${child && ` about ${child.name}`}</h4>
    ${learn.map(
      (fact) =>
        html`<p class="row">
          <span>${fact}</span>
          <button class="button small" data-do="rememberChildFact" data-id="${child?.id}" data-fact="${fact}">
            Remember
          </button>
        </p>`,
    )}
  </section>`;
}

function nothingToKeep(id: string): Html {
  return html`<p class="note">
      Nothing here to file — no attachments, dates, or actions. It'll still be in your real email.
    </p>
    <div class="row">
      <button class="button" data-do="safeDeleteEmail" data-id="${id}">
        🗑️ Safe to delete from Kinhaven
      </button>
      <button class="button" data-do="fileOpenEmail" data-id="${id}">File it anyway</button>
    </div>`;
}

function failure(what: string, error: unknown, retry = ''): Html {
  return html`<p class="bad" role="status">❌ ${what}</p>
    <p>${(error as Error).message} ${retry && again(retry)}</p>`;
}

function again(words: string): Html {
  return html`<button class="link" data-do="reanalyzeCurrentEmail">${words}</button>`;
}
