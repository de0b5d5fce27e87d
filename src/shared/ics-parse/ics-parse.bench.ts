import ICAL from 'ical.js';
import { parseICS } from './index';

const EVENT = String.raw`BEGIN:VEVENT
DTSTART;TZID=ZONE:2026MMDDT160000
DTEND;TZID=ZONE:2026MMDDT170000
RRULE:FREQ=WEEKLY;BYDAY=MO,WE
DTSTAMP:20261231T010203Z
UID:4k2v9d0h3n5m7p@google.com
CREATED:20250101T000000Z
DESCRIPTION:Bring togs\, towel and a hat. The car park closes at six\, so co
 me early.\n\nSee you there!
LAST-MODIFIED:20250101T000000Z
LOCATION:Aquatic Centre\, 12 River Rd
SEQUENCE:1
STATUS:CONFIRMED
SUMMARY:Swimming lesson
TRANSP:OPAQUE
BEGIN:VALARM
ACTION:DISPLAY
DESCRIPTION:This is an event reminder
TRIGGER:-P0DT0H30M0S
END:VALARM
END:VEVENT
`.replaceAll('\n', '\r\n');

/** Files from a small one to one far beyond what a family has, beside another reader on the same text. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  return [0.5, 3, 50].map((megabytes) => {
    const text = calendar(megabytes * 1e6);
    const ours = best(() => parseICS(text));
    const lines = best(() => ICAL.parse(text));
    // Its events take it minutes in the largest file.
    const events = megabytes > 3 ? '' : `, ${best(() => eventsOf(text), 1).toFixed(0)} ms with events`;
    return {
      name: `a calendar file of ${megabytes} MB`,
      value: `${ours.toFixed(0)} ms; ical.js: ${lines.toFixed(0)} ms for the lines alone${events}`,
    };
  });
}

function best(read: () => unknown, times = 5): number {
  const taken = Array.from({ length: times }, () => {
    const start = performance.now();
    read();
    return performance.now() - start;
  });
  return Math.min(...taken);
}

function eventsOf(text: string): unknown[] {
  return new ICAL.Component(ICAL.parse(text)).getAllSubcomponents('vevent').map((component) => {
    const { summary, description, location, startDate, endDate } = new ICAL.Event(component);
    return [summary, description, location, startDate.toJSDate(), endDate.toJSDate()];
  });
}

function calendar(size: number): string {
  const events = Array.from({ length: Math.floor(size / EVENT.length) }, (_, index) => {
    const [month, day] = [(index % 12) + 1, (index % 28) + 1].map((part) => String(part).padStart(2, '0'));
    // Mail programs on Windows have names of their own for the zones.
    const zone = index % 2 ? 'Australia/Sydney' : 'AUS Eastern Standard Time';
    return EVENT.replaceAll('MMDD', `${month}${day}`).replaceAll('ZONE', zone);
  });
  return ['BEGIN:VCALENDAR\r\n', ...events, 'END:VCALENDAR\r\n'].join('');
}
