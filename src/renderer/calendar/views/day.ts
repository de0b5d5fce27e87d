// One day as the day feed draws it.

import { _to12, getTodayStr } from '../../../shared/days';
import type { DayText } from '../../../shared/document';
import { writeDate } from '../../core/dates';
import { html, type Html } from '../../core/markup';
import { _calChipHtml } from '../chip';
import { _calDoneOn, type Occurrence } from '../occurrences';
import { childName, ownerColour } from '../owners';
import { wholeHour } from './times';
import { layOutTimetable, type Block, type HourRow } from './timetable';

export function dayContent(day: DayText, occurrences: readonly Occurrence[]): Html {
  const allDay = occurrences.filter(({ time }) => !time);
  const timed = occurrences.filter(({ time }) => time);
  const isToday = day === getTodayStr();
  return html`<button
      class="day-head ${isToday && 'today'}"
      data-do="addCalOnDay"
      data-date="${day}"
      title="Add something on this day"
    >
      <b>${writeDate(day, { weekday: 'short', day: 'numeric' })}</b>
      <span>${writeDate(day, { month: 'short' })}</span>
      ${isToday && html`<span class="badge">TODAY</span>`}
      <i>＋</i>
    </button>
    ${
      allDay.length > 0 &&
      html`<div class="whole-day">${allDay.map((occurrence) => _calChipHtml(occurrence, true))}</div>`
    }
    ${timed.length > 0 && timetable(day, timed)}
    ${
      !occurrences.length &&
      html`<button class="free" data-do="addCalOnDay" data-date="${day}">✨ Free</button>`
    }`;
}

/** The rows of a timetable; a click on one begins an event at its hour. */
export function hourRows(day: DayText, rows: readonly HourRow[]): Html {
  return html`${rows.map(({ hour, top, height }) => {
    const time = wholeHour(hour);
    return html`<div
      class="hour"
      data-do="addCalOnDay"
      data-date="${day}"
      data-time="${time}"
      data-hour="${hour}"
      style="top: ${top}px; height: ${height}px"
    >
      ${_to12(time)}
    </div>`;
  })}`;
}

function timetable(day: DayText, timed: readonly Occurrence[]): Html {
  const { rows, blocks, height } = layOutTimetable(timed);
  return html`<div class="cal-timetable" style="height: ${height}px">
    ${hourRows(day, rows)} ${blocks.map(block)}
  </div>`;
}

function block({ occurrence, top, height, lines }: Block): Html {
  const { id, time, timeEnd, title, scope, recurring } = occurrence;
  const isPrivate = scope === 'private';
  // A night shift ends the next morning.
  const end = timeEnd && timeEnd !== time && `–${_to12(timeEnd)}`;
  const child = childName(occurrence);
  return html`<div
    class="cal-block ${isPrivate && 'private'} ${_calDoneOn(occurrence) && 'done'} ${!recurring && 'moves'}"
    style="top: ${top}px; height: ${height}px; --lines: ${lines}; --edge: ${ownerColour(occurrence)}"
    title="${recurring ? title : 'Drag to move'}"
    data-key="${id}"
    data-do="openCalBlock"
    data-event-id="${id}"
    role="button"
    tabindex="0"
  >
    <time>${isPrivate && '🔒 '}${_to12(time)}${end}${child && ` · ${child}`}</time>
    <b>${title}</b>
  </div>`;
}
