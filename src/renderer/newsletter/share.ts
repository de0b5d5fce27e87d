// The dialog that hands on a finished card: as a picture to post, or by the parent's own mail.

import type { Person } from '../../shared/document';
import { $, toast } from '../core/basics';
import { _copyText } from '../core/clipboard';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { html, render, update, type Html } from '../core/markup';
import { askText } from '../core/forms/small-forms';
import { state } from '../core/state';
import { addContact } from '../people/contacts';
import { mailTo, openOutside } from '../people/messages';
import { byHand, pass } from '../sharing/door';
import { whileBusy } from './busy';
import { eachOnce } from './mail';
import { shareUrl } from './referral-code';

export interface Shared {
  html: string;
  /** Of the picture's file. */
  name: string;
  /** What is said with the picture. */
  caption: string;
  /** Of a mail with it. */
  subject: string;
  /** Whom it is for: the contact's id. */
  to: string;
  /** The moment that is on it. */
  momentId?: string | undefined;
}

/** Each opens with the words and the link in place. */
const TARGETS: Readonly<Record<string, (caption: string, link: string) => string>> = {
  facebook: (caption, link) => `https://www.facebook.com/sharer/sharer.php?u=${link}&quote=${caption}`,
  x: (caption, link) => `https://x.com/intent/post?text=${caption}&url=${link}`,
  whatsapp: (caption, link) => `https://wa.me/?text=${caption}%20${link}`,
};

let dialog: Dialog | null = null;
let shared: Shared | null = null;
/** The last picture that was saved in this dialog. */
let _shareImgPath = '';
/** Ids of the contacts who are to get a mail. */
let ticked = new Set<string>();

const FIRST_SAVE = 'Tip: tap "Save image to post" first, then attach it';

export function openShare(what: Shared): void {
  closeShare();
  shared = what;
  _shareImgPath = '';
  ticked = new Set([what.to]);
  dialog = openDialog(
    html`${titled('Share your card')}
      <div class="shown">
        <iframe title="The card" sandbox="allow-same-origin" scrolling="no" tabindex="-1"></iframe>
      </div>
      <div class="segments" role="tablist">${tab('social', '📤 Social')} ${tab('email', '✉ Email list')}</div>
      <div id="share-social" class="stack" role="tabpanel">
        <p>
          Save it as an image, then post it wherever you like — every share carries a gentle "Powered by
          Kinhaven" and your invite link.
        </p>
        <p class="warn small">
          ⚠ Posting publicly puts your children's photos on that platform. Only share what you're happy for
          the world to see — what you keep private is never on it.
        </p>
        ${saveRow('gold')}
        <div class="row">
          ${target('facebook', 'f', 'Facebook')} ${target('x', '𝕏', 'Post')}
          ${target('whatsapp', '💬', 'WhatsApp')} ${target('copy', '🔗', 'Copy link')}
        </div>
        <p class="quiet small">
          Facebook & X open with your caption and invite link ready — attach the saved image, then post.
        </p>
      </div>
      <div id="share-email" class="stack" role="tabpanel" hidden>
        <p>Select who to send this card to — only the people you check will receive it.</p>
        <div id="shareList"></div>
        <p class="quiet small">
          Your mail program takes words only, so the card doesn’t go by itself: save it as an image, then
          attach that to the mail.
        </p>
        ${saveRow()}
        <div class="row">
          <button class="button" data-do="promptAddShareContact">➕ Add new contact</button>
          <button class="button gold" data-do="emailNLtoList">Send to selected</button>
        </div>
      </div>
      <div class="end"><button class="button" data-do="closeDialog">Done</button></div>`,
    { width: 840, className: 'nl-share', onClose: () => (dialog = null) },
  );
  const frame = dialog.card.querySelector('iframe')!;
  frame.onload = () => showWhole(frame);
  frame.srcdoc = what.html;
  switchShareTab('social');
}

/** With an upright photo a card is much higher than with one that lies. */
function showWhole(frame: HTMLIFrameElement): void {
  const height = frame.contentDocument?.documentElement.scrollHeight;
  const room = frame.parentElement;
  if (!height || !room) return;
  frame.style.height = `${height}px`;
  frame.style.scale = String(Math.min(room.clientWidth / frame.clientWidth, room.clientHeight / height));
}

export function closeShare(): void {
  dialog?.close();
}

