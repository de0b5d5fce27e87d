import { expect, test } from 'vitest';
import { extractDates } from './dates';
import type { DateCandidate } from './candidates';

const TUESDAY = '2026-03-10';

/** The dates of a text in short: `2026-04-03..2026-04-05 09:00-11:00 +108`, `!` for a weekday that doesn't fit. */
function dates(text: string, today = TUESDAY): string {
  return extractDates(text, today).map(short).join(', ');
}

function short(candidate: DateCandidate): string {
  const { date, dateEnd, time, timeEnd, specificity, weekdayMismatch, byWeekday, recEvery } = candidate;
  return [
    date + (dateEnd ? `..${dateEnd}` : ''),
    time && time + (timeEnd ? `-${timeEnd}` : ''),
    `+${specificity}${weekdayMismatch ? '!' : ''}`,
    byWeekday && `every ${recEvery} on ${byWeekday.join(' ')}`,
  ]
    .filter(Boolean)
    .join(' ');
}

test.each([
  ['Tuesday', '2026-03-10 +40'],
  ['this Tuesday', '2026-03-10 +65'],
  ['next Tuesday', '2026-03-17 +70'],
  ['next Friday', '2026-03-13 +70'],
  ['next Wednesday', '2026-03-18 +70'],
  ['by Friday', '2026-03-13 +70'],
  ['Friday next week', '2026-03-20 +72'],
  ['next week on Monday', '2026-03-16 +72'],
  ['next week, on Monday', '2026-03-16 +72'],
  ['tomorrow', '2026-03-11 +60'],
  ['a week tomorrow', '2026-03-18 +72'],
  ['tonight', '2026-03-10 +60'],
  ['24 January', '2026-01-24 +90'],
  ['23 January', '2027-01-23 +90'],
  ['Friday 23 January', '2026-01-23 +100'],
  ['Saturday 23 January', '2027-01-23 +100'],
  ['Sunday 21 March', '2026-03-21 +100!'],
  ['29 February', ''],
  ['29 December – 2 January', '2026-12-29..2027-01-02 +108'],
  ['Mar 30 to Apr 2', '2026-03-30..2026-04-02 +108'],
  ['1 January - 28 February 2026', '2026-01-01..2026-02-28 +108'],
  ['1 April - 31 August', '2026-04-01 +90, 2026-08-31 +90'],
  ['3-5 April', '2026-04-03..2026-04-05 +108'],
  ['Fri 3 – Sun 5 April', '2026-04-03..2026-04-05 +108'],
  ['3rd to 5th of April 2027', '2027-04-03..2027-04-05 +108'],
  ['30-31 June', ''],
  ['9-5 April', '2026-04-05 +90'],
  ['April 3-5', '2026-04-03 +90'],
  ['Thu, March 5th, 2026', '2026-03-05 +100'],
  ['5 Marchant Street', ''],
  ['March 2026', ''],
  ['4/3', '2026-03-04 +80'],
  ['4/3/27', '2027-03-04 +86'],
  ['3/13', ''],
  ['24/7/365', '2026-07-24 +80'],
  ['Year 3/4, Room 1/2, #3/4, Table 5/6', ''],
  ['No. 3/4', '2026-04-03 +80'],
  ['Lesson 2/6, next lesson 6/4', '2026-04-06 +80'],
  ['1/2 cup, 3/4 of the class, 1/2 an hour, 1/2 hourly', ''],
  ['2026-3-5', '2026-03-05 +88'],
  ['2026/04/05', '2026-04-05 +88'],
  ['05-03-2026', '2026-03-05 +86'],
  ['23-Mar-2026', '2026-03-23 +90'],
  ['5.3.26 at 9.30', '2026-03-05 09:30 +86'],
  ['7 March 10 am\n5 March 14:30', '2026-03-07 10:00 +90, 2026-03-05 14:30 +90'],
  ['7 March 10-11 am', '2026-03-07 10:00-11:00 +90'],
  ['March 10 - 11 am', '2026-03-10 10:00-11:00 +90'],
  ['14:30 March 5', '2026-03-05 14:30 +90'],
  ['17 March 10 am', '2026-03-17 10:00 +90'],
  ['Sent: Monday, 2 March 2026 9:14 AM', ''],
  ['the last Friday and the first Friday', ''],
  ['Thu: choir as usual\nFri: cake sale', '2026-03-12 +40, 2026-03-13 +40'],
  ['On Friday we walked to church. On Monday Mr Lee presented the cups. On Thursday, Year 4 sang.', ''],
  [
    'I baked a cake for Dad’s party on Friday. The coach switched the practice on Monday.',
    '2026-03-13 +40, 2026-03-16 +40',
  ],
  ['On Friday we feed the ducks', '2026-03-13 +40'],
  ['We booked a table on Friday. We have opened a class on Monday.', '2026-03-13 +40, 2026-03-16 +40'],
  [
    'I noticed that he has football on Friday. We see a play called The Owl on Saturday. Could you feed the cat on Monday?',
    '2026-03-13 +40, 2026-03-14 +40, 2026-03-16 +40',
  ],
  ['Book fair: week of 16 March\nPay by 18 March.', '2026-03-16 +90, 2026-03-18 +90'],
  ['Bulletin, week of 16 March\n17 March: choir\n18 March: football', '2026-03-17 +90, 2026-03-18 +90'],
  ['We wish you all a happy\nFriday, and a trip for the 4th and 5th graders is planned.', ''],
  ['Prices valid 16 March - 20 March. Your code is valid on 27 March.', '2026-03-27 +90'],
  ['Call us Monday to Friday 8am to 6pm, Saturdays 9am to 1pm.', ''],
  ['Mon-Thu 8-6, Fri 8-4, every second Sat 9-1', ''],
  [
    '30% off everything! Ends Sunday 15 March. The fair is open until 4pm on Saturday 14 March.',
    '2026-03-14 +100',
  ],
  [
    'The party is Friday 5pm, and football on Saturdays stays.',
    '2026-03-13 17:00 +40, 2026-03-14 17:00 +75 every 1 on 6',
  ],
  [
    'No school on March 12 and 13. The hut is booked for the 21st!',
    '2026-03-12 +90, 2026-03-13 +90, 2026-03-21 +80',
  ],
  ['Home this Sunday 10.30, then away on 22 March', '2026-03-15 +65, 2026-03-22 +90'],
  ['we sat in the garden with sun hats', ''],
  ['On Friday, 13 March we meet', '2026-03-13 +100'],
  ['Friday 13 March (13/3)', '2026-03-13 +100'],
  ['Friday 13 March\nFriday 13 March', '2026-03-13 +100, 2026-03-13 +100'],
  ['Term starts 14 April and ends 26 June', '2026-04-14 +90, 2026-06-26 +90'],
])('reads the days of "%s"', (text, expected) => expect(dates(text)).toBe(expected));

