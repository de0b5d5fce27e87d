// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { bumpCalEvent, openBumpChooser, toggleCalDone } from './actions';
import { calSearch } from './search';
import { addCalendarEvent, deleteCalendarEvent, mirrorCalEvent } from './store';

const noon = new Date(2026, 0, 5, 12);
let diskTakes: boolean;
let syncs: number;
let shown: string[];
const events = () => state.calendar.events;
const toasted = () => document.getElementById('toast')?.textContent;

provide({
  async syncNow() {
    syncs++;
  },
  _calShowSaved: async (day, id) => void shown.push(`${day} ${id}`),
});

beforeEach(() => {
  vi.useFakeTimers({ now: noon });
  vi.spyOn(console, 'error').mockReturnValue();
  document.body.innerHTML = '<div id="calSearchResults"></div><p id="toast"></p>';
  [diskTakes, syncs, shown] = [true, 0, []];
  _sync.relay.paired = true;
  state.config = {};
  state.calendar = { events: [], deleted: [] };
  const stored = <T>(value: T): T => {
    if (!diskTakes) throw new Error('The disk is full');
    return structuredClone(value);
  };
  fakeBridge({
    'calendar:add-event': (event) => stored({ id: 'cal-1', ...event }),
    'calendar:upsert-event': (event) => stored(event as CalendarEvent),
    'calendar:delete-event': (id, at) => stored({ ok: true, tombstone: { id, at: at ?? Date.now() } }),
  });
});
afterEach(() => {
  vi.useRealTimers();
  vi.restoreAllMocks();
});

test('each day of a series is ticked for itself, a one-off event once, and only shared ticks travel', async () => {
  const swim = { id: 'swim', date: '2026-01-05', recurring: 'weekly', doneDates: ['2026-01-19'] };
  const gift = { id: 'gift', date: '2026-01-05', scope: 'private' as const };
  state.calendar.events = [swim, gift];
  await toggleCalDone('gift', '');
  await toggleCalDone('bday_ava', '2026-01-05');
  vi.advanceTimersByTime(2000);
  expect([events()[1], syncs]).toEqual([{ ...gift, done: true, updatedAt: noon.getTime() }, 0]);

  // Two quick clicks: the second undoes the first.
  await Promise.all(['2026-01-12', '2026-01-26', '2026-01-26'].map((day) => toggleCalDone('swim_1', day)));
  expect(events()[0]?.doneDates).toEqual(['2026-01-12', '2026-01-19']);
  await toggleCalDone('swim_2', '2026-01-19');
  await toggleCalDone('swim', '');
  expect(events()[0]?.doneDates).toEqual(['2026-01-12']);
  vi.advanceTimersByTime(2000);
  expect(syncs).toBe(1);
});

test('what the disk refuses is put back and told, and does not travel', async () => {
  const dentist = { id: 'dentist', date: '2026-01-05', updatedAt: 7 };
  state.calendar.events = [{ ...dentist }];
  diskTakes = false;
  await Promise.all([toggleCalDone('dentist', ''), bumpCalEvent('dentist', '2026-01-06')]);
  vi.advanceTimersByTime(2000);
  expect([events(), toasted(), shown, syncs]).toEqual([
    [dentist],
    'That couldn’t be saved, so nothing was changed. Please try again.',
    [],
    0,
  ]);
  await expect(deleteCalendarEvent('dentist')).rejects.toThrow('full');
  await expect(addCalendarEvent({ title: 'Swim' })).rejects.toThrow('full');
  expect(state.calendar).toEqual({ events: [dentist], deleted: [] });
});

