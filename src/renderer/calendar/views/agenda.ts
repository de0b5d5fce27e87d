// The agenda: one row for each entry, two months either side of the cursor.

import { _calAddDaysStr, _ymdLocal, fmtDate, getTodayStr } from '../../../shared/days';
import { $, kidById } from '../../core/basics';
import { writeDate } from '../../core/dates';
import { html, lines, update, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { birthdayCalendarEvents } from '../../people/birthdays';
import { _calCkHtml, _calEditAttr, openerAttr } from '../chip';
import { holidayCalendarEvents } from '../holidays';
import { recurringLabel } from '../labels';
import { _calDoneOn, isStored, occurrencesOf, type Occurrence } from '../occurrences';
import { _calWhoFilter, _calWhoVisible, calWhoLabel } from '../owners';
import { _calCursor, cursorDay, daysFrom, midnightOf } from './cursor';

const REACH = 60;

/** The day around which the drawn rows lie, and whose they are. */
let drawnFor = '';

export function renderCalAgenda(): void {
  const list = $('calendarList');
  if (!list) return;
  const from = new Date(_calCursor);
  const to = new Date(_calCursor);
  from.setDate(from.getDate() - REACH);
  to.setDate(to.getDate() + REACH);

  const entries = entriesBetween(from, to);
  const shown = entries.filter((entry) => {
    const at = midnightOf(entry.date).getTime();
    return at >= from.getTime() && at <= to.getTime() && _calWhoVisible(entry);
  });
  const isEmpty = !entries.length && !state.calendar.events.length;
  const isOpening = !list.childElementCount || drawnFor !== `${cursorDay()} ${_calWhoFilter}`;
  drawnFor = `${cursorDay()} ${_calWhoFilter}`;
  const ahead = shown.findIndex(({ date }) => date >= cursorDay());
  update(list, isEmpty ? nothingYet() : html`${shown.map(row)}`);
  if (!isOpening) return;
  const next = list.children[ahead] as HTMLElement | undefined;
  $('calScroller')?.scrollTo(0, isEmpty ? 0 : (next?.offsetTop ?? list.offsetHeight));
}

/** By day alone: within one the stored events come first, as they are stored, then birthdays, then holidays. */
function entriesBetween(from: Date, to: Date): Occurrence[] {
  const [first, last] = [_ymdLocal(from), _ymdLocal(to)];
  const entries = [
    ...state.calendar.events.flatMap((event) =>
      event.recurring && event.date ? occurrencesOf(event, first, last) : [event as Occurrence],
    ),
    ...birthdayCalendarEvents(),
    ...holidayCalendarEvents(first, last),
  ];
  const day = ({ date }: Occurrence): string => date ?? '';
  return entries.toSorted((a, b) => (day(a) < day(b) ? -1 : day(a) > day(b) ? 1 : 0));
}

function row(entry: Occurrence): Html {
  const { id, date, time, title, notes, scope, source, recurring } = entry;
  const stored = isStored(entry);
  const isDone = _calDoneOn(entry);
  const details = [
    `${fmtDate(date)}${time ? ` at ${time}` : ''}${recurring ? ` (${recurringLabel(entry)})` : ''}`,
    kidById(entry.kidId)?.name,
    calWhoLabel(entry),
  ];
  return html`<article class="cal-row ${isDone && 'done'}" data-key="${id}" ${_calEditAttr(entry, true)}>
    <div>
      <h3>
        ${_calCkHtml(entry)}<span ${openerAttr(entry)}>${title}</span>
        ${scope === 'private' && html`<span title="Private to this computer">🔒</span>`}
        ${source === 'phone' && html`<span title="Added from your phone">📱</span>`}
      </h3>
      <p>${details.filter(Boolean).join(' · ')}</p>
      ${notes && html`<p class="notes">${lines(notes)}</p>`}
    </div>
    ${
      stored &&
      !recurring &&
      !isDone &&
      html`<button
        class="button small"
        data-do="openBumpChooser"
        data-id="${id}"
        title="Move it to a new day"
      >
        ⤵ Bump
      </button>`
    }
    ${
      stored &&
      !entry._isRecurringInstance &&
      html`<button class="button small bad" data-do="deleteCalRow" data-id="${id}">Delete</button>`
    }
  </article>`;
}

function nothingYet(): Html {
  const today = getTodayStr();
  return html`<div class="cal-empty">
    <p>No calendar events yet. School dates, appointments, and birthdays will show here.</p>
    ${daysFrom(_calAddDaysStr(cursorDay(), -3), 7).map(
      (day) =>
        html`<div class="cal-empty-day ${day === today && 'today'}">
          <b>${writeDate(day, { weekday: 'short' })}</b>
          <small>${writeDate(day, { day: 'numeric', month: 'short' })}</small>
          <span>${day === today ? '← Today' : 'Add an event'}</span>
        </div>`,
    )}
    <p class="card panel tip">
      <span>📅</span>
      <span
        ><strong>Tip:</strong> Add recurring school dates (like "Monday & Thursday at 9am") using the
        <strong>"+ Add event"</strong> button. They'll repeat automatically and show up in your daily
        briefing.</span
      >
    </p>
  </div>`;
}
