import { afterEach, expect, test, vi } from 'vitest';
import { occurrencesInRange } from '../recur';
import { parseICS, summarise, type ImportedEvent, type ReadingResult } from './index';

afterEach(() => {
  vi.unstubAllEnvs();
});

/** A calendar of events, each given by its lines. */
function read(...events: string[]): ReadingResult {
  return parseICS(calendar(...events.map(vevent)));
}

function calendar(...parts: string[]): string {
  return ['BEGIN:VCALENDAR', ...parts, 'END:VCALENDAR', ''].join('\n');
}

function vevent(lines: string): string {
  return `BEGIN:VEVENT\n${lines.trim().replace(/\n\s+/g, '\n')}\nEND:VEVENT`;
}

function days({ events }: ReadingResult): string[] {
  return events.map(({ date, time, timeEnd, title }) => [date, time ?? '-', timeEnd ?? '-', title].join(' '));
}

function notes({ unread, info }: ReadingResult): string[] {
  return [...unread, ...info].map(({ reason, detail }) => `${reason}: ${detail}`);
}

const reasons = ({ unread, info }: ReadingResult) => [...unread, ...info].map(({ reason }) => reason);

test('an event becomes one entry a day', () => {
  const cases: Record<string, string[]> = {
    'DTSTART:20260925\nDTEND:20260926': ['2026-09-25 - - x'],
    'DTSTART:20260925\nDTEND:20260925': ['2026-09-25 - - x'],
    'DTSTART:20260925\nDURATION:P2D': ['2026-09-25 - - x · day 1 of 2', '2026-09-26 - - x · day 2 of 2'],
    'DTSTART:20260925T180000\nDTEND:20260926T000000': ['2026-09-25 18:00 23:59 x'],
    'DTSTART:20260925T220000\nDTEND:20260926T020000': [
      '2026-09-25 22:00 - x · day 1 of 2',
      '2026-09-26 - 02:00 x · day 2 of 2',
    ],
    'DTSTART:20260925T230000\nDURATION:PT1H30M': [
      '2026-09-25 23:00 - x · day 1 of 2',
      '2026-09-26 - 00:30 x · day 2 of 2',
    ],
    'DTSTART:20260925T090000\nDTEND:20260928T000000': [
      '2026-09-25 09:00 - x · day 1 of 3',
      '2026-09-26 - - x · day 2 of 3',
      '2026-09-27 - 00:00 x · day 3 of 3',
    ],
  };
  for (const [lines, expected] of Object.entries(cases))
    expect(days(read(`SUMMARY:x\n${lines}`)), lines).toEqual(expected);

  const long = read('SUMMARY:Tour\nUID:t\nDTSTART:20260925\nDTEND:20261130');
  expect([long.events.length, long.events.at(-1)?.spanTotal, long.stats.multiDay]).toEqual([60, 60, 1]);
  expect(notes(long)).toEqual([
    'span-too-long: "Tour" runs for 66 days; the first 60 were imported and the last 6 were not',
  ]);
  const cut = parseICS(calendar(vevent('SUMMARY:x\nDTSTART:20260925T220000\nDTEND:20260926T020000')), {
    maxSpanDays: 1,
  });
  expect([days(cut), reasons(cut)]).toEqual([['2026-09-25 22:00 - x'], ['span-too-long', 'overnight-event']]);
});

test('the whole record of an event', () => {
  const { events, stats } = parseICS(
    calendar(
      'METHOD:publish',
      'X-WR-CALNAME:Old',
      'X-WR-CALNAME:Ours\\, all',
      vevent('UID: a\nUID:b\nSEQUENCE:3x\nDTSTART:20260925'),
    ),
    { batch: 'imp-1' },
  );
  expect(events).toEqual([
    {
      title: '(untitled event)',
      date: '2026-09-25',
      time: null,
      timeEnd: null,
      notes: '',
      allDay: true,
      recurring: null,
      byWeekday: null,
      recEvery: null,
      recUntil: null,
      recSkip: null,
      srcUid: 'a',
      srcSeq: 3,
      src: 'ics',
      importBatch: 'imp-1',
      spanIndex: null,
      spanTotal: null,
      isOverride: false,
    },
  ]);
  expect(stats).toMatchObject({ lines: 12, components: 2, vevents: 1, imported: 1, allDay: 1 });
  expect([stats.method, stats.calendarName]).toEqual(['PUBLISH', 'Ours, all']);
});

