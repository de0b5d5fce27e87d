/*
 * Checks the counting of repeats in two ways. The table of ten-year series is unrolled by walk
 * into full lists of days and compared, in four time zones, with what occurrencesInRange finds
 * window by window. The tests after it pin single rules on small events: ends, skipped days, moved
 * weekdays, limits, damaged fields and the names of cadences. Those pass their days as texts, so
 * they don't depend on the zone that the first part sets and takes back.
 */
import { afterAll, beforeAll, describe, expect, test, vi } from 'vitest';
import { _calAddDaysStr, dayNumber, dayOfNumber } from './days';
import { canonRecur, nthOccurrence, occurrencesInRange, toYmd } from './recur';
import type { Recurrence } from './document/calendar';

/**
 * What python-dateutil 2.8.2 gives for the same repeat over ten years: its rule, the event, the first day, how many days,
 * and the steps from one to the next in days, which start over when they run out.
 */
const tenYears: [rule: string, event: Recurrence, first: string, count: number, steps: string][] = [
  ['FREQ=DAILY', { date: '2024-02-28', recurring: 'daily' }, '2024-02-28', 3653, '1'],
  ['FREQ=WEEKLY', { date: '2019-03-04', recurring: 'weekly' }, '2019-03-04', 522, '7'],
  ['FREQ=WEEKLY;INTERVAL=2', { date: '2026-01-09', recurring: 'fortnightly' }, '2026-01-09', 261, '14'],
  [
    'FREQ=WEEKLY;WKST=SU;BYDAY=MO,WE',
    { date: '2026-01-06', recurring: 'weekdays', byWeekday: [1, 3] },
    '2026-01-07',
    1043,
    '5 2',
  ],
  [
    'FREQ=WEEKLY;INTERVAL=2;WKST=SU;BYDAY=SU,SA',
    { date: '2026-01-03', recurring: 'weekdays', byWeekday: [6, 0], recEvery: 2 },
    '2026-01-03',
    522,
    '8 6',
  ],
  [
    'FREQ=WEEKLY;INTERVAL=3;WKST=SU;BYDAY=MO,TU,WE,TH,FR',
    { date: '2025-12-29', recurring: 'weekdays', byWeekday: [1, 2, 3, 4, 5], recEvery: 3 },
    '2025-12-29',
    870,
    '1 1 1 1 17',
  ],
  [
    'FREQ=MONTHLY',
    { date: '2026-01-15', recurring: 'monthly' },
    '2026-01-15',
    121,
    '31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 29 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 29 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31',
  ],
  [
    'FREQ=MONTHLY;BYMONTHDAY=28,29,30,31;BYSETPOS=-1',
    { date: '2026-01-31', recurring: 'monthly' },
    '2026-01-31',
    121,
    '28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 29 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 29 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31 28 31 30 31 30 31 31 30 31 30 31 31',
  ],
  [
    'FREQ=MONTHLY;BYMONTHDAY=28,29,30;BYSETPOS=-1',
    { date: '2027-11-30', recurring: 'monthly' },
    '2027-11-30',
    120,
    '30 31 30 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30 31 30 31 30 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30 31 30 31 30 30 31 30 31 30 31 31 30 31 30 31 29 30 31 30 31 30 31 31 30',
  ],
  [
    'FREQ=MONTHLY;BYDAY=1MO',
    { date: '2026-06-01', recurring: 'monthly-weekday' },
    '2026-06-01',
    120,
    '35 28 35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28',
  ],
  [
    'FREQ=MONTHLY;BYDAY=4SA',
    { date: '2026-09-26', recurring: 'monthly-weekday' },
    '2026-09-26',
    120,
    '28 35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28',
  ],
  [
    'FREQ=MONTHLY;BYDAY=-1SA',
    { date: '2026-09-26', recurring: 'monthly-weekday-last' },
    '2026-09-26',
    120,
    '35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35',
  ],
  [
    'FREQ=MONTHLY;BYDAY=-1SU',
    { date: '2026-05-31', recurring: 'monthly-weekday-last' },
    '2026-05-31',
    121,
    '28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 35 28 28 28 35 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 28 35 28 35 28 28 28 35 28 28 35 28 35 28 28 35 28 28 35 28 28',
  ],
  ['FREQ=YEARLY', { date: '2026-12-31', recurring: 'yearly' }, '2026-12-31', 10, '365 366 365 365'],
  [
    'FREQ=YEARLY;BYMONTH=2;BYMONTHDAY=28,29;BYSETPOS=-1',
    { date: '2024-02-29', recurring: 'yearly' },
    '2024-02-29',
    11,
    '365 365 365 366',
  ],
];

