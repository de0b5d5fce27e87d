// One e-mail, opened to be read: its words, its layout and its files, and beside them what is suggested for it.

import type { InboxItem } from '../../../shared/document';
import { $, toast } from '../../core/basics';
import { fmtWhen } from '../../core/dates';
import { hideDialog, keepDialog, showDialog } from '../../core/forms/dialogs';
import { call } from '../../core/hooks';
import { bringPages, isLost } from '../../core/records/mail-pages';
import { html, render } from '../../core/markup';
import { takeFromRelay } from '../pages';
import { getContactName } from '../screen/contacts';
import { drawInbox, itemById, keepSilently } from '../screen/record';
import { _emailReadDesk, _emitTriageDesk } from '../triage';
import { drawAttachments, forgetPreviews, loadPreviews } from './attachment-rows';
import { showBody } from './body';
import './mail.css';

const VEIL = 'emailViewVeil';
const LOST = 'The text of this email can’t be read from this computer’s disk.';
/** The page lays out only what is in sight: all at once, a logo as text would hold it up for seconds. */
const PARTS = /[^]{1,10000}(?:\n|$)|[^]{1,10000}/g;
/** The words are there first. */
const PREVIEWS_AFTER_MS = 100;

/** The e-mail on show; null while none is. */
export let _currentEmailId: string | null = null;

export async function openEmailModal(id: string): Promise<void> {
  const item = itemById(id);
  if (!item) return toast('Email not found');
  try {
    fill(item);
    showDialog(VEIL);
    _currentEmailId = id;
    const came = bringPages(item);
    await markRead(item);
    if ((await came) && _currentEmailId === id) showWords(item);
    if (isLost(item) && (await takeFromRelay(item)) && _currentEmailId === id) showWords(item);
  } catch (error) {
    toast(`Error opening email: ${(error as Error).message}`);
  }
}

export function closeEmailModal(): void {
  hideDialog(VEIL);
}

export function openInboxItem(): InboxItem | undefined {
  return _currentEmailId === null ? undefined : itemById(_currentEmailId);
}

function fill(item: InboxItem): void {
  const { card } = dialog();
  const { subject, from = '', date = '', attachments } = item;
  const title = subject || '(no subject)';
  card.setAttribute('aria-label', title);
  put('emailViewSubject', title);
  put('emailViewFrom', senderOf(from)).title = from;
  put('emailViewDate', fmtWhen(date));
  showWords(item);
  drawAttachments($('emailViewAtts')!, item);
  if (attachments?.length)
    setTimeout(() => {
      if (_currentEmailId === item.id) void loadPreviews(item);
    }, PREVIEWS_AFTER_MS);
  $('emailSuggestionsArea')!.hidden = true;
  $('emailSuggestions')!.replaceChildren();
  card.querySelector('.words')?.scrollTo(0, 0);
}

function showWords(item: InboxItem): void {
  const text = item.text?.trim();
  const isCut = isLost(item) && item.html === undefined;
  const words = text || (isCut ? LOST : '(no text body)');
  render($('emailViewText'), html`${words.match(PARTS)!.map((part) => html`<div>${part}</div>`)}`);
  showBody($('emailViewHtml')!, item);
  $('emailViewLost')!.hidden = !text || !isCut;
}

/** The name that the family gave this very address. One that the sender chose could be anybody's. */
function senderOf(address: string): string {
  const name = getContactName(address);
  return !name || name === address.split('@')[0] ? address : name;
}

async function markRead(item: InboxItem): Promise<void> {
  const wasRead = _emailReadDesk(item);
  if (item.read) return;
  item.read = true;
  await keepSilently({
    tell: () => {
      if (!wasRead) _emitTriageDesk(item.relayId, 'read');
    },
    draw: () => {
      drawInbox();
      call('updateInboxBadge');
    },
  });
}

function put(id: string, words: string): HTMLElement {
  const place = $(id)!;
  place.textContent = words;
  return place;
}

let made: ReturnType<typeof keepDialog> | undefined;

function dialog(): ReturnType<typeof keepDialog> {
  made ??= keepDialog(
    VEIL,
    html`<header>
        <h2 id="emailViewSubject">Email</h2>
        <p>
          <span>From: <b id="emailViewFrom"></b></span><time id="emailViewDate"></time>
        </p>
      </header>
      <button class="sign" data-do="closeEmailModal" aria-label="Close">×</button>
      <div class="words" tabindex="0">
        <div id="emailViewText"></div>
        <div id="emailViewHtml" hidden></div>
        <p id="emailViewLost" class="small quiet" hidden>
          How this email was laid out can’t be read from this computer’s disk.
        </p>
        <div id="emailViewAtts"></div>
      </div>
      <div class="row">
        <button class="button gold" data-do="allowKinhavenSuggestFromModal">
          ✨ Let Kinhaven suggest actions
        </button>
        <button class="button" data-do="useEmailAsCaption">💬 Use as caption</button>
      </div>
      <section id="emailSuggestionsArea" hidden>
        <h3>Kinhaven suggests:</h3>
        <div id="emailSuggestions" class="suggested"></div>
      </section>`,
    // What a parent has corrected in a suggested date isn't there any more for the next e-mail.
    { className: 'opened', read: () => '', onClose: closed },
  );
  return made;
}

function closed(): void {
  _currentEmailId = null;
  // A film in it would play on.
  render($('emailViewHtml'), html``);
  forgetPreviews();
}
