// More moments of the draft's month, to be added by a tap.

import type { Moment } from '../../shared/document';
import { toast } from '../core/basics';
import { openDialog, titled, type Dialog } from '../core/forms/dialogs';
import { html, update, type Html } from '../core/markup';
import { mediaUrl } from '../core/media-url';
import { _photoSrc } from '../core/outbox';
import { wordsOf } from '../moments/moment';
import { isPicture } from '../moments/picture';
import { momentById } from '../moments/store';
import { chosen, readyMoments } from './build';
import { _nlItems, _nlMeta, itemOf } from './draft';
import { renderNLDraft } from './draft-view';
import { keepSoon } from './saved-drafts';

const TILE_WORDS = 70;

let picker: Dialog | null = null;

export function openNLMomentPicker(): void {
  if (!_nlMeta) return toast('Generate the newsletter first');
  picker = openDialog(
    html`${titled('Add moments to the newsletter')}
      <p class="quiet">Tap the moments you want to include. Already-added ones are hidden.</p>
      <div class="nl-picks"></div>
      <div class="end"><button class="button" data-do="closeDialog">Done</button></div>`,
    { width: 560, onClose: () => (picker = null) },
  );
  drawPicks();
}

export async function nlPickMoment(id: string): Promise<void> {
  const moment = momentById(id);
  const items = _nlItems;
  // A second tap on the same tile finds it in the draft already.
  if (!moment || !items || picking.has(id) || items.some((item) => item.id === id)) return;
  picking.add(id);
  const item = await itemOf(moment).finally(() => picking.delete(id));
  items.push(item);
  items.sort((a, b) => a.when.getTime() - b.when.getTime());
  toast('✓ Added to newsletter');
  drawPicks();
  renderNLDraft();
  keepSoon();
}

/** Moments whose photo is being read. */
const picking = new Set<string>();

function drawPicks(): void {
  const grid = picker?.card.querySelector('.nl-picks');
  if (!grid || !_nlMeta || !_nlItems) return;
  const held = new Set(_nlItems.map(({ id }) => id));
  const others = readyMoments(_nlMeta.y, _nlMeta.m, chosen('nlKid')).filter(({ id }) => !held.has(id));
  update(
    grid,
    others.length
      ? html`${others.toReversed().map(tileOf)}`
      : html`<p class="quiet">
          No other captioned moments with photos this month — capture more on the Timeline.
        </p>`,
  );
}

function tileOf(moment: Moment): Html {
  const photo = _photoSrc(moment.photo);
  const words = wordsOf(moment);
  return html`<button data-do="nlPickMoment" data-id="${moment.id}" data-key="${moment.id}">
    <span
      >${isPicture(photo) && html`<img src="${mediaUrl(photo)}" alt="" loading="lazy" decoding="async" />`}</span
    >
    ${words.slice(0, TILE_WORDS)}
  </button>`;
}