/**
 * Zones on both sides of UTC, with and without daylight saving. Midnight in Brisbane is still the
 * day before in UTC, and 23:59 in New York is already the day after, so bounds read by their UTC
 * day would be off by one.
 */
const zones = ['Australia/Brisbane', 'Australia/Sydney', 'America/New_York', 'UTC'];

describe.each(zones)('on a computer in %s', (zone) => {
  beforeAll(() => {
    // Local dates follow TZ, so it has to be set before a test builds its first Date.
    vi.stubEnv('TZ', zone);
  });
  afterAll(() => {
    vi.unstubAllEnvs();
  });

  test.each(tenYears)(
    '%s falls on the days that another library gives',
    (_rule, event, first, count, steps) => {
      // The first day found may come after the event's own date: the series of 6 January 2026, a
      // Tuesday, on Mondays and Wednesdays begins on the 7th. The windows below still start from
      // the event's date.
      const expected = walk(first, count, steps.split(' ').map(Number));
      const start = event.date ?? '';
      const found: string[] = [];
      // Quarter by quarter, so that every window but the first is sought; its ends are the first and last minute of a day.
      for (let day = 0; day <= 3652; day += 90) {
        const from = atTime(_calAddDaysStr(start, day), 0, 0);
        // A window ends 89 days after its start and the next begins on day 90, so no day is asked
        // for twice or left out. The last one starts at day 3600 and is cut at 3652, the end of
        // the ten years.
        const to = atTime(_calAddDaysStr(start, Math.min(day + 89, 3652)), 23, 59);
        // A window holds 90 days at most, far below MAX_OCCURRENCES; asked for in one piece, the
        // daily series of 3,653 days would stop at 800.
        found.push(...occurrencesInRange(event, from, to));
      }
      expect(found).toEqual(expected);
    },
  );
});

test('a series keeps to its own days, its end, its cancelled days and the window', () => {
  const days = (event: object, from = '2026-01-01', to = '2026-01-31') =>
    occurrencesInRange(event, from, to).join(' ');

  const daily = { date: '2026-01-01', recurring: 'Daily ', recUntil: '2026-01-06', recSkip: ['2026-01-03'] };
  // The name is trimmed and put in lower case before it is looked up. The end day itself still
  // counts, the 3rd is skipped, and the 1st lies before the window.
  expect(days(daily, '2026-01-02')).toBe('2026-01-02 2026-01-04 2026-01-05 2026-01-06');
  // An end before the window leaves nothing, not even the first day.
  expect(days({ ...daily, recUntil: '2025-12-31' })).toBe('');

  // A first day that is the fifth of its weekday counts as the fourth; one that isn't the last moves to the last.
  const fifth = { date: '2026-01-29', recurring: 'monthly-weekday' };
  // 29 January is the fifth Thursday, so the series takes the fourth of each month. January then
  // gives the 22nd, a day before the event's own date, and not the 29th.
  expect(days(fifth, '2026-01-01', '2026-04-30')).toBe('2026-01-22 2026-02-26 2026-03-26 2026-04-23');
  const last = { date: '2026-09-05', recurring: 'monthly-weekday-last' };
  expect(days(last, '2026-09-01', '2026-11-30')).toBe('2026-09-26 2026-10-31 2026-11-28');

  const wednesdays = { date: '2026-01-06', recurring: 'weekdays', byWeekday: [1, 3], recEvery: 2 };
  // Weeks begin on Sunday, and the one from 4 January is week 0. Its Monday lies before the first
  // day, so only the 7th is left; then weeks 2 and 4 follow. The event's own Tuesday isn't a
  // chosen day and doesn't show.
  expect(days(wednesdays, '2026-01-01', '2026-02-15')).toBe(
    '2026-01-07 2026-01-19 2026-01-21 2026-02-02 2026-02-04',
  );

  const long = occurrencesInRange({ date: '2020-01-01', recurring: 'daily' }, '2020-01-01', '2030-01-01');
  // The limit keeps the earliest days: 799 days after 1 January 2020 is 10 March 2022.
  expect([long.length, long.at(-1)]).toEqual([800, '2022-03-10']);
  // The next day would need a year of five digits, which no longer sorts rightly as text, so the
  // series ends.
  expect(days({ date: '9999-12-30', recurring: 'daily' }, '9999-12-01', '9999-12-31')).toBe(
    '9999-12-30 9999-12-31',
  );
});

