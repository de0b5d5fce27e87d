// The welcome screen: what Kinhaven is, the two ways into a family, and what it can do.

import { $, reasonOf } from '../core/basics';
import { call } from '../core/hooks';
import { html, render, type Html } from '../core/markup';
import { HOST } from '../core/state';
import { KHCards } from './feature-deck';

let built = false;

/** Called once boot has found that this computer belongs to no family; until then only the wordmark shows. */
export function buildWelcomeDeck(): void {
  if (built) return;
  built = true;
  render($('welcome'), welcome());
  // Painting the cards takes a moment: the doors show first.
  setTimeout(fillDeck, 40);
}

function fillDeck(): void {
  const row = $('welcomeDeckRow');
  if (!row) return;
  try {
    KHCards.render(row);
  } catch (error) {
    // The doors stand above it: the way in stays open.
    console.error(`Feature deck failed to build: ${reasonOf(error)}`);
    $('welcomeDeck')!.hidden = true;
  }
}

function welcome(): Html {
  return html`<header>
      <h1>Your family's second brain.</h1>
      <p class="lead">
        Kinhaven lives on your phone. This is its free companion for your ${HOST} — it brings every original
        photo and video home to a disk you own, and keeps a full copy of the archive here.
      </p>
      <p class="note">Scrambled on your own devices before it leaves them. Only your family holds the key.</p>
    </header>
    <div class="doors">
      ${door('archive', '🖥', 'Connect my Kinhaven', 'You already have Kinhaven on your phone, and you want this computer to keep the originals.')}
      ${door('coparent', '💛', "I'm a co-parent", 'Your co-parent set up Kinhaven and sent you an invite to join their family.')}
    </div>
    ${call('restoreDoor')}
    <section id="welcomeDeck">
      <h2>What Kinhaven does</h2>
      <div id="welcomeDeckRow"></div>
    </section>`;
}

function door(kind: string, icon: string, title: string, text: string): Html {
  return html`<button class="card door" data-do="openJoinDoor" data-door="${kind}">
    <b>${icon} ${title}</b><span>${text}</span>
  </button>`;
}
