// The dates of the open e-mail, a row each. What their buttons do is the inbox's: a row names the e-mail and its place.

import type { InboxItem, Proposal } from '../../../shared/document';
import { _niceDate } from '../../core/dates';
import { html, type Html } from '../../core/markup';
import { onCalendar } from '../entries';
import { asWritten } from '../proposals';
import { dateEditor, dateName, dateRow, waysOntoCalendar } from '../screen/date-row';
import { _rangeLabelDesk } from '../date-words';

export function suggestedDates(item: InboxItem): Html | null {
  const { proposals: dates = [] } = item;
  if (!dates.length) return null;
  const dismissed = dates.filter((date) => date.dismissed).length;
  return html`<section data-key="dates">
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

function rowOf(item: InboxItem, proposal: Proposal, i: number): Html {
  const date = asWritten(proposal);
  const { date: day, time, title, ctx, added } = date;
  const match = added ? null : onCalendar(item, proposal, date);
  const name = title || 'event';
  return dateRow(item, i, {
    hint: ctx,
    words: html`<span>
      <span class="quiet">${day ? _niceDate(day) : '?'}${_rangeLabelDesk(date)} ${time || '8:00am'}</span>
      ${dateName(date, name)}
    </span>`,
    ways:
      !added &&
      html`${ways(name, match?.confidence === 'same')}
      ${
        match?.confidence === 'similar' &&
        html`<small>
          ≈ “${match.event.title}” is already on the calendar that day — Add checks with you first
        </small>`
      }
      ${editorOf(`sugEdit-${item.id}-${i}`, date)}`,
  });
}

function ways(name: string, isOnCalendar: boolean): Html {
  return html`${waysOntoCalendar({
      name,
      isOnCalendar,
      editHint: 'See & tweak exactly what will be saved',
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

function editorOf(name: string, date: Proposal): Html {
  const { ctx, time } = date;
  return dateEditor(
    name,
    { ...date, time: time || '08:00' },
    html`${ctx && html`<small>📄 From the email: “${ctx}”</small>`}
      <small>This is exactly what will be saved — tweak anything before it goes on the calendar:</small>`,
  );
}
