// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import { calendar } from '../index';
import { calendarViews } from './index';
import { calendarToday, renderCalendar, setCalView } from './view';

calendar();
calendarViews();

const MOVED = '2026-01-15';
let diskTakes: boolean;
const block = () => document.querySelector<HTMLElement>('[data-event-id="dentist"]')!;
const blockDay = () => block()?.closest<HTMLElement>('.cal-day')?.dataset['date'];
const toasted = () => document.getElementById('toast')!.textContent;

/** This test's page has no layout: the pointer is over the heading of a day, wherever it is in the box of days. */
function pointer(type: string, y: number, target: EventTarget = document): void {
  target.dispatchEvent(
    new PointerEvent(type, { bubbles: true, isPrimary: true, pointerId: 1, button: 0, clientY: y }),
  );
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 0, 13, 9) });
  document.body.innerHTML = '<p id="toast"></p><section id="view-calendar"></section>';
  state.view = 'calendar';
  state.config = { holidayRegion: 'none' };
  const dentist = { id: 'dentist', date: '2026-01-13', time: '10:00', timeEnd: '11:30', done: true };
  state.calendar = { events: [{ ...dentist, title: 'Dentist' }], deleted: [] };
  diskTakes = true;
  fakeBridge({
    'calendar:upsert-event': (event) => {
      if (!diskTakes) throw new Error('The disk is full');
      return event as CalendarEvent;
    },
  });
  setCalView('day');
  calendarToday();
  document.getElementById('calScroller')!.getBoundingClientRect = () => new DOMRect(0, 0, 800, 600);
  document.elementFromPoint = () => document.querySelector(`.cal-day[data-date="${MOVED}"] .day-head`);
});
afterEach(() => vi.useRealTimers());

test('a drop on another day keeps the time, the duration and everything else', async () => {
  pointer('pointerdown', 100, block());
  pointer('pointermove', 103);
  expect(document.querySelector('.cal-ghost')).toBeNull();
  pointer('pointermove', 140);
  expect(document.querySelector('.cal-ghost')?.textContent).toBe('Thu, 15 Jan · 10amDentist');

  // What arrives meanwhile is drawn when the drag is over.
  state.calendar.events.push({ id: 'new', title: 'New', date: '2026-01-13', time: '08:00' });
  renderCalendar();
  expect(document.querySelector('[data-event-id="new"]')).toBeNull();
  // Near the lower edge the days pass under the pointer, which rests on none of them.
  pointer('pointermove', 590);
  await vi.advanceTimersByTimeAsync(1000);
  expect(document.querySelector('.unfolded')).toBeNull();
  pointer('pointermove', 140);
  await vi.advanceTimersByTimeAsync(300);
  expect(document.querySelectorAll('.unfolded .hour')).toHaveLength(12);

  pointer('pointerup', 140);
  await vi.advanceTimersByTimeAsync(0);
  expect(state.calendar.events[0]).toMatchObject({
    date: MOVED,
    time: '10:00',
    timeEnd: '11:30',
    done: true,
  });
  expect([blockDay(), toasted()]).toEqual([MOVED, '✋ Moved to Thursday, 15 January · 10am']);
  expect(document.querySelector('[data-event-id="new"]')).not.toBeNull();
  expect(document.querySelector('.cal-ghost, .unfolded, .dropped')).toBeNull();
});

test('a night shift still ends the next morning', async () => {
  Object.assign(state.calendar.events[0]!, { time: '22:00', timeEnd: '06:00' });
  renderCalendar();
  pointer('pointerdown', 100, block());
  pointer('pointermove', 140);
  pointer('pointerup', 140);
  await vi.advanceTimersByTimeAsync(0);
  expect(state.calendar.events[0]).toMatchObject({ date: MOVED, time: '22:00', timeEnd: '06:00' });
});

test.each([
  [
    'the disk refuses',
    () => (diskTakes = false),
    'pointerup',
    'That couldn’t be saved, so nothing was changed.',
  ],
  ['the window loses the pointer', () => undefined, 'pointercancel', ''],
  [
    'the event was deleted elsewhere',
    () => (state.calendar.events = []),
    'pointerup',
    'That event isn’t there any more',
  ],
])('nothing moves when %s', async (_, happens, ending, message) => {
  const before = structuredClone(state.calendar.events);
  pointer('pointerdown', 100, block());
  pointer('pointermove', 140);
  happens();
  pointer(ending, 140);
  await vi.advanceTimersByTimeAsync(0);
  expect(toasted()).toContain(message);
  expect(state.calendar.events).toEqual(state.calendar.events.length ? before : []);
  expect([blockDay(), block().className]).toEqual([
    '2026-01-13',
    expect.not.stringMatching(/lifted|dropped/),
  ]);
  expect(document.querySelector('.cal-ghost')).toBeNull();
});

test('a series is never lifted, and a block that went away ends its drag', async () => {
  state.calendar.events[0]!.recurring = 'weekly';
  pointer('pointerdown', 100, block());
  pointer('pointermove', 140);
  expect(document.querySelector('.cal-ghost')).toBeNull();
  pointer('pointerup', 140);

  state.calendar.events[0]!.recurring = null;
  pointer('pointerdown', 100, block());
  pointer('pointermove', 140);
  block().remove();
  await vi.advanceTimersByTimeAsync(40);
  expect([toasted(), document.querySelector('.cal-ghost')]).toEqual([
    'That drag was interrupted — try again',
    null,
  ]);
});
