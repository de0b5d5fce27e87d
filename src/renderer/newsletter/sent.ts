// What stays of an issue once it has gone out.

import type { NewsletterItem } from '../../shared/document';
import { markNewsletterSent } from '../moments/newsletter';
import { _shrinkDataUrl } from '../photo-editor/canvas';
import { photosOf, type Issue } from './issue';
import { renderNewsletterHTML } from './page';

/** Twice what the page shows. Every start of the app reads all issues, and each holds its photos twice. */
const KEPT_SIDE = 700;

/**
 * Gets the issue ready for the archive, and answers what puts it there: to be called as soon as it has gone out. Were the
 * app ended in between, the same moments would be offered again.
 */
export async function readyToKeep(issue: Issue): Promise<() => Promise<void>> {
  const items: NewsletterItem[] = [];
  for (const item of issue.items) {
    const imgs: string[] = [];
    for (const photo of photosOf(item)) imgs.push(await _shrinkDataUrl(photo, KEPT_SIDE));
    items.push({ ...item, img: '', imgs });
  }
  const { title, month, year } = issue;
  const html = renderNewsletterHTML({ ...issue, items });
  return () => markNewsletterSent({ items, html, meta: { title, month, year } });
}
