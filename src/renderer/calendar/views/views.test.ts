// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../../shared/document';
import { listenForActions } from '../../core/actions';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import { noArrivals } from '../../sync/arrivals';
import { redraw } from '../../sync/effects/redraw';
import { calendar } from '../index';
import { setCalWhoFilter } from '../owners';
import { calendarViews } from './index';
import { _calShowSaved } from './saved';
import { calendarToday, calJumpToDate, calNavNext, calNavPrev, renderCalendar, setCalView } from './view';

calendar();
calendarViews();
listenForActions();

const page = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const words = (selector: string) =>
  page(selector).map((each) => each.textContent?.replace(/\s+/g, ' ').trim());
const label = () => words('#calPeriodLabel')[0];

function event(id: string, date: string, fields: Partial<CalendarEvent> = {}): CalendarEvent {
  return { id, title: id, date, ...fields };
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 0, 31, 14) });
  document.body.innerHTML = '<p id="toast"></p><section id="view-calendar"></section>';
  state.view = 'calendar';
  state.config = { holidayRegion: 'none' };
  state.family = [{ id: 'ava', name: 'Ava' }];
  state.people = [];
  state.calendar = { events: [], deleted: [] };
  fakeBridge({
    'calendar:delete-event': (id) => ({ ok: true, tombstone: { id, at: 1 } }),
  });
  setCalView('month');
  calendarToday();
});
afterEach(() => vi.useRealTimers());

test('the month shows six weeks, three entries a day, and the way to the rest', () => {
  const day = '2026-02-03';
  state.calendar.events = [
    ...['E', 'D', 'C', 'B'].map((id, i) => event(id, day, { time: `1${4 - i}:30` })),
    event('<b>A</b>', day, { scope: 'private' }),
  ];
  calNavNext();
  expect([label(), page('.cell').length, page('.cell.outside').length]).toEqual(['February 2026', 42, 14]);
  const cell = page('.cell').find(({ dataset }) => dataset['date'] === day)!;
  expect(cell.textContent?.replace(/\s+/g, ' ').trim()).toBe('3 <b>A</b>11:30am B12:30pm C +2 more');
  cell.querySelector<HTMLElement>('.cal-chip')!.click();
  expect([page('.cal-form').length, page('#calMonth').length]).toEqual([1, 1]);
  cell.querySelector<HTMLElement>('.more')!.click();
  expect(page('.cal-day')[0]?.dataset['date']).toBe(day);
});

test('each view steps by its own period, and a day that is asked for is found', () => {
  const seen = [label()];
  calNavNext();
  seen.push(label());
  // The 31st was held at the end of February.
  calNavNext();
  setCalView('week');
  seen.push(label());
  calJumpToDate('2025-12-30');
  seen.push(label());
  calNavPrev();
  seen.push(label());
  expect(seen).toEqual([
    'January 2026',
    'February 2026',
    '22 Mar – 28 Mar 2026',
    '28 Dec – 3 Jan 2026',
    '21 Dec – 27 Dec 2025',
  ]);
  setCalView('month');
  calJumpToDate('');
  calJumpToDate('2026-07-15');
  expect([
    page('.cal-day').length,
    page('.cal-day')[0]?.dataset['date'],
    page('#calViews .on').length,
  ]).toEqual([29, '2026-07-15', 1]);
});

