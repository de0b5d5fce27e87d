import { expect, test } from 'vitest';
import { extractDates } from './dates';
import { contextForCandidate, proposalsFromText } from './proposals';
import { titleForCandidate } from './titles';
import { sharesSignificantWord, tidyTitle } from './wording';

const TUESDAY = '2026-03-10';

function titles(text: string, subject = 'Newsletter'): string[] {
  return proposalsFromText(text, TUESDAY, subject).map(({ title }) => title);
}

test.each([
  ['Fri 31 July\nGrandparents Day', ['Grandparents Day']],
  ['Fri 31 July\n9:30am Swimming lesson', ['Swimming lesson']],
  ['School fete\nFri 31 July\nDear parents,', ['School fete']],
  [
    'Mon 7 Sept – Swimming 3:30pm\nTue 8 Sept – Piano 4pm\nWed 9 Sept – Library',
    ['Swimming', 'Piano', 'Library'],
  ],
  ['Term 3 starts 14 July and ends 18 September', ['Term 3', 'Term 3']],
  ['Athletics Day is on 5 April', ['Athletics Day']],
  ['The Year 5 Museum Excursion will take place on Thursday 27 August.', ['The Year 5 Museum Excursion']],
  [
    'Your child has been selected to participate in the Regional Cross Country on 5 May.',
    ['Regional Cross Country'],
  ],
  [
    'Wednesday, 12 August 2026 – Under 9s Netball Training, 4:00pm to 5:00pm at Oakfield Courts',
    ['Under 9s Netball Training'],
  ],
  ['Year 8 Camp (Wed 12 - Fri 14 Aug)', ['Year 8 Camp']],
  ['14 September 2026 | 3:30 pm | Kids: Dentist check-up', ['Kids: Dentist check-up']],
  ['14 September 2026 | All: 10am Grandma visiting', ['All: Grandma visiting']],
  // A table of which each cell became a line
  ['Newsletter\nDate\nEvent\nFriday 12 June\nSports day', ['Sports day']],
  ['Newsletter\nWhat\nWhen\nVenue\nSports day\nFriday 12 June\n10am', ['Sports day']],
  ['12 June | Sports day | 15 June | Photo day', ['Sports day', 'Photo day']],
  ['26 June | Term ends | 17 July | Summer fair', ['Term ends', 'Summer fair']],
  [
    '26 June | Term ends | 2pm\nWed 2 September: School opens for all at 9am',
    ['Term ends', 'School opens for all'],
  ],
  [
    'Please note: The school closes at 2pm on 26 March and reopens on 12 April',
    ['The school closes', 'reopens'],
  ],
  ['June\n5th | Sports day', ['Sports day']],
  ['Fri | 12 Feb | Sports day\nMon | 15 Mar | Photo day', ['Sports day', 'Photo day']],
  [
    'The Athletics Carnival will be held on\nThursday 27 August\nat 9:15am, returning at 2:30pm',
    ['The Athletics Carnival'],
  ],
  [
    'Sat 29 August\nField 2, Oakfield Reserve\nSaturday 5 September\n9:00 AM\nvs Tigers\nField 1',
    ['Field 2, Oakfield Reserve', 'vs Tigers'],
  ],
  ["This Week's Events\n5 March", ['Newsletter']],
  ['5 March – Swim Squad at Oakfield Aquatic Centre', ['Swim Squad']],
])('names the events of "%s"', (text, expected) => expect(titles(text)).toEqual(expected));

test('the subject helps to name an event, and names it when nothing else does', () => {
  expect(
    titles(
      "Prep Fathers' Day Breakfast\nLEARN GROW SHINE\nFriday 4 September\n7:30 - 8:30am",
      'Fathers Day breakfast',
    ),
  ).toEqual(["Prep Fathers' Day Breakfast"]);
  expect(titles('5 March', 'Re: Fwd: School photos')).toEqual(['School photos']);
  expect(titles('5 March', '')).toEqual(['Event']);
  expect(titles('RSVP by Mon 17 Aug', 'Fwd: Spring Fair invitation')).toEqual([
    'RSVP: Spring Fair invitation',
  ]);
  expect(titles('RSVP by Mon 17 Aug', 'RSVP needed')).toEqual(['RSVP']);
});

