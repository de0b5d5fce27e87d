import { expect, test } from 'vitest';
import { _niceDate, ageOf, fmtWhen, writeDate, writeTime } from './dates';

test('dates are written the Australian way', () => {
  const day = new Date(2026, 8, 3, 0, 5);
  expect([
    writeDate(day, { weekday: 'short', day: 'numeric', month: 'short' }),
    writeDate(day, { weekday: 'long', day: 'numeric', month: 'long' }),
    writeDate('2026-01-13', { weekday: 'short', day: 'numeric' }),
    writeDate(day, { month: 'long', year: 'numeric' }),
    writeDate(day, { month: 'short', year: '2-digit' }),
    writeTime(day),
    writeTime(new Date(2026, 8, 3, 12, 30)),
    _niceDate('2026-06-19'),
    _niceDate('soon'),
    _niceDate('2026-02-31'),
  ]).toEqual([
    'Thu, 3 Sept',
    'Thursday, 3 September',
    'Tue 13',
    'September 2026',
    'Sept 26',
    '12:05 am',
    '12:30 pm',
    'Fri, 19 June 2026',
    'soon',
    '2026-02-31',
  ]);
});

test('a moment’s time is told from today', () => {
  const now = new Date(2026, 0, 1, 9);
  const times = [
    new Date(2026, 0, 1, 0, 1),
    new Date(2025, 11, 31, 23, 59),
    new Date(2025, 11, 30, 16, 3),
    new Date(2026, 2, 8, 8, 0),
  ];
  expect(times.map((time) => fmtWhen(time.toISOString(), now))).toEqual([
    'today 12:01 am',
    'yesterday 11:59 pm',
    '30 Dec 2025 4:03 pm',
    '8 Mar 8:00 am',
  ]);
});

test.each([
  ['2026-05-20', '0 months old'],
  ['2026-04-20', '1 month old'],
  ['2025-06-16', '11 months old'],
  ['2025-06-15', '1y 0m old'],
  ['2023-06-16', '2y 11m old'],
  ['2023-06-15', '3 years old'],
  ['', ''],
  ['soon', ''],
  ['2026-08-01', ''],
])('a child born on %s is %s', (dob, age) => expect(ageOf(dob, new Date(2026, 5, 15, 1))).toBe(age));
