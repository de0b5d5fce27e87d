// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../shared/document';
import { state } from '../core/state';
import { recurringLabel, _calRecLabel } from './labels';
import { _calBaseId, _calDoneOn, _calEventById, expandCalEvents } from './occurrences';
import { _calWhoVisible, _evKidColor, _kidColor, calWhoLabel, firstName, setCalWhoFilter } from './owners';

const january = [new Date(2026, 0, 1), new Date(2026, 0, 31, 23, 59, 59)] as const;
const inJanuary = (...events: CalendarEvent[]) => {
  state.calendar.events = events;
  return expandCalEvents(...january).map(({ id, date }) => `${date} ${id}`);
};

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 0, 5, 9) });
  state.config = {};
  state.family = [];
  state.people = [];
});
afterEach(() => vi.useRealTimers());

test('a series is its own record on its first day and copies on the others', () => {
  const swim = {
    id: 'swim',
    title: 'Swim',
    date: '2026-01-05',
    recurring: 'weekly',
    doneDates: ['2026-01-12'],
  };
  const squad = { id: 'squad', date: '2026-01-20', recurring: 'weekdays', byWeekday: [1, 3] };
  expect(inJanuary(swim, squad, { id: 'undated' })).toEqual([
    '2026-01-05 swim',
    '2026-01-12 swim_1',
    '2026-01-19 swim_2',
    '2026-01-21 squad_wd1',
    '2026-01-26 swim_3',
    '2026-01-26 squad_wd2',
    '2026-01-28 squad_wd3',
  ]);
  const shown = expandCalEvents(...january);
  expect([shown[0] === swim, shown[1]?._isRecurringInstance]).toEqual([true, true]);
  expect(shown.map(_calDoneOn).slice(0, 3)).toEqual([false, true, false]);
  expect(['swim', 'swim_12', 'squad_wd3', 'hol-AU-QLD-2026-01-26'].map(_calBaseId)).toEqual([
    'swim',
    'swim',
    'squad',
    'hol-AU-QLD-2026-01-26',
  ]);
  expect([_calEventById('squad_wd3'), _calEventById('bday_kid')]).toEqual([squad, undefined]);
});

test('birthdays and holidays join in; twins show once; a day begins with what lasts all day', () => {
  state.config = { holidayRegion: 'AU-QLD' };
  state.family = [{ id: 'ava', name: 'Ava', dob: '2018-01-26' }];
  state.people = [{ id: 'p1', name: 'Nan', birthday: '1950-02-01' }];
  const event = (id: string, title: string, time?: string) => ({ id, title, date: '2026-01-26', time });
  const shown = inJanuary(
    event('late', 'Dinner', '18:00'),
    event('midnight', 'Fireworks', '00:00'),
    event('first', 'Swim', '09:00'),
    event('twin', ' swim ', '09:00'),
    event('other', 'Swim', '10:00'),
    event('party', '🎂 ava’s party'),
    event('same', "🎂 AVA'S birthday (turns 8)"),
  );
  expect(shown.filter((each) => each.startsWith('2026-01-26')).map((each) => each.slice(11))).toEqual([
    'midnight',
    'party',
    'same',
    'hol-AU-QLD-2026-01-26',
    'first',
    'other',
    'late',
  ]);
});

test('two children at one training are two entries, their twins none', () => {
  state.family = [{ id: 'ava', name: 'Ava' }, { id: 'theo' }];
  const squad = (id: string, owner: Partial<CalendarEvent> = {}) => ({
    id,
    title: 'Squad',
    date: '2026-01-26',
    ...owner,
  });
  const found = inJanuary(
    squad('hers', { who: 'kid:ava' }),
    squad('his', { kidId: 'theo' }),
    squad('his twin', { who: 'kid:theo' }),
    squad('hers twin', { who: 'kid:ava' }),
    squad('nobody’s'),
  );
  expect(found).toEqual(['2026-01-26 hers', '2026-01-26 his']);
});

test('both parents at work at nine are two entries, their twins none', () => {
  const work = (id: string, who: string) => ({ id, title: 'Work', date: '2026-01-26', time: '09:00', who });
  const found = inJanuary(
    work('hers', 'admin'),
    { ...work('taken in on his phone', 'coparent'), src: 'ics' },
    { ...work('out of his e-mail', 'coparent'), source: 'email' },
    work('his', 'coparent'),
    work('hers twin', 'admin'),
    work('both', 'both'),
  );
  expect(found).toEqual(['2026-01-26 hers', '2026-01-26 his']);
});

test('the owner filter hides only what is somebody else’s', () => {
  state.family = [{ id: 'abc', name: 'Ava Rose' }, { id: 'theo' }];
  const events = [
    {},
    { who: 'both', kidId: 'theo' },
    { who: 'admin' },
    { who: 'coparent' },
    { who: 'kid:abc' },
  ];
  const older = { who: 'admin', kidId: 'abc' };
  const passing = (filter: string) => {
    setCalWhoFilter(filter);
    return [...events, older].map((event) => (_calWhoVisible(event) ? 1 : 0)).join('');
  };
  expect(['admin', 'coparent', 'kid:abc', 'all'].map(passing)).toEqual([
    '111001',
    '110100',
    '110011',
    '111111',
  ]);

  const sisters = ['Maria Clara', 'Maria Luisa'].map((name) => ({ id: name, name }));
  state.family.push(...sisters);
  expect(state.family.map(firstName)).toEqual(['Ava', 'Child', 'Maria Clara', 'Maria Luisa']);

  // Nobody could switch off the filter of a child that left the family.
  setCalWhoFilter('kid:gone');
  expect(_calWhoVisible({ who: 'admin' })).toBe(true);

  expect([...events, { who: 'kid:gone' }].map(calWhoLabel)).toEqual([
    '',
    'Both parents',
    'Admin',
    'Co-parent',
    'Ava Rose',
    '',
  ]);
  expect([_kidColor('abc'), _kidColor(''), _evKidColor(older), _evKidColor({ kidId: 'gone' })]).toEqual([
    '#b48ae0',
    null,
    '#b48ae0',
    null,
  ]);
});

test.each<[Partial<CalendarEvent>, string, string?]>([
  [{ recurring: 'weekly', dayOfWeek: 'Monday' }, 'every Monday'],
  [{ recurring: 'weekly' }, 'every week'],
  [{ recurring: 'fortnightly' }, 'every other week'],
  [{ recurring: 'weekdays', byWeekday: [3, 1], recEvery: 4 }, 'every Mon & Wed monthly'],
  [{ recurring: 'weekdays' }, 'weekly'],
  [{ recurring: 'Weekly' }, 'Weekly'],
  [{ recurring: 'monthly-weekday', date: '2026-01-29' }, 'monthly-weekday', 'Monthly · the 4th Thursday'],
  [{ recurring: 'monthly-weekday' }, 'monthly-weekday', 'Monthly · the 4th weekday'],
  [
    { recurring: 'monthly-weekday-last', date: '2026-09-05' },
    'monthly-weekday-last',
    'Monthly · the last Saturday',
  ],
  [{ recurring: 'yearly', date: '2026-09-05' }, 'yearly', 'Repeats: yearly'],
])('%j repeats "%s"', (event, words, inForm) => {
  expect(recurringLabel({ id: 'e', ...event })).toBe(words);
  if (inForm) expect(_calRecLabel({ id: 'e', ...event })).toBe(inForm);
});
