// What stays of an issue once it has gone out.

import type { NewsletterItem } from '../../shared/document';
import { fewAtOnce } from '../core/few-at-once';
import { markNewsletterSent } from '../moments/newsletter';
import { smaller } from '../photo-editor/outgoing';
import { photosOf, type Issue } from './issue';
import { renderNewsletterHTML } from './page';

/** Twice what the page shows. Every start of the app reads all issues, and each holds its photos twice. */
const KEPT_SIDE = 700;

/**
 * Gets the issue ready for the archive, and answers what puts it there: to be called as soon as it has gone out. Were the
 * app ended in between, the same moments would be offered again.
 */
export async function readyToKeep(issue: Issue): Promise<() => Promise<void>> {
  const items = await fewAtOnce(issue.items, async (whole): Promise<NewsletterItem> => {
    const { files, ...item } = whole;
    const photos = photosOf(item).map((photo, i) => smaller(photo, KEPT_SIDE, files?.[i]));
    return { ...item, img: '', imgs: await Promise.all(photos) };
  });
  const { title, month, year } = issue;
  const html = renderNewsletterHTML({ ...issue, items });
  return () => markNewsletterSent({ items, html, meta: { title, month, year } });
}
