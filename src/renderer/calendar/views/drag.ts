// Moves a timed one-off event of the day feed with the mouse, to another time or another day. While a drag lasts it owns
// the feed: drawings that others ask for wait until it ends, so that the block under the pointer is never replaced.

import { _to12, fmtDate } from '../../../shared/days';
import type { DayText, TimeText } from '../../../shared/document';
import { $, PAGE_ZOOM, toast } from '../../core/basics';
import { writeDate } from '../../core/dates';
import { html, render } from '../../core/markup';
import { saidHere } from '../../sharing/stays-here';
import { _calEventById } from '../occurrences';
import { changeCalEvent, shareCalEvent } from '../store';
import { _calView, midnightOf, moveCursor } from './cursor';
import { hourRows } from './day';
import { _addMin, _toMin } from './times';
import { _FEED_PX, emptyHours } from './timetable';

export const EVENT_GONE = 'That event isn’t there any more — it may have been deleted on another device';

/** Hours of the timetable that a day without one unfolds. */
const _DV_FREE_H0 = 6;
const _DV_FREE_H1 = 18;
const LIFT_DISTANCE = 4;
const SNAP = 15;
const EDGE = 90;
const TICK = 40;
const DWELL = 260;
const CLICK_SWALLOW = 400;

interface Slot {
  date: DayText;
  time: TimeText;
}

/** Positions are in drawn pixels, as the pointer gives them. */
interface Drag {
  readonly block: HTMLElement;
  readonly id: string;
  readonly title: string;
  readonly from: Slot;
  /** Minutes from start to end; 0 for an event without an end, less for one that ends on the next day. */
  readonly duration: number;
  readonly pointerId: number;
  x: number;
  y: number;
  /** Once the pointer has moved far enough. */
  lifted: Lifted | null;
}

interface Lifted {
  readonly ghost: HTMLElement;
  /** From the ghost's left and top edges to the pointer. */
  readonly gdx: number;
  readonly gdy: number;
  readonly ticking: ReturnType<typeof setInterval>;
  target: Slot;
  hovered: DayText | null;
  unfolding: ReturnType<typeof setTimeout> | undefined;
}

type Redraw = (anchor: DayText | null) => void;

let _dvDrag: Drag | null = null;
let _dvRerenderOwed: { anchor: DayText | null } | null = null;
let redrawFeed: Redraw | null = null;
/** The release of a drag ends in a click that must not open anything. */
export let _dvDropped = false;

export function _dvWireDrag(redraw: Redraw): void {
  if (redrawFeed) return;
  redrawFeed = redraw;
  document.addEventListener('pointerdown', press);
  document.addEventListener('pointermove', move);
  // Before any other handler: a drag also ends over the sidebar or a message.
  document.addEventListener('pointerup', release, true);
  document.addEventListener('pointercancel', _dvCleanup, true);
  document.addEventListener('visibilitychange', () => document.hidden && _dvCleanup());
  window.addEventListener('blur', _dvCleanup);
}

/** Puts a drawing of the feed off while a drag lasts; false when there is none. */
export function oweDrawing(anchor: DayText | null): boolean {
  if (_dvDrag) _dvRerenderOwed = { anchor };
  return !!_dvDrag;
}

function press(event: PointerEvent): void {
  if (_dvDrag || event.button !== 0 || !event.isPrimary || _calView !== 'day') return;
  const block = (event.target as Element).closest<HTMLElement>('#calendarCanvas .cal-block');
  const stored = _calEventById(block?.dataset['eventId'] ?? '');
  if (!block || !stored?.date || !stored.time || stored.recurring) return;
  const { date, time, timeEnd, title = '' } = stored;
  _dvDrag = {
    block,
    id: stored.id,
    title,
    from: { date, time: _addMin(time, 0) },
    duration: timeEnd ? _toMin(timeEnd) - _toMin(time) : 0,
    pointerId: event.pointerId,
    x: event.clientX,
    y: event.clientY,
    lifted: null,
  };
}