test('damaged records give at most their own day', () => {
  // Without a list to collect in, unknown names are dropped silently.
  const january = (event: object, collect?: string[]) =>
    occurrencesInRange(event, '2026-01-01', '2026-01-31', collect ? { collect } : undefined);
  const unknown: string[] = [];
  expect(january({ date: '2026-01-10', recurring: 'hourly' }, unknown)).toEqual(['2026-01-10']);
  // A name that every object inherits must not pass for a cadence. The first day lies outside the
  // window, so nothing is found, yet the name is still collected.
  expect(january({ date: '2025-01-10', recurring: 'constructor' }, unknown)).toEqual([]);
  // No cadence at all means a one-off, so null is not collected as unknown.
  expect(january({ date: '2026-01-10', recurring: null }, unknown)).toEqual(['2026-01-10']);
  expect(unknown).toEqual(['hourly', 'constructor']);

  // This has the shape of a day but day 0 can't be counted from. Such a text could only stand for
  // itself, and it sorts before the window.
  expect(january({ date: '2026-01-00', recurring: 'daily' })).toEqual([]);
  expect(january({ date: '10 January', recurring: 'daily' })).toEqual([]);
  // None of the three is a weekday: Number would turn null and the blank into 0, a Sunday, so they
  // are left unconverted. With no weekday chosen, the first day stands alone.
  expect(january({ date: '2026-01-10', recurring: 'weekdays', byWeekday: [null, '', 9] })).toEqual([
    '2026-01-10',
  ]);
  // The text '1' counts as Monday, and an interval below 1 becomes every week. The first day is a
  // Sunday, so the 26th is the only match in January.
  expect(january({ date: '2026-01-25', recurring: 'weekdays', byWeekday: ['1'], recEvery: -2 })).toEqual([
    '2026-01-26',
  ]);
  // Bounds in the wrong order and a Date without a time both give an empty list rather than an
  // error.
  expect(occurrencesInRange({ date: '2026-01-10' }, '2026-01-31', '2026-01-01')).toEqual([]);
  expect(occurrencesInRange({ date: '2026-01-10' }, new Date(NaN), '2026-01-31')).toEqual([]);
});

test('the nth day of a series, by any of its names', () => {
  expect(nthOccurrence('2026-01-31', 'monthly', 1)).toBe('2026-02-28');
  // Two steps of 14 days from 31 January happen to reach the same day as one month, which is cut
  // to the length of February.
  expect(nthOccurrence('2026-01-31', 'Fortnightly', 2)).toBe('2026-02-28');
  expect([-1, 1.5].map((n) => nthOccurrence('2026-01-31', 'monthly', n))).toEqual([null, null]);
  expect(nthOccurrence('2026-01-31', 'weekdays', 1)).toBeNull();
  // The year would have more than four digits.
  expect(nthOccurrence('2026-01-31', 'yearly', 1e12)).toBeNull();
  expect([canonRecur(' ANNUALLY'), canonRecur(''), canonRecur('toString')]).toEqual(['yearly', null, null]);
  // Only the shape is checked here, so month 13 passes; the ranges are checked before a series is
  // counted. Days without leading zeros are refused, as they wouldn't compare rightly as texts.
  expect([toYmd('2026-13-45'), toYmd('2026-1-5'), toYmd(5)]).toEqual(['2026-13-45', null, null]);
});

/**
 * Unrolls a row of the table: the first day takes no step, and each later one adds the next,
 * starting over at the end. From 7 January, '5 2' gives the 12th, 14th and 19th. Months count from
 * 0, hence the minus one.
 */
function walk(first: string, count: number, steps: number[]): string[] {
  let number = dayNumber(Number(first.slice(0, 4)), Number(first.slice(5, 7)) - 1, Number(first.slice(8)));
  return Array.from({ length: count }, (_, index) => {
    if (index) number += steps[(index - 1) % steps.length] ?? 0;
    return dayOfNumber(number);
  });
}

/**
 * A moment by the computer's own clock, so the same day and hour are a different instant in each
 * zone.
 */
function atTime(day: string, hour: number, minute: number): Date {
  return new Date(Number(day.slice(0, 4)), Number(day.slice(5, 7)) - 1, Number(day.slice(8)), hour, minute);
}
