/*
 * Follows a calendar file's text from folded lines through names, parameters and escapes to days,
 * times and durations. Results depend on the clock of the computer that reads, so tests that need
 * a certain one set TZ first. The expected notes matter as much as the values: a readable date
 * must leave none, a doubtful one must say why.
 */
import { afterEach, expect, test, vi } from 'vitest';
import {
  _crossesDst,
  _tzKnown,
  addDaysYmd,
  daysBetween,
  parseDuration,
  parseWhen,
  windowsToIana,
} from './dates';
import { splitLine, unescapeText, unfold } from './lines';
import { WINDOWS_TZ } from './windows-zones';

// Without this, a zone set by one test would still rule the next.
afterEach(() => {
  vi.unstubAllEnvs();
});

test('folded lines are joined whatever the line ends, and only one blank goes with the fold', () => {
  // The second fold has two blanks and keeps one, the tab goes entirely, and the empty line stays.
  const folded = '\uFEFFSUMMARY:Swim\n ming\n  lesson\n\tat six\n\nEND:VEVENT\n';
  for (const lineEnd of ['\n', '\r\n', '\r']) {
    expect(unfold(folded.replaceAll('\n', lineEnd))).toBe('SUMMARY:Swimming lessonat six\n\nEND:VEVENT\n');
  }
  expect(unfold(null)).toBe('');
});

test('a line splits at the first colon outside quotes', () => {
  expect(splitLine('attendee;CN="Lee; Jo: mum";rsvp;X="":mailto:jo@example.org')).toEqual({
    name: 'ATTENDEE',
    params: { CN: 'Lee; Jo: mum', RSVP: '', X: '' },
    value: 'mailto:jo@example.org',
  });
  // In the second text the quote never closes, so its colon doesn't count; the third has no name.
  expect(['no colon', 'X;CN="open:value', ':value', ''].map(splitLine)).toEqual([null, null, null, null]);
});

test('texts lose their escapes in one pass', () => {
  // A second pass would turn the n after the double backslash into a line break. The blank at the
  // end is there because a template can't end in a single backslash.
  expect(unescapeText(String.raw`Fish\, chips\; \"wow\"\nand\N C:\\new \😀 end\ `.trimEnd())).toBe(
    'Fish, chips; "wow"\nand\n C:\\new 😀 end\\',
  );
});

// For the skipped 02:30 in New York, the first guess finds 300 minutes behind UTC and the
// corrected one 240. Taking 240 gives 06:30 UTC, where 300 still holds, so the time is in the gap;
// 300 is used, giving 07:30 UTC, shown as 03:30.
test.each([
  // A day is that day for every reader.
  ['UTC', '20260925', { TZID: 'America/New_York' }, '2026-09-25', null],
  ['Australia/Brisbane', ' 20260925T160059 ', {}, '2026-09-25', '16:00'],
  ['Australia/Brisbane', '20260206T160000', { TZID: 'America/Los_Angeles' }, '2026-02-07', '10:00'],
  ['America/New_York', '20261231T000000Z', {}, '2026-12-30', '19:00'],
  ['Australia/Brisbane', '20260120T090000', { TZID: 'aus eastern standard time' }, '2026-01-20', '08:00'],
  [
    'UTC',
    '20260701T090000',
    { TZID: '/registry.example/20050126_1/America/New_York' },
    '2026-07-01',
    '13:00',
  ],
  // Skipped by the clocks of New York: moved past the gap.
  ['America/New_York', '20260308T023000', { TZID: 'America/New_York' }, '2026-03-08', '03:30'],
  ['America/New_York', '20260308T020000', { TZID: 'America/New_York' }, '2026-03-08', '03:00'],
  // Shown twice: the earlier instant west of Greenwich, the later one east of it.
  ['UTC', '20261101T013000', { TZID: 'America/New_York' }, '2026-11-01', '05:30'],
  ['UTC', '20260405T023000', { TZID: 'Australia/Sydney' }, '2026-04-04', '16:30'],
  // "Never", as some programs write it, has no next day.
  ['Australia/Brisbane', '99991231T235959Z', {}, '9999-12-31', '23:59'],
])('read in %s, %s %o is %s at %s', (zone, value, params, ymd, hm) => {
  vi.stubEnv('TZ', zone);
  const notes: string[] = [];
  const when = parseWhen(value, params as Record<string, string>, (reason) => notes.push(reason));
  const written = value.trim();
  // The source day is never moved: the Los Angeles row keeps the 6th here while its day becomes
  // the 7th.
  const srcYmd = `${written.slice(0, 4)}-${written.slice(4, 6)}-${written.slice(6, 8)}`;
  expect([when, notes]).toEqual([{ ymd, srcYmd, hm, allDay: hm === null }, []]);
});