test('a weekend that repeats keeps its later days in step', () => {
  const { events, unread } = read(
    `SUMMARY:With Dad
    UID:w
    DTSTART:20260904T170000
    DTEND:20260906T170000
    RRULE:FREQ=WEEKLY;INTERVAL=2;UNTIL=20261030T170000
    EXDATE:20260918T170000`,
    'UID:w\nSTATUS:CANCELLED\nRECURRENCE-ID:20261016T170000\nDTSTART:20261016T170000',
  );
  const dates = (event: ImportedEvent) => occurrencesInRange(event, '2026-09-01', '2026-12-31').join(' ');
  expect(events.map(dates)).toEqual([
    '2026-09-04 2026-10-02 2026-10-30',
    '2026-09-05 2026-10-03 2026-10-31',
    '2026-09-06 2026-10-04 2026-11-01',
  ]);
  expect(unread).toEqual([]);

  const nights = read(
    'SUMMARY:Night shift\nDTSTART:20260907T220000\nDTEND:20260908T060000\nRRULE:FREQ=WEEKLY;BYDAY=MO,SA',
  );
  expect(nights.events.map((event) => event.byWeekday)).toEqual([
    [1, 6],
    [0, 2],
  ]);
});

test('cancelled events and answers to invitations bring nothing, and say why', () => {
  const event = vevent('UID:a\nSUMMARY:Talk\nDTSTART:20260925T100000\nRRULE:FREQ=DAILY');
  const read2 = (...parts: string[]) => {
    const result = parseICS(calendar(...parts));
    return [result.events.length, ...reasons(result)];
  };
  expect(read2('METHOD:CANCEL', event)).toEqual([0, 'cancelled']);
  expect(read2('METHOD:REPLY', event)).toEqual([0, 'invite-reply']);
  // The next calendar in one file has a purpose of its own.
  expect(read2('METHOD:CANCEL', event, 'END:VCALENDAR', 'BEGIN:VCALENDAR', event)).toEqual([1, 'cancelled']);
  expect(notes(read('UID:z\nSTATUS:cancelled\nRECURRENCE-ID:20260926\nDTSTART:20260926'))).toEqual([
    'cancelled: one occurrence on 2026-09-26 was cancelled in the source calendar, but its repeating event is not in this file',
  ]);
});

test('a series that changes from a day on ends there and goes on as the change says', () => {
  const change = `SUMMARY:Choir
    UID:c
    RECURRENCE-ID;RANGE=THISANDFUTURE:20261012
    DTSTART:20261013`;
  const result = read(change, 'SUMMARY:Choir\nUID:c\nDTSTART:20260907\nRRULE:FREQ=WEEKLY;UNTIL=20261231');
  expect(result.events.map(({ date, recurring, recUntil }) => [date, recurring, recUntil])).toEqual([
    ['2026-10-13', 'weekly', '2026-12-31'],
    ['2026-09-07', 'weekly', '2026-10-11'],
  ]);
  expect(result.stats.recurring).toBe(2);
  expect(notes(result)).toEqual([
    'series-changed: "Choir" changes from 2026-10-12 onward in the source calendar; it was imported as the original series ending 2026-10-11 plus a new series starting 2026-10-13',
  ]);
  expect(reasons(read(change))).toEqual(['moved-occurrence']);

  const moved = read('UID:c\nSUMMARY:Choir\nRECURRENCE-ID:20261012\nDTSTART:20261013\nRRULE:FREQ=WEEKLY');
  expect([moved.events[0]?.recurring, moved.stats.recurring, reasons(moved)]).toEqual([
    null,
    0,
    ['moved-occurrence'],
  ]);
});

