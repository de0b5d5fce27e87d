// The inbox: the family's mail waits here until a parent puts its dates on the calendar, files it, or is done with it.

import { $, attempt } from '../../core/basics';
import { timeOf } from '../../core/dates';
import { chip } from '../../core/forms/fields';
import { call } from '../../core/hooks';
import { html, update, type Html } from '../../core/markup';
import { saveInbox, state } from '../../core/state';
import { keepsArchive } from '../../sharing/stays-here';
import { _backfillAttText } from '../attachment-text';
import { _renderInboxBlockedTopDesk } from '../blocked-view';
import { _inboxHandled } from '../item';
import { bringWaiting } from '../pages';
import { areDatesOld, readDates } from '../proposals';
import { _applyTriageToInboxDesk } from '../triage-fold';
import { beginFeed, currentFilter, filters, renderInboxFeed, type Filter } from './feed';
import { _inboxHousekeep } from './housekeeping';
import './inbox.css';

const CHIPS: [Filter, string][] = [
  ['inbox', 'Inbox'],
  ['unread', 'Unread'],
  ['done', 'Filed & done'],
];

export function renderInbox(): void {
  update($('view-inbox'), frame());
  try {
    _applyTriageToInboxDesk();
  } catch (error) {
    console.warn('[inbox] triage fold failed:', (error as Error).message);
  }
  void _inboxHousekeep().catch(() => undefined);
  try {
    _renderInboxBlockedTopDesk();
  } catch {
    // The mail shows without it.
  }
  updateInboxBadge();
  void bringWaiting();
  readAnew();
  void _backfillAttText();
  void attempt('Shared pages of emails', () => call('_backfillShareText'));
  sortNewestFirst();
  update($('inboxToolbar'), toolbar());
  renderInboxFeed();
}

/** How many e-mails are new to this parent, on the inbox's button in the sidebar. */
export function updateInboxBadge(): void {
  const badge = $('inboxBadge');
  if (!badge) return;
  const count = state.inbox.filter(filters.unread).length;
  badge.textContent = String(count);
  badge.hidden = !count;
}

export function setInboxFilter(filter: string): void {
  state.inboxFilter = filter;
  beginFeed();
  renderInbox();
}

/** The toolbar stays as it is: its field has the focus, and its counts don't depend on the search. */
export function onInboxSearch(text: string): void {
  state.inboxSearch = text;
  beginFeed();
  renderInboxFeed();
}

/** The parts that draw themselves are left as they are. */
function frame(): Html {
  return html`<header class="head">
      <div>
        <h1>Inbox</h1>
        <p>school emails &amp; letters — nothing is filed until you approve it</p>
      </div>
      <div class="go">
        <button class="button" data-do="emailSettings">Email settings</button>
        <button id="checkMailBtn" class="button" data-do="checkMail" data-live>Check mail</button>
      </div>
    </header>
    ${
      keepsArchive() &&
      html`<p class="small quiet">
        💻 This computer keeps your family’s archive: an email that you file, finish or delete here stays in
        everyone else’s inbox.
      </p>`
    }
    <div id="inboxToolbar" class="row" data-live></div>
    <div id="inboxBlockedTop" data-live hidden></div>
    <h2 class="unseen">E-mails</h2>
    <div id="inboxFeed" data-live></div>
    <div id="inboxEnd"></div>`;
}

function toolbar(): Html {
  return html`<div class="chips" role="group" aria-label="Which emails?">
      ${CHIPS.map(([filter, label]) => {
        const count = state.inbox.filter(filters[filter]).length;
        const words = html`${label} ${count > 0 && html`<small>${count}</small>`}`;
        return chip('setInboxFilter', filter, words, filter === currentFilter());
      })}
    </div>
    <input
      id="inboxSearch"
      class="field"
      type="search"
      placeholder="Search emails…"
      aria-label="Search emails"
      value="${state.inboxSearch}"
      data-on-input="onInboxSearch"
    />`;
}

/** Once for each e-mail that waits. */
function readAnew(): void {
  const stale = state.inbox.filter((item) => areDatesOld(item) && !_inboxHandled(item));
  if (!stale.length) return;
  for (const item of stale) readDates(item);
  void saveInbox();
}

/** One without a date comes last. */
function sortNewestFirst(): void {
  state.inbox.sort((a, b) => timeOf(b.date) - timeOf(a.date));
}
