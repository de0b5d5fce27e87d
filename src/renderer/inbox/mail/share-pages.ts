// Recipes that another family shared as a link. Nothing of the link itself is followed: its id names the page on the host that
// serves them.

import type { InboxItem } from '../../../shared/document';
import { _khDeskShareLinkId, _khDeskText, textOfPage } from '../../../shared/mail-text';
import { saveInbox, state } from '../../core/state';
import { refresh } from '../../core/views';
import { _inboxHandled } from '../item';

const PAGES_A_PASS = 4;
const MOST_TEXT = 20_000;
const PATIENCE_MS = 30_000;

/** `gone`: the page has expired, and is never asked for again. `none`: the e-mail links to none. */
export type Fetched = 'ok' | 'gone' | 'fail' | 'none';

export function shareIdIn(item: InboxItem): string | null {
  return _khDeskShareLinkId(_khDeskText(item), kinhavenSettings);
}

/** The caller saves the inbox. */
export async function _fetchShareTextDesk(item: InboxItem | undefined): Promise<Fetched> {
  if (!item) return 'none';
  if (item.shareText) return 'ok';
  const id = shareIdIn(item);
  if (!id) return 'none';
  if (item._shareTried) return 'gone';
  try {
    const answer = await askShareHost(id);
    if (answer.status !== 404 && !answer.ok) return 'fail';
    const text = answer.ok ? textOfPage(await answer.text()).trim() : '';
    item._shareTried = 1;
    if (!text) return 'gone';
    item.shareText = text.slice(0, MOST_TEXT);
    item.shareId = id;
    return 'ok';
  } catch {
    return 'fail';
  }
}

export function askShareHost(page: string): Promise<Response> {
  return fetch(`${kinhavenSettings.shareHost}/r/${page}`, {
    credentials: 'omit',
    referrerPolicy: 'no-referrer',
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
}

let _shareBackfilling = false;

/**
 * Reads a few of the pages that waiting e-mails link to. Each drawing of the inbox starts it, also the one at its own end. For
 * one that is dealt with nobody needs its page, and reading the words of thousands would hold up the drawing.
 */
export async function _backfillShareText(): Promise<void> {
  if (_shareBackfilling) return;
  const pending = state.inbox.filter(
    (item) =>
      item.kind === 'email' &&
      !item.shareText &&
      !item._shareTried &&
      !_inboxHandled(item) &&
      shareIdIn(item),
  );
  if (!pending.length) return;
  _shareBackfilling = true;
  let changed = false;
  try {
    for (const item of pending.slice(0, PAGES_A_PASS))
      if ((await _fetchShareTextDesk(item)) !== 'fail') changed = true;
  } finally {
    _shareBackfilling = false;
  }
  if (!changed) return;
  void saveInbox();
  refresh('inbox');
}
