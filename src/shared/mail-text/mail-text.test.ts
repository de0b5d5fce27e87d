import { afterEach, expect, test, vi } from 'vitest';
import { calendarMatch } from './calendar-match';
import { categorizeEmail } from './categorize';
import { cleanEmailText, decodeEntities, emailParseText, parseSourceText, refDayFor } from './clean';
import {
  composeSummary,
  extractCost,
  extractEventNotes,
  extractLocation,
  extractOriginalSender,
  extractRsvp,
} from './extractors';
import { _senderEmail } from './sender';
import type { CalendarEvent } from '../document';

test.each([
  ['Thursday,&amp;nbsp;27&nbsp;August&nbsp;2026', 'Thursday,&nbsp;27 August 2026'],
  ['Mother&rsquo;s Day Stall &amp; Fete', "Mother's Day Stall & Fete"],
  ['&#65;&#x1F600;&eacute;&amp;#39;', 'A😀&eacute;&#39;'],
  ['[&#0;][&#1114112;][&#xD800;][&#12345678;]', '[ ][ ][ ][&#12345678;]'],
])('decodes %s', (text, expected) => expect(decodeEntities(text)).toBe(expected));

test('HTML is read without styles, scripts and comments, and only when there is no text', () => {
  const html =
    '<HEAD><title>x</title></HEAD ><header>Book&nbsp;Week</header><style>a{}</style><p>Fri<!-- <b> --> 21<br>August</p>';
  expect(cleanEmailText({ html })).toBe('Book Week\nFri 21\nAugust');
  expect(cleanEmailText({ text: 'Hello', html, extra: 'Menu' })).toBe('Hello\nMenu');
  expect(cleanEmailText({ text: ' \r\n', html: '<p>Only here' })).toBe('Only here');
  expect([cleanEmailText(null), cleanEmailText({ text: 5 as unknown as string })]).toEqual(['', '5']);
});

test('only what the sender wrote is left, once', () => {
  const text = `Write your comment about the photos here — it goes straight to the family. What hats!
Begin forwarded message:
From: office@oakfield.example
Date: Thursday 5 March 2026
Subject: Hats
---------- Forwarded message ---------
Disclaimers apply
Bring\u00a0a  hat\u200b
> On Tue, the office wrote:
BRING A HAT
data:image/png;base64,AAAA"
Sent from my iPhone
Disclaimer: this e-mail is confidential
5 March`;
  expect(cleanEmailText({ text })).toBe('What hats!\nDisclaimers apply\nBring a hat\n"');
  const header = 'From: Jo\nDate: 4 January 2027\nSubject: Tea\nTo: Mia\nCc:\n\n';
  expect(cleanEmailText({ text: `${header}Come on 5 March` })).toBe('Come on 5 March');
  expect(cleanEmailText({ text: `${header}Date: 5 March\nFrom: 9am\nTo: Ava` })).toBe('5 March\n9am');
  const markup = header.replace(/^(\w+:) ?(.*)$/gm, '<b>$1</b> $2<br>');
  expect(cleanEmailText({ html: `${markup}<p>Come on 5 March` })).toBe('Come on 5 March');
  expect(cleanEmailText({ text: 'a'.repeat(5000) })).toHaveLength(4000);
  expect(emailParseText({ id: 'i', subject: ' News ', text: 'b'.repeat(30_000) })).toHaveLength(20_005);
  const quoted = `For you\n\nBegin forwarded message:\n\n> From: Jo\n> Subject: Tea\n>\n> Come on 5 March\n>> Bye`;
  expect(emailParseText({ id: 'i', subject: 'Fwd: Tea', text: quoted })).toBe(
    'Fwd: Tea\nFor you\nCome on 5 March',
  );
  expect(emailParseText({ id: 'i', subject: 'Re: Tea', text: quoted })).toBe('Re: Tea\nFor you');
  expect(parseSourceText([' ', null, 'Body'])).toBe('Body');
});

afterEach(() => {
  vi.unstubAllEnvs();
});

