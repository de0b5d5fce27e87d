// The dates of the open e-mail, a row each. What their buttons do is the inbox's: a row names the e-mail and its place.

import type { InboxItem, SuggestionDate } from '../../../shared/document';
import { _calMatchDesk } from '../../calendar/match';
import { _niceDate } from '../../core/dates';
import { html, type Html } from '../../core/markup';
import { dateEditor, waysOntoCalendar } from '../screen/date-row';
import { isForAll, whoseDate } from '../children';

export function suggestedDates(item: InboxItem, dates: readonly SuggestionDate[] = []): Html | null {
  if (!dates.length) return null;
  const dismissed = dates.filter((date) => date.dismissed).length;
  return html`<section>
    <h4>📅 Dates found</h4>
    <div class="mail-dates">${dates.map((date, i) => !date.dismissed && rowOf(item, date, i))}</div>
    ${
      dismissed > 0 &&
      html`<p class="small quiet">
        ${dismissed} ${dismissed === 1 ? 'suggestion' : 'suggestions'} dismissed ·
        <button class="link" data-do="restoreSuggestionDates" data-id="${item.id}">restore</button>
      </p>`
    }
  </section>`;
}

function rowOf(item: InboxItem, date: SuggestionDate, i: number): Html {
  const { id } = item;
  const { date: day, time, title, ctx, relatedChild, added } = date;
  const match = added ? null : _calMatchDesk({ title, date: day, time: time || null }, whoseDate(item, date));
  const name = title || 'event';
  return html`<div
    class="mail-date"
    data-key="date-${i}"
    data-id="${id}"
    data-at="${i}"
    ${ctx && html`title="${ctx}"`}
  >
    <span>
      <span class="quiet">${day ? _niceDate(day) : '?'} ${time || '8:00am'}</span>
      <b>${name}</b>${!isForAll(relatedChild) && ` (${relatedChild})`}
    </span>
    ${added ? html`<span class="good">✓ On calendar</span>` : ways(name, match?.confidence === 'same')}
    ${
      match?.confidence === 'similar' &&
      html`<small>
        ≈ “${match.event.title}” is already on the calendar that day — Add checks with you first
      </small>`
    }
    ${!added && editorOf(`sugEdit-${id}-${i}`, date)}
  </div>`;
}

function ways(name: string, isOnCalendar: boolean): Html {
  return html`${waysOntoCalendar({
      name,
      isOnCalendar,
      edit: 'toggleSugDateEdit',
      editHint: 'See & tweak exactly what will be saved',
      add: 'addSuggestionDateToCalendar',
    })}
    <button
      class="sign"
      data-do="dismissSuggestionDate"
      title="Not needed — removes only this suggestion; the email and other dates stay"
      aria-label="Not needed: ${name}"
    >
      ✕
    </button>`;
}

function editorOf(name: string, date: SuggestionDate): Html {
  const { ctx, time } = date;
  return dateEditor(
    name,
    { ...date, time: time || '08:00' },
    {
      save: 'saveSuggestionDate',
      above: html`${ctx && html`<small>📄 From the email: “${ctx}”</small>`}
        <small>This is exactly what will be saved — tweak anything before it goes on the calendar:</small>`,
    },
  );
}
