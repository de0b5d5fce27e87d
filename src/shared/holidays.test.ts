/*
 * Checks the holiday functions against the table that comes with the app, so the expected days are
 * real entries and a new table can break them. Ranges, region codes and the guess for a picker
 * come first, then the same functions run with no table at all.
 */
import { expect, test } from 'vitest';
import {
  clean,
  covers,
  daysBetween,
  guessRegion,
  has,
  holidayEntries,
  label,
  regions,
  years,
} from './holidays';

test('the holidays of the family region stand on the calendar, days in order', () => {
  expect(holidayEntries('AU-QLD', '2026-01-02', '2026-01-31')).toEqual([
    {
      id: 'hol-AU-QLD-2026-01-26',
      title: '🎉 Australia Day',
      date: '2026-01-26',
      type: 'holiday',
      _isHoliday: true,
    },
  ]);
  const titles = (code: string, from: string, to: string) =>
    daysBetween(code, from, to).map(({ date, title }) => `${date} ${title}`);
  // Christmas 2027 is a Saturday and Boxing Day a Sunday, so the table has both the days
  // themselves and the Monday and Tuesday observed for them.
  expect(titles('AU-NSW', '2027-12-25', '2028-01-03')).toEqual([
    '2027-12-25 Christmas Day',
    '2027-12-26 Boxing Day',
    '2027-12-27 Christmas Day (observed)',
    '2027-12-28 Boxing Day (observed)',
    '2028-01-01 New Year’s Day',
    '2028-01-03 New Year’s Day (observed)',
  ]);
  expect(titles('AU-QLD', '2027-04-01', '2027-04-30')).toEqual([
    '2027-04-25 Anzac Day',
    '2027-04-26 Anzac Day (observed)',
  ]);
  // Each entry is filtered by its own date: Christmas 2032 lies before the range, yet its observed
  // Monday is listed.
  expect(
    titles('AU-TAS', '2032-12-26', '2033-01-04').concat(titles('AU-TAS', '2036-01-02', '2036-01-31')),
  ).toEqual([
    '2032-12-26 Boxing Day',
    '2032-12-27 Christmas Day (observed)',
    '2032-12-28 Boxing Day (observed)',
    '2033-01-01 New Year’s Day',
    '2033-01-03 New Year’s Day (observed)',
    '2036-01-26 Australia Day',
    '2036-01-28 Australia Day (observed)',
  ]);
  // A range that runs backwards is empty, not an error.
  expect(titles('AU-NSW', '2027-12-31', '2027-01-01')).toEqual([]);
  // The last code is a name that every object inherits; only the table's own keys count as
  // regions.
  for (const code of ['none', '', 'AU-XYZ', 'constructor'])
    expect(titles(code, '2026-01-01', '2026-12-31')).toEqual([]);
});

test('every region has New Year and Christmas in every year, and nothing outside them', () => {
  for (const { code } of regions()) {
    for (const year of years()) {
      const days = daysBetween(code, `${year}-01-01`, `${year}-12-31`).map(({ date }) => date);
      expect(days, code).toContain(`${year}-12-25`);
      // As late as 3 January, because a New Year on a Saturday is observed on the Monday.
      expect(
        days.some((date) => date <= `${year}-01-03`),
        code,
      ).toBe(true);
    }
  }
  expect(['2024-12-31', '2025-01-01', '2036-12-31', '2037-01-01'].map((day) => covers(day))).toEqual([
    false,
    true,
    true,
    false,
  ]);
});

test('a region is named, guessed and kept only when the table has it', () => {
  expect(['AU-QLD', 'NZ', 'none', ''].map((code) => label(code))).toEqual([
    'Queensland, Australia',
    'New Zealand',
    '',
    '',
  ]);
  // The zone wins over the language. In the third pair the script "Hans" is passed over, being
  // longer than two letters.
  const guesses: [string, string][] = [
    ['Europe/Belfast', 'en-US'],
    ['Mars/Olympus', 'en_GB'],
    ['Mars/Olympus', 'zh-Hans-AU'],
    ['Mars/Olympus', 'de'],
  ];
  expect(guesses.map(([zone, language]) => guessRegion(zone, language))).toEqual([
    'GB-NIR',
    'GB-ENGWLS',
    'AU-NSW',
    '',
  ]);
  expect(['none', 'IE', 'AU-XYZ', undefined, 7].map((value) => clean(value))).toEqual([
    'none',
    'IE',
    '',
    '',
    '',
  ]);
});

test('without a table there are no regions and no holidays', () => {
  // Null has to be passed outright, since undefined would bring in the default table.
  expect([regions(null), years(null), holidayEntries('NZ', '2026-01-01', '2026-12-31', null)]).toEqual([
    [],
    [],
    [],
  ]);
  expect([has('NZ', null), covers('2026-01-01', null), clean('NZ', null)]).toEqual([false, false, '']);
});
