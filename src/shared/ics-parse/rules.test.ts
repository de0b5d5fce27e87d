import { afterEach, describe, expect, test, vi } from 'vitest';
import { parseRRule } from './rules';

afterEach(() => {
  vi.unstubAllEnvs();
});

/** The mapping in words: `weekdays 1,3 every 2 until 2026-12-31`, then what the calendar can't express, then the notes. */
function read(rule: string, ymd: string, srcYmd = ymd, hm: string | null = null): string[] {
  const notes: string[] = [];
  const { recurring, byWeekday, recEvery, recUntil, unsupported } = parseRRule(
    rule,
    { ymd, srcYmd, hm },
    (reason) => notes.push(reason),
    (reason) => notes.push(`told: ${reason}`),
  );
  const chosen = byWeekday ? ` ${byWeekday.join()} every ${recEvery}` : '';
  const until = recUntil ? ` until ${recUntil}` : '';
  return [`${recurring}${chosen}${until}`, ...unsupported, ...notes.filter((note) => note !== 'rrule-part')];
}

// 2026-09-02 is a Wednesday, 2026-09-26 the fourth and last Saturday of its month, 2026-10-13 the second Tuesday.
describe.each([
  {
    about: 'days and weeks',
    cases: [
      ['FREQ=DAILY', '2026-09-02', 'daily'],
      ['FREQ=DAILY;INTERVAL=3', '2026-09-02', 'null', 'INTERVAL=3 on DAILY'],
      [`FREQ=DAILY;INTERVAL=${'9'.repeat(400)}`, '2026-09-02', 'null', 'INTERVAL=9007199254740991 on DAILY'],
      ['FREQ=DAILY;BYDAY=MO,TU,WE,TH,FR', '2026-09-02', 'weekdays 1,2,3,4,5 every 1'],
      ['FREQ=WEEKLY;BYDAY=WE', '2026-09-02', 'weekly'],
      ['freq=weekly; INTERVAL=2;BYDAY=WE', '2026-09-02', 'every-other-week'],
      ['FREQ=WEEKLY;INTERVAL=3', '2026-09-02', 'weekdays 3 every 3'],
      ['FREQ=WEEKLY;BYDAY=WE,MO', '2026-09-01', 'weekdays 1,3 every 1'],
      [
        'FREQ=WEEKLY;INTERVAL=2;BYDAY=SA,SU',
        '2026-09-26',
        'null',
        'INTERVAL=2 with BYDAY including SU (weeks start MO)',
      ],
      ['FREQ=WEEKLY;INTERVAL=2;BYDAY=SA,SU;WKST=SU', '2026-09-26', 'weekdays 0,6 every 2'],
      // A Sunday is the last day of its rule's week: the first Monday is a week later than the calendar would count.
      [
        'FREQ=WEEKLY;INTERVAL=2;BYDAY=MO,WE',
        '2026-09-06',
        'null',
        'INTERVAL=2 with BYDAY=MO,WE (weeks start MO)',
      ],
      ['FREQ=WEEKLY;BYMONTH=6;BYHOUR=9', '2026-09-02', 'weekly', 'BYHOUR', 'BYMONTH=6 on WEEKLY'],
    ],
  },
  {
    about: 'months',
    cases: [
      ['FREQ=MONTHLY;BYMONTHDAY=15', '2026-09-15', 'monthly'],
      [
        'FREQ=MONTHLY;BYMONTHDAY=15',
        '2026-09-10',
        'monthly',
        'BYMONTHDAY=15 (read as monthly from its start date, the 10th)',
      ],
      ['FREQ=MONTHLY;BYMONTHDAY=-1', '2026-08-31', 'monthly', 'told: month-end'],
      ['FREQ=MONTHLY;INTERVAL=3', '2026-09-15', 'null', 'INTERVAL=3 on MONTHLY'],
      ['FREQ=MONTHLY;BYDAY=4SA', '2026-09-26', 'monthly-weekday'],
      ['FREQ=MONTHLY;BYDAY=-1SA', '2026-09-26', 'monthly-weekday-last'],
      ['FREQ=MONTHLY;BYDAY=TU;BYSETPOS=2', '2026-10-13', 'monthly-weekday'],
      [
        'FREQ=MONTHLY;BYDAY=2TU',
        '2026-10-20',
        'null',
        'BYDAY=2TU (the 2nd Tuesday of each month — imported as a one-off on its first date)',
      ],
      [
        'FREQ=MONTHLY;BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1',
        '2026-09-30',
        'null',
        'BYDAY=MO,TU,WE,TH,FR;BYSETPOS=-1 (the last Monday of each month — imported as a one-off on its first date)',
      ],
      ['FREQ=MONTHLY;BYDAY=SA', '2026-09-26', 'weekly'],
      // Friday the 13th, not every Friday.
      ['FREQ=MONTHLY;BYDAY=FR;BYMONTHDAY=13', '2026-11-13', 'null', 'BYDAY=FR with BYMONTHDAY=13 on MONTHLY'],
    ],
  },
  {
    about: 'years and what is no rule',
    cases: [
      ['FREQ=YEARLY;BYMONTH=9;BYMONTHDAY=9', '2026-09-09', 'yearly'],
      ['FREQ=YEARLY', '2028-02-29', 'yearly', 'told: leap-day'],
      ['FREQ=YEARLY;BYMONTH=5;BYDAY=2SU', '2026-05-10', 'yearly', 'BYDAY=2SU', 'BYDAY=2SU on YEARLY'],
      ['FREQ=HOURLY', '2026-09-02', 'null', 'FREQ=HOURLY'],
      ['nonsense', '2026-09-02', 'null', 'RRULE with no FREQ'],
    ],
  },
  {
    about: 'ends',
    cases: [
      ['FREQ=DAILY;COUNT=5', '2026-09-01', 'daily until 2026-09-05'],
      ['FREQ=WEEKLY;BYDAY=MO,WE;COUNT=4', '2026-09-07', 'weekdays 1,3 every 1 until 2026-09-16'],
      ['FREQ=DAILY;COUNT=0', '2026-09-01', 'daily'],
      ['FREQ=DAILY;INTERVAL=2;COUNT=5', '2026-09-01', 'null', 'INTERVAL=2 on DAILY', 'COUNT=5'],
      [
        'FREQ=WEEKLY;BYDAY=MO,WE;COUNT=900',
        '2026-09-07',
        'weekdays 1,3 every 1',
        'COUNT=900 (series is longer than we looked)',
      ],
      ['FREQ=DAILY;COUNT=5;UNTIL=20261231', '2026-09-01', 'daily until 2026-12-31'],
      ['FREQ=DAILY;UNTIL=soon', '2026-09-01', 'daily', 'UNTIL=soon'],
    ],
  },
])('$about', ({ cases }) => {
  test.each(cases)('%s from %s', (rule, start = '', ...expected) => {
    expect(read(rule ?? '', start)).toEqual(expected);
  });
});