test('a proposal quotes its own row, and one event is proposed once', () => {
  const rows =
    'Mon 7 Sept – Swimming 3:30pm\nMon 7 Sept – Library\nMon 7 Sept – Swimming 3:30pm\nBring a towel';
  expect(proposalsFromText(rows, TUESDAY, 'News')).toEqual([
    {
      date: '2026-09-07',
      dateEnd: null,
      time: '15:30',
      timeEnd: null,
      title: 'Swimming',
      context: 'Mon 7 Sept – Swimming 3:30pm',
      raw: 'Mon 7 Sept',
      index: 0,
      weekdayMismatch: false,
    },
    expect.objectContaining({ time: null, title: 'Library', context: 'Mon 7 Sept – Library' }),
  ]);
  const [long] = proposalsFromText(`5 March ${'word '.repeat(80)}\na\nb`, TUESDAY);
  expect([long?.context.length, long?.context.at(-1)]).toEqual([227, 'd']);
  expect(proposalsFromText(null, TUESDAY)).toEqual([]);
});

test.each([
  ['Open 24/7. Swim meet 2/6', ['2026-02-06']],
  ['Swim meet 02-06-2027', ['2027-02-06']],
  ['Swim meet 2/6, picnic 27/6', ['2026-06-02', '2026-06-27']],
])('where the month comes first, it does unless the mail proves otherwise: "%s"', (text, expected) => {
  const found = proposalsFromText(text, TUESDAY, 'News', { monthFirst: true });
  expect(found.map(({ date }) => date)).toEqual(expected);
});

test('what begins on the day of the mail is proposed, and the day itself isn’t', () => {
  const found = ['News of 10 March', 'Choir every Tuesday', 'Book fair 10-13 March'].map((text) =>
    titles(text),
  );
  expect(found).toEqual([[], ['Choir'], ['Book fair']]);
});

test('a series without an end is proposed as one repeating event', () => {
  expect(proposalsFromText('Choir every second Thursday', TUESDAY)).toEqual([
    expect.objectContaining({
      date: '2026-03-12',
      title: 'Choir',
      recurring: 'weekdays',
      byWeekday: [4],
      recEvery: 2,
    }),
  ]);
});

test('a long list of dates is one event on many days, also when it fills a book', () => {
  const day = (place: number) => `${(place % 28) + 1}/${(place % 12) + 1}/${26 + Math.floor(place / 84)}`;
  for (const count of [40, 2000]) {
    const list = Array.from({ length: count }, (_, place) => day(place)).join(', ');
    const named = titles(`Netball training will be held on ${list}`);
    expect([named.length, ...new Set(named)]).toEqual([count, 'Netball training']);
  }
});

test('a subject of many numbers is read as fast as another', () => {
  const subject = `${'1234567890 '.repeat(10)}picnic`;
  expect(titles('Hello\nWe will see you on 5 March', subject)).toEqual([subject]);
});

test('one date of a text is named and quoted on its own', () => {
  const text = 'Choir on 5 March\nBook parade on 6 March at 9am';
  const [, parade] = extractDates(text, TUESDAY);
  expect([titleForCandidate(text, parade, 'News'), contextForCandidate(text, parade)]).toEqual([
    'Book parade',
    'Book parade on 6 March at 9am',
  ]);
  expect([titleForCandidate('', parade, 'News'), contextForCandidate(text, null)]).toEqual(['News', '']);
});

test.each([
  ['Hi everyone, Book Week parade', 'Book Week parade'],
  ['Just a friendly reminder: Book Week parade', 'Book Week parade'],
  ['FYI - Swimming carnival', 'Swimming carnival'],
  ['We remind you that the canteen is closed', 'the canteen is closed'],
  ['Wednesday, – Netball Training', 'Netball Training'],
  ['Mission, Lotto', 'Mission, Lotto'],
  [
    'An evening of song and dance with the children of the junior school choir',
    'An evening of song and dance with the children of the…',
  ],
])('tidies "%s"', (text, title) => expect(tidyTitle(text)).toBe(title));

test('the words that make two titles one event', () => {
  expect(sharesSignificantWord("Father's Day", 'Fathers’ breakfast')).toBe(true);
  expect(sharesSignificantWord('Reminder: event', 'Event update')).toBe(false);
});
