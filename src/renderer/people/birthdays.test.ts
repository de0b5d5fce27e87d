import { expect, test } from 'vitest';
import { state } from '../core/state';
import { birthdayCalendarEvents, nextBirthday, upcomingBirthdays } from './birthdays';

test.each([
  // Born, today, next birthday, days to it, age.
  ['2018-03-10', '2026-03-10', '2026-03-10', 0, 8],
  ['2018-03-10', '2026-03-11', '2027-03-10', 364, 9],
  ['2020-02-29', '2026-02-28', '2026-03-01', 1, 6],
  ['2020-02-29', '2026-03-02', '2027-03-01', 364, 7],
  ['2020-02-29', '2028-02-28', '2028-02-29', 1, 8],
  ['2026-11-30', '2026-06-01', '2026-11-30', 182, 0],
  ['2018-03-10T00:00:00.000Z', '2026-03-09', '2026-03-10', 1, 8],
])('a child of %s has on %s its next birthday on %s', (dob, today, date, days, turning) => {
  const [year, month, day] = today.split('-').map(Number) as [number, number, number];
  for (const hour of [0, 23]) {
    expect(nextBirthday(dob, new Date(year, month - 1, day, hour, 59))).toEqual({ date, days, turning });
  }
});

test('birthdays come soonest first, and only from people with a date that can be read', () => {
  state.family = [
    { id: 'ava', name: 'Ava', dob: '2018-03-10' },
    { id: 'baby', name: 'June', dob: '2026-01-30' },
    { id: 'theo', name: 'Theo' },
  ];
  state.people = [
    { id: 'p1', name: 'Nan', birthday: '1950-03-09' },
    { id: 'p2', name: 'Pete', dob: '2021-02-30' },
    { id: 'p3', name: 'Otto', dob: '2018-03-10' },
    { id: 'p4', name: 'Lena', dob: '1980-03-11' },
  ];
  const now = new Date(2026, 0, 9, 8);
  expect(upcomingBirthdays(60, now).map(({ name, days }) => `${name} ${days}`)).toEqual([
    'June 21',
    'Nan 59',
    'Ava 60',
    'Otto 60',
  ]);
  expect(birthdayCalendarEvents(now).slice(0, 3)).toEqual([
    {
      id: 'bday_ava',
      title: "🎂 Ava's birthday (turns 8)",
      date: '2026-03-10',
      type: 'birthday',
      kidId: 'ava',
      _isBirthday: true,
    },
    expect.objectContaining({ title: "🎂 June's birthday" }),
    expect.objectContaining({ id: 'bday_Nan', kidId: null }),
  ]);
});
