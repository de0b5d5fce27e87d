// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../shared/document';
import { occurrencesInRange } from '../../shared/recur';
import { listenForActions } from '../core/actions';
import { writeDate } from '../core/dates';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { calendar } from './index';
import { openCalEventModal, saveCalendarEvent } from './form';
import { expandCalEvents } from './occurrences';

calendar();
provide({ _calShowSaved: async (day, id) => void shown.push(`${day} ${id}`) });
listenForActions();
listenForDialogs();

let diskTakes: boolean;
let shown: string[];
const at = (id: string) => document.getElementById(id) as HTMLInputElement;
const on = (id: string) =>
  [...(at(id)?.querySelectorAll('.on') ?? [])].map((chip) => chip.textContent?.trim());
const click = (id: string, label: string) =>
  [...at(id).querySelectorAll<HTMLElement>('.chip')]
    .find((chip) => chip.textContent?.includes(label))
    ?.click();
const toasted = () => at('toast').textContent;
const isOpen = () => !!document.querySelector('.cal-form');

function choose(id: string, value: string): void {
  at(id).value = value;
  at(id).dispatchEvent(new Event('change', { bubbles: true }));
}

function open(options?: Parameters<typeof openCalEventModal>[0]): void {
  openCalEventModal(options);
  // This test's page takes no notice of `selected` in markup, which every browser does.
  for (const option of document.querySelectorAll<HTMLOptionElement>('option[selected]'))
    option.selected = true;
}

/** Opens a stored event, saves it without a change, and answers what is stored then. */
async function savedUnchanged(event: Partial<CalendarEvent>): Promise<CalendarEvent | undefined> {
  state.calendar.events = [{ id: 'e1', title: 'Swim', date: '2026-09-26', ...event }];
  open({ eventId: 'e1_2' });
  await saveCalendarEvent();
  return state.calendar.events[0];
}

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 0, 6, 12) });
  document.body.innerHTML = '<p id="toast"></p>';
  [diskTakes, shown] = [true, []];
  state.config = { parentNames: { admin: 'Hannah', coparent: 'Ben' } };
  state.family = [{ id: 'ava', name: 'Ava Rose' }, { id: 'theo' }];
  state.calendar = { events: [], deleted: [] };
  const stored = <T>(event: T): T => {
    if (!diskTakes) throw new Error('The disk is full');
    return event;
  };
  fakeBridge({
    'calendar:add-event': (event) => stored({ id: `cal-${state.calendar.events.length + 1}`, ...event }),
    'calendar:upsert-event': (event) => stored(event as CalendarEvent),
    'calendar:delete-event': (id) => stored({ ok: true, tombstone: { id, at: 1 } }),
  });
});
afterEach(() => vi.useRealTimers());

test('a new event is checked from top to bottom and then stored whole', async () => {
  _sync.relay.authLost = '2026-01-01';
  open({ date: '2026-01-07', time: '09:00' });
  expect([at('calSelected').textContent, on('calWhoChips'), on('calScopeChips')]).toEqual([
    '📅 Wednesday, 7 January 2026',
    ['👤 Hannah'],
    ['👪 Shared'],
  ]);
  await saveCalendarEvent();
  expect([toasted(), isOpen()]).toEqual(['Add a title', true]);
  at('calTitle').value = ' Swim ';
  at('calDate').value = '';
  await saveCalendarEvent();
  expect(toasted()).toBe('Pick a date');
  // A Tuesday.
  at('calDate').value = '2026-01-06';
  choose('calRecurring', 'weekdays');
  expect([at('calWeekdayRow').hidden, on('calWeekdays')]).toEqual([false, ['Tue']]);
  click('calWeekdays', 'Tue');
  await saveCalendarEvent();
  expect(toasted()).toBe('Pick at least one weekday');
  for (const day of ['Sun', 'Wed', 'Mon']) click('calWeekdays', day);
  click('calWhoChips', 'Ava');
  // Two presses of "Save" add one event.
  await Promise.all([saveCalendarEvent(), saveCalendarEvent()]);
  expect(state.calendar.events).toEqual([
    {
      id: 'cal-1',
      title: 'Swim',
      date: '2026-01-06',
      time: '09:00',
      timeEnd: null,
      kidId: null,
      type: 'activity',
      notes: null,
      scope: 'shared',
      who: 'kid:ava',
      recurring: 'weekdays',
      byWeekday: [0, 1, 3],
      recEvery: 1,
      dayOfWeek: 'Tuesday',
      startDate: '2026-01-06',
    },
  ]);
  const cutOff = ' — on this computer only until it reconnects';
  expect([toasted(), isOpen()]).toEqual([`📅 Swim added to calendar${cutOff}`, false]);

  open();
  at('calTitle').value = 'Gift';
  click('calScopeChips', 'Private');
  await saveCalendarEvent();
  expect([toasted(), state.calendar.events[1]?.scope]).toEqual(['📅 Gift added to calendar 🔒', 'private']);
  _sync.relay.authLost = null;
});