test('an event that did not happen moves to another day; a series keeps its own', async () => {
  state.calendar.events = [
    { id: 'dentist', title: 'Dentist', date: '2026-01-05', done: true },
    { id: 'swim', date: '2026-01-05', recurring: 'weekly' },
  ];
  openBumpChooser('swim');
  expect(document.querySelector('.dialog')).toBeNull();
  openBumpChooser('dentist');
  const offers = [...document.querySelectorAll<HTMLElement>('.dialog [data-date]')];
  expect(offers.map((button) => [button.textContent?.trim(), button.dataset['date']])).toEqual([
    ['Tomorrow · Tuesday', '2026-01-06'],
    ['Wednesday (in 2 days)', '2026-01-07'],
    ['Next Monday (in a week)', '2026-01-12'],
  ]);
  await bumpCalEvent('dentist', '');
  expect([toasted(), document.querySelector('.dialog')]).toEqual(['Pick a day first', null]);

  await bumpCalEvent('dentist', '2026-01-07');
  expect(events()[0]).toMatchObject({ date: '2026-01-07', done: false });
  expect([shown, toasted()]).toEqual([['2026-01-07 dentist'], '⤵ Moved to Wednesday, 7 January']);
});

test('two mails of one date make one event; a parent’s own event is always added', async () => {
  const mail = { source: 'email', date: '2026-01-09', title: 'Swim Carnival ' };
  const first = await addCalendarEvent({ ...mail, time: null });
  vi.spyOn(console, 'warn').mockReturnValue();
  expect(await addCalendarEvent({ ...mail, title: 'swim carnival' })).toBe(first);
  await addCalendarEvent({ ...mail, time: '08:00' });
  await addCalendarEvent({ ...mail, source: '' });
  expect(events()).toHaveLength(3);
});

test('a deletion is kept for the other devices until the event comes back', async () => {
  state.calendar = { events: [{ id: 'a' }, { id: 'b' }], deleted: [{ id: 'a', at: 1 }] };
  await deleteCalendarEvent('a', 5);
  expect(state.calendar).toEqual({ events: [{ id: 'b' }], deleted: [{ id: 'a', at: 5 }] });
  mirrorCalEvent({ id: 'b', title: 'Swim' });
  mirrorCalEvent({ id: 'a' });
  expect(state.calendar).toEqual({ events: [{ id: 'b', title: 'Swim' }, { id: 'a' }], deleted: [] });
});

test('a change made here is later than what it changes, also when the other device’s clock is ahead', async () => {
  const ahead = noon.getTime() + 90_000;
  state.calendar.events = [{ id: 'dentist', date: '2026-01-05', updatedAt: ahead }];
  await toggleCalDone('dentist', '');
  expect(events()[0]).toMatchObject({ done: true, updatedAt: ahead + 1 });
  await deleteCalendarEvent('dentist');
  expect(state.calendar.deleted).toEqual([{ id: 'dentist', at: ahead + 2 }]);
});

test('the search finds titles and notes a year back and ahead, and shows them as text', () => {
  state.family = [{ id: 'ava', name: 'Ava' }];
  state.calendar.events = [
    {
      id: '1',
      title: '<b>Squad</b>',
      notes: 'Swimming bag',
      date: '2026-01-09',
      time: '09:30',
      kidId: 'ava',
    },
    { id: '2', title: 'Swim', date: '2024-01-09' },
    { id: '3', title: 'Piano', date: '2026-01-09' },
  ];
  const box = document.getElementById('calSearchResults');
  const rows = (q: string) => {
    calSearch(q);
    return [box?.hidden, box?.textContent?.replace(/\s+/g, ' ').trim()];
  };
  expect(rows(' SW ')).toEqual([false, 'Friday, 9 January 9:30am <b>Squad</b> · Ava']);
  expect(rows('netball')).toEqual([false, 'No matching events.']);
  expect(rows('s ')).toEqual([true, '']);
  state.calendar.events = [{ id: 'd', title: 'Swim', date: '2025-06-01', recurring: 'daily' }];
  calSearch('swim');
  const days = [...(box?.children ?? [])].map((row) => (row as HTMLElement).dataset['date']);
  expect([days.length, days[0], days.at(-1)]).toEqual([40, '2025-12-16', '2026-01-24']);
});
