// The draft: the page that the family will get, written on in place.

import { $ } from '../core/basics';
import { html, ownMarkup, update, type Html } from '../core/markup';
import { fateOfMoment, issuesWaiting, stillGoes, type Fate } from '../moments/newsletter';
import { pictureOf } from '../moments/picture';
import { momentById } from '../moments/store';
import { keepsArchive } from '../sharing/stays-here';
import { _nlItems, _nlMeta, addressOf, named, type DraftItem, type DraftMeta } from './draft';
import { labelOf, monthOf } from './issue';
import { itemsThatMayGo, whatIsLeftOut } from './may-go';
import { issueTable, RULE } from './page';
import { ISSUE } from './page-styles';

/** A caption box grows with its words up to here, and scrolls beyond. */
const TALLEST = 400;

/** The caption that gets the keyboard when the draft is drawn next. */
let _nlFocusCap: number | null = null;

export function focusNext(item: number): void {
  _nlFocusCap = item;
}

export function emptyView(): Html {
  return html`<div class="empty">
    <div class="nl-blank" aria-hidden="true"></div>
    <h2>Your family newsletter</h2>
    <p>
      Pick a month and I'll lay out the moments you've captioned — photos and all — ready to send to the
      grandparents. Nothing leaves this computer until you export it yourself.
    </p>
  </div>`;
}

export function drawBody(): void {
  if (_nlItems) renderNLDraft();
  else update($('nlBody'), emptyView());
}

/** Above a sheet whose moments a newsletter has used: it could be taken for one that still has to go out. */
const used = (): { readonly [fate in Fate]: Html } => ({
  sent: html`<b>✓ SENT</b> <span>These moments have gone out in a newsletter.</span>`,
  saved: html`<b>✓ SAVED AS A PDF</b>
    <span
      >These moments are in a newsletter that was saved as a
      PDF.${!keepsArchive() && ' Publish below e-mails them too.'}</span
    >`,
  used: html`<b>✓ USED</b> <span>Another device has used these moments in a newsletter.</span>`,
  scheduled: html`<b>⏳ SCHEDULED</b>
    <span>These moments are in a newsletter that goes out by itself, at its time.</span>`,
  'called off': html`<b>● CALLED OFF</b>
    <span
      >This newsletter has reached
      nobody.${!keepsArchive() && ' Change it as you like, then Publish below.'}</span
    >`,
});

const DRAFT = html`<b>● DRAFT</b>
  <span
    >Click any caption or the title to edit · 🗑 to delete a photo or moment · add more at the bottom · then
    Save / Publish below.</span
  >`;

function hintOf(items: readonly DraftItem[]): Html {
  // What is kept back by now hasn't gone with the others.
  const moments = itemsThatMayGo(items).flatMap(({ id }) => momentById(id ?? '') ?? []);
  const [fate, ...more] = new Set(moments.map(fateOfMoment));
  return fate && !more.length ? used()[fate] : DRAFT;
}

/** Left out of this sheet, it may be in one that the relay has: there only calling that off keeps it back. */
function keptBack(items: readonly DraftItem[]): string {
  const words = whatIsLeftOut(items.length);
  for (const issue of issuesWaiting()) {
    const there = items.filter(({ id }) => id && issue.publishedEventIds?.includes(id));
    if (there.length) return `${words}. ${stillGoes(issue, there.length)}`;
  }
  return words;
}

export function renderNLDraft(): void {
  const body = $('nlBody');
  if (!body || !_nlItems || !_nlMeta) return;
  $('nlGo')?.classList.remove('gold');
  const going = itemsThatMayGo(_nlItems);
  const leftOut = keptBack(_nlItems.filter((item) => !going.includes(item)));
  const count = `${going.length} ${going.length === 1 ? 'moment' : 'moments'}`;
  update(
    body,
    html`<p class="nl-hint">${hintOf(_nlItems)}</p>
      ${leftOut && html`<p class="nl-hint">${leftOut}</p>`}
      <div class="nl-sheet">
        <style>
          ${ownMarkup(ISSUE)}
        </style>
        ${ownMarkup(issueTable(mastheadOf(_nlMeta).markup, articles(_nlItems, going), foot(_nlMeta.qr).markup))}
      </div>
      <div class="row nl-end">
        <button class="button" data-do="previewNewsletter">👁 Preview</button>
        <button class="button" data-do="saveNLDraft">💾 Save draft</button>
        <button class="button" data-do="publishNow">📤 Publish</button>
        <button class="button" data-do="publishLater">⏳ Publish later</button>
      </div>
      <footer class="card nl-bar">
        <p>${count} · ${monthOf(_nlMeta)}</p>
        <button class="button" data-do="previewNewsletter" title="Open a full-size preview">👁 Preview</button>
        <button id="nlPdf" class="button" data-do="exportNewsletter">PDF</button>
        <button class="button" data-do="saveNLDraft">💾 Save</button>
        <button class="button gold" data-do="publishNow">📤 Publish</button>
        <button class="button" data-do="publishLater">⏳ Publish later</button>
      </footer>`,
  );
  // Every space and line break of the markup would show in it.
  const title = $('nlTitle');
  if (title && title.innerText !== _nlMeta.title) title.innerText = _nlMeta.title;
  growCaptions();
  if (_nlFocusCap === null) return;
  const caption = $(`nlcap${_nlFocusCap}`);
  _nlFocusCap = null;
  caption?.focus({ preventScroll: true });
  if (caption) void showInMiddle(caption);
}