export function switchShareTab(chosen: string): void {
  for (const name of ['social', 'email']) {
    const on = name === chosen;
    $(`share-${name}`)!.hidden = !on;
    const button = $(`share-tab-${name}`)!;
    button.classList.toggle('on', on);
    button.setAttribute('aria-selected', String(on));
  }
  if (chosen === 'email') renderSubscriberList();
}

export function renderSubscriberList(): void {
  readTicks();
  const people = state.people.filter(({ email }) => email);
  update(
    $('shareList'),
    people.length ? html`${people.map(rowOf)}` : html`<p class="quiet">No contacts with emails yet</p>`,
  );
}

export async function promptAddShareContact(): Promise<void> {
  const name = await askText('Contact name', 'e.g. Grandma');
  if (!name) return;
  const email = await askText('Email address', 'grandma@mail.example');
  if (!email) return;
  if (!email.includes('@')) return toast('Enter a valid email');
  const id = `c-${Date.now()}`;
  ticked.add(id);
  const added = { id, name, email, relationship: 'friend' };
  await addContact(added, { draw: renderSubscriberList, say: '✓ Contact added' });
}

/** The parent's mail program takes words only, and so they attach the picture themselves. */
export async function emailNLtoList(): Promise<void> {
  readTicks();
  const to = eachOnce(state.people.flatMap(({ id, email }) => (ticked.has(id) && email) || []));
  if (!to.length || !shared) return toast('Select at least one contact');
  const subject = encodeURIComponent(shared.subject);
  const body = encodeURIComponent(shared.caption);
  await openOutside(
    byHand(`${mailTo(...to)}?subject=${subject}&body=${body}`),
    _shareImgPath ? 'Opening email client...' : FIRST_SAVE,
    'This computer has no program for email',
  );
}

export async function saveShareImage(button: HTMLElement | null = null): Promise<void> {
  if (!shared) return toast('Nothing to share yet');
  const { html: page, name, momentId } = shared;
  const picture = pass({ html: page, name }, [momentId], 'anyone');
  if (!picture) return toast('Its photo has been deleted or made private since — make the card anew');
  try {
    const answer = await whileBusy(button as HTMLButtonElement | null, 'Rendering...', () =>
      kinhaven.newsletter.image(picture),
    );
    if (!answer.ok) return toast(`Could not make image: ${answer.error || 'unknown'}`);
    _shareImgPath = answer.filePath;
    for (const status of dialog?.card.querySelectorAll<HTMLElement>('[role=status]') ?? [])
      render(status, html`Saved ✓ — attach it to your post`);
    await kinhaven.showInFolder(answer.filePath);
    toast('Image saved & revealed — attach it when you post 🖼');
  } catch (error) {
    toast(`Could not make image: ${(error as Error).message}`);
  }
}

export async function shareTo(name: string): Promise<void> {
  const caption = shared?.caption || 'Shared with Kinhaven 💛';
  const link = shareUrl();
  if (name === 'copy') {
    await _copyText(`${caption} ${link}`, 'Caption + invite link copied — paste it anywhere ⧉');
    return;
  }
  const address = TARGETS[name]?.(encodeURIComponent(caption), encodeURIComponent(link));
  if (!address) return;
  await openOutside(byHand(address), _shareImgPath ? '' : FIRST_SAVE, 'Couldn’t open your browser');
}

/** What a parent has ticked since the list was drawn. */
function readTicks(): void {
  for (const { value, checked } of document.querySelectorAll<HTMLInputElement>('#shareList input'))
    if (checked) ticked.add(value);
    else ticked.delete(value);
}

/** In both tabs: a post and a mail need the picture alike. */
function saveRow(look = ''): Html {
  return html`<div class="row">
    <button class="button ${look}" data-do="saveShareImage">🖼 Save image to post</button>
    <span class="good small" role="status"></span>
  </div>`;
}

function rowOf({ id, name, email }: Person): Html {
  return html`<label class="tick" data-key="${id}">
    <input type="checkbox" value="${id}" ${ticked.has(id) && 'checked'} />
    <span><b>${name || email}</b> <small>${email}</small></span>
  </label>`;
}

function tab(name: string, label: string): Html {
  return html`<button
    id="share-tab-${name}"
    role="tab"
    aria-controls="share-${name}"
    data-do="switchShareTab"
    data-id="${name}"
  >
    ${label}
  </button>`;
}

function target(name: string, sign: string, label: string): Html {
  return html`<button class="button" data-do="shareTo" data-id="${name}">
    <b aria-hidden="true">${sign}</b> ${label}
  </button>`;
}
