import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import {
  _calAddDaysStr,
  _calStartOfWeek,
  _to12,
  _ymdLocal,
  birthdayLabel,
  dayNumber,
  dayOfNumber,
  fmtDate,
  getTodayStr,
} from './days';

// The clocks go forward: at midnight in Havana and Beirut, at 2 am in Sydney and New York.
describe.each([
  ['Australia/Sydney', 2026, 9, 4],
  ['America/New_York', 2026, 2, 8],
  ['America/Havana', 2026, 2, 8],
  ['Asia/Beirut', 2026, 2, 29],
  ['UTC', 2026, 2, 29],
])('the day the clocks change in %s', (zone, year, month, date) => {
  beforeAll(() => {
    vi.stubEnv('TZ', zone);
  });
  afterAll(() => {
    vi.unstubAllEnvs();
  });

  test('is one whole local day', () => {
    const day = `${year}-${String(month + 1).padStart(2, '0')}-${String(date).padStart(2, '0')}`;
    const moments = [new Date(year, month, date, 0, 5), new Date(year, month, date, 23, 55)];
    const [before, after] = [date - 1, date].map((noon) =>
      new Date(year, month, noon, 12).getTimezoneOffset(),
    );
    expect(before !== after).toBe(zone !== 'UTC');
    expect(moments.map(_ymdLocal)).toEqual([day, day]);
    expect(moments.map((moment) => getTodayStr(moment))).toEqual([day, day]);
    expect(_calAddDaysStr(_calAddDaysStr(day, 1), -1)).toBe(day);
    // Each of these days is a Sunday, the first day of its week.
    const week = moments.map(_calStartOfWeek);
    expect(week).toEqual([new Date(year, month, date), new Date(year, month, date)]);
    expect(_calStartOfWeek(new Date(year, month, date - 1, 15))).toEqual(new Date(year, month, date - 7));
  });
});

test('days are counted over months, leap years and centuries', () => {
  expect(_calAddDaysStr('2026-02-28', 1)).toBe('2026-03-01');
  expect(_calAddDaysStr('2028-03-01', -1)).toBe('2028-02-29');
  // Every day of 800 years comes back as the same text that the platform writes for it.
  const from = dayNumber(1600, 0, 1);
  const wrong = Array.from({ length: 292_194 }, (_, index) => from + index).filter(
    (number) => dayOfNumber(number) !== new Date(number * 86_400_000).toISOString().slice(0, 10),
  );
  expect(wrong).toEqual([]);
});

test('times and days in words', () => {
  const times = ['09:00', '14:30', '00:00', '00:15', '12:00', '12:05', '23:59', '7', '', null];
  const labels = ['9am', '2:30pm', '12am', '12:15am', '12pm', '12:05pm', '11:59pm', '7am', '', ''];
  expect(times.map(_to12)).toEqual(labels);
  expect(['2026-06-19', 'someday'].map(fmtDate)).toEqual(['Friday, 19 June', 'someday']);
  expect([0, 1, 2, 14, 15].map(birthdayLabel)).toEqual([
    'today 🎂',
    'tomorrow',
    'in 2 days',
    'in 14 days',
    null,
  ]);
});