test.each([
  ['Australia/Sydney', '2026-08-17T22:30:00Z', '2026-08-18'],
  ['Europe/London', '2026-08-17T22:30:00Z', '2026-08-17'],
  ['America/New_York', '2026-08-18T00:30:00Z', '2026-08-17'],
  ['Australia/Sydney', '2027-01-01T00:00:00Z', '2026-08-20'],
  ['Australia/Sydney', 'soon', '2026-08-20'],
  ['Australia/Sydney', undefined, '2026-08-20'],
])('in %s an e-mail of %s speaks from %s, and never from a later day than today', (zone, received, day) => {
  vi.stubEnv('TZ', zone);
  expect(refDayFor(received, new Date('2026-08-19T22:00:00Z'))).toBe(day);
});

const DAY = '2026-08-21';

test.each([
  ['Book Week parade', null, 'Book week parade', '08:00', 'same'],
  ['Book Week parade', null, 'Book week parade', '09:00', 'similar'],
  ['Book Week', null, 'Book Week parade', '11:00', 'similar'],
  ['Swimming', '15:30', 'Swimming lessons', '16:00', 'similar'],
  ['Year 3 assembly', '09:00', 'Assembly rehearsal', '09:00', 'similar'],
  ['Year 3 assembly', null, 'Assembly rehearsal', null, undefined],
  ['!!!', null, 'Book Week', null, undefined],
])('"%s" at %s and "%s" at %s are %s', (title, time, other, otherTime, expected) => {
  const event: CalendarEvent = { id: 'e', date: DAY, title: other, time: otherTime };
  const match = (events: (CalendarEvent & { _deleted?: boolean })[]) =>
    calendarMatch({ date: DAY, title, time }, events)?.confidence;
  expect(match([event])).toBe(expected);
  expect(
    match([
      { ...event, _deleted: true },
      { ...event, date: '2026-08-22' },
    ]),
  ).toBeUndefined();
});

test('an exact copy goes before a like event that stands earlier in the calendar', () => {
  const events = ['Book Week parade', 'Book Week'].map((title, place) => ({
    id: `${place}`,
    date: DAY,
    title,
  }));
  expect(calendarMatch({ date: DAY, title: 'Book Week' }, events)).toEqual({
    event: events[1],
    confidence: 'same',
  });
});

test.each([
  ['Hi\nFrom: Jane Smith <Jane@Oakfield.example>', { name: 'Jane Smith', email: 'jane@oakfield.example' }],
  ['*From:* "Office, Oakfield" <office@a.example>', { name: 'Office Oakfield', email: 'office@a.example' }],
  ['From: Office@a.example', { name: 'Office', email: 'office@a.example' }],
  ["From: 3pm\r\nFrom: Mary O'Neil\r\n", { name: "Mary O'Neil", email: '' }],
  ['A letter from: nobody', null],
])('the sender in %j', (text, sender) => expect(extractOriginalSender(text)).toEqual(sender));

test.each([
  ['Venue: Oakfield Community Hall, 12 Ridge Road.', 'Oakfield Community Hall, 12 Ridge Road'],
  ['Location: to be confirmed', ''],
  ['Confirm your address. Venue: Town Hall on 12 May', 'Town Hall'],
  ['Our e-mail address: office@school.example', ''],
  ['The disco is at the Oakfield Scout Hall from 6pm.', 'Oakfield Scout Hall'],
  ['Come to 3/12a Ridge Road Oakfield at 5pm', '12a Ridge Road Oakfield'],
  ['Come to 12 May Street', '12 May Street'],
  ['Our crew comes to 22 Wattle Road and unloads at 9 Mill Lane', '22 Wattle Road'],
  ['Term 1: 28 January 2027\nBook Week parade', ''],
  ['Term 1: 28/01/2027 Book Week parade', ''],
  ['Camp, March 12, 2027 Book Week parade', ''],
  ['2027-03-12 Book Week parade', ''],
  ['12 Ridge\nRoad works', ''],
  ['Sat 23 January, 4 Mill Lane', '4 Mill Lane'],
  ['Saturday, January 23, 4 Mill Lane', '4 Mill Lane'],
  ['Venue:\nOakfield Hall\n12 March, 9am', 'Oakfield Hall'],
  ['Venue\n\nThe Treehouse, Mill Lane', 'The Treehouse, Mill Lane'],
  ['Address: \n \n3/12 Ridge Road', '3/12 Ridge Road'],
  ['On 21 August 2026 the Book Week parade starts at 9.30 on the parade ground', ''],
  [`Address: ${'1 Long Road, '.repeat(20)}`, '1 Long Road, '.repeat(20).slice(0, 140).trim()],
])('the place in "%s"', (text, place) => expect(extractLocation(text)).toBe(place));