function move(event: PointerEvent): void {
  const drag = _dvDrag;
  if (!drag || event.pointerId !== drag.pointerId) return;
  const { clientX: x, clientY: y } = event;
  if (!drag.lifted) {
    if (Math.max(Math.abs(x - drag.x), Math.abs(y - drag.y)) <= LIFT_DISTANCE) return;
    if (!drag.block.isConnected) return _dvCleanup();
    drag.lifted = _dvLift(drag);
  }
  event.preventDefault();
  drag.x = x;
  drag.y = y;
  _dvMove(drag, drag.lifted);
}

function release(event: PointerEvent): void {
  const drag = _dvDrag;
  if (!drag || event.pointerId !== drag.pointerId) return;
  if (drag.lifted) void _dvDrop(drag, drag.lifted);
  else _dvCleanup();
}

function _dvLift(drag: Drag): Lifted {
  const { left, top, width } = drag.block.getBoundingClientRect();
  const ghost = document.createElement('div');
  ghost.className = 'cal-ghost';
  ghost.style.width = `${Math.max(150, width / PAGE_ZOOM)}px`;
  render(ghost, html`<time></time><b>${drag.title}</b>`);
  document.body.append(ghost);
  document.body.classList.add('cal-dragging');
  drag.block.classList.add('lifted');
  const gdy = Math.min(56, Math.max(10, drag.y - top));
  putGhost(ghost, left, drag.y - gdy);
  return {
    ghost,
    gdx: Math.max(75, width / 2),
    gdy,
    ticking: setInterval(() => tick(drag), TICK),
    target: drag.from,
    hovered: null,
    unfolding: undefined,
  };
}

/** The ghost's top edge is the time that a drop would choose. */
function _dvMove(drag: Drag, lifted: Lifted): void {
  const edge = drag.y - lifted.gdy;
  putGhost(lifted.ghost, drag.x - lifted.gdx, edge);
  const below = document.elementFromPoint(drag.x, Math.max(0, edge + 4));
  const day = below?.closest<HTMLElement>('.cal-day');
  const date = day?.dataset['date'];
  if (day && date) {
    const table = below?.closest<HTMLElement>('.cal-timetable');
    lifted.target = { date, time: table ? timeAt(table, edge) : drag.from.time };
    if (date !== lifted.hovered) {
      lifted.hovered = date;
      clearTimeout(lifted.unfolding);
      if (day.querySelector('.cal-timetable')) _dvCollapseTemp(date, drag.y);
      else lifted.unfolding = setTimeout(() => unfoldUnder(drag, lifted, day), DWELL);
    }
  }
  const { target } = lifted;
  const words = writeDate(target.date, { weekday: 'short', day: 'numeric', month: 'short' });
  lifted.ghost.querySelector('time')!.textContent = `${words} · ${_to12(target.time)}`;
}

/** Measured on the drawn hours: they differ in height. */
function timeAt(table: HTMLElement, edge: number): TimeText {
  const rows = [...table.querySelectorAll<HTMLElement>('.hour')];
  const row = rows.find((each) => each.getBoundingClientRect().bottom > edge) ?? rows.at(-1);
  if (!row) return '00:00';
  const { top, height } = row.getBoundingClientRect();
  const part = Math.min(1, Math.max(0, (edge - top) / Math.max(1, height)));
  const minutes = Number(row.dataset['hour']) * 60 + part * 60;
  return _addMin('00:00', Math.min(24 * 60 - SNAP, Math.round(minutes / SNAP) * SNAP));
}

/** Scrolls near the edges of the box. The target follows what moves under a pointer that stands still. */
function tick(drag: Drag): void {
  const { lifted } = drag;
  const box = $('calScroller');
  if (!lifted || !box || drag !== _dvDrag) return;
  // A drawing that nobody could put off replaced it.
  if (!drag.block.isConnected) {
    _dvCleanup();
    toast('That drag was interrupted — try again');
    return;
  }
  const { top, bottom } = box.getBoundingClientRect();
  const above = top + EDGE - drag.y;
  const below = drag.y - (bottom - EDGE);
  const speed = Math.min(26, Math.max(7, Math.max(above, below) / 5));
  const before = box.scrollTop;
  if (above > 0) box.scrollTop -= speed;
  else if (below > 0) box.scrollTop += speed;
  // The pointer rests on no day while days pass under it.
  if (box.scrollTop !== before) lifted.hovered = null;
  _dvMove(drag, lifted);
}

