// The day view: one feed of days that opens on one of them and grows as it is scrolled, forward by itself, backward once
// earlier days were asked for.

import { _calAddDaysStr, getTodayStr, numberOfDay } from '../../../shared/days';
import type { DayText } from '../../../shared/document';
import { $, PAGE_ZOOM } from '../../core/basics';
import { writeDate } from '../../core/dates';
import { html, render, update, type Html } from '../../core/markup';
import {
  _calView,
  _periodLabel,
  cursorDay,
  daysFrom,
  midnightOf,
  paintDatePicker,
  shownByDay,
} from './cursor';
import { dayContent } from './day';
import { _dvWireDrag, oweDrawing } from './drag';

const FIRST_DAYS = 29;
const DAYS_DOWN = 14;
const DAYS_UP = 7;
/** The feed ends so many days before and after today. */
const REACH = 370;
/** Layout pixels from an edge at which the feed grows there. */
const NEAR_BOTTOM = 700;
const NEAR_TOP = 450;
/** The label names the month of the first day that reaches below this height of the window. */
const LABEL_LINE = 140;
/** The calendar answers no more days of one daily event at a time. */
const MOST_DAYS = 800;

let _calFeedStart: DayText | null = null;
let _calFeedEnd: DayText = '';
let _calFeedPastOpen = false;

/** Opens the feed on a day; without one, draws the days that it holds again where they are. */
export function renderCalDay(anchor: DayText | null = null): void {
  const [box, canvas] = [$('calScroller'), $('calendarCanvas')];
  if (!box || !canvas) return;
  followScrolling(box);
  _dvWireDrag(redraw);
  if (oweDrawing(anchor)) return;
  paintDatePicker();
  if (anchor || !_calFeedStart) openFeed(box, canvas, anchor ?? cursorDay());
  else drawAgain(box, canvas, _calFeedStart);
}

/** Scrolls to a day that the feed holds, and opens the feed anew on any other. */
export function _calFeedGoTo(day: DayText): void {
  const [box, section] = [$('calScroller'), feedSection(day)];
  if (!box || !section) return renderCalDay(day);
  paintDatePicker();
  glideTo(box, section.offsetTop);
  setTimeout(nameMonth, 350);
}

export function calFeedEarlier(): void {
  const box = $('calScroller');
  if (!box) return;
  _calFeedPastOpen = true;
  prependWeek(box);
  nameMonth();
}

/** What a drag had put off, or left behind; by then another view may be showing. */
function redraw(anchor: DayText | null): void {
  if (_calView === 'day') renderCalDay(anchor);
}

function openFeed(box: HTMLElement, canvas: HTMLElement, anchor: DayText): void {
  _calFeedStart = anchor;
  _calFeedEnd = _calAddDaysStr(anchor, FIRST_DAYS - 1);
  _calFeedPastOpen = false;
  gliding = false;
  drawShell(canvas);
  insertDays('beforeend', _calFeedStart, _calFeedEnd);
  box.scrollTo(0, 0);
  requestAnimationFrame(nameMonth);
}

/** The day at the top of the box stays there, whatever came or went above it. */
function drawAgain(box: HTMLElement, canvas: HTMLElement, start: DayText): void {
  const position = box.scrollTop;
  if (!$('calFeed')) {
    drawShell(canvas);
    insertDays('beforeend', start, _calFeedEnd);
  }
  const all = sections();
  const first = all.find((day) => day.offsetTop + day.offsetHeight > position);
  const before = first?.offsetTop ?? 0;
  contents(start, _calFeedEnd).forEach(({ content }, i) => redrawDay(all[i] as Element, content));
  const moved = (first?.offsetTop ?? 0) - before;
  // Set only when it must be: it would end a smooth scroll on its way.
  if (moved || Math.abs(box.scrollTop - position) >= 1) box.scrollTop = position + moved;
  nameMonth();
}

function drawShell(canvas: HTMLElement): void {
  render(
    canvas,
    html`<div id="calDays">
      <button class="button bare small" data-do="calFeedEarlier" title="Scroll further back">
        ⌃ Show earlier days
      </button>
      <div id="calFeed"></div>
    </div>`,
  );
}

/** What each day was last drawn with: a feed of a whole year is drawn again as fast as one week. */
const lastMarkup = new WeakMap<Element, string>();

function redrawDay(section: Element, content: Html): void {
  if (lastMarkup.get(section) === content.markup) return;
  lastMarkup.set(section, content.markup);
  update(section, content);
}