test('a day says what is on it, whose it is and what can be done with it', async () => {
  state.calendar.events = [
    event('Swim', '2026-01-17', {
      time: '09:00',
      timeEnd: '10:30',
      recurring: 'every-other-week',
      who: 'kid:ava',
    }),
    event('Gift', '2026-01-31', { time: '12:00', timeEnd: '01:00', scope: 'private', who: 'admin' }),
    event('Camp', '2026-02-01', { who: 'kid:ava' }),
  ];
  setCalView('day');
  expect(words('.cal-day').slice(0, 3)).toEqual([
    expect.stringMatching(/^Sat 31 Jan TODAY ＋ 8am .*12pm 1pm 9am–10:30am · Ava Swim 🔒 12pm–1am Gift$/),
    'Sun 1 Feb ＋ ✓ Camp · Ava',
    'Mon 2 Feb ＋ ✨ Free',
  ]);
  // Two children at the same training: the filter finds the one that it is for.
  state.calendar.events.push(
    event('Squad', '2026-02-02', { who: 'kid:theo' }),
    event('squad', '2026-02-02', { who: 'kid:ava' }),
  );
  setCalWhoFilter('kid:ava');
  expect(words('.cal-day')[2]).toBe('Mon 2 Feb ＋ ✓ squad · Ava');
  // What was just saved shows, whoever's it is.
  await _calShowSaved('2026-01-31', 'Gift');
  expect(words('.cal-day')[0]).toContain('Gift');
  // The app stays open over night.
  vi.setSystemTime(new Date(2026, 1, 1, 7));
  renderCalendar();
  expect(words('.cal-day')[0]).toBe('Sun 1 Feb TODAY ＋ ✓ Camp · Ava');
  calJumpToDate('2026-01-31');
  vi.setSystemTime(new Date(2026, 1, 2, 7));
  renderCalendar();
  expect(words('.cal-day')[0]).toMatch(/^Sat 31 Jan/);
  // A series can't be dragged and doesn't say so.
  expect(
    page('.cal-block')
      .map(({ title }) => title)
      .slice(0, 2),
  ).toEqual(['Swim', 'Drag to move']);

  state.calendar.events = [];
  page('.cal-block')[1]!.click();
  expect(words('#toast')).toEqual([
    'That event isn’t there any more — it may have been deleted on another device',
  ]);
});

test('the agenda lists two months either side, with what can be done to each entry', async () => {
  state.calendar.events = [
    event('Late', '2026-02-02', { time: '15:00', source: 'phone', who: 'both', notes: 'Gate 4\nsharp' }),
    event('Early', '2026-02-02', { time: '09:00', done: true }),
    event('Swim', '2026-01-26', { recurring: 'weekly', kidId: 'ava' }),
    event('Too old', '2025-12-02'),
    event('Just in', '2026-04-01'),
    event('Too far', '2026-04-02'),
  ];
  setCalView('agenda');
  const rows = words('.cal-row');
  expect(label()).toBe('Agenda');
  expect([...rows.slice(0, 4), rows.at(-1), rows.length]).toEqual([
    '✓ Swim Monday, 26 January (every week) · Ava Delete',
    '✓ Late 📱 Monday, 2 February at 15:00 · Both parents Gate 4sharp ⤵ Bump Delete',
    '✓ Early Monday, 2 February at 09:00 Delete',
    '✓ Swim Monday, 2 February (every week) · Ava',
    '✓ Just in Wednesday, 1 April ⤵ Bump Delete',
    13,
  ]);
  page('[data-do="deleteCalRow"]')[0]!.click();
  expect(words('.question')).toEqual(['Delete this event? It repeats: all its dates go.']);
  page('.question ~ .end [data-ok]')[0]!.click();
  await vi.advanceTimersByTimeAsync(0);
  expect([words('#toast'), page('.cal-row').length]).toEqual([['Event deleted'], 3]);

  state.calendar.events = [event('Too far', '2027-04-02')];
  calendarToday();
  expect(words('#calendarList')).toEqual(['']);
  state.calendar.events = [];
  calendarToday();
  expect(words('.cal-empty-day').slice(2, 5)).toEqual([
    'Fri 30 Jan Add an event',
    'Sat 31 Jan ← Today',
    'Sun 1 Feb Add an event',
  ]);
});

test('holidays show as soon as the region that a phone chose arrives', () => {
  state.config = { holidayRegion: 'AU-QLD' };
  redraw({ ...noArrivals('admin'), settings: true });
  expect(words('.cal-chip')).toContain('🎉 Australia Day');
});