test('extra dates are events of their own, skipped days of whole days are read as written', () => {
  vi.stubEnv('TZ', 'America/New_York');
  const extra = read(`SUMMARY:Vet
    UID:v
    DTSTART:20260924T090000
    DTEND:20260924T093000
    RDATE:20261001T100000,20261008T234500/PT1H,soon`);
  expect(extra.events.map(({ date, time, timeEnd, srcUid }) => [date, time, timeEnd, srcUid])).toEqual([
    ['2026-09-24', '09:00', '09:30', 'v'],
    ['2026-10-01', '10:00', '10:30', 'v#rdate-2026-10-01'],
    ['2026-10-08', '23:45', null, 'v#rdate-2026-10-08'],
  ]);
  expect(notes(extra)).toEqual([
    'rdate: 1 extra date (RDATE) on "Vet" could not be read',
    'rdate: "Vet" also happens on 2 extra dates (RDATE); each was imported as its own one-off event',
  ]);
  const allDay = read('DTSTART:20261005\nRRULE:FREQ=WEEKLY\nEXDATE:20261012T000000Z, x,20261019');
  expect(allDay.events[0]?.recSkip).toEqual(['2026-10-12', '2026-10-19']);
});

test('what will show at another time than in the source is told', () => {
  vi.stubEnv('TZ', 'Australia/Brisbane');
  const lesson = (start: string) => `SUMMARY:Violin\n${start}\nRRULE:FREQ=WEEKLY`;
  // Brisbane has no summer time, Sydney has: only one of the two clocks moves.
  expect(notes(read(lesson('DTSTART;TZID=Australia/Sydney:20260907T160000')))).toEqual([
    'dst-shift: "Violin" repeats across a daylight-saving change; every occurrence is shown at 16:00, which will be an hour out for part of the year',
  ]);
  expect(notes(read(lesson('DTSTART:20260907T060000Z')))).toEqual([]);
  vi.stubEnv('TZ', 'Australia/Sydney');
  expect(notes(read(lesson('DTSTART;TZID=Australia/Sydney:20260907T160000')))).toEqual([]);
  expect(reasons(read(lesson('DTSTART:20260907T060000Z')))).toEqual(['dst-shift']);

  const floating = [7, 8, 9].map((day) => vevent(`SUMMARY:x\nDTSTART:2026090${day}T160000`));
  expect(notes(parseICS(calendar('X-WR-TIMEZONE:Europe/London', ...floating)))).toEqual([
    'calendar-timezone: this calendar says its times are in Europe/London, but 3 of them carry no time zone — they were read at this device’s own clock, which may be the wrong hour',
  ]);
  expect(notes(parseICS(calendar('X-WR-TIMEZONE:Australia/Hobart', ...floating)))).toEqual([]);
});