const WEEK = 'Mon Tue Wed Thu Fri Sat Sun';

test.each([
  ['Fri Sat Sun', '2026-01-09', 'Fri 9, Sat 10, Sun 11, Fri 23, Sat 24, Sun 25'],
  ['Fri Sat Sun', '2026-01-11', 'Sun 11, Fri 23, Sat 24, Sun 25'],
  ['Thu Fri Sat Sun Mon', '2026-01-11', 'Sun 11, Mon 12, Thu 22, Fri 23, Sat 24, Sun 25, Mon 26'],
  [WEEK, '2026-01-16', 'Fri 16, Sat 17, Sun 18, Mon 19, Tue 20, Wed 21, Thu 22, Fri 30, Sat 31'],
])('%s every 2 weeks from %s on are stays without a gap', async (days, date, expected) => {
  open({ date });
  at('calTitle').value = 'At Ben’s';
  choose('calRecurring', 'weekdays');
  for (const chip of at('calWeekdays').querySelectorAll<HTMLElement>('.chip'))
    if (days.includes(chip.textContent!.trim()) !== chip.classList.contains('on')) chip.click();
  at('calWdEvery').value = '2';
  await saveCalendarEvent();
  const found = expandCalEvents(new Date(2026, 0, 1), new Date(2026, 0, 31));
  expect(found.map((each) => writeDate(each.date, { weekday: 'short', day: 'numeric' })).join(', ')).toBe(
    expected,
  );
  // A half whose first day is none of its own would change weekends with the next choice of days.
  expect(found.filter(({ _isRecurringInstance }) => !_isRecurringInstance)).toHaveLength(2);
  open({ eventId: state.calendar.events[1]!.id });
  expect(at('calWeekdayRow').textContent).toContain('change or delete both');
});

test('the Sunday that a season lacked ends with it, and is added once, also where the disk refuses the rest at first', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const season = { recurring: 'weekdays', byWeekday: [5, 6], recEvery: 2, recUntil: '2026-02-08' };
  state.calendar.events = [
    { id: 'e1', title: 'Camp', date: '2026-01-09', who: 'both', ...season, recSkip: ['2026-01-25'] },
  ];
  open({ eventId: 'e1' });
  click('calWeekdays', 'Sun');
  const saved = saveCalendarEvent();
  diskTakes = false;
  await saved;
  expect([isOpen(), at('calError').hidden]).toEqual([true, false]);
  diskTakes = true;
  await saveCalendarEvent();
  expect(isOpen()).toBe(false);
  // Nor again when a parent misses it in this half.
  open({ eventId: 'e1' });
  click('calWeekdays', 'Sun');
  await saveCalendarEvent();
  const days = state.calendar.events.map((each) => occurrencesInRange(each, '2026-01-01', '2026-12-31'));
  expect(days).toEqual([
    ['2026-01-09', '2026-01-10', '2026-01-23', '2026-01-24', '2026-02-06', '2026-02-07'],
    ['2026-01-11', '2026-02-08'],
  ]);
  vi.restoreAllMocks();
});