/** Its photos take their room only once they are there, and would push it under the bar. */
async function showInMiddle(caption: HTMLElement): Promise<void> {
  const show = (): void => caption.scrollIntoView({ block: 'center', behavior: 'smooth' });
  show();
  const photos = caption.closest('article')?.querySelectorAll('img') ?? [];
  await Promise.allSettled([...photos].map((photo) => photo.decode()));
  if (photos.length && document.activeElement === caption) show();
}

/** To each box its height: a window of another width breaks the lines elsewhere. */
export function growCaptions(): void {
  for (const box of $('nlBody')?.querySelectorAll('textarea') ?? []) autogrowNL(box);
}

export function autogrowNL(box: HTMLTextAreaElement): void {
  // A scrollbar would break the lines earlier, and leave an empty one below them.
  Object.assign(box.style, { height: 'auto', overflow: 'hidden' });
  Object.assign(box.style, { height: `${Math.min(box.scrollHeight + 2, TALLEST)}px`, overflow: '' });
}

function mastheadOf(meta: DraftMeta): Html {
  return html`<p class="word">Kinhaven</p>
    <h1>
      <span
        id="nlTitle"
        contenteditable="plaintext-only"
        role="textbox"
        aria-label="Title"
        title="Click to edit the title"
        data-on-input="nlTitle"
        data-on-enter="nlTitleDone"
        data-live
      ></span>
    </h1>
    <p class="date">${monthOf(meta)}</p>`;
}

/** What was deleted or hidden since stays in the draft, unseen: it may be shown again before that goes out. */
function articles(items: readonly DraftItem[], going: readonly DraftItem[]): string[] {
  if (going.length) return going.map((item) => articleOf(item, items.indexOf(item)).markup);
  return [html`<p class="nl-none">No moments in this draft yet — add one below.</p>`.markup];
}

function articleOf(item: DraftItem, i: number): Html {
  const label = labelOf(named(item));
  const photos = item.imgs.map(
    (_, j) =>
      html`<div class="photo">
        ${pictureOf(addressOf(item, j), `Photo, ${label}`)}
        <button
          class="nl-bin"
          data-do="nlCardDeletePhoto"
          data-item="${i}"
          data-photo="${j}"
          data-key="${item.files[j] ?? ''}"
          title="Delete this photo"
          aria-label="Delete photo"
        >
          🗑<span> Delete photo</span>
        </button>
      </div>`,
  );
  return html`<article data-key="${item.id ?? item.when.getTime()}">
    ${photos}
    <textarea
      id="nlcap${i}"
      class="says ${!photos.length && 'words'}"
      rows="1"
      title="Click to edit this caption"
      aria-label="Caption, ${label}"
      data-on-input="nlCaption"
      data-item="${i}"
    >
${item.text}</textarea>
    <div class="under">
      <p class="label">${label}</p>
      <button
        class="nl-bin"
        data-do="nlCardDelete"
        data-item="${i}"
        title="Remove this whole moment"
        aria-label="Remove moment"
      >
        🗑<span> Remove moment</span>
      </button>
    </div>
  </article>`;
}

/** What can be added, and then the page's own foot with its links as plain words. */
function foot(qr: string): Html {
  return html`<div class="row nl-add">
      <button class="button" data-do="nlAddPhotoMoment">＋ Add photo</button>
      <button class="button" data-do="addNLItem">＋ Add text</button>
      <button class="button" data-do="openNLMomentPicker">🖼 Add from my moments</button>
    </div>
    ${ownMarkup(RULE)}
    <p><b>Kinhaven ✨</b></p>
    <p>Your family's second brain</p>
    <p class="nl-links">
      <span>📝 Write a letter</span> <span>💬 Comment on these photos</span>
      <span>✨ Learn about Kinhaven</span>
    </p>
    ${qr && html`<img class="qr" src="${qr}" width="58" alt="QR code" />`}
    <p>Made with ❤️ in Kinhaven — a private family archive.${qr && ' Scan the code to get your own.'}</p>`;
}
