// The calendar's frame: its head, the switcher, the ways through time, and the box in which the chosen view draws.

import type { DayText } from '../../../shared/document';
import { daysInMonth } from '../../../shared/recur';
import { $ } from '../../core/basics';
import { dateField } from '../../core/forms/date-field';
import { html, render } from '../../core/markup';
import { _paintWhoNames } from '../owners';
import { renderCalAgenda } from './agenda';
import {
  _calCursor,
  _calView,
  _periodLabel,
  chooseView,
  cursorDay,
  followToday,
  midnightOf,
  moveCursor,
  takeDayAnchor,
  type CalView,
} from './cursor';
import { _calFeedGoTo, renderCalDay } from './feed';
import { renderCalMonth, showCursorDay } from './month';
import './views.css';
import { renderCalWeek } from './week';

const VIEWS: readonly (readonly [CalView, string])[] = [
  ['month', 'Month'],
  ['week', 'Week'],
  ['day', 'Day'],
  ['agenda', 'Agenda'],
];

/** Draws the current view around the cursor. */
export function renderCalendar(): void {
  const section = $('view-calendar');
  if (section && !$('calScroller')) open(section);
  _paintWhoNames();
  followToday();
  for (const button of $('calViews')?.querySelectorAll('button') ?? []) {
    const on = button.dataset['key'] === _calView;
    button.classList.toggle('on', on);
    button.setAttribute('aria-pressed', String(on));
  }
  const [canvas, list] = [$('calendarCanvas'), $('calendarList')];
  if (!canvas || !list) return;
  const isAgenda = _calView === 'agenda';
  canvas.hidden = isAgenda;
  list.hidden = !isAgenda;
  (isAgenda ? canvas : list).replaceChildren();
  if (isAgenda) {
    _periodLabel('Agenda');
    renderCalAgenda();
  } else if (_calView === 'month') renderCalMonth();
  else if (_calView === 'week') renderCalWeek();
  else renderCalDay(takeDayAnchor());
}

/** Entering the day feed, also from itself, opens it anew on the cursor's day. */
export function setCalView(view: CalView): void {
  chooseView(view);
  renderCalendar();
}

export function calNavPrev(): void {
  step(-1);
}

export function calNavNext(): void {
  step(1);
}

export function calendarToday(): void {
  moveCursor(new Date());
  follow();
  showCursorDay();
}

/** Shows a day: in the week view its week, otherwise the day itself. */
export function calJumpToDate(day: DayText): void {
  const midnight = midnightOf(day);
  if (Number.isNaN(midnight.getTime())) return;
  moveCursor(midnight);
  if (_calView === 'day' || _calView === 'week') follow();
  else setCalView('day');
}

export function calOpenDay(day: DayText): void {
  moveCursor(midnightOf(day));
  setCalView('day');
}

function step(by: 1 | -1): void {
  const to = new Date(_calCursor);
  if (_calView === 'day') to.setDate(to.getDate() + by);
  else if (_calView === 'week') to.setDate(to.getDate() + 7 * by);
  else {
    const date = to.getDate();
    to.setDate(1);
    to.setMonth(to.getMonth() + by);
    to.setDate(Math.min(date, daysInMonth(to.getFullYear(), to.getMonth())));
  }
  moveCursor(to);
  follow();
}

/** The feed keeps its days and only scrolls; the other views are drawn for the cursor. */
function follow(): void {
  if (_calView === 'day') _calFeedGoTo(cursorDay());
  else renderCalendar();
}

function open(section: HTMLElement): void {
  render(
    section,
    html`<header class="head">
        <div>
          <h1>Calendar</h1>
          <p>your family's week, at a glance</p>
        </div>
        <div class="go">
          <input
            id="calSearchInput"
            class="field"
            type="search"
            placeholder="🔍 Search events…"
            aria-label="Search events"
            data-on-input="calSearch"
          />
          <button class="button gold" data-do="addCalendarEventUI">+ Add event</button>
        </div>
      </header>
      <div class="cal-bar">
        <div id="calViews" class="segments" role="group" aria-label="View">
          ${VIEWS.map(([view, name]) => html`<button data-do="setCalView" data-key="${view}">${name}</button>`)}
        </div>
        <div
          id="calWhoViews"
          class="chips"
          role="group"
          title="Whose events to show"
          aria-label="Whose events to show"
        ></div>
      </div>
      <div class="cal-bar">
        <div class="cal-steps">
          <button class="sign" data-do="calNavPrev" title="Previous" aria-label="Previous">‹</button>
          <button class="button small" data-do="calendarToday">Today</button>
          <button class="sign" data-do="calNavNext" title="Next" aria-label="Next">›</button>
        </div>
        <h2 id="calPeriodLabel" aria-live="polite"></h2>
        ${dateField(
          { id: 'calendarDatePicker' },
          html`min="1900-01-01" title="Jump to date" aria-label="Jump to date" data-on-change="pickCalDate"`,
        )}
      </div>
      <div id="calSearchResults" class="card" hidden></div>
      <div id="calScroller">
        <div id="calendarCanvas"></div>
        <div id="calendarList" hidden></div>
      </div>`,
  );
}