test('saving keeps what the form does not offer or show', async () => {
  const hidden = {
    kidId: 'theo',
    recUntil: '2027-01-01',
    recSkip: ['2026-10-24'],
    doneDates: ['2026-09-26'],
    src: 'ics',
  };
  const imported = { ...hidden, recurring: 'monthly-weekday', time: '09:30:00', scope: 'private' as const };
  expect(await savedUnchanged(imported)).toEqual({
    ...imported,
    id: 'e1',
    title: 'Swim',
    date: '2026-09-26',
    time: '09:30',
    timeEnd: null,
    type: 'activity',
    notes: null,
    who: 'kid:theo',
    byWeekday: null,
    recEvery: null,
    dayOfWeek: 'Saturday',
    startDate: '2026-09-26',
    updatedAt: Date.now(),
    _at: expect.any(Object) as object,
  });
  expect(toasted()).toBe('📅 Swim updated');
  const weekends = { recurring: 'weekdays', byWeekday: [0, 6], recEvery: 3 };
  expect(await savedUnchanged(weekends)).toMatchObject(weekends);

  open({ eventId: 'e1' });
  expect(at('calWdEvery').textContent).toContain('Every 3 weeks');
  choose('calRecurring', '');
  await saveCalendarEvent();
  expect(state.calendar.events[0]).toMatchObject({
    recurring: null,
    byWeekday: null,
    dayOfWeek: null,
    startDate: null,
  });
  state.calendar.events = [{ id: 'e1', date: '2026-09-26', recurring: 'monthly-weekday' }];
  open({ eventId: 'e1' });
  expect(document.querySelector('#calRecurring [selected]')?.textContent).toBe('Monthly · the 4th Saturday');
});

test('an event always has an owner: parents together or a child alone', () => {
  const after = (...labels: string[]) => {
    for (const label of labels) click('calWhoChips', label);
    return on('calWhoChips').join();
  };
  open();
  expect([after('Hannah'), after('Hannah'), after('Ava'), after('Ben'), after('Ben')]).toEqual([
    '👥 Ben',
    '👤 Hannah,👥 Ben',
    'Ava',
    '👥 Ben',
    '👤 Hannah',
  ]);
  state.config.isCoParent = true;
  open();
  expect(on('calWhoChips')).toEqual(['👥 Ben']);
});

test('a date that a mail gave to a child is shown as that child’s, until a parent gives it to somebody else', async () => {
  state.calendar.events = [{ id: 'e1', title: 'Carnival', date: '2026-01-07', kidId: 'ava' }];
  open({ eventId: 'e1' });
  expect(on('calWhoChips')).toEqual(['Ava']);
  click('calWhoChips', 'Hannah');
  await saveCalendarEvent();
  expect(state.calendar.events[0]).toMatchObject({ who: 'admin', kidId: null });
});

test('the form stays open with all that was typed when the disk refuses', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  open();
  at('calTitle').value = 'Swim';
  diskTakes = false;
  await saveCalendarEvent();
  expect([isOpen(), at('calTitle').value, at('calError').hidden, toasted()]).toEqual([
    true,
    'Swim',
    false,
    '',
  ]);
  diskTakes = true;
  await saveCalendarEvent();
  expect([isOpen(), state.calendar.events.length]).toEqual([false, 1]);
  vi.restoreAllMocks();
});

test('only a stored one-off event can be ticked and bumped, and one deleted meanwhile comes back by a save', async () => {
  const buttons = () => ['calDoneBtn', 'calBumpBtn', 'calDeleteBtn'].filter(at);
  const opened = (event?: Partial<CalendarEvent>) => {
    state.calendar.events = event ? [{ id: 'e1', title: 'Swim', date: '2026-01-06', ...event }] : [];
    open({ eventId: 'e1' });
    return buttons();
  };
  expect([opened(), opened({ recurring: 'weekly' }), opened({ done: true })]).toEqual([
    [],
    ['calDeleteBtn'],
    ['calDoneBtn', 'calBumpBtn', 'calDeleteBtn'],
  ]);
  expect(at('calDoneBtn').textContent).toBe('↩\uFE0E Not done');
  state.calendar = { events: [], deleted: [{ id: 'e1', at: 5 }] };
  await saveCalendarEvent();
  expect(state.calendar).toMatchObject({ events: [{ id: 'e1', done: true }], deleted: [] });

  open({ eventId: 'e1' });
  at('calDeleteBtn').click();
  await vi.waitFor(() => expect(toasted()).toBe('Event deleted'));
  expect([isOpen(), state.calendar]).toEqual([false, { events: [], deleted: [{ id: 'e1', at: 1 }] }]);
});

