// Six weeks, beginning with the one in which the month begins.

import { _calStartOfWeek, _ymdLocal, dayParts, fmtDate, getTodayStr } from '../../../shared/days';
import type { DayText } from '../../../shared/document';
import { $ } from '../../core/basics';
import { writeDate } from '../../core/dates';
import { html, update, type Html } from '../../core/markup';
import { _calChipHtml } from '../chip';
import { WD_SHORT } from '../labels';
import type { Occurrence } from '../occurrences';
import { _calCursor, _periodLabel, cursorDay, daysFrom, paintDatePicker, shownByDay } from './cursor';

const CELLS = 42;
const MOST_CHIPS = 3;

export function renderCalMonth(): void {
  _periodLabel(writeDate(_calCursor, { month: 'long', year: 'numeric' }));
  paintDatePicker();
  const month = cursorDay().slice(0, 7);
  const begin = _calStartOfWeek(new Date(_calCursor.getFullYear(), _calCursor.getMonth(), 1));
  const days = daysFrom(_ymdLocal(begin), CELLS);
  const shown = shownByDay(days[0] as DayText, days.at(-1) as DayText);
  const isOpening = !$('calMonth');
  update(
    $('calendarCanvas'),
    html`<div id="calMonth">
      ${WD_SHORT.map((name) => html`<span class="label">${name}</span>`)}
      ${days.map((day) => cell(day, shown.get(day) ?? [], !day.startsWith(month)))}
    </div>`,
  );
  if (!isOpening) return;
  $('calScroller')?.scrollTo(0, 0);
  showCursorDay();
}

/** In a small window the month's last weeks lie below its first ones, and today may be among them. */
export function showCursorDay(): void {
  const day = document.querySelector(`#calMonth .cell[data-date="${cursorDay()}"]`);
  day?.scrollIntoView({ block: 'nearest' });
}

function cell(day: DayText, occurrences: Occurrence[], isOutside: boolean): Html {
  const more = occurrences.length - MOST_CHIPS;
  return html`<div
    class="cell ${isOutside && 'outside'} ${day === getTodayStr() && 'today'}"
    data-do="calOpenDay"
    data-date="${day}"
    title="Open this day"
  >
    <button class="number" data-do="calOpenDay" data-date="${day}" aria-label="${fmtDate(day)}">
      ${dayParts(day).date}
    </button>
    ${occurrences.slice(0, MOST_CHIPS).map((occurrence) => _calChipHtml(occurrence))}
    ${more > 0 && html`<button class="more" data-do="calJumpToDate" data-date="${day}">+${more} more</button>`}
  </div>`;
}
