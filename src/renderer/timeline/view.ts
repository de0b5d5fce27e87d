// The timeline: Today's Focus, then the family's moments as cards, newest added first. Cards are drawn in steps as they
// are scrolled to, and a redraw touches only the cards that changed: a playing video plays on.

import type { Moment } from '../../shared/document';
import { $ } from '../core/basics';
import { chip } from '../core/forms/fields';
import { firstMoments } from '../core/records/long-timeline';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { switchView } from '../core/views';
import { notHere } from '../moments/not-here';
import { isNewsletterReady } from '../moments/readiness';
import { momentById } from '../moments/store';
import { keepsArchive } from '../sharing/stays-here';
import { momentCard } from './card';
import { listed, newestFirst, readyThisMonth } from './feed';
import { focusPanel } from './focus';
import './timeline.css';

const STEP = 24;
/** How far from the window's edge the next cards are drawn. */
const AHEAD = '1200px';

/** The stretch of the timeline that has cards: from one moment on, or from the newest. */
const stretch = { first: null as Moment | null, size: STEP };

export function renderTimeline(isOpened = false): void {
  const section = $('view-timeline');
  if (!section) return;
  const isNew = !$('tlFeed');
  if (isNew) open(section);
  // The child may have been removed since.
  if (!state.family.some(({ id }) => id === state.tlFilter)) state.tlFilter = 'all';
  const known = firstMoments();
  const ready = known
    ? known.ready + known.readyIfShown.filter(isNewsletterReady).length
    : readyThisMonth(state.events);
  update(
    $('tlHint'),
    html`${ready > 0 && `${ready} moment${ready > 1 ? 's' : ''} ready for this month's newsletter`}`,
  );
  update($('tlChips'), chips());
  update($('tlFocus'), focusPanel());
  // Asked before the first cards are there, the browser would lay out the whole page for it.
  if (!isNew && (isOpened || isAtTop())) begin();
  const isEmpty = !drawCards();
  $('tlCapture')!.hidden = isEmpty;
  update($('tlEmpty'), isEmpty ? nothingYet() : html``);
}

export function filterTimeline(kidId: string): void {
  state.tlFilter = kidId;
  begin();
  renderTimeline();
}

/** Opens the timeline on one moment, however far back it was added. False when the timeline doesn't list it. */
export function showMoment(id: string): boolean {
  switchView('timeline');
  const moment = momentById(id);
  if (!moment) return false;
  if (!isOn(moment, state.tlFilter) && isOn(moment, 'all')) filterTimeline('all');
  if (!isOn(moment, state.tlFilter)) return false;
  if (!$(cardId(id))) {
    const order = newestFirst(state.events);
    const above = listed(order, { from: order.indexOf(moment), count: 4, kidId: state.tlFilter, back: true });
    begin(above[0]);
    drawCards();
  }
  $(cardId(id))?.scrollIntoView({ block: 'center' });
  return true;
}

function begin(first: Moment | null = null): void {
  stretch.first = first;
  stretch.size = STEP;
}

function isOn(moment: Moment, kidId: string): boolean {
  return listed([moment], { count: 1, kidId }).length > 0;
}

function open(section: HTMLElement): void {
  render(
    section,
    html`<header class="head">
        <div>
          <h1>Timeline</h1>
          <p id="tlHint"></p>
        </div>
        <div class="go">
          <button id="tlCapture" class="button gold" data-do="openComposer">+ Capture a moment</button>
        </div>
      </header>
      <div id="tlChips" class="chips" role="group" aria-label="Whose moments?"></div>
      <div class="timeline">
        <aside id="tlFocus" aria-label="Today's Focus"></aside>
        <div>
          <div id="tlEmpty"></div>
          <div id="tlNewer"></div>
          <div id="tlFeed"></div>
          <div id="tlOlder"></div>
        </div>
      </div>`,
  );
  edges?.disconnect();
  edges = new IntersectionObserver(
    (entries) => {
      for (const { isIntersecting, target } of entries) if (isIntersecting) drawMore(target.id === 'tlNewer');
    },
    { root: $('mainview'), rootMargin: AHEAD },
  );
}

let edges: IntersectionObserver | null = null;

function drawMore(newer: boolean): void {
  const { first, size } = stretch;
  if (newer ? !first : $('tlFeed')!.childElementCount < size) return;
  if (!newer) {
    stretch.size += STEP;
  } else if (isAtTop()) {
    begin();
  } else {
    const order = newestFirst(state.events);
    const from = order.indexOf(first!) - 1;
    const above = listed(order, { from, count: STEP, kidId: state.tlFilter, back: true });
    stretch.first = above[0] ?? null;
    stretch.size += above.length;
  }
  drawCards();
}

/** There the feed begins with the newest. Further down, a reader among older moments keeps the place. */
function isAtTop(): boolean {
  return !$('mainview')?.scrollTop;
}

/** Asked anew, the observer answers at once when an edge is still in sight. */
function watchEdges(): void {
  for (const edge of [$('tlNewer')!, $('tlOlder')!]) {
    edges?.unobserve(edge);
    edges?.observe(edge);
  }
}

const lastMarkup = new WeakMap<Element, string>();

/** Answers how many there are. */
function drawCards(): number {
  const feed = $('tlFeed')!;
  const wanted = cardsWanted();
  const held = new Map([...feed.children].map((card) => [card.id, card]));
  const coming = new Set(wanted.map(({ id }) => cardId(id)));
  for (const [id, card] of held) if (!coming.has(id)) card.remove();
  let next = feed.firstElementChild;
  for (const moment of wanted) {
    const id = cardId(moment.id);
    const card = held.get(id) ?? newCard(id);
    held.delete(id);
    if (card === next) next = card.nextElementSibling;
    else feed.insertBefore(card, next);
    const content = momentCard(moment);
    if (lastMarkup.get(card) === content.markup) continue;
    lastMarkup.set(card, content.markup);
    update(card, content);
  }
  while (next) {
    const surplus = next;
    next = next.nextElementSibling;
    surplus.remove();
  }
  watchEdges();
  return wanted.length;
}

function cardsWanted(): Moment[] {
  const { first, size: count } = stretch;
  const kidId = state.tlFilter;
  const newest = first ? [] : listed(firstMoments()?.newest ?? [], { count, kidId });
  if (newest.length === count) return newest;
  const order = newestFirst(state.events);
  return listed(order, { from: first ? Math.max(0, order.indexOf(first)) : 0, count, kidId });
}

function newCard(id: string): Element {
  const card = document.createElement('article');
  card.id = id;
  card.className = 'card moment';
  return card;
}

function cardId(momentId: string): string {
  return `ev-${momentId}`;
}

function chips(): Html {
  const everybody = [{ id: 'all', name: 'All' }, ...state.family];
  return html`${everybody.map(({ id, name }) => chip('filterTimeline', id, name, id === state.tlFilter))}`;
}

function nothingYet(): Html {
  const missing = notHere(true);
  if (missing) return html`<div class="empty">${missing}</div>`;
  return html`<div class="empty">
    <h2>The archive starts here</h2>
    ${
      (state.config.isCoParent || keepsArchive()) &&
      html`<p>
        What your family has saved already comes here by itself, a few minutes after its other computer or
        phone is on.
      </p>`
    }
    <p>Capture the small things. They are what you will want back.</p>
    <ul>
      <li>the word she says wrong and you hope she never corrects</li>
      <li>the drawing that has been on the fridge since winter</li>
      <li>what he said in the car, just before he fell asleep</li>
    </ul>
    <button class="button gold" data-do="openComposer">+ Capture the first moment</button>
  </div>`;
}
