// The e-mails that wait for the family, as cards on Today.

import type { InboxItem } from '../../shared/document';
import { timeOf } from '../core/dates';
import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { state } from '../core/state';
import { needsAnalysis } from '../inbox/analysis';
import { isWaiting } from '../inbox/item';

const MOST_CARDS = 5;

export function renderHomeInboxCards(): Html | null {
  // What came in one check stands the wrong way round until the inbox is opened.
  const waiting = state.inbox
    .filter((item) => item.kind === 'email' && isWaiting(item))
    .toSorted((a, b) => timeOf(b.date) - timeOf(a.date));
  if (!waiting.length) return null;
  return html`<section class="needs-you">
    <h2>📬 Needs you (${waiting.length})</h2>
    ${waiting.slice(0, MOST_CARDS).map(cardOf)}
  </section>`;
}

function cardOf(item: InboxItem): Html {
  const { id, from = '', suggestion, attachments, proposals = [] } = item;
  const isRead = call('_emailReadDesk', item) ?? !!item.read;
  const content = suggestion && !suggestion.empty ? suggestion : null;
  const dates = proposals.filter(({ dismissed }) => !dismissed).length;
  // What an earlier version called safe is read anew first.
  const mayGo = content?.safeToDelete && !attachments?.length && !proposals.length && !needsAnalysis(item);
  return html`<article class="card panel" data-key="${id}">
    <div class="words">
      <p class="from">
        ✉️ <b>${call('getContactName', from) ?? (from || 'Unknown')}</b>
        ${!isRead && html`<span class="unread" role="img" aria-label="Unread">●</span>`}
        ${!!dates && html`<span class="tag">📅 ${dates} ${dates > 1 ? 'dates' : 'date'}</span>`}
      </p>
      ${lineOf(item)}
    </div>
    <div class="row">
      <button class="button small" data-do="todayMail" data-deed="openEmailModal" data-id="${id}">
        View
      </button>
      ${
        content &&
        (mayGo
          ? html`<button class="button small" data-do="todayMail" data-deed="safeDeleteEmail" data-id="${id}">
              🗑️ Delete
            </button>`
          : html`<button class="button small" data-do="todayMail" data-deed="quickFile" data-id="${id}">
              📥 File
            </button>`)
      }
    </div>
  </article>`;
}

function lineOf({ suggestion, subject }: InboxItem): Html {
  if (!suggestion) return html`<p class="faint"><span class="spinner"></span> Kinhaven is reading this…</p>`;
  return html`<p>${suggestion.empty ? subject || '(no text)' : suggestion.tldr || subject}</p>`;
}
