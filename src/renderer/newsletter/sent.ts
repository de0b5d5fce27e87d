// What stays of an issue once it has gone out.

import { fewAtOnce } from '../core/few-at-once';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { markNewsletterSent } from '../moments/newsletter';
import { SHOWN, smaller } from '../photo-editor/outgoing';
import { drawBody } from './draft-view';
import { photosOf, type Issue, type IssueItem } from './issue';
import { keptItem } from './kept-item';
import { renderNewsletterHTML } from './page';

/**
 * Gets the issue ready for the archive, and answers what puts it there: to be called as soon as it has gone out. Were the
 * app ended in between, the same moments would be offered again.
 */
export async function readyToKeep(
  issue: Issue,
  { child, scheduledFor, asPdf }: { child: string; scheduledFor?: number; asPdf?: boolean },
): Promise<() => Promise<void>> {
  const shown = await fewAtOnce(issue.items, async (item): Promise<IssueItem> => {
    const photos = photosOf(item).map((photo, i) => smaller(photo, SHOWN, item.files?.[i]));
    return { ...item, imgs: await Promise.all(photos) };
  });
  const { title, month, year } = issue;
  const html = renderNewsletterHTML({ ...issue, items: shown });
  return async () => {
    const meta = { title, month, year, kidId: child === 'all' ? '' : child, scheduledFor, asPdf };
    await markNewsletterSent({ items: issue.items.map(keptItem), html, meta });
    drawBody();
    // It still counted these moments as waiting.
    void call('showNudge', state.view);
  };
}