test('what to bring', () => {
  expect(
    extractEventNotes('Please bring a hat and wear sports shoes.\nDon’t worry. Remember your lunch'),
  ).toBe('Bring a hat · Bring sports shoes · Bring lunch');
  expect(extractEventNotes('Bring $2.50 for a sausage.')).toBe('Bring $2.50 for a sausage');
  expect(extractEventNotes('On the day please bring\na hat. What to wear?')).toBe('Bring a hat');
});

test.each([
  ['Parking $2. Entry fee is $10.', '$10'],
  ['Free event, bring a picnic. Parking $5', 'Free'],
  ['Gold coin donation for the stall, or $5', 'Gold coin donation'],
  ['Costs about $7.5 each', '$7'],
  ['Camp fee: $1,250.00 in two parts', '$1,250.00'],
  ['Bring money', ''],
])('the cost in "%s"', (text, cost) => expect(extractCost(text)).toBe(cost));

test.each([
  ['Please RSVP to the office by Friday 12 June.', 'RSVP to the office by Friday 12 June'],
  ['Reply soon. Let us know by Friday if you can help. rsvp: Jo', 'RSVP: Jo'],
  ['Reply soon. Let us know by Friday if you can help.', 'Let us know by Friday if you can help'],
  ['RSVP by 22 January to office@hillview.example. Thanks!', 'RSVP by 22 January to office@hillview.example'],
  [
    `RSVP ${'to the office '.repeat(5)}or to office@hillview.example`,
    `RSVP ${'to the office '.repeat(5)}or to`,
  ],
  ['Reply soon.', ''],
])('when to answer "%s"', (text, line) => expect(extractRsvp(text)).toBe(line));

test('sums an e-mail up', () => {
  const event = { date: DAY, time: '09:00', title: 'Book Week parade' };
  expect(composeSummary({}, { events: [event], location: 'Oakfield Primary School' })).toBe(
    'Book Week parade — Fri, 21 Aug at 09:00, Oakfield Primary School',
  );
  expect(composeSummary({ text: 'From: x\n Date : y\nHi all. The pool is closed on Monday.' }, {})).toBe(
    'Hi all.',
  );
});

test('finds the folder of an e-mail', () => {
  expect(
    categorizeEmail('Soccer training this Saturday', 'Training is at 9am. Team photos after.', [
      { id: 'f', name: 'Sport' },
    ]),
  ).toEqual({
    category: 'Sport',
    folderName: 'Sport & Activities',
    matchedExistingId: null,
    confidence: 1,
    keywords: ['training', 'team', 'soccer'],
  });
  expect(categorizeEmail('', 'the dentist appointment and the school assembly')).toMatchObject({
    category: 'School',
    confidence: 2 / 3,
  });
  expect(categorizeEmail('Terms, teams and cards', '')).toMatchObject({
    category: 'Personal',
    confidence: 0,
  });
  const folders = [
    { id: 'own', name: 'Bills' },
    { id: 'other', name: 'Bills & Finance' },
  ];
  expect(categorizeEmail('Invoice', '', folders).matchedExistingId).toBe('own');
});

test('the address of a sender', () => {
  expect(_senderEmail('“A@b” <Nan.Rose+x@mail.example.com>, other@example.com')).toBe(
    'nan.rose+x@mail.example.com',
  );
  expect(_senderEmail('Nan Rose')).toBe('');
  expect(_senderEmail(undefined)).toBe('');
});
