// The cards that a newcomer sees over the main screen, while the family's copy is still on its way to this computer.

import { toast } from '../core/basics';
import { keepDialog, showDialog, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, render, type Html } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { missingInBackup } from '../notices/missing-in-backup';
import { maybeAskCoparentName } from './coparent-name';
import type { Door } from './join-copy';
import { backUp } from './messages';

interface TourCard {
  icon: string;
  title: string;
  body: Html;
  /** The card offers the first backup. */
  action?: 'backup';
  /** The last card's main button, when it does more than close. */
  cta?: string;
  ctaAction?: 'phone';
  alt?: string;
}

const HABITS: TourCard = {
  icon: '💾',
  title: 'Yours to keep — and yours to look after',
  body: html`This computer keeps your family's archive as ordinary files you own. Two small habits keep it
    healthy: open Kinhaven here <b>about once a week</b>, so waiting photos and school emails come home while
    they are still there to collect (leave it much past a fortnight and this computer comes back needing a
    fresh full copy) — and once the first full copy has filled in, make your first backup to an external
    drive. It lives in Settings → Reclaim your data whenever you're ready.`,
  action: 'backup',
};

export const _TOURS: { readonly [kind: string]: readonly TourCard[] } = {
  coparent: [
    {
      icon: '👪',
      title: 'Welcome to the family',
      body: html`You've joined your family's shared account. The family's moments, calendar and lists are on
      their way to this computer right now — the first full copy carries every photo, so give it a few minutes
      to fill in.`,
    },
    {
      icon: '✍️',
      title: "You're a full contributor",
      body: html`Add photos and moments, put things on the calendar, tick off the shopping — everything you
      add syncs straight back to the rest of the family. You'll see the folders your co-parent chose to share;
      they stay the admin.`,
    },
    HABITS,
    {
      icon: '📱',
      title: 'Capture on the go',
      body: html`Most moments happen away from a computer. Put Kinhaven on your phone — one QR scan, no app
      store — and photos, videos and voice notes sync home from wherever you are.`,
      cta: '📱 Set up my phone',
      ctaAction: 'phone',
      alt: 'Explore the app first',
    },
  ],
  archive: [
    {
      icon: '🏠',
      title: 'Welcome home',
      body: html`This computer is now your family's archive. Your photos and videos are on their way here
      right now — full-quality originals, kept as ordinary files you own. The first full copy can take a
      while, so leave Kinhaven open and connected. Your phone stays in charge of the family account.`,
    },
    HABITS,
  ],
};

let _tour: { kind: Door; i: number; done?: () => void } | null = null;
let layer: Dialog | undefined;
/** It goes on while the cards are turned. */
let isBackingUp = false;

export function startTour(kind: Door, done?: () => void): void {
  if (!_TOURS[kind]?.length) return done?.();
  _tour = { kind, i: 0, done };
  // Its card fills the window, so no stray click beside the text ends the tour.
  layer ??= keepDialog('tour', html``, { level: 450, className: 'tour', onClose: endTour });
  paint();
  showDialog('tour');
}

export function tourStep(by: -1 | 1): void {
  if (!_tour) return;
  const last = (_TOURS[_tour.kind]?.length ?? 1) - 1;
  _tour.i = Math.min(last, Math.max(0, _tour.i + by));
  paint();
}

export function endTour(): void {
  if (close() === 'coparent') maybeAskCoparentName();
}

export function tourPhone(): void {
  const kind = close();
  void call('openPhone');
  if (kind === 'coparent') maybeAskCoparentName();
}

export async function tourBackupNow(): Promise<void> {
  isBackingUp = true;
  paint();
  const end = await backUp();
  if (end === 'made') toast('✓ First backup made — a fresh one is in Settings → Reclaim your data any time');
  else if (end !== 'canceled') toast(`Backup didn’t finish: ${end.failed}`);
  isBackingUp = false;
  paint();
}

/** Hides the tour and answers which one it was; null when it had ended already. */
function close(): Door | null {
  if (!_tour) return null;
  const { kind, done } = _tour;
  _tour = null;
  layer?.close();
  state.config.tourSeen = true;
  void saveConfig();
  done?.();
  return kind;
}

function paint(): void {
  if (!_tour || !layer) return;
  const cards = _TOURS[_tour.kind]!;
  const { i } = _tour;
  const { icon, title, body, action } = cards[i]!;
  render(
    layer.card,
    html`<button class="button bare skip" data-do="endTour">Skip</button>
      <div class="tour-card">
        <div class="tour-icon" aria-hidden="true">${icon}</div>
        <h2>${title}</h2>
        <p>${body}</p>
        ${action === 'backup' && html`${backupButton()}${missingInBackup()}`}
        <div class="dots" aria-label="Card ${i + 1} of ${cards.length}" role="img">
          ${cards.map((_, each) => html`<i class="${each === i && 'on'}"></i>`)}
        </div>
        <div class="row">
          ${i > 0 && html`<button class="button bare" data-do="tourStep" data-by="-1" data-key="back">← Back</button>`}
          ${mainButton(cards)}
        </div>
      </div>`,
  );
  layer.card.setAttribute('aria-label', title);
  if (!layer.card.contains(document.activeElement)) layer.card.focus();
}

function backupButton(): Html {
  return html`<button class="button" data-do="tourBackupNow" ${isBackingUp && 'disabled'}>
    ${isBackingUp ? 'Choosing where…' : '💾 Make my first backup'}
  </button>`;
}

function mainButton(cards: readonly TourCard[]): Html {
  const { i } = _tour!;
  const { cta, ctaAction, alt } = cards[i]!;
  if (i < cards.length - 1)
    return html`<button class="button gold" data-do="tourStep" data-by="1" data-key="next">Next →</button>`;
  if (ctaAction !== 'phone')
    return html`<button class="button gold" data-do="endTour">Start exploring →</button>`;
  return html`<button class="button gold" data-do="tourPhone">${cta}</button>
    ${alt && html`<button class="button bare alt" data-do="endTour">${alt}</button>`}`;
}
