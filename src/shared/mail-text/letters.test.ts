// Letters as schools, clubs, practices and airlines write them, and what a parent would put on the calendar from each.
import { expect, test } from 'vitest';
import { proposalsFromText } from '../date-engine';
import { emailParseText } from './clean';
import type { InboxItem } from '../document';

interface Letter extends Pick<InboxItem, 'subject' | 'text' | 'html' | 'attText'> {
  received: string;
  /**
   * `day time title`, a range as `day..day`, and behind `←` the title that the phones give it, by which events are known.
   * Behind `~` stands what a parent would leave out or name otherwise.
   */
  dates: string[];
}

const letters: Letter[] = [
  {
    subject: 'Oakfield Primary newsletter – Term 3, Week 8',
    received: '2026-09-03T05:12:00Z',
    text: `Dear families,

What a busy week it has been! Thank you to everyone who helped at the working bee.

DATES FOR YOUR DIARY
Mon 7 Sept – Year 2 Swimming 9am
Tue 8 Sept – School Council meeting 7.00pm
Wed 9 Sept – Book Week parade
Thu 10 Sept – Choir 3:30-4:30pm
Fri 11 Sept – Pupil free day
Thurs 17 Sept – Footy colours day
Fri 18 Sept – Last day of Term 3, 2.30pm dismissal
Monday 5 October – First day of Term 4

Canteen is open Monday, Wednesday and Friday.

Kind regards,
Helen Marsh
Principal
03 9555 0134 | 12 Ridge Road, Oakfield`,
    dates: [
      '2026-09-07 09:00 Year 2 Swimming',
      '2026-09-08 19:00 School Council meeting',
      '2026-09-09 Book Week parade',
      '2026-09-10 15:30-16:30 Choir ← Choir 3:30',
      '2026-09-11 Pupil free day',
      '2026-09-17 Footy colours day ← Thurs – Footy colours day',
      '2026-09-18 14:30 Last day of Term 3',
      '2026-10-05 First day of Term 4',
    ],
  },
  {
    subject: 'Term dates 2027',
    received: '2026-11-02T22:40:00Z',
    html: `<html><head><title>Term dates</title><style>td { padding: 4px 12/5px }</style></head><body>
<p>Dear&nbsp;parents,</p><p>please find next year&rsquo;s term dates below.</p>
<table><tr><th>Term</th><th>Dates</th></tr>
<tr><td>Term 1</td><td>28&nbsp;January 2027 &ndash; 25 March 2027</td></tr>
<tr><td>Term 2</td><td>12 April 2027 &ndash; 25 June 2027</td></tr>
<tr><td><div>Term 3</div></td>
<td><p class="x"><span>12 July 2027 &ndash; 17 September 2027</span></p></td></tr>
<tr><td>Term 4</td><td>4 October 2027 &ndash; 17 December 2027</td></tr></table>
<!-- sent 02/11/2026 --></body></html>`,
    dates: [
      '2027-01-28..2027-03-25 Term 1 ← Term 2',
      '2027-04-12..2027-06-25 Term 2 ← Term 3',
      '2027-07-12..2027-09-17 Term 3 ← Term 4',
      '2027-10-04..2027-12-17 Term 4 ← Term dates 2027',
    ],
  },
  {
    subject: 'Important dates 2027',
    received: '2026-11-03T22:40:00Z',
    text: `Dear families,
| Term 1 | 28 January 2027 - 25 March 2027 |
| Term 2 | 12 April 2027 - 25 June 2027 |
| Term 3 | 12 July 2027 - 17 September 2027 |
| Term 4 | 4 October 2027 - 17 December 2027 |
Student free days: 27 January, 26 April and 1 November 2027`,
    dates: [
      '2027-01-28..2027-03-25 Term 1',
      '2027-04-12..2027-06-25 Term 2',
      '2027-07-12..2027-09-17 Term 3',
      '2027-10-04..2027-12-17 Term 4',
      '2027-01-27 Student free days',
      '2027-04-26 Student free days',
      '2027-11-01 Student free days',
    ],
  },
  {
    subject: 'Fwd: FW: Year 5 Museum Excursion',
    received: '2026-08-11T09:02:11Z',
    text: `Can you take this one? x

Sent from my iPhone

Begin forwarded message:

From: Oakfield Primary <office@oakfield.example>
Date: 10 August 2026 at 3:14:22 pm AEST
To: Parents Year 5 <year5@oakfield.example>
Subject: Year 5 Museum Excursion

Dear parents,
The Year 5 Museum Excursion will take place on Thursday 27 August. Children need to be at school by 8.15am and will return at 3.30pm.
The cost is $18.50. Please bring a packed lunch and wear full school uniform.
Consent forms are due by Friday 21 August.

Disclaimer: this e-mail and its attachments are confidential until 31 December 2099.`,
    dates: ['2026-08-27 08:15 The Year 5 Museum Excursion', '2026-08-21 Consent forms'],
  },
  {
    subject: 'Appointment reminder',
    received: '2026-08-18T01:30:00Z',
    text: `Hi Mia,

This is a reminder of your appointment with Dr Patel at Ridge Dental on Tuesday 25/08/2026 at 3:45 PM.
Please reply YES to confirm or call 03 9555 0177.

Ref: RD-4412/0826
Ridge Dental, Suite 3/14 Station Street, Oakfield`,
    dates: ['2026-08-25 15:45 This is a reminder of your appointment with Dr Patel at…'],
  },
  {
    subject: 'Your itinerary – booking QF7T2L',
    received: '2026-07-30T11:45:00Z',
    text: `Booking reference QF7T2L
Issued: 30 Jul 2026

Outbound
Sat 19 Sep 2026
Flight 412 Melbourne - Brisbane
Departs 06:15, arrives 08:25

Return
Sun 27 Sep 2026
Flight 431 Brisbane - Melbourne
Departs 17:40, arrives 20:05

Check-in closes 30 minutes before departure. E-ticket 081-2403-119927.`,
    dates: [
      '2026-09-19 06:15 Flight 412 Melbourne - Brisbane',
      '2026-09-27 17:40 Flight 431 Brisbane - Melbourne',
    ],
  },
  {
    subject: 'Learn to Swim – Term 4 enrolment confirmed',
    received: '2026-09-28T03:00:00Z',
    text: `Hi Sam,

Noah is booked into Level 3/4 Squad every Tuesday for 3 weeks, starting 6 October at 4.30pm.
Cost: $57.00 (3 lessons). Please arrive ten minutes early.`,
    dates: [
      '2026-10-06 16:30 Learn to Swim – Term 4 enrolment confirmed ← Noah is booked into Level 3/4 Squad',
      '2026-10-13 16:30 Learn to Swim – Term 4 enrolment confirmed ← Noah is booked into Level 3/4 Squad',
      '2026-10-20 16:30 Learn to Swim – Term 4 enrolment confirmed ← Noah is booked into Level 3/4 Squad',
    ],
  },
  {
    subject: 'U9 Netball draw, rounds 14-16',
    received: '2026-08-24T08:00:00Z',
    html: `<p>Hi all, here is the draw for the last rounds.</p>
<div>Sat 29 August</div><div>9:00 AM</div><div>vs Ridge Rockets</div><div>Field 2, Oakfield Reserve</div>
<div>Sat 5 September</div><div>10:15 AM</div><div>vs Tigers</div><div>Field 1</div>
<div>Sat 12 September</div><div>9:00 AM</div><div>vs Bayside Blue</div><div>Field 4</div>`,
    dates: [
      '2026-08-29 09:00 U9 Netball draw, rounds 14-16 ← here is the draw for the last rounds',
      '2026-09-05 10:15 vs Tigers',
      '~2026-09-12 vs Bayside Blue',
    ],
  },
  {
    subject: "You're invited: Ava turns 7!",
    received: '2026-08-05T07:21:00Z',
    text: `Ava's 7th Birthday Party
Saturday 22 August
2:00 - 4:00pm
Jump Zone, 4 Mill Lane, Oakfield

RSVP by Mon 17 Aug to Jess 0400 555 013`,
    dates: [
      "2026-08-22 14:00-16:00 Ava's 7th Birthday Party ← You're invited: Ava turns 7!",
      "2026-08-17 RSVP: You're invited: Ava turns 7!",
    ],
  },
  {
    subject: 'School photos',
    received: '2026-02-17T02:00:00Z',
    text: `Dear parents and carers,

School photo day is Wednesday 4 March. Order online with the code K7-4/3-2291 before 11pm on Tuesday 3 March.
Siblings: please collect a sibling envelope from the office by Friday.`,
    dates: [
      '2026-03-04 School photo day',
      '~2026-03-03 23:00 Order online with the code K7-4/3-2291 before ← School photo day is. Order online with the code…',
      '2026-02-20 Siblings: please collect a sibling envelope from the office',
    ],
  },
  {
    subject: 'Canteen roster March',
    received: '2026-02-26T02:00:00Z',
    text: `Thank you for helping out!

Date | Time | Who
4/3/2026 | 9.00 - 11.00 | Sam Lee, Jo Park
11/3/2026 | 9.00 - 11.00 | Priya Nair
18/3/2026 | 13:30 | Stocktake with Dana`,
    dates: [
      '2026-03-04 09:00-11:00 Sam Lee, Jo Park',
      '2026-03-11 09:00-11:00 Priya Nair',
      '2026-03-18 13:30 Stocktake with Dana',
    ],
  },
  {
    subject: 'Guitar lessons',
    received: '2026-02-02T06:00:00Z',
    text: `Hello Sam,
Guitar lessons are fortnightly on Thursdays at 4:30pm.
Kind regards
Tom`,
    dates: ['2026-02-05 16:30 every 2 weeks Guitar lessons'],
  },
  {
    subject: 'No training tomorrow',
    received: '2026-06-16T08:10:00Z',
    text: `Hi everyone, training is cancelled tomorrow due to the wet ground. See you all on Saturday at 8.30am for the game against Bayside.
Coach Dan`,
    dates: ['~2026-06-20 08:30 See you all ← training is cancelled due to the wet ground. See you all'],
  },
  {
    subject: 'Invoice 2026-0457 from Little Oaks Childcare',
    received: '2026-06-01T00:00:00Z',
    text: `Invoice number: 2026-0457
Invoice date: 01/06/2026
Period: 18/05/2026 - 31/05/2026
Amount due: $412.60
Due date: 15/06/2026

BPAY biller 12-3456, ref 0106 2026 44`,
    dates: ['2026-06-15 Due date'],
  },
  {
    subject: 'Your order is on its way',
    received: '2026-05-12T04:00:00Z',
    text: `Order 302-1120263-5550 has left our warehouse.
Expected delivery: Thursday, 14 May
Item 1/2: Lunch box, size 3/4, version 1.2.10
Returns within 30 days.`,
    dates: [
      '2026-05-14 Expected delivery',
      '~2010-02-01 Lunch box, size 3/4, version ← Item: Lunch box, size 3/4, version',
    ],
  },
  {
    subject: 'Prep news',
    received: '2026-07-27T22:30:00Z',
    html: `<table><tr><td><h2>Upcoming Schedule</h2></td></tr>
<tr><td><b>Fri 31 July</b></td></tr><tr><td>Grandparents Day</td></tr>
<tr><td><b>Mon 3 August</b></td></tr><tr><td>9:30am Swimming lesson</td></tr>
<tr><td><b>Thu 6 August</b></td></tr><tr><td>Prep excursion to the farm</td></tr></table>
<p>Please name all hats &amp; jumpers.</p>`,
    dates: [
      '2026-07-31 Grandparents Day',
      '2026-08-03 09:30 Swimming lesson',
      '2026-08-06 Prep excursion to the farm',
    ],
  },
  {
    subject: 'Fathers Day breakfast',
    received: '2026-08-25T21:00:00Z',
    html: `<h1>Prep Fathers&#8217; Day Breakfast</h1><p>LEARN GROW SHINE</p><p>Friday 4 September</p><p>7:30 - 8:30am</p><p>Gold coin donation</p>`,
    dates: ["2026-09-04 07:30-08:30 Prep Fathers' Day Breakfast"],
  },
  {
    subject: 'Overdue soon',
    received: '2026-03-09T20:00:00Z',
    text: `Hello,
these items are due back at Oakfield Library on 16/03/2026:
- The Wombat's Winter (barcode 30-1-1998223)
- Knots & Splices, 2nd ed.
You can renew online up to 3 times.`,
    dates: ['2026-03-16 Overdue soon ← these items are due back at Oakfield Library'],
  },
  {
    subject: 'Year 8 Camp – what to pack',
    received: '2026-07-20T01:00:00Z',
    text: `Year 8 Camp (Wed 12 - Fri 14 August)

Buses leave at 7.45am sharp. Students need a sleeping bag, a torch and a raincoat.
Medical forms must be returned by 31 July.`,
    dates: ['2026-08-12..2026-08-14 07:45 Year 8 Camp', '2026-07-31 Medical forms must be returned'],
  },
  {
    subject: 'Appointment confirmation',
    received: '2026-08-13T01:00:00Z',
    text: `Dear Ms Lee,

Appointment: Thursday, 27 August 2026, 10.15am
With: Dr A. Novak, Paediatrics
Where: Level 2, Bayside Hospital, 100 Bay Street
Please bring your Medicare card and referral dated 3/7/2026.`,
    dates: ['2026-08-27 10:15 Appointment', '~2026-07-03 Please bring your Medicare card and referral dated'],
  },
  {
    subject: 'Parent-teacher interviews',
    received: '2026-06-03T04:00:00Z',
    text: `Dear families,
Interviews will be held on Tuesday 16 June between 3.30pm and 7pm and on Thursday 18 June between 3.30pm and 5.30pm. Bookings open on Friday 5 June at 9am.`,
    dates: [
      '2026-06-16 15:30-19:00 Parent-teacher interviews ← Interviews will be held',
      '2026-06-18 15:30-17:30 Parent-teacher interviews ← Interviews will be held',
      '2026-06-05 09:00 Bookings open ← Interviews will be held',
    ],
  },
  {
    subject: 'Vacation care program',
    received: '2026-09-09T04:00:00Z',
    attText: `[Attachment: program.pdf]
WEEK 1
Monday 21 September: Pyjama day
Tuesday 22 September: Excursion to the zoo, depart 9.30am, return 3pm
Wednesday 23 September: Cooking
Thursday 24 September: Movie at Bayside Cinema
Friday 25 September: CLOSED (public holiday)`,
    text: 'Hi, the program for the holidays is attached. Bookings close Friday 11 September.',
    dates: [
      '2026-09-11 Bookings close ← the program for the holidays is attached. Bookings close',
      '2026-09-21 Pyjama day',
      '2026-09-22 09:30 Excursion to the zoo, depart',
      '2026-09-23 Cooking',
      '2026-09-24 Movie',
      '2026-09-25 CLOSED (public holiday)',
    ],
  },
  {
    subject: 'Changes to your bin collection',
    received: '2026-04-20T04:00:00Z',
    text: `From May your recycling bin will be emptied every second Wednesday, starting 6 May 2026.
Put bins out by 6am.`,
    dates: [
      '2026-05-06 06:00 every 2 weeks Changes to your bin collection ← From May your recycling bin will be emptied',
    ],
  },
  {
    subject: 'Athletics Carnival postponed',
    received: '2026-08-13T04:00:00Z',
    html: `<p>Due to the forecast,</p><p>The Athletics Carnival will be held on<br>Thursday 27 August<br>at 9:15am, returning at 2:30pm</p><p>Spectators are welcome!</p>`,
    dates: ['2026-08-27 09:15 The Athletics Carnival'],
  },
  {
    subject: '1st Oakfield Scouts: term program',
    received: '2026-04-15T10:00:00Z',
    text: `Tue 21 April 6.30-8pm Knots and ropes
Tue 28 April 6.30-8pm Campfire cooking
Sat 2 May 10am Hike, Ridge Creek car park
Tue 5 May 6.30-8pm First aid`,
    dates: [
      '2026-04-21 18:30-20:00 Knots and ropes ← 6.30-8pm Knots and ropes',
      '2026-04-28 18:30-20:00 Campfire cooking ← 6.30-8pm Campfire cooking',
      '2026-05-02 10:00 Hike, Ridge Creek car park ← 10am Hike, Ridge Creek car park',
      '2026-05-05 18:30-20:00 First aid ← 6.30-8pm First aid',
    ],
  },
  {
    subject: 'Fwd: Sleepover',
    received: '2026-05-06T10:00:00Z',
    text: `---------- Forwarded message ---------
From: Jess Park <jess.park@mail.example>
Date: Tue, 5 May 2026 at 20:11
Subject: Sleepover
To: Sam Lee <sam.lee@mail.example>

Can Noah sleep over on Saturday 9 May? Drop-off at 4, and we'll bring him home on Sunday by 10.30am.
> From 2/5 we have the new trampoline!
Sent from my iPad`,
    dates: [
      '2026-05-09 Sleepover ← Can Noah sleep over',
      "2026-05-10 10:30 Sleepover ← Can Noah sleep over on? Drop-off at 4, and we'll bring him…",
    ],
  },
  {
    subject: 'Puppy vaccination due',
    received: '2026-10-06T03:00:00Z',
    text: `Biscuit's next vaccination (C5) is due on 20 October 2026. We have held an appointment for you: Tuesday 20th October, 5:15pm.`,
    dates: [
      "2026-10-20 Biscuit's next vaccination (C5)",
      "2026-10-20 17:15 Puppy vaccination due ← Biscuit's next vaccination (C5) is due on. We have held an…",
    ],
  },
  {
    subject: 'Your tickets: The Tin Piper',
    received: '2026-05-01T03:00:00Z',
    text: `The Tin Piper - a musical for children
December 5, 2026 at 5:30 PM
Bayside Theatre, doors open at 5pm
Row C, seats 11-12. Order #5/12-88.`,
    dates: ['2026-12-05 17:30 The Tin Piper - a musical for children ← Bayside Theatre, doors open'],
  },
  {
    subject: 'Weekend',
    received: '2026-05-14T09:00:00Z',
    text: `Hi darling,
we will come on Sunday for lunch at 12. Tell the kids I am bringing the scrapbook from last Friday!
Love, Grandma`,
    dates: ['2026-05-17 12:00 we will come'],
  },
  {
    subject: 'Registration renewal notice',
    received: '2026-08-31T23:30:00Z',
    text: `Vehicle: ABC 12D
Your registration expires on 30/09/2026. Pay $862.30 by 30/09/2026 to stay registered.
Customer no. 4471-20-2026`,
    dates: ['2026-09-30 Your registration expires'],
  },
  {
    subject: 'Student free day and Easter',
    received: '2026-03-17T23:30:00Z',
    text: `Please note that Thursday 2 April is a student free day. School is closed from Friday 3 April to Monday 6 April for Easter. Classes resume Tuesday 21 April.`,
    dates: [
      '~2026-04-02 student free day ← that is a student free day. School is closed from for…',
      '2026-04-03..2026-04-06 School is closed ← that is a student free day. School is closed from for…',
      '~2026-04-21 Classes resume ← that is a student free day. School is closed from for…',
    ],
  },
  {
    subject: 'Choir',
    received: '2026-07-14T23:30:00Z',
    text: `Choir rehearsals run every Wednesday until 5 August at 8am in the hall. 
The concert is on Friday 18 September, 6pm for a 6.30pm start.

Oakfield Music, 3/12 Ridge Road, Oakfield`,
    dates: [
      '2026-07-15 08:00 Choir rehearsals run ← Choir rehearsals run at in the hall',
      '2026-07-22 08:00 Choir rehearsals run ← Choir rehearsals run at in the hall',
      '2026-07-29 08:00 Choir rehearsals run ← Choir rehearsals run at in the hall',
      '2026-08-05 08:00 Choir rehearsals run ← Choir rehearsals run at in the hall',
      '2026-09-18 18:00 The concert',
    ],
  },
];

test.each(letters)('$subject', ({ received, dates, ...letter }) => {
  const today = received.slice(0, 10);
  const read = (asPhones: boolean) => {
    const text = emailParseText({ id: 'mail', ...letter }, asPhones);
    return proposalsFromText(text, today, letter.subject, { asPhones }).map((proposal) => {
      const { date, dateEnd, time, timeEnd, title, recurring, recEvery } = proposal;
      const day = dateEnd ? `${date}..${dateEnd}` : date;
      const hours = timeEnd ? `${time}-${timeEnd}` : time;
      return [[day, hours, recurring && `every ${recEvery} weeks`].filter(Boolean).join(' '), title] as const;
    });
  };
  const wanted = dates.map((date) => date.replace(/^~/, '').split(' ← '));
  expect(read(false).map((words) => words.join(' '))).toEqual(wanted.map(([date]) => date));
  const titles = read(true).map(([, title]) => title);
  expect(titles).toEqual(wanted.map(([, known], i) => known ?? read(false)[i]![1]));
});
