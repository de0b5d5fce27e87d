// Calendar files as the big programs write them, each with that program's habits, and what a family in Brisbane should
// find on its calendar afterwards.
import { afterAll, beforeAll, expect, test, vi } from 'vitest';
import { parseICS, summarise, type ImportedEvent } from './index';

beforeAll(() => {
  vi.stubEnv('TZ', 'Australia/Brisbane');
});
afterAll(() => {
  vi.unstubAllEnvs();
});

interface Sample {
  program: string;
  file: string;
  events: string[];
  summary: string;
  notes?: string[];
}

const samples: Sample[] = [
  {
    program: 'Google Calendar: a series with a cancelled and a moved day, alarms, folded lines',
    file: String.raw`BEGIN:VCALENDAR
PRODID:-//Google Inc//Google Calendar 70.9054//EN
VERSION:2.0
CALSCALE:GREGORIAN
METHOD:PUBLISH
X-WR-CALNAME:Nguyen family
X-WR-TIMEZONE:Australia/Brisbane
BEGIN:VTIMEZONE
TZID:Australia/Brisbane
BEGIN:STANDARD
DTSTART:19700101T000000
RRULE:FREQ=YEARLY
TZOFFSETFROM:+1000
TZOFFSETTO:+1000
END:STANDARD
END:VTIMEZONE
BEGIN:VEVENT
DTSTART;TZID=Australia/Brisbane:20260202T160000
DTEND;TZID=Australia/Brisbane:20260202T170000
RRULE:FREQ=WEEKLY;WKST=MO;UNTIL=20260629T135959Z;BYDAY=MO
EXDATE;TZID=Australia/Brisbane:20260406T160000
DTSTAMP:20261231T010203Z
UID:4k2@google.com
SUMMARY:Swimming\, squad B
LOCATION:Aquatic Centre\, 12 River Rd
DESCRIPTION:Bring togs\, towel and a hat.\n\nThe car park closes at six\, so c
 ome early.
STATUS:CONFIRMED
BEGIN:VALARM
ACTION:DISPLAY
DESCRIPTION:This is an event reminder
TRIGGER:-P0DT0H30M0S
END:VALARM
END:VEVENT
BEGIN:VEVENT
DTSTART;TZID=Australia/Brisbane:20260317T160000
DTEND;TZID=Australia/Brisbane:20260317T170000
RECURRENCE-ID;TZID=Australia/Brisbane:20260316T160000
UID:4k2@google.com
SUMMARY:Swimming\, squad B
END:VEVENT
END:VCALENDAR
`,
    events: [
      '2026-02-02 16:00-17:00 Swimming, squad B (weekly until 2026-06-29 without 2026-04-06) | Bring togs, towel and a hat.  The car park closes at six, so come early. 📍 Aquatic Centre, 12 River Rd',
      '2026-03-17 16:00-17:00 Swimming, squad B',
    ],
    summary: "2 events · 1 repeating · 1 we couldn't read",
    notes: ['moved-occurrence'],
  },
  {
    program: 'Apple Calendar: whole days, a birthday, a place with quoted colons, a weekend away',
    file: String.raw`BEGIN:VCALENDAR
CALSCALE:GREGORIAN
PRODID:-//Apple Inc.//macOS 15.1//EN
VERSION:2.0
X-APPLE-CALENDAR-COLOR:#1BADF8
BEGIN:VEVENT
CREATED:20260101T000000Z
DTEND;VALUE=DATE:20260510
DTSTAMP:20260101T000000Z
DTSTART;VALUE=DATE:20260509
RRULE:FREQ=YEARLY
SEQUENCE:0
SUMMARY:Mia’s birthday 🎂
UID:0F2A-77
END:VEVENT
BEGIN:VEVENT
DTEND;TZID=Australia/Sydney:20260712T150000
DTSTART;TZID=Australia/Sydney:20260710T180000
LOCATION:Blue Gum Cabins\n4 Lake Rd\, Leura
SUMMARY:Cabin
UID:0F2A-78
X-APPLE-STRUCTURED-LOCATION;VALUE=URI;X-ADDRESS="4 Lake Rd; Leura: NSW";X-APPLE-RADIUS=70:geo:-33.7,150.3
END:VEVENT
END:VCALENDAR
`,
    events: [
      '2026-05-09 Mia’s birthday 🎂 (yearly)',
      '2026-07-10 18:00 Cabin · day 1 of 3 | 📍 Blue Gum Cabins 4 Lake Rd, Leura',
      '2026-07-11 Cabin · day 2 of 3 | 📍 Blue Gum Cabins 4 Lake Rd, Leura',
      '2026-07-12 -15:00 Cabin · day 3 of 3 | 📍 Blue Gum Cabins 4 Lake Rd, Leura',
    ],
    summary: '4 events · 1 repeating · 1 over several days',
  },
  {
    program:
      'Outlook: an invitation in a Windows time zone, people with quoted names, an HTML copy of the text',
    file: String.raw`BEGIN:VCALENDAR
METHOD:REQUEST
PRODID:Microsoft Exchange Server 2010
VERSION:2.0
BEGIN:VTIMEZONE
TZID:AUS Eastern Standard Time
BEGIN:STANDARD
DTSTART:16010101T030000
TZOFFSETFROM:+1100
TZOFFSETTO:+1000
RRULE:FREQ=YEARLY;INTERVAL=1;BYDAY=1SU;BYMONTH=4
END:STANDARD
END:VTIMEZONE
BEGIN:VEVENT
ORGANIZER;CN="Okafor, Ada":mailto:ada@school.example
ATTENDEE;ROLE=REQ-PARTICIPANT;PARTSTAT=NEEDS-ACTION;CN="Year 3: parents":mailto:y3@school.example
DESCRIPTION;LANGUAGE=en-AU:\n
UID:040000008200E00074C5B7101A82E008
SUMMARY;LANGUAGE=en-AU:Parent-teacher talk
DTSTART;TZID=AUS Eastern Standard Time:20260120T173000
DTEND;TZID=AUS Eastern Standard Time:20260120T174500
CLASS:PUBLIC
LOCATION;LANGUAGE=en-AU:Room 4
X-ALT-DESC;FMTTYPE=text/html:<html><body>DTSTART:not this one</body></html>
END:VEVENT
END:VCALENDAR
`,
    events: ['2026-01-20 16:30-16:45 Parent-teacher talk | 📍 Room 4'],
    summary: '1 event',
  },
  {
    program: 'Thunderbird and Evolution: zones behind a registry, an alarm after the event’s own texts',
    file: String.raw`BEGIN:VCALENDAR
PRODID:-//Mozilla.org/NONSGML Mozilla Calendar V1.1//EN
BEGIN:VEVENT
UID:b1
SUMMARY:Call with Grandma
DTSTART;TZID=/mozilla.org/20050126_1/America/New_York:20260601T190000
DURATION:PT45M
BEGIN:VALARM
TRIGGER;VALUE=DURATION:-PT15M
DESCRIPTION:Mozilla Alarm: Call with Grandma
END:VALARM
END:VEVENT
BEGIN:VTODO
SUMMARY:Find her photo
END:VTODO
END:VCALENDAR
`,
    events: ['2026-06-02 09:00-09:45 Call with Grandma'],
    summary: "1 event · 1 we couldn't read",
    notes: ['component-not-imported'],
  },
  {
    program: 'a school’s web site: times without a zone, no ids, a term of weekdays, a pupil-free day',
    file: String.raw`BEGIN:VCALENDAR
VERSION:2.0
PRODID:-//Hillside State School - ECPv6.2//NONSGML v1.0//EN
X-WR-TIMEZONE:Australia/Sydney
BEGIN:VEVENT
DTSTART:20260127T083000
DTEND:20260127T150000
RRULE:FREQ=DAILY;BYDAY=MO,TU,WE,TH,FR;UNTIL=20260402
SUMMARY:School
END:VEVENT
BEGIN:VEVENT
DTSTART;VALUE=DATE:20260907
DTEND;VALUE=DATE:20260907
SUMMARY:Pupil-free day
END:VEVENT
END:VCALENDAR
`,
    events: [
      '2026-01-27 08:30-15:00 School (weekdays 1,2,3,4,5 until 2026-04-02)',
      '2026-09-07 Pupil-free day',
    ],
    summary: '2 events · 1 repeating · 1 worth knowing',
    notes: ['calendar-timezone'],
  },
  {
    program: 'a sports club: UTC, every other Saturday, one round called off in a later entry',
    file: String.raw`BEGIN:VCALENDAR
PRODID:-//Sabre//Sabre VObject 4.5.4//EN
BEGIN:VEVENT
UID:round@club.example
RECURRENCE-ID:20260424T230000Z
DTSTART:20260424T230000Z
STATUS:CANCELLED
END:VEVENT
BEGIN:VEVENT
UID:round@club.example
DTSTART:20260410T230000Z
DTEND:20260411T003000Z
RRULE:FREQ=WEEKLY;INTERVAL=2;BYDAY=FR;COUNT=8
SUMMARY:Soccer U9
END:VEVENT
END:VCALENDAR
`,
    events: ['2026-04-11 09:00-10:30 Soccer U9 (every-other-week until 2026-07-18 without 2026-04-25)'],
    summary: '1 event · 1 repeating',
  },
];

test.each(samples)('$program', ({ file, events, summary, notes = [] }) => {
  const result = parseICS(file.replaceAll('\n', '\r\n'));
  expect(result.events.map(inWords)).toEqual(events);
  expect([...result.unread, ...result.info].map((note) => note.reason)).toEqual(notes);
  expect(summarise(result)).toBe(summary);
  // Some programs on other systems write the same file with plain line ends.
  expect(parseICS(file)).toEqual(result);
});

function inWords(event: ImportedEvent): string {
  const until = event.recUntil ? ` until ${event.recUntil}` : '';
  const without = event.recSkip ? ` without ${event.recSkip.join(' ')}` : '';
  const weekdays = event.byWeekday ? ` ${event.byWeekday.join()}` : '';
  const repeat = event.recurring ? ` (${event.recurring}${weekdays}${until}${without})` : '';
  const finish = event.timeEnd ? `-${event.timeEnd}` : '';
  const time = event.time || finish ? ` ${event.time ?? ''}${finish}` : '';
  const notes = event.notes ? ` | ${event.notes.replaceAll('\n', ' ')}` : '';
  return `${event.date}${time} ${event.title}${repeat}${notes}`;
}
