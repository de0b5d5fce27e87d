import { expect, test } from 'vitest';
import { proposalsFromText } from './proposals';
import { sharesSignificantWord, tidyTitle } from './wording';

const TUESDAY = '2026-03-10';

function titles(text: string, subject = 'Newsletter'): string[] {
  return proposalsFromText(text, TUESDAY, subject).map(({ title }) => title);
}

test.each([
  ['Fri 31 July\nGrandparents Day', ['Grandparents Day']],
  ['Fri 31 July\n9:30am Swimming lesson', ['Swimming lesson']],
  [
    'Mon 7 Sept – Swimming 3:30pm\nTue 8 Sept – Piano 4pm\nWed 9 Sept – Library',
    ['Swimming', 'Piano', 'Library'],
  ],
  ['Term 3 starts 14 July and ends 18 September', ['Term 3', 'Term 3 starts']],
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

test('a line crowded with dates gives them one title, a long series is no crowd', () => {
  const series = proposalsFromText('4pm every Monday for 26 weeks: choir practice', TUESDAY);
  expect(series.map(({ title }) => title)).toEqual(Array.from({ length: 26 }, () => 'choir practice'));

  const days = Array.from({ length: 40 }, (_, place) => `${(place % 28) + 1}/${place < 28 ? 5 : 6}/26`);
  const proposals = proposalsFromText(`Pool open on ${days.join(', ')}`, TUESDAY);
  expect(proposals).toHaveLength(40);
  expect(new Set(proposals.map(({ title }) => title))).toEqual(new Set(['Pool open']));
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