test('reads days from the day of the letter', () => {
  expect(dates('30 December', '2026-01-05')).toBe('2026-12-30 +90');
  expect(dates('29 February', '2027-06-01')).toBe('2028-02-29 +90');
});

test.each([
  ['Friday 13 March 9:30-11am', '09:30-11:00'],
  ['Friday 13 March 11pm-1am', '23:00-01:00'],
  ['Friday 13 March 2-4pm', '14:00-16:00'],
  ['Friday 13 March 12am', '00:00'],
  ['Friday 13 March at 4:30', '16:30'],
  ['Dinner on Friday 13 March at 8:00', '20:00'],
  ['Friday 13 March at 8:00', '08:00'],
  ['Friday 13 March at 0:30', '00:30'],
  ['Friday 13 March, 14.45', '14:45'],
  ['Friday 13 March, 19.05', ''],
  ['Friday 13 March at 19.05', '19:05'],
  ['Friday 13 March, 14.30 - 4.00', '14:30-16:00'],
  ['Friday 13 March 22:00-1:00', '22:00-01:00'],
  ['Friday 13 March from 1:00 to 2:30', '13:00-14:30'],
  ['Friday 13 March 12noon', '12:00'],
  ['Friday 13 March 6 o’clock', '18:00'],
  ['Friday 13 March 9:00an', '09:00'],
  ['Friday 13 March, party at 3', '15:00'],
  ['Friday 13 March, breakfast at 6', '06:00'],
  ['Friday 13 March, drop off at 6', '18:00'],
  ['Friday 13 March, lunch at 11', ''],
  ['Friday 13 March at 9', ''],
  ['Saturday 21 March\n2:00 - 4:00pm', '14:00-16:00'],
  ['Mon 16 March\nSwimming lesson\n9:30am', '09:30'],
  ['Mon 16 March\nPlease bring a towel.\n9:30am', ''],
  ['The zoo trip is on Monday 16 March. We will be back by 4.30pm.', ''],
  ['We play Oakfield on Monday 16 March. We are at home at 4.30pm.', '16:30'],
  ['Monday 16 March\nQuiz night, back by popular demand at 7.30pm', '19:30'],
])('reads the time of "%s"', (text, expected) => {
  const [date] = extractDates(text, TUESDAY);
  expect([date?.time, date?.timeEnd].filter(Boolean).join('-')).toBe(expected);
});

