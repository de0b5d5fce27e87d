// One week from Sunday on: the all-day entries above, the hours of each day below.

import { _calStartOfWeek, _to12, _ymdLocal, getTodayStr } from '../../../shared/days';
import type { DayText } from '../../../shared/document';
import { $ } from '../../core/basics';
import { writeDate } from '../../core/dates';
import { html, update, type Html } from '../../core/markup';
import { _calChipHtml, _calEditAttr } from '../chip';
import { _calDoneOn } from '../occurrences';
import { ownerColour } from '../owners';
import { _calCursor, _periodLabel, daysFrom, paintDatePicker, shownByDay } from './cursor';
import { _layoutTimed, _SLOT_PX, CAL_H0, CAL_H1, type TimedItem } from './lanes';
import { _toMin, wholeHour } from './times';

const HOURS = Array.from({ length: CAL_H1 - CAL_H0 }, (_, i) => wholeHour(CAL_H0 + i));
/** Where a week opens, unless something begins earlier. */
const MORNING = 7;
/** Of an entry's words and of the room around them, as in `views.css`. */
const LINE_PX = 14;
const PADDING_PX = 6;

export function renderCalWeek(): void {
  const days = daysFrom(_ymdLocal(_calStartOfWeek(_calCursor)), 7);
  const [first, last] = [days[0], days[6]] as [DayText, DayText];
  const dayAndMonth = { day: 'numeric', month: 'short' } as const;
  _periodLabel(`${writeDate(first, dayAndMonth)} – ${writeDate(last, { ...dayAndMonth, year: 'numeric' })}`);
  paintDatePicker();

  const shown = shownByDay(first, last);
  const allDay = (day: DayText) => (shown.get(day) ?? []).filter(({ time }) => !time);
  const timed = (day: DayText) => (shown.get(day) ?? []).filter(({ time }) => time);
  const isOpening = !$('calWeek');
  update(
    $('calendarCanvas'),
    html`<div id="calWeek" style="--hour: ${_SLOT_PX}px">
      <header>
        <span></span>
        ${days.map((day) => dayHead(day))}
        <small>all-day</small>
        ${days.map(
          (day) =>
            html`<div class="whole-day" data-do="addCalOnDay" data-date="${day}">
              ${allDay(day).map((occurrence) => _calChipHtml(occurrence))}
            </div>`,
        )}
      </header>
      <div class="hours">${HOURS.map((hour) => html`<span>${_to12(hour)}</span>`)}</div>
      ${days.map(
        (day) =>
          html`<div class="day">
            ${HOURS.map(
              (hour) =>
                html`<div class="slot" data-do="addCalOnDay" data-date="${day}" data-time="${hour}"></div>`,
            )}
            ${_layoutTimed(timed(day)).map(block)}
          </div>`,
      )}
    </div>`,
  );
  if (!isOpening) return;
  const starts = days.flatMap(timed).map(({ time }) => Math.floor(_toMin(time ?? '') / 60));
  $('calScroller')?.scrollTo(0, (Math.min(MORNING, ...starts) - CAL_H0) * _SLOT_PX);
}

function dayHead(day: DayText): Html {
  return html`<span class="head-day ${day === getTodayStr() && 'today'}"
    >${writeDate(day, { weekday: 'short', day: 'numeric' })}</span
  >`;
}

function block({ occurrence, top, bottom, col, cols }: TimedItem): Html {
  const { scope, title } = occurrence;
  const share = 100 / cols;
  const across =
    cols > 1
      ? `left: calc(${(col * share).toFixed(3)}% + 2px); width: calc(${share.toFixed(3)}% - 4px)`
      : 'left: 3px; right: 3px';
  // A line that is cut through the middle reads badly.
  const lines = Math.max(1, Math.floor((bottom - top - PADDING_PX) / LINE_PX));
  const fill = scope !== 'private' && `--fill: ${ownerColour(occurrence)}`;
  return html`<div
    class="cal-event ${scope === 'private' && 'private'} ${_calDoneOn(occurrence) && 'done'}"
    style="top: ${top}px; height: ${bottom - top}px; --lines: ${lines}; ${across}; ${fill}"
    title="${title}"
    ${_calEditAttr(occurrence)}
  >
    <span>${title}</span>
  </div>`;
}