function insertDays(where: 'afterbegin' | 'beforeend', first: DayText, last: DayText): void {
  const added = contents(first, last);
  const markup = added.map(
    ({ day, content }) => html`<section class="cal-day" data-date="${day}">${content}</section>`,
  );
  $('calFeed')?.insertAdjacentHTML(where, markup.join(''));
  const placed = where === 'afterbegin' ? sections() : sections().slice(-added.length);
  added.forEach(({ content }, i) => lastMarkup.set(placed[i] as Element, content.markup));
}

function contents(first: DayText, last: DayText): { day: DayText; content: Html }[] {
  const count = numberOfDay(last) - numberOfDay(first) + 1;
  const found = [];
  for (let done = 0; done < count; done += MOST_DAYS) {
    const part = daysFrom(_calAddDaysStr(first, done), Math.min(MOST_DAYS, count - done));
    const shown = shownByDay(part[0] as DayText, part.at(-1) as DayText);
    for (const day of part) found.push({ day, content: dayContent(day, shown.get(day) ?? []) });
  }
  return found;
}

let followed: HTMLElement | null = null;
let lastPosition = 0;
let pendingFrame = 0;
/** On its way to a day. Earlier days that arrived meanwhile would end the way before its goal. */
let gliding = false;

function followScrolling(box: HTMLElement): void {
  if (followed === box) return;
  followed = box;
  const listen = (): void => {
    if (_calView !== 'day' || !$('calFeed')) return;
    const up = box.scrollTop < lastPosition;
    lastPosition = box.scrollTop;
    pendingFrame ||= requestAnimationFrame(() => {
      pendingFrame = 0;
      if (_calView !== 'day' || !$('calFeed')) return;
      grow(box, up);
      nameMonth();
    });
  };
  box.addEventListener('scroll', listen, { passive: true });
  box.addEventListener('scrollend', () => (gliding = false));
}

function grow(box: HTMLElement, up: boolean): void {
  if (up) {
    if (_calFeedPastOpen && !gliding && box.scrollTop < NEAR_TOP) prependWeek(box);
    return;
  }
  const left = box.scrollHeight - box.clientHeight - box.scrollTop;
  if (left > NEAR_BOTTOM || _calFeedEnd >= _calAddDaysStr(getTodayStr(), REACH)) return;
  const end = _calAddDaysStr(_calFeedEnd, DAYS_DOWN);
  insertDays('beforeend', _calAddDaysStr(_calFeedEnd, 1), end);
  _calFeedEnd = end;
}

/** What was on screen stays where it was. */
function prependWeek(box: HTMLElement): void {
  const feed = $('calFeed');
  if (!feed || !_calFeedStart || _calFeedStart <= _calAddDaysStr(getTodayStr(), -REACH)) return;
  const start = _calAddDaysStr(_calFeedStart, -DAYS_UP);
  const height = (): number => feed.getBoundingClientRect().height / PAGE_ZOOM;
  const before = height();
  insertDays('afterbegin', start, _calAddDaysStr(_calFeedStart, -1));
  _calFeedStart = start;
  box.scrollTop += height() - before;
}

function glideTo(box: HTMLElement, top: number): void {
  const to = Math.min(top, box.scrollHeight - box.clientHeight);
  if (Math.abs(to - box.scrollTop) < 1) return;
  gliding = true;
  const calm = matchMedia('(prefers-reduced-motion: reduce)').matches;
  box.scrollTo({ top: to, behavior: calm ? 'instant' : 'smooth' });
}

/** The period label follows the days in sight. */
function nameMonth(): void {
  const box = $('calScroller');
  if (!box || _calView !== 'day') return;
  // A day that only just touches the top of the box isn't in sight.
  const line = Math.max(LABEL_LINE * PAGE_ZOOM, box.getBoundingClientRect().top + 8);
  const all = sections();
  const day = all.find((each) => each.getBoundingClientRect().bottom > line) ?? all.at(-1);
  if (day) _periodLabel(writeDate(midnightOf(day.dataset['date'] ?? ''), { month: 'long', year: 'numeric' }));
}

function sections(): HTMLElement[] {
  return [...($('calFeed')?.children ?? [])] as HTMLElement[];
}

function feedSection(day: DayText): HTMLElement | undefined {
  return sections().find((section) => section.dataset['date'] === day);
}
