// Small pictures of recipes in the view: in full size forty photos of a phone would take hundreds of megabytes. The host makes
// each once its recipe comes into sight.

import type { RecipeItem } from '../../shared/document';
import { html, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { notReadable } from '../moments/picture';
import { recipeById } from './store';

/** By the recipe's id: its record is another one after each change from elsewhere. Blank where none can be made. */
const made = new Map<string, { photo: string; small: string; at: unknown; triedAt: number }>();
/** The phones can have a lost picture, and bring it back. */
const TRIED_AGAIN = 60_000;

export function thumbOf({ id, photo: held, updatedAt }: RecipeItem): Html {
  const photo = _photoSrc(held);
  const known = photo ? made.get(id) : undefined;
  // With a change from elsewhere a lost picture comes back.
  const isLost = !!known && known.at === updatedAt && performance.now() - known.triedAt < TRIED_AGAIN;
  const isMade = known?.photo === photo && (!!known.small || isLost);
  const due = photo && !isMade ? id : '';
  // The picture from before shows until the next one is made.
  if (known?.small)
    return html`<img class="thumb" src="${known.small}" data-due="${due}" alt="" decoding="async" />`;
  if (known && !due) return html`<span class="thumb" title="${notReadable(photo)}">📷</span>`;
  return html`<span class="thumb" data-due="${due}" aria-hidden="true">🍽</span>`;
}

let watcher: IntersectionObserver | undefined;

/** To call once the view is drawn. */
export function makeThumbs(): void {
  watcher ??= new IntersectionObserver((seen) => void make(seen));
  watcher.disconnect();
  for (const thumb of document.querySelectorAll('#view-recipes .thumb:not([data-due=""])'))
    watcher.observe(thumb);
}

async function make(seen: readonly IntersectionObserverEntry[]): Promise<void> {
  // What was drawn again meanwhile may wait for no picture any more.
  const shown = seen.filter(
    ({ isIntersecting, target }) => isIntersecting && !!(target as HTMLElement).dataset['due'],
  );
  await Promise.all(
    shown.map(async ({ target }) => {
      watcher?.unobserve(target);
      const id = (target as HTMLElement).dataset['due'] ?? '';
      const { photo: held, updatedAt: at } = recipeById(id) ?? {};
      const photo = _photoSrc(held);
      const answer = photo && (await kinhaven.photos.thumb(photo).catch(() => null));
      const small = (answer && answer.ok && answer.dataUrl) || '';
      made.set(id, { photo, small, at, triedAt: performance.now() });
      const recipe = recipeById(id);
      // Its card may have been drawn again meanwhile. All the others are as they were.
      for (const thumb of document.querySelectorAll(`.thumb[data-due="${CSS.escape(id)}"]`))
        thumb.outerHTML = recipe ? thumbOf(recipe).markup : '';
    }),
  );
  if (shown.length) makeThumbs();
}
