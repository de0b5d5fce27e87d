// Builds the feature cards into any container. A card has two faces: its claim, and the steps of doing the thing.

import { esc } from '../../../shared/escape';
import { CARDS, STEPS, type FeatureCard, type Sheet } from '../../../shared/feature-cards';
import { reasonOf } from '../../core/basics';
import { html, ownMarkup, render as fill, type Html } from '../../core/markup';
import { drawings } from './art';
import { placeholderPhoto } from './placeholder-photo';
import { CSS, FACE_W } from './style';

export interface DeckOptions {
  /** Draws the host's QR code into a box; without it there are no boxes. */
  qr?: (box: HTMLElement) => void;
  /** Builders of real pages, each answering a whole HTML document. A sheet card without its builder stays out. */
  sheets?: { [kind in Sheet]?: () => string };
  /** Runs after each turn; true when the steps show now. */
  onFlip?: (card: HTMLElement, flipped: boolean) => void;
  /** Pictures of the app, by card number, in place of the drawings. */
  shots?: { [n: number]: { src: string; alt?: string; device?: string } };
}

export const KHCards = { CSS, CARDS, STEPS, injectCSS, render, placeholderPhoto, fitSheet, fitCard };

/** Adds the cards to what the container holds already, and answers them. */
export function render(container: HTMLElement, options: DeckOptions = {}): HTMLElement[] {
  const { qr, sheets, onFlip } = options;
  injectCSS(container.ownerDocument);
  const shown = CARDS.filter(({ sheet }) => !sheet || sheets?.[sheet]);
  const missing = CARDS.filter((card) => !shown.includes(card)).map(({ sheet }) => sheet);
  if (missing.length)
    console.warn(
      `[KHCards] no builder for ${missing.join(', ')} — those cards are omitted rather than shown empty`,
    );
  const cards = shown.map((card) => {
    const element = container.ownerDocument.createElement('article');
    element.className = 'fcard';
    element.dataset['card'] = String(card.n);
    fill(element, facesOf(card, options));
    wireFlip(element, onFlip);
    for (const box of element.querySelectorAll<HTMLElement>('.fqr')) drawCode(box, qr);
    container.append(element);
    fitCard(element);
    return element;
  });
  if (sheets) for (const frame of container.querySelectorAll('iframe')) fillSheet(frame, sheets);
  return cards;
}

export function injectCSS(doc: Document = document): void {
  if (doc.getElementById('khCardsCSS')) return;
  const style = Object.assign(doc.createElement('style'), { id: 'khCardsCSS', textContent: CSS });
  (doc.head ?? doc.documentElement).append(style);
}

/** Keeps a card's faces scaled to its width, for as long as it stands in the page. */
export function fitCard(card: HTMLElement): void {
  let last = 0;
  follow(card, () => {
    const ratio = card.clientWidth / FACE_W;
    if (!ratio || ratio === last) return;
    const first = !last;
    last = ratio;
    card.style.setProperty('--khs', String(ratio));
    // Reading the width applies the first scale at once; only what comes after it may move.
    if (first && card.offsetWidth) card.classList.add('khfit');
  });
}

/** Shows a page as wide as it really is, shrunk as a whole into its box. */
export function fitSheet(frame: HTMLIFrameElement, trueWidth: number): void {
  const box = frame.parentElement;
  frame.style.width = `${trueWidth}px`;
  frame.style.height = `${Math.round(trueWidth * 1.62)}px`;
  const fit = (): void => {
    if (box?.clientWidth) frame.style.transform = `scale(${box.clientWidth / trueWidth})`;
  };
  frame.addEventListener('load', fit);
  if (box) follow(box, fit);
}

function facesOf(card: FeatureCard, { shots }: DeckOptions): Html {
  const { n, kicker, title, sub } = card;
  const steps = STEPS[n] ?? { h: 'How it works', sub: '', list: [] };
  const foot = html`<div class="foot">
    <div class="fqr"></div>
    <div>
      ${kinhavenSettings.webSite.replace(/^https?:\/\//, '')}<small
        >A private home for your family’s memories</small
      >
    </div>
  </div>`;
  return html`<div class="face front">
      ${mastOf(kicker)}${artOf(card, shots?.[n])}
      <div class="copy">
        <h3>${ownMarkup(title)}</h3>
        <div class="rule"></div>
        <p>${ownMarkup(sub)}</p>
        <button class="learn">Learn more →</button>
      </div>
      ${foot}
    </div>
    <div class="face back" inert>
      ${mastOf('How it works')}
      <div class="steps">
        <h3>${steps.h}</h3>
        ${steps.sub && html`<p>${steps.sub}</p>`}
        <ol>
          ${steps.list.map((step) => html`<li><span>${ownMarkup(step)}</span></li>`)}
        </ol>
      </div>
      <button class="learn">← Back</button>
      ${foot}
    </div>`;
}

function mastOf(kicker: string): Html {
  return html`<div class="mast">
    <span class="mark"></span><span class="word">Kinhaven</span><span class="kick">${kicker}</span>
  </div>`;
}

function artOf({ n, sheet }: FeatureCard, shot: { src: string; alt?: string; device?: string } | undefined) {
  if (sheet)
    return html`<div class="art sheet">
      <div class="slot">
        <div class="clip">
          <iframe class="khsheet" data-sheet="${sheet}" title="${sheet} preview" scrolling="no"></iframe>
        </div>
      </div>
    </div>`;
  if (!shot) return html`<div class="art">${drawings[n]?.()}</div>`;
  return html`<div class="art shot">
    <div class="slot">
      <div class="device ${shot.device === 'tablet' ? 'tablet' : 'phone'}">
        <img src="${shot.src}" alt="${shot.alt}" loading="lazy" decoding="async" />
      </div>
    </div>
  </div>`;
}

function wireFlip(card: HTMLElement, onFlip: DeckOptions['onFlip']): void {
  const faces = [...card.querySelectorAll<HTMLElement>('.face')];
  const turn = (event: Event): void => {
    // A host that lets its row be swiped must not slide it as well.
    event.stopPropagation();
    const flipped = card.classList.toggle('flipped');
    faces.forEach((face, i) => (face.inert = flipped !== (i === 1)));
    faces[flipped ? 1 : 0]?.querySelector<HTMLElement>('.learn')?.focus({ preventScroll: true });
    try {
      onFlip?.(card, flipped);
    } catch {
      // The card has turned all the same.
    }
  };
  for (const button of card.querySelectorAll('.learn')) button.addEventListener('click', turn);
}

/** An empty white box would look like a picture that failed to load. */
function drawCode(box: HTMLElement, qr: DeckOptions['qr']): void {
  try {
    if (qr) qr(box);
    else box.remove();
  } catch {
    box.remove();
  }
}

function fillSheet(frame: HTMLIFrameElement, sheets: NonNullable<DeckOptions['sheets']>): void {
  const kind = frame.dataset['sheet'] as Sheet;
  const build = sheets[kind];
  if (!build) return;
  try {
    frame.srcdoc = build();
    fitSheet(frame, kind === 'recipe' ? 560 : 620);
  } catch (error) {
    const why = esc(reasonOf(error));
    frame.srcdoc = `<pre style="font: 12px monospace; color: #a33; white-space: pre-wrap">${kind} builder failed:\n${why}</pre>`;
  }
}

/** Runs now and whenever the element's size changes. */
function follow(element: HTMLElement, run: () => void): void {
  run();
  const view = element.ownerDocument.defaultView as (Window & typeof globalThis) | null;
  if (view?.ResizeObserver) new view.ResizeObserver(run).observe(element);
  else view?.addEventListener('resize', run);
}