function unfoldUnder(drag: Drag, lifted: Lifted, day: HTMLElement): void {
  if (drag !== _dvDrag) return;
  _dvExpandFree(day, drag.y);
  _dvMove(drag, lifted);
}

/** Gives a day without timed events the hours to drop into. Only one such day is unfolded at a time. */
function _dvExpandFree(day: HTMLElement, pointerY: number): void {
  const date = day.dataset['date'] ?? '';
  if (!day.isConnected || day.querySelector('.cal-timetable')) return;
  _dvCollapseTemp(date, pointerY);
  const free = day.querySelector<HTMLElement>('.free');
  if (free) free.hidden = true;
  const table = document.createElement('div');
  table.className = 'cal-timetable unfolded';
  table.style.height = `${(_DV_FREE_H1 - _DV_FREE_H0) * _FEED_PX}px`;
  render(table, hourRows(date, emptyHours(_DV_FREE_H0, _DV_FREE_H1)));
  day.append(table);
}

/** Folds what was unfolded, but on one day. What folds above the pointer must not pull the feed from under it. */
function _dvCollapseTemp(except: DayText | null, pointerY: number): void {
  for (const table of document.querySelectorAll<HTMLElement>('.cal-timetable.unfolded')) {
    const day = table.closest<HTMLElement>('.cal-day');
    if (!day || day.dataset['date'] === except) continue;
    const isAbove = table.getBoundingClientRect().bottom < pointerY;
    const height = day.offsetHeight;
    table.remove();
    const free = day.querySelector<HTMLElement>('.free');
    if (free) free.hidden = false;
    const box = $('calScroller');
    if (isAbove && box) box.scrollTop -= Math.max(0, height - day.offsetHeight);
  }
}

async function _dvDrop(drag: Drag, { target }: Lifted): Promise<void> {
  const { block, id, from, duration } = drag;
  putDown(drag);
  _dvDropped = true;
  setTimeout(() => (_dvDropped = false), CLICK_SWALLOW);
  if (target.date === from.date && target.time === from.time) return leaveInPlace(block);
  if (!_calEventById(id)) {
    leaveInPlace(block);
    toast(EVENT_GONE);
    return;
  }

  block.classList.add('dropped');
  const { date, time } = target;
  const timeEnd = endAfter(time, duration);
  const event = await changeCalEvent(id, ({ recurring }) => (recurring ? null : { date, time, timeEnd }));
  if (event) moveCursor(midnightOf(date));
  _dvRerenderOwed = null;
  _dvCollapseTemp(null, 0);
  block.classList.remove('lifted', 'dropped');
  redrawFeed?.(null);
  if (!event) return;
  document
    .querySelector(`#calFeed [data-event-id="${CSS.escape(id)}"]`)
    ?.scrollIntoView({ block: 'nearest' });
  shareCalEvent(event);
  toast(saidHere(`✋ Moved to ${fmtDate(date)} · ${_to12(time)}`), { sync: event.scope !== 'private' });
}

/** What ends on its own day goes on doing so, and a night shift on the next one. */
function endAfter(time: TimeText, duration: number): TimeText | null {
  if (duration >= 0) return duration ? _addMin(time, duration) : null;
  return _addMin('00:00', (_toMin(time) + duration + 24 * 60) % (24 * 60));
}

/** Ends a press or a drag without a change. */
function _dvCleanup(): void {
  const drag = _dvDrag;
  if (!drag) return;
  putDown(drag);
  leaveInPlace(drag.block);
}

function putDown({ lifted }: Drag): void {
  _dvDrag = null;
  if (!lifted) return;
  clearInterval(lifted.ticking);
  clearTimeout(lifted.unfolding);
  lifted.ghost.remove();
  document.body.classList.remove('cal-dragging');
}

function leaveInPlace(block: HTMLElement): void {
  _dvCollapseTemp(null, 0);
  block.classList.remove('lifted');
  _dvFlushRerender();
}

function _dvFlushRerender(): void {
  const owed = _dvRerenderOwed;
  _dvRerenderOwed = null;
  if (owed) redrawFeed?.(owed.anchor);
}

function putGhost(ghost: HTMLElement, x: number, y: number): void {
  ghost.style.left = `${x / PAGE_ZOOM}px`;
  ghost.style.top = `${y / PAGE_ZOOM}px`;
}