test('an end at midnight UTC is a day as written, any other time is exact', () => {
  vi.stubEnv('TZ', 'America/New_York');
  expect(read('FREQ=DAILY;UNTIL=20261231T000000Z', '2026-09-01', '2026-09-01', '16:00')).toEqual([
    'daily until 2026-12-31',
  ]);
  expect(read('FREQ=DAILY;UNTIL=20261219T045959Z', '2026-09-01', '2026-09-01', '16:00')).toEqual([
    'daily until 2026-12-18',
  ]);
  vi.stubEnv('TZ', 'Australia/Brisbane');
  expect(read('FREQ=DAILY;UNTIL=20261231T235959Z', '2026-09-01')).toEqual(['daily until 2027-01-01']);
});

test('a start that moves over midnight takes its rule along', () => {
  // Los Angeles, read in Brisbane: Friday afternoon is Saturday.
  expect(read('FREQ=WEEKLY;BYDAY=FR;UNTIL=20261225', '2026-02-07', '2026-02-06')).toEqual([
    'weekly until 2026-12-26',
  ]);
  expect(read('FREQ=WEEKLY;BYDAY=TU,FR', '2026-02-07', '2026-02-06')).toEqual(['weekdays 3,6 every 1']);
  // A Saturday there is a Sunday here, which the calendar counts to the next week.
  expect(read('FREQ=WEEKLY;INTERVAL=2;BYDAY=TH,SA;WKST=SU', '2026-02-06', '2026-02-05')).toEqual([
    'null',
    'INTERVAL=2 with BYDAY=TH,SA from another time zone',
  ]);
  expect(read('FREQ=MONTHLY;BYDAY=1FR', '2026-02-07', '2026-02-06')).toEqual(['monthly-weekday']);
});
