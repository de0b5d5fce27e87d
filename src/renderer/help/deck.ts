// The feature cards in a dialog: what Kinhaven can do, and the steps of doing it.

import { hideDialog, keepDialog, showDialog, tell } from '../core/forms/dialogs';
import { html } from '../core/markup';
import { render } from '../welcome/feature-deck';

const VEIL = 'featureDeckVeil';

let row: HTMLElement | undefined;

/** A card that was turned still shows its steps the next time. */
export function openFeatureDeckDesktop(): void {
  try {
    row ??= build();
  } catch (error) {
    console.error('The feature cards:', error);
    void tell('Couldn’t open the cards just now.');
    return;
  }
  showDialog(VEIL);
}

export function closeFeatureDeckDesktop(): void {
  hideDialog(VEIL);
}

function build(): HTMLElement {
  const cards = document.createElement('div');
  cards.className = 'deck-row';
  render(cards);
  const { card } = keepDialog(
    VEIL,
    html`<header>
      <h2>What Kinhaven can do</h2>
      <p class="quiet small">click <b>Learn more</b> on any card for the steps</p>
      <button class="sign" data-do="closeFeatureDeckDesktop" aria-label="Close">×</button>
    </header>`,
    // A click beside the cards misses one; it doesn't mean to leave.
    { width: 1180, className: 'deck', holdsWork: () => true },
  );
  card.append(cards);
  return cards;
}