test('what the other parent changed while the form was open stays, but for what was changed here too', async () => {
  const event = { id: 'e1', title: 'Swim', date: '2026-01-07', time: '09:00', notes: 'Towel' };
  const savedOver = async (theirs: Partial<CalendarEvent>, type: () => void) => {
    state.calendar.events = [{ ...event }];
    open({ eventId: 'e1' });
    type();
    Object.assign(state.calendar.events[0]!, theirs);
    await saveCalendarEvent();
    return state.calendar.events[0];
  };
  const theirs = { title: 'Squad', notes: null, time: '10:00', recurring: 'weekly', done: true };
  const mine = () => (at('calTime').value = '11:00');
  expect(await savedOver(theirs, mine)).toMatchObject({
    ...theirs,
    time: '11:00',
    dayOfWeek: 'Wednesday',
    startDate: '2026-01-07',
  });
  expect(toasted()).toBe('📅 Squad updated');
  const mineToo = () => (at('calNotes').value = 'Towel\nHat');
  expect(await savedOver({ notes: 'Towel\nLunch' }, mineToo)).toMatchObject({ notes: 'Towel\nLunch\nHat' });
  // The repeat is one thing: what was chosen here counts whole.
  const onMondays = { recurring: 'weekdays', byWeekday: [1], recEvery: 2 };
  const daily = () => choose('calRecurring', 'daily');
  expect(await savedOver(onMondays, daily)).toMatchObject({
    recurring: 'daily',
    byWeekday: null,
    recEvery: null,
  });
});

test('a save that changes nothing tells nobody, and what was typed is dropped by no other button', async () => {
  const swim = { id: 'e1', title: 'Swim', date: '2026-01-07', type: 'sport', who: 'both', notes: '' };
  const event = { ...swim, scope: 'shared' as const, updatedAt: 5 };
  state.calendar.events = [{ ...event }];
  open({ eventId: 'e1' });
  await saveCalendarEvent();
  expect([isOpen(), toasted(), state.calendar.events]).toEqual([false, '', [event]]);

  const leave = () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  open();
  click('calWhoChips', 'Ben');
  leave();
  expect(isOpen()).toBe(false);

  open({ eventId: 'e1' });
  at('calNotes').value = 'Towel';
  leave();
  expect([isOpen(), document.querySelector('.question')?.textContent]).toEqual([
    true,
    'Close without saving? What you changed here would be lost.',
  ]);
  document.querySelector<HTMLElement>('.veil [data-no]')!.click();
  at('calDoneBtn').click();
  await vi.waitFor(() => expect(state.calendar.events[0]).toMatchObject({ notes: 'Towel', done: true }));
  expect(isOpen()).toBe(false);

  open({ eventId: 'e1' });
  click('calScopeChips', 'Private');
  await saveCalendarEvent();
  expect(toasted()).toBe('🔒 Private from now on. Ben keeps what was shared before.');
});

test('a changed series leaves the calendar where it is, and asks before its earlier dates go', async () => {
  const squad = { id: 'e1', title: 'Squad', date: '2024-02-01', recurring: 'weekly' };
  state.calendar.events = [squad, { ...squad, id: 'e2', recurring: null }];
  const save = async (eventId: string, date: string) => {
    open({ eventId });
    at('calDate').value = date;
    await saveCalendarEvent();
  };
  await save('e1', '2024-01-25');
  await save('e2', '2024-02-02');
  expect(shown).toEqual(['2024-02-02 e2']);

  await save('e1', '2026-01-09');
  const question = () => document.querySelector('.question')?.textContent;
  expect(question()).toBe('“Squad” repeats: all its dates before Friday, 9 January go.');
  document.querySelector<HTMLElement>('.veil [data-no]')!.click();
  expect([question(), isOpen(), state.calendar.events[0]?.date]).toEqual([undefined, true, '2024-01-25']);
  await saveCalendarEvent();
  document.querySelector<HTMLElement>('.veil [data-ok]')!.click();
  await vi.waitFor(() => expect(isOpen()).toBe(false));
  expect([state.calendar.events[0]?.date, shown.length]).toEqual(['2026-01-09', 1]);
});

test('a season that a calendar file ended begins anew on a later day', async () => {
  const season = {
    id: 'e1',
    title: 'Soccer',
    date: '2025-08-02',
    recurring: 'weekly',
    recUntil: '2025-12-13',
  };
  state.calendar.events = [season];
  open({ eventId: 'e1' });
  at('calDate').value = '2026-02-07';
  await saveCalendarEvent();
  document.querySelector<HTMLElement>('.veil [data-ok]')!.click();
  await vi.waitFor(() => expect(isOpen()).toBe(false));
  expect(occurrencesInRange(state.calendar.events[0]!, '2026-02-01', '2026-02-15')).toEqual([
    '2026-02-07',
    '2026-02-14',
  ]);
});