test('what is no date, or in no known zone, is said', () => {
  vi.stubEnv('TZ', 'Australia/Brisbane');
  const read = (value: string, params: Record<string, string> = {}) => {
    const notes: string[] = [];
    const when = parseWhen(value, params, (reason, detail) => notes.push(`${reason}: ${detail}`));
    return [when.bad ? 'bad' : `${when.ymd} ${when.hm}`, ...notes];
  };
  for (const value of ['20260925T160000z', '20260925T1600', '20260925T160000.5Z', '2026-09-25', '']) {
    expect(read(value)).toEqual(['bad', `unreadable-date: could not read the date value "${value}"`]);
  }
  expect(read('20260206T160000', { VALUE: 'date', TZID: 'America/Los_Angeles' })).toEqual([
    '2026-02-07 10:00',
    'value-date-mismatch: VALUE=DATE on a date-time value "20260206T160000" — read as a timed event',
  ]);
  // The second name has only two segments, and a prefix is cut off only when more are left over.
  for (const zone of ['Custom Zone', '/Europe/London', 'constructor']) {
    expect(read('20260206T160000', { TZID: zone })).toEqual([
      '2026-02-06 16:00',
      `unknown-timezone: time zone "${zone}" is not one this device knows — the clock time was kept as written`,
    ]);
  }
});

test('every Windows zone stands for one that the database knows', () => {
  // The next check would pass just as well with rows missing, so the count guards against a lost
  // one.
  expect(Object.keys(WINDOWS_TZ)).toHaveLength(142);
  expect(Object.values(WINDOWS_TZ).filter((zone) => !_tzKnown(zone))).toEqual([]);
  expect(windowsToIana('  ')).toBeNull();
});

test('durations in minutes', () => {
  // Seconds are rounded down to minutes, so 90 make 1. The last entry must be plain zero, as toBe
  // tells it from negative zero.
  const durations = {
    P1DT2H30M: 1590,
    PT90S: 1,
    '-PT15M': -15,
    P1W: 10_080,
    '+P1W1D': 11_520,
    ' PT0S ': 0,
    '-PT0S': 0,
  };
  for (const [text, minutes] of Object.entries(durations)) expect(parseDuration(text), text).toBe(minutes);
  // Four hundred nines overflow to Infinity, which is refused like a malformed text.
  for (const text of ['P', 'PT', '-P', 'pt15m', 'PT15', '15M', 'P1D2H', `P${'9'.repeat(400)}D`, '']) {
    expect(parseDuration(text), text).toBeNull();
  }
});

test('clocks that drift apart within the year', () => {
  vi.stubEnv('TZ', 'America/New_York');
  expect([_crossesDst('2026-06-01'), _crossesDst('2026-06-01', 'America/New_York')]).toEqual([true, false]);
  // London changes three weeks later.
  expect(_crossesDst('2026-06-01', 'Europe/London')).toBe(true);
  // Brisbane keeps one offset all year, so it stays level with UTC but not with Sydney.
  vi.stubEnv('TZ', 'Australia/Brisbane');
  expect([_crossesDst('2026-06-01'), _crossesDst('2026-06-01', 'Australia/Sydney')]).toEqual([false, true]);
  expect(_crossesDst('someday')).toBe(false);
});

test('days are counted on the plain calendar', () => {
  expect([daysBetween('2028-02-28', '2028-03-01'), daysBetween('2026-01-02', '2026-01-01')]).toEqual([2, -1]);
  expect(daysBetween('2026-01-02', 'someday')).toBeNull();
  // Date.UTC would take the year 99 for 1999.
  expect(addDaysYmd('0099-12-31', 1)).toBe('0100-01-01');
  // Too large a step stops at the last day.
  expect(addDaysYmd('9999-12-30', 1e9)).toBe('9999-12-31');
  expect(addDaysYmd('someday', 1)).toBe('someday');
});