test('a time belongs to the nearest date, and is cut out of the name with what follows it', () => {
  expect(dates('16 March\n17 March at 9am')).toBe('2026-03-16 +90, 2026-03-17 09:00 +90');
  expect(dates('16 March: Photos\n17 March: Choir\nBreakfast club from 7.45am')).toBe(
    '2026-03-16 +90, 2026-03-17 +90',
  );
  expect(dates('16 March: Photos\n17 March: Disco\n5pm in the hall')).toBe(
    '2026-03-16 +90, 2026-03-17 17:00 +90',
  );
  expect(dates('Mon 16 March 9am and Tue 17 March')).toBe('2026-03-16 09:00 +100, 2026-03-17 +100');

  const cuts = (text: string) =>
    extractDates(text, TUESDAY).map(({ cutSpans = [] }) =>
      cutSpans.map(({ start, end }) => text.slice(start, end)),
    );
  expect(cuts('9:15am, Thursday 12 March - Book parade')).toEqual([['9:15am']]);
  expect(cuts('Assembly on Thursday 12 March at 14:30 in the hall')).toEqual([['14:30 in the hall']]);
  expect(cuts('12/03/2026 | 13:30 | Swimming carnival')).toEqual([['13:30 ']]);
  expect(cuts('Term starts 14 April and ends 26 June')).toEqual([['26 June'], ['14 April']]);
});

test.each([
  ['Choir every Thursday', '2026-03-12 +75 every 1 on 4'],
  ['Choir every Thursday at 4:30pm', '2026-03-12 16:30 +75 every 1 on 4'],
  ['Choir every Thursday 3:30-4:30pm', '2026-03-12 15:30-16:30 +75 every 1 on 4'],
  ['every Tuesday', '2026-03-10 +75 every 1 on 2'],
  ['every second Monday', '2026-03-16 +75 every 2 on 1'],
  ['Fortnightly on Thursdays', '2026-03-12 +75 every 2 on 4'],
  [
    'Piano every Tuesday at 4pm and every Thursday 5-6pm',
    '2026-03-10 16:00 +75 every 1 on 2, 2026-03-12 17:00-18:00 +75 every 1 on 4',
  ],
  ['every Monday, Wednesday & Friday', '2026-03-11 +75 every 1 on 1 3 5'],
  ['every Monday for 30 weeks', '2026-03-16 +75 every 1 on 1'],
  ['every second Tuesday of the month', ''],
  ['Tennis every Saturday starting 21 March at 9am', '2026-03-21 09:00 +75 every 1 on 6'],
  ['Lessons begin on Monday 16 March. They run each Monday at 3:30pm.', '2026-03-16 15:30 +75 every 1 on 1'],
  ['we missed the last few Mondays', ''],
  ['two Mondays ago', ''],
  ['swimming for six Mondays', ''],
  ['every Tuesday until March', ''],
])('reads the series "%s"', (text, expected) => expect(dates(text)).toBe(expected));

test.each([
  ['Swimming every Monday and Wednesday for 3 weeks', '03-11 03-16 03-18 03-23 03-25'],
  ['every Friday for 4 sessions', '03-13 03-20 03-27 04-03'],
  ['every other Monday for three weeks', '03-16 03-30 04-13'],
  ['every Tuesday until April', '03-10 03-17 03-24 03-31'],
  ['every Tuesday through April', '03-10 03-17 03-24 03-31 04-07 04-14 04-21 04-28'],
  ['every Tuesday until the end of March', '03-10 03-17 03-24 03-31'],
  ['every Tuesday until mid-April', '03-10 03-17 03-24 03-31 04-07 04-14'],
  ['every Wednesday until 8 April', '03-11 03-18 03-25 04-01 04-08'],
  ['Library visits every Monday: 16 March, 23 March and 30 March', '03-16 03-23 03-30'],
])('a series with an end is its days: "%s"', (text, expected) => {
  const found = extractDates(text, TUESDAY);
  expect(found.map(({ date }) => date.slice(5)).join(' ')).toBe(expected);
  expect(found.some(({ recurring }) => recurring)).toBe(false);
});

test('a series runs over the new year', () => {
  const days = (text: string) => extractDates(text, '2026-12-05').map(({ date }) => date);
  expect(days('every Friday until January')).toEqual(['2026-12-11', '2026-12-18', '2026-12-25']);
  expect(days('every Friday through January').at(-1)).toBe('2027-01-29');
});

test('a series starts on the date that the letter names for it', () => {
  const text = 'Tennis every Saturday starting 21 March at 9am';
  const [tennis] = extractDates(text, TUESDAY);
  expect(tennis).toMatchObject({ raw: 'every Saturday', index: text.indexOf('21 March') });
  expect(tennis?.cutSpans?.map(({ start, end }) => text.slice(start, end))).toEqual([
    'every Saturday',
    '9am',
  ]);
});
