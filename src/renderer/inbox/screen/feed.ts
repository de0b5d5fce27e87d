// The mail that the inbox shows: by its filter, by what is typed into its search, and drawn in steps as it is scrolled to.

import type { InboxItem } from '../../../shared/document';
import { $ } from '../../core/basics';
import { html, update, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { drawMailCheck } from '../check-view';
import { _inboxHandled } from '../item';
import { _emailReadDesk } from '../triage';
import { folderOfMail } from '../where-filed';
import { renderInboxCard } from './card';
import { getContactName } from './contacts';

export type Filter = 'inbox' | 'unread' | 'done';

export const filters: Record<Filter, (item: InboxItem) => boolean> = {
  inbox: (item) => !_inboxHandled(item),
  unread: (item) => !_inboxHandled(item) && !_emailReadDesk(item),
  done: _inboxHandled,
};

const STEP = 24;
/** How far from the window's edge the next cards are drawn. */
const AHEAD = '1200px';

let shown = STEP;

export function currentFilter(): Filter {
  const filter = state.inboxFilter ?? '';
  return Object.hasOwn(filters, filter) ? (filter as Filter) : 'inbox';
}

export function renderInboxFeed(): void {
  const feed = $('inboxFeed');
  if (!feed) return;
  const rows = rowsOf(found());
  const place = [...feed.children].findIndex((row) => row.contains(document.activeElement));
  update(feed, rows.length ? html`${rows.slice(0, shown).map(draw)}` : nothing());
  // The e-mail that was dealt with is gone from here. The keyboard goes on with the next one.
  if (place >= 0 && !feed.contains(document.activeElement))
    (feed.children[place] as HTMLElement | undefined)?.focus({ preventScroll: true });
  watchEnd();
  drawMailCheck();
}

/** A new filter or search begins with its newest mail. */
export function beginFeed(): void {
  shown = STEP;
}

/** The caller gives the search trimmed and in lower case. A folder's name finds the mail that was filed there. */
export function _inboxMatch(item: InboxItem, q: string, nameOf = getContactName): boolean {
  if (!q) return true;
  const { subject, from, fromName, text } = item;
  const folderName = folderOfMail(item)?.name ?? item.folderName;
  return [subject, from, fromName, folderName, text, nameOf(from)].some((words) =>
    words?.toLowerCase().includes(q),
  );
}

function found(): InboxItem[] {
  const q = typed();
  // Much of a family's mail comes from a few senders.
  const names = new Map<string | undefined, string>();
  const nameOf = (from: string | undefined): string => {
    const name = names.get(from) ?? getContactName(from);
    names.set(from, name);
    return name;
  };
  return state.inbox.filter(filters[currentFilter()]).filter((item) => _inboxMatch(item, q, nameOf));
}

function typed(): string {
  return (state.inboxSearch ?? '').trim().toLowerCase();
}

interface Heading {
  id: 'new' | 'earlier';
  words: string;
}
type Row = InboxItem | Heading;

/** What this parent hasn't read comes first, under a heading of its own, unless it is all new or all read. */
function rowsOf(items: readonly InboxItem[]): readonly Row[] {
  if (currentFilter() !== 'inbox') return items;
  const fresh = items.filter((item) => !_emailReadDesk(item));
  if (!fresh.length || fresh.length === items.length) return items;
  return [
    { id: 'new', words: `${fresh.length} new` },
    ...fresh,
    { id: 'earlier', words: 'Earlier' },
    ...items.filter((item) => _emailReadDesk(item)),
  ];
}

function draw(row: Row): Html {
  if (!('words' in row)) return renderInboxCard(row);
  return html`<h2 class="${row.id}" data-key="${row.id}" tabindex="-1">${row.words}</h2>`;
}

let edge: IntersectionObserver | null = null;

/** Asked anew, the observer answers at once when the end is still in sight. */
function watchEnd(): void {
  const end = $('inboxEnd');
  if (!end) return;
  edge ??= new IntersectionObserver(
    (seen) => {
      if (seen.some(({ isIntersecting }) => isIntersecting)) drawMore();
    },
    { root: $('mainview'), rootMargin: `0px 0px ${AHEAD}` },
  );
  edge.unobserve(end);
  edge.observe(end);
}

/** Adds the next cards below those that are there, which stay as they are. */
function drawMore(): void {
  const feed = $('inboxFeed');
  const rows = rowsOf(found());
  if (!feed || rows.length <= shown) return;
  // Found by its e-mail and not by counting: a check takes mail in before it draws it.
  const last = feed.lastElementChild?.getAttribute('data-key');
  const from = rows.findIndex(({ id }) => id === last) + 1;
  if (!from) return renderInboxFeed();
  shown = from + STEP;
  feed.insertAdjacentHTML('beforeend', html`${rows.slice(from, shown).map(draw)}`.markup);
  watchEnd();
}

function nothing(): Html {
  const q = typed();
  const filter = currentFilter();
  const [title, line] = q ? ['No matches', `Nothing matches “${q}”.`] : NOTHING[filter];
  return html`<div class="empty" data-key="empty">
    <h2>${title}</h2>
    <p>${line}</p>
    ${!q && filter === 'inbox' && html`<button class="button gold" data-do="checkMail">Check mail</button>`}
  </div>`;
}

const NOTHING: Record<Filter, [title: string, line: string]> = {
  inbox: [
    'Nothing to review',
    'Forward a school email to your address, or have family send a photo — it lands here for you to approve before anything is filed.',
  ],
  unread: ['All caught up', 'No unread — you’re all caught up. ✓'],
  done: [
    'Nothing here yet',
    'Nothing filed or actioned yet — it’ll appear here once you file or finish with an email.',
  ],
};