test('damaged files are read as far as they go', () => {
  const lost = parseICS(
    'BEGIN:VCALENDAR\nBEGIN:VEVENT\nDTSTART:20260925\nBEGIN:VEVENT\nDTSTART:20260926\nSUMMARY:Last',
  );
  expect([days(lost), notes(lost)]).toEqual([
    ['2026-09-25 - - (untitled event)', '2026-09-26 - - Last'],
    [
      'missing-end: an event in this file has no END:VEVENT line; it was closed where the next one began',
      'unclosed-component: the file ends inside VCALENDAR > VEVENT — it may be truncated',
      'missing-end: the last event in this file has no END:VEVENT line; it was read anyway',
    ],
  ]);
  const stray = read('DTSTART:20260925T100000\nDTEND:20260925T090000\nEND:VALARM\nLOCATION:Hall');
  expect([days(stray), stray.events[0]?.notes, reasons(stray)]).toEqual([
    ['2026-09-25 10:00 - (untitled event)'],
    '📍 Hall',
    ['unbalanced-component', 'backwards-end'],
  ]);
  // Events that never end don't count as nested in each other.
  const endless = parseICS(`BEGIN:VCALENDAR\n${'BEGIN:VEVENT\nDTSTART:20260925\n'.repeat(30)}`);
  expect(endless.events).toHaveLength(30);

  expect(
    reasons(read('SUMMARY:x', 'DTSTART:soon', 'DTSTART:20260925\nDURATION:long\nEXRULE:FREQ=DAILY')),
  ).toEqual(['no-start', 'unreadable-date', 'unreadable-duration', 'exrule']);
  for (const text of ['', null, 'PK\u0003\u0004', 'BEGIN:VCARD']) {
    const result = parseICS(text);
    expect([reasons(result), result.stats.lines]).toEqual([['not-a-calendar'], 0]);
  }
  const others = parseICS(
    calendar(...['VTODO', 'VTODO', 'VJOURNAL'].map((name) => `BEGIN:${name}\nEND:${name}`)),
  );
  expect(notes(others)).toEqual([
    'component-not-imported: this file also holds 2 to-dos (VTODO), which the Kinhaven calendar cannot hold',
    'component-not-imported: this file also holds 1 journal entry (VJOURNAL), which the Kinhaven calendar cannot hold',
  ]);
  const empty = parseICS(calendar());
  expect([notes(empty), summarise(empty), summarise(null)]).toEqual([
    ['no-events: this calendar file contains no events at all'],
    "0 events · 1 we couldn't read",
    '',
  ]);
});

// None of these may grow with the product of its measures; a reading that did would not end within the test's time.
test('hostile files stay bounded', () => {
  const many = parseICS(calendar(vevent('DTSTART:20260925').concat('\n').repeat(5001)));
  expect([many.events.length, notes(many)]).toEqual([
    5000,
    ['too-many-events: this file holds more than 5000 events; 1 more were not read'],
  ]);

  const wide = read(
    `SUMMARY:${'🎈'.repeat(50_000)}\nUID:${'u'.repeat(1e6)}\nDTSTART:20260101\nDTEND:20260302`,
  );
  expect([wide.events.length, reasons(wide)]).toEqual([60, ['text-clipped']]);
  expect(wide.events[0]?.title).toBe(`${'🎈'.repeat(150)}… · day 1 of 60`);
  expect(wide.events[0]?.srcUid).toHaveLength(1000);

  const deep = parseICS(`BEGIN:VCALENDAR\n${'BEGIN:A\n'.repeat(200_000)}${'END:B\n'.repeat(200_000)}`);
  expect([deep.stats.components, deep.unread.length, deep.stats.unsupported]).toEqual([
    200_001,
    20_001,
    { 'too-deeply-nested': 1, 'unbalanced-component': 200_000, 'unclosed-component': 1 },
  ]);

  const skips = `EXDATE:${'20260926,'.repeat(100_000)}`;
  const long = read(`UID:s\nDTSTART:20260925\nDTEND:20261101\nRRULE:FREQ=YEARLY\n${skips}`);
  expect([long.events[0]?.recSkip, reasons(long)]).toEqual([null, ['too-many-dates']]);

  const zone = read(
    `DTSTART:20260925T100000\nEXDATE;TZID=${'z'.repeat(1e6)}:${'20260926T100000,'.repeat(100_000)}`,
  );
  expect(zone.stats.unsupported).toEqual({ 'unknown-timezone': 100_000 });

  const cancelled = vevent('UID:s\nSTATUS:CANCELLED\nRECURRENCE-ID:20260926').concat('\n').repeat(50_000);
  const series = parseICS(calendar(vevent('UID:s\nDTSTART:20260925\nRRULE:FREQ=DAILY'), cancelled));
  expect([series.events[0]?.recSkip, series.unread]).toEqual([['2026-09-26'], []]);
});
