// Invitations as parents, schools, clubs and grandparents write them, and what a parent would put on the calendar.
import { expect, test } from 'vitest';
import { proposalsFromText } from '../date-engine';
import { emailParseText } from './clean';
import type { InboxItem } from '../document';

/** All came on New Year's Day of 2027. `/` ends a line; a day without a month is in January. */
const invitations: [subject: string, text: string, dates: string[]][] = [
  [
    'Kai is 9',
    'When: Saturday 27 February / Where: Laser City / 4 Mill Lane / Time: 2pm - 4pm',
    ['02-27 14:00-16:00 Kai is 9'],
  ],
  ['Tea', 'Sat 16 Jan / Time 2pm / Place 12 Oak Street', ['16 14:00 Tea']],
  ['Pool party', 'When: Sunday 24 January, 11-1pm / Where: Rivertown Pool', ['24 11:00-13:00 Pool party']],
  ['Playgroup', 'When: Tuesday 19 January, 10.30 - 12pm', ['19 10:30-12:00 Playgroup']],
  ['Disco', 'Friday 29 January, 9-1am', ['29 21:00-01:00 Disco']],
  [
    'Theo’s 6th birthday',
    'Theo is turning 6! / Date: Sunday 24 January / Time: 11am - 1pm / Where: Jump House, 4 Mill Lane / RSVP by Monday 18th',
    ['24 11:00-13:00 Theo’s 6th birthday', '18 RSVP: Theo’s 6th birthday'],
  ],
  [
    'You’re invited!',
    'When: Saturday 16th January, 2-4.30pm / Where: 12 Ridge Road',
    ['16 14:00-16:30 You’re invited!'],
  ],
  [
    'Sleepover at Zoe’s',
    'Hi Mia, can Ava come for a sleepover, Fri 15th to Sat 16th? Pick up at 10.',
    ['15..16 Sleepover at Zoe’s'],
  ],
  ['Lily’s party', 'Saturday, January 23 / Noon to 2 pm / Rivertown Pool', ['23 12:00-14:00 Lily’s party']],
  ['Lunch with Nana', 'Friday, March 12 noon', ['03-12 12:00 Lunch with Nana']],
  [
    'Grandpa’s 70th',
    'Dear all, Grandpa turns 70 on Saturday 6 February. Lunch at ours at 12.30. Love, Nana',
    ['02-06 12:30 Grandpa turns 70'],
  ],
  ['Party time', 'Come to my party on Sat 30 Jan from 3pm to 5pm / Love Ben', ['30 15:00-17:00 Party time']],
  [
    'Year 3 assembly',
    'What: Year 3 Assembly / When: Thursday 4 February at 9:00am / Where: School hall',
    ['02-04 09:00 Year 3 Assembly'],
  ],
  [
    'Back to training',
    'Training restarts Tuesday 2nd February, 6pm-7.30pm at the oval.',
    ['02-02 18:00-19:30 Training restarts'],
  ],
  [
    'Mia’s christening',
    'Please join us for Mia’s christening on Sunday, February 14, 2027 at 11 o’clock at St Mary’s Church.',
    ['02-14 11:00 Mia’s christening'],
  ],
  [
    'Bowling!',
    'To: Ava / From: Theo / Date: Saturday 23rd January / Time: 10:30am / Place: Rivertown Bowl / Please let Jo know by Friday 15th January',
    ['23 10:30 Bowling!', '15 RSVP: Bowling!'],
  ],
  [
    'Class picnic',
    'Sunday 7 February / 12 noon - 3pm / Rivertown Park, bring a rug',
    ['02-07 12:00-15:00 Class picnic'],
  ],
  [
    'Carnival',
    'Event: Swimming carnival / Date: 12/02/2027 / Time: 9.00am - 2.30pm / Venue: Rivertown Aquatic Centre',
    ['02-12 09:00-14:30 Swimming carnival'],
  ],
  [
    'Playdate?',
    'Would Theo like to come over on Wednesday 13th after school? About 3.30pm.',
    ['13 15:30 Playdate?'],
  ],
  [
    'Fwd: Ruby is 5',
    '---------- Forwarded message --------- / From: Jo Marsh <jo@mail.example> / Date: Thu, Dec 31, 2026 at 9:14 AM / Subject: Ruby is 5 / To: Mia <mia@mail.example> /  / Date: Saturday 30 January / Time: 2pm until 4pm / RSVP: Jo 0400 555 123',
    ['30 14:00-16:00 Ruby is 5'],
  ],
  [
    'Save the date',
    'SAVE THE DATE - Saturday 20 March 2027, Oakfield Spring Fair',
    ['03-20 Oakfield Spring Fair'],
  ],
  [
    'Camp',
    'Cubs camp: Friday 19th - Sunday 21st February. Drop off 6pm at the hall.',
    ['02-19..02-21 18:00 Cubs camp'],
  ],
  [
    'Piano concert',
    'When? / Sunday 14th February at 3pm / Where? / Town Hall',
    ['02-14 15:00 Piano concert'],
  ],
  ['Party', 'It’s a party! / Day: Saturday / Date: 13th February / Time: 1.30pm', ['02-13 13:30 Party']],
  [
    'Netball trials',
    'Trials will be held Sat 16th and Sun 17th, 9am.',
    ['16 09:00 Netball trials', '17 09:00 Netball trials'],
  ],
  ['Dinner', 'Dinner at ours on Saturday the 9th at 6?', ['09 18:00 Dinner']],
  ['Movie night', 'Movie night this Friday 8th, doors 6pm', ['08 18:00 Movie night']],
  [
    'Birthday drinks',
    'When: Fri 22 Jan 7pm till late / Where: Ours / RSVP: by Wednesday 20th',
    ['22 19:00 Birthday drinks', '20 RSVP: Birthday drinks'],
  ],
  ['Tea', 'Please come on Monday 12th at 3pm', []],
  ['Easter at Nana’s', 'Come for Easter lunch, March 28th, at noon.', ['03-28 12:00 Easter lunch']],
  [
    'Max turns four',
    'WHEN Saturday 6th of February 10-12 / WHERE The Treehouse',
    ['02-06 10:00-12:00 Max turns four'],
  ],
  [
    'Ava’s party',
    'Time: 2pm-4pm / Date: Saturday 27 February / Place: 7 Oak Street',
    ['02-27 14:00-16:00 Ava’s party'],
  ],
  [
    'Pool party',
    'Sat 23/1, 2pm - 5pm at our place, 3/12 Ridge Road. Let me know by Wed 20/1',
    ['23 14:00-17:00 Pool party', '20 RSVP: Pool party'],
  ],
  [
    'Farewell',
    'Farewell morning tea for Mrs Lee / Friday 29 January / 10.30 - 11.15am / Staff room',
    ['29 10:30-11:15 Farewell morning tea for Mrs Lee'],
  ],
  ['Laser tag', 'Date and time: Saturday 16 January at 2pm / Where: Laser City', ['16 14:00 Laser tag']],
  ['Picnic', '📅 Saturday 16th January ⏰ 2pm 📍 Rivertown Park', ['16 14:00 Picnic']],
  [
    'Ben’s party',
    'Sat., Jan. 16, 2 p.m. - 4 p.m. / RSVP by Jan. 9',
    ['16 14:00-16:00 Ben’s party', '09 RSVP: Ben’s party'],
  ],
  [
    'Graduation',
    'Starts: Saturday 16 January 2pm / Ends: Saturday 16 January 4pm',
    ['16 14:00-16:00 Graduation'],
  ],
  [
    'Theo’s party Saturday 16 January',
    'Dear Ava, please come to Theo’s party on Saturday 16 January from 2pm to 4pm.',
    ['16 14:00-16:00 Theo’s party'],
  ],
  [
    'Wedding',
    'Saturday, the 20th of March 2027, at half past two in the afternoon / St Mary’s Church',
    ['03-20 14:30 Wedding'],
  ],
  [
    'Choir concert',
    'Date / Friday 12 February / Time / 6:30 pm / Venue / Town Hall',
    ['02-12 18:30 Choir concert'],
  ],
  ['Open house', 'Join us Saturday, January 30th from 10:00 a.m. until noon.', ['30 10:00-12:00 Open house']],
  ['Sunday lunch', 'Would you all like to come for lunch on Sunday week? / Love Granny', ['10 Sunday lunch']],
  [
    'Ava’s birthday',
    'Date & Time: Sat 6 Feb, 2pm / Address: 3 May Street / RSVP: 1 Feb',
    ['02-06 14:00 Ava’s birthday', '02-01 RSVP: Ava’s birthday'],
  ],
  [
    'Sleepover',
    'Sleepover at ours Saturday 23 January! Pick up Sunday at 10am.',
    ['23 Sleepover at ours', '24 10:00 Pick up: Sleepover'],
  ],
  ['Sleepover', 'Can Theo sleep over next Friday night? Pick up Saturday at 10am.', ['08 Sleepover']],
  [
    'New date',
    'Ben’s party has moved from Saturday 16 January to Saturday 23 January, 2pm.',
    ['23 14:00 Ben’s party has moved'],
  ],
  [
    'Cubs',
    'Cubs camp from Friday 15 January, 6pm, to Sunday 17 January, 2pm',
    ['15 18:00 Cubs camp', '17 14:00 Cubs camp'],
  ],
  [
    'Parent teacher interviews',
    'Interviews will be held on Monday 8 and Tuesday 9 February, 3.30pm - 6pm.',
    ['02-08 15:30-18:00 Parent teacher interviews', '02-09 15:30-18:00 Parent teacher interviews'],
  ],
  ['Party!!', 'When - Sat 16th Jan @ 3pm / Where - our house / Bring - swimmers', ['16 15:00 Party!!']],
  ['Party', 'It is on Sat 16, 2pm to 4pm', ['16 14:00-16:00 Party']],
  ['Pool party', 'Party: 1/16, 2-4pm, Zoe’s house. RSVP by 1/9', []],
  ['Zoe is 5', 'Sat 01/23/2027 2pm at Zoe’s', ['23 14:00 Zoe is 5']],
  ['Hello', 'It was lovely to see you on Saturday! We miss you already.', []],
  ['Friday night footy', 'The season starts Friday 19 March, 6pm', ['03-19 18:00 The season']],
  [
    'Baptism',
    'We would be delighted if you could join us for Leo’s baptism on Sunday the 21st of February at 10.30am',
    ['02-21 10:30 Leo’s baptism'],
  ],
  [
    'Sports day',
    'Sports day has been postponed from Friday 12 March due to rain. New date: Friday 19 March, 9am.',
    ['03-19 09:00 Sports day'],
  ],
  ['Sports day', 'Sports day is now on Friday 19 March instead of Friday 12 March.', ['03-19 Sports day']],
  ['Party', 'Date: Saturday 16 January / Pick up: 4pm / Time: 2pm', ['16 14:00 Party']],
  [
    'Oscar is turning 7',
    'Oscar’s 7th birthday! / On: Saturday 23rd January / From: 10am to 12pm / At: Bounce Zone, 14 Station Road',
    ['23 10:00-12:00 Oscar’s 7th birthday!'],
  ],
  [
    'The marriage of Rose and Daniel',
    'Please join us / on Saturday, the twenty-third of January / at 3 o’clock',
    ['23 15:00 The marriage of Rose and Daniel'],
  ],
  [
    'Uniform shop',
    '1 January 2027 / Dear parents, / the uniform shop opens on Thursday 21 January at 9am. / Office hours: Monday to Friday, 8.30am - 4pm',
    ['21 09:00 the uniform shop opens'],
  ],
  [
    'Movie night',
    'Movie night is on Friday 22 January at 6pm (it was going to be on Friday 15 January).',
    ['22 18:00 Movie night'],
  ],
  [
    'Half term',
    'Can the children come for the weekend of 23/24 January? We could fetch them on the Friday.',
    ['23..24 Half term'],
  ],
  ['Family day', 'Family day: Saturday 23 January, 10:30 - 14:00', ['23 10:30-14:00 Family day']],
  [
    'Choir',
    'Choir moves from Tuesdays to Thursdays from 21 January, 3pm',
    ['21 15:00 Choir moves from Tuesdays'],
  ],
  [
    'Re: Sleepover',
    'Yes, she would love to! / On Thu, Dec 31, 2026 at 8:02 PM Mia Marsh <mia@mail.example> wrote:',
    [],
  ],
  [
    'Invitation: Theo & Max @ Sat Jan 23, 2027 10am - 12pm (AEDT)',
    'Theo & Max / When / Sat Jan 23, 2027 10am – 12pm Eastern Standard Time / Where / Playground',
    ['23 10:00-12:00 Theo & Max'],
  ],
  [
    'Grandparents’ Day',
    'Grandparents’ Day / Friday, January 22, 9:00–11:30 a.m. / Lower School Gym / Kindly reply by Monday, January 18th',
    ['22 09:00-11:30 Grandparents’ Day', '18 RSVP: Grandparents’ Day'],
  ],
  [
    'Harry’s party',
    'For Saturday’s diary! / Harry would love you to come to his 6th birthday party on Saturday 23rd January at 2pm. / Sent to you on 1 January 2027.',
    ['23 14:00 Harry’s party'],
  ],
  [
    'Lila’s 8th',
    'Lila’s 8th birthday / JAN / 23 / Saturday, January 23 / 2:00 PM - 4:30 PM PST / Roller Rink',
    ['23 14:00-16:30 Lila’s 8th birthday'],
  ],
  [
    'Trip to the museum',
    'Year 4 will be visiting the Museum of Science and Industry on Thursday 21st January 2027. Children should be at school by 8.15am and wear their uniform.',
    ['21 08:15 Trip to the museum'],
  ],
  [
    'Assembly',
    'Class 2B hosts the assembly on Monday 25 January at 9.10am. / On Friday 29 January it is the turn of 3A.',
    ['25 09:10 Class 2B hosts the assembly', '29 Assembly'],
  ],
  [
    'Trip to the baths',
    'Year 4 visits the Roman Baths on Thurs 4 February. / It costs &pound;18.50, payable by Weds 20 January.',
    ['02-04 Year 4 visits the Roman Baths', '20 It costs £18.50, payable'],
  ],
  [
    'Check-up',
    'Mia has an appointment with Dr. A. Shah on Thursday 14 January. / Bright Smiles, 22 Oak Road, RG1 2PA. Book online 24/7.',
    ['14 Mia has an appointment with Dr. A. Shah'],
  ],
  [
    'Clubs',
    'Clubs begin the week commencing 11 January. / Tuesday - Football / Wednesday - Choir 8am',
    ['11 Clubs begin the week', '12 Football', '13 08:00 Choir'],
  ],
  [
    'Camp',
    'Camp begins on Monday 18 January and ends on Friday 22 January. / Monday: be at school for 7.45am. / The information meeting is on Thursday 7 January at 6pm. Please pay by Wednesday 13 January.',
    ['18 07:45 Camp', '22 Camp', '07 18:00 The information meeting', '13 Please pay: Camp'],
  ],
  [
    'Eye test',
    'Oscar (DOB 12/03/2020) is due for an eye test. / We are open 9am - 5.30pm Monday to Saturday, and 10-4 on Sundays.',
    [],
  ],
  [
    'Laptops',
    'The deadline for the forms has been extended from 8 January to 20 January.',
    ['20 The deadline for the forms has been extended'],
  ],
  [
    'Santa breakfast',
    'Santa breakfast on Saturday 30 January, at 8:00, 9:15 and 10:30 AM. / Meet the elves on Sunday 31 January, any time between 1:00 and 3:00 PM.',
    ['30 08:00 Santa breakfast', '31 13:00-15:00 Meet the elves'],
  ],
  ['Cakes', 'The cake sale runs on Friday 15 January until 4pm.', ['15 The cake sale']],
  [
    'Graduation',
    'School graduation will be on Friday 22 January at 10 and lasts an hour. Drop the children off at 9:15.',
    ['22 10:00 School graduation'],
  ],
  [
    'This term',
    'Sports Day: Friday 12 February, 1.15pm (reserve date 19 February). / Practices are on Tuesdays and Thursdays, 4pm, starting Tuesday 19 January. / Homework is due in the following Tuesday.',
    ['02-12 13:15 Sports Day', '02-19 13:15 reserve date', '21 16:00 Practices', '19 16:00 Practices'],
  ],
  [
    'Henry’s birthday',
    'Hi friends! / Henry is turning four! / Date: January 30th / Time: 10am-12pm / Bring swimsuits and towels! No gifts please.',
    ['30 10:00-12:00 Henry’s birthday'],
  ],
  [
    'Lent lunches',
    'Lent lunches every Wednesday from 20 January until 3 February, 12:30 p.m. Everybody is welcome.',
    ['20 12:30 Lent lunches', '27 12:30 Lent lunches', '02-03 12:30 Lent lunches'],
  ],
  [
    'The Mayor’s tea',
    'Tea for young carers / Thursday 11 February, 4 p.m. / R.S.V.P. by 29 January / Carriages 5.45 p.m.',
    ['02-11 16:00 The Mayor’s tea', '29 RSVP: The Mayor’s tea'],
  ],
  [
    'After school',
    'Netball is on Monday 18 January, 3.30-4.30pm, and swimming on Tuesday 19 January, 4pm.',
    ['18 15:30-16:30 Netball', '19 16:00 swimming'],
  ],
  [
    'Clinic',
    'Your appointment on 18 January at 10:00 has been cancelled. The new one is on 25 January at 14:20.',
    ['25 14:20 Clinic'],
  ],
  [
    'Club news',
    'Swimming on Monday 18 January at 4pm has been moved to Thursday 21 January. / Judo moves from Friday 15 January at 5pm to Saturday 16 January at 9am. / Drama club is on Friday 22 January, not Friday 15 January, at 6pm.',
    ['21 Club news', '16 09:00 Judo moves', '22 18:00 Drama club'],
  ],
  [
    'Uniform shop',
    'The uniform shop is open Weds 20th January 10-4 and Weds 27th January 10-4. / Order by noon on Friday 15 January. / Pay by midnight on Sunday 17 January.',
    ['20 10:00-16:00 Uniform shop', '27 10:00-16:00 Uniform shop', '15 12:00 Order', '17 Pay'],
  ],
  [
    'Book Week',
    'Book Week is 18-22 January! / Monday: book swap / Wednesday: breakfast at 7:45am / Letter date: 01/01/2027. Order a 2pk of badges.',
    ['18..22 Book Week', '18 book swap', '20 07:45 breakfast'],
  ],
  [
    'First visits',
    'Monday 18th: 10-11 (you stay) / Wednesday 20th: 9.30-11.30',
    ['18 10:00-11:00 First visits', '20 09:30-11:30 First visits'],
  ],
  [
    'Quiz Night Saturday 16 January',
    'Tickets are selling fast! / Saturday 16 January 7.30pm / £8 per person',
    ['16 19:30 Quiz Night'],
  ],
  [
    'Camp reminder',
    'Friday 22 January, 3pm / Medication must be handed in on Tuesday 19 January.',
    ['22 15:00 Camp reminder', '19 Medication must be handed'],
  ],
  [
    'News',
    'Half term is the week of 15 February. / This week: / Thursday: cake sale / Next week: / Friday: Family picnic, bring a sun hat',
    ['02-15 Half term is the week', '07 cake sale', '08 Family picnic, bring a sun hat'],
  ],
  [
    'Sport',
    'Netball tournament on Wednesday 13 January, so choir is cancelled. / Sat 23 January 12-3 Family rounders',
    ['13 Netball tournament', '23 12:00-15:00 Family rounders'],
  ],
  ['Easter', 'Egg hunt on Good Friday at 10am.', ['03-26 10:00 Egg hunt']],
  [
    'Swimming',
    'Lesson 1 - Tuesday 19 January / Lesson 2 - Tuesday 26 January',
    ['19 Lesson 1', '26 Lesson 2'],
  ],
  [
    'Concerts',
    'Friday 15 January / Saturday 16 January / Both start at 7pm.',
    ['15 19:00 Concerts', '16 19:00 Concerts'],
  ],
  [
    'Visit',
    'We arrive on Thursday 14 January about midday and go home on Monday 18th. / Grandpa sees his doctor on the 20th.',
    ['14 12:00 Visit', '18 go home', '20 Grandpa sees his doctor'],
  ],
  [
    'Your dental appointment',
    'Check-up on Monday 11 January at 4:10pm / See www.smiles.example/2027/01/12/news / Mon: 8.30-17.30 / Tue: 8.30am - 7pm / Wed: closed / Thu: 9-5',
    ['11 16:10 Check-up'],
  ],
  [
    'Party',
    'Subject: Party / Date: Sunday 24 January / Time: 11am - 1pm / Venue: Rivertown Pool / RSVP by Monday 18th please',
    ['24 11:00-13:00 Party', '18 RSVP: Party'],
  ],
  [
    'Rain',
    'As the first game was cancelled we play on Saturday 9 January. / There is no training on Monday and the final is on Saturday 16 January unless it is cancelled.',
    ['09 As the first game was cancelled we play', '16 the final'],
  ],
  [
    'Piano',
    'Ava’s lesson has moved from 4pm on Thursday to 5pm on Friday 8 January.',
    ['08 17:00 Ava’s lesson has moved'],
  ],
  ['Today', 'Your check-up is booked on 1 January at 3:30pm.', ['01 15:30 Your check-up is booked']],
  [
    'This week',
    'The photographer comes on Monday and the nurse on Wednesday.',
    ['04 The photographer comes', '06 the nurse'],
  ],
  ['Mufti day tomorrow!', 'Just a reminder: tomorrow is mufti day.', ['02 Mufti day']],
  [
    'School play',
    'Rehearsals are Monday 6pm, Tuesday 6pm and Saturday 10am. / There are two shows next week, on Wednesday and Friday.',
    [
      '04 18:00 Rehearsals',
      '05 18:00 Rehearsals',
      '02 10:00 Rehearsals',
      '06 There are two shows',
      '08 There are two shows',
    ],
  ],
  [
    'Plans',
    'Monday - dentist 4pm / Tuesday - football 5pm / Wednesday - Nana here / Thursday - piano 6pm',
    ['04 16:00 dentist', '05 17:00 football', '06 Nana here', '07 18:00 piano'],
  ],
  ['Art club', 'Art club is two hours every Thursday from 4pm.', ['07 16:00 Art club']],
  [
    'Training moves to Thursday',
    'From next week the under 10s train every Thursday from 4:30 pm to 5:45 pm on the lower oval.',
    ['07 16:30-17:45 the under 10s train'],
  ],
  [
    'Term dates',
    'Lessons are on Mondays from 4:00 pm to 4:45 pm, first lesson 11 January, last lesson 18 January.',
    ['11 16:00-16:45 Lessons', '18 16:00-16:45 Lessons'],
  ],
  [
    'We won!',
    'We have won a place in the final on Saturday at 11am.',
    ['02 11:00 We have won a place in the final'],
  ],
  ['Match', 'Our Sunday match is away, KO 9:30. / It ends by 1pm.', ['03 09:30 Match']],
  [
    'Ash class',
    'Next week: / Library day is Monday. / Spelling test on Friday.',
    ['04 Library day', '08 Spelling test'],
  ],
  [
    'Your check-up tomorrow',
    'See you tomorrow! / New appointment: Saturday 2 January at 10.20am / Old appointment: Friday 8 January at 9am',
    ['02 10:20 New appointment'],
  ],
  ['Your vote', 'The deadline is midnight on Sunday 17 January.', ['17 The deadline']],
  [
    'Cancelled: Chess on Saturday 2 January',
    'We are back next Monday at 4pm. / Next week it is swimming on Tuesday and the dentist on Friday at 5pm.',
    ['04 16:00 We are back', '05 Next week it is swimming', '08 17:00 the dentist'],
  ],
  [
    'Swimming lessons',
    'Wednesdays, 4pm / First lesson: Wednesday 6 January / No lesson: Wednesday 13 January / Last lesson with games: Wednesday 20 January',
    ['06 16:00 Swimming lessons', '20 16:00 Swimming lessons'],
  ],
  [
    'Football Saturday 10am',
    'We train every Friday at 4pm from next week. / The party is on Sunday 17 January.',
    ['02 10:00 Football', '08 16:00 We train', '17 The party'],
  ],
  [
    'Ballet',
    'Classes begin w/c 18 January. / Primary: Mondays 4pm / Grade 2: Thursdays 5pm / The show is Saturday at 2pm, the party on 7 May. / Sunday’s rehearsal starts at 10am.',
    [
      '18 Classes begin w/c',
      '18 16:00 Primary',
      '21 17:00 Grade 2',
      '02 14:00 The show',
      '05-07 the party',
      '03 10:00 rehearsal',
    ],
  ],
  [
    'No training next week',
    'But the match on Sunday is still on, 10am. / Ava’s last lesson is on Friday 22 January. Mrs Hill teaches on Mondays and Fridays.',
    ['03 10:00 But the match', '22 Ava’s last lesson'],
  ],
  ['Monday memo', 'The fair is on Saturday 16 January.', ['16 The fair']],
  ['Homework club', 'We now meet on Mondays at 4pm instead of Thursdays.', ['04 16:00 Homework club']],
  ['Disco Friday 6pm', 'See you on Friday!', ['01 18:00 Disco']],
  ['Trip', 'We go on 21 January. / Payment due: 14 January / Departure: 8.45am', ['21 Trip', '14 Payment']],
  ['Lanterns', 'We meet on Wed 13.1., 17:00.', []],
  [
    'Swimming',
    'Swimming is each Monday at 4:15pm until 25 January. There is no lesson on Monday 18 January.',
    ['04 16:15 Swimming', '11 16:15 Swimming', '25 16:15 Swimming'],
  ],
  [
    'Clubs',
    'Choir every Tuesday 3.30pm / Netball trials: Tuesday 19 January / Chess every Tuesday 8am',
    ['05 15:30 Choir', '19 Netball trials', '05 08:00 Chess'],
  ],
  [
    'Spring term',
    'Chess club runs every Wednesday lunchtime from 13 January until 27 January (not 20 January).',
    ['13', '27'].map((day) => `${day} Chess club runs lunchtime`),
  ],
  ['Bins', 'Bins go out every second Tuesday. Next collection: 12 January.', ['12 Next collection']],
  [
    'Tennis',
    'Tennis is on Mondays at 4 and Thursdays at 4.30pm, starting Monday 11 January.',
    ['14 16:30 Tennis', '11 16:00 Tennis'],
  ],
  [
    'Photos',
    'School photos are next Friday and Saturday. / The nurse comes on Friday and Saturday next week.',
    ['08 School photos', '09 School photos', '08 The nurse comes', '09 The nurse comes'],
  ],
  [
    'Carnival',
    'The swimming carnival is tomorrow. The race is on 6 May.',
    ['02 The swimming carnival', '05-06 The race'],
  ],
  ['Band', 'Band on Sunday has moved from 2pm to 3pm.', ['03 15:00 Band']],
  ['Nana', 'We land on Saturday 9 January at 6.05 in the morning.', ['09 06:05 Nana']],
  [
    'Boiler service',
    'We will visit you on Monday 18 January. / You can book the next one from 1 March.',
    ['18 Boiler service', '03-01 You can book the next one'],
  ],
  [
    'Sports day 18 January',
    'Children need to be on the field on Monday 18 January at 9.15am.',
    ['18 09:15 Sports day'],
  ],
  [
    'Dance show 23 January',
    'Matinee: Saturday 23 January, 2pm / Evening show: Saturday 23 January, 6pm',
    ['23 14:00 Matinee', '23 18:00 Evening show'],
  ],
  [
    'Skating',
    'Skating is on 19 January and 26 January. We are on the ice from 10.15am. / The show is on Friday 29 January at 3, and the bus leaves on Saturday 30 January at 8.',
    ['19 10:15 Skating', '26 10:15 Skating', '29 15:00 The show', '30 the bus leaves'],
  ],
  [
    'Club news',
    'Training: Saturday 9 January, 10 to 11.15 / Working bee: Sunday 10 January 9-12 / Match: Saturday 16 January, 8.45 kick off / Cubs: Friday 22 January 7-8 / Book fair: Monday 25 January, bring 2.50',
    ['09 10:00-11:15 Training', '10 09:00-12:00 Working bee', '16 08:45 Match', '22 Cubs', '25 Book fair'],
  ],
  [
    'This week',
    'Parents’ evening: Wednesday 6 January, 17h30 / Swimming: Thursday 7 January, half 5 / Pizza: Friday 8 January at 5 before we go',
    ['06 17:30 Parents’ evening', '07 17:30 Swimming', '08 17:00 Pizza'],
  ],
  [
    'Tournament',
    'The tournament is on Saturday 9 January. Bring a hat. Be there by 9.15 for the match at 10.30.',
    ['09 09:15 The tournament'],
  ],
  [
    'Match on 9 January',
    'Hi all, / We play by the river. It will be cold. Wear two layers. Be there by 9.15.',
    ['09 09:15 Match'],
  ],
  [
    'Winter',
    'Jumper day: Friday 8 January / Carol singing: Monday 11 January / School play: Tuesday 12 January / Both start at 7pm. / Monday 18 January: no school / Doors open at 7.20.',
    ['08 Jumper day', '11 19:00 Carol singing', '12 19:00 School play', '18 no school'],
  ],
  ['Spring newsletter', 'You are all invited to our fair on Friday 12 March.', ['03-12 our fair']],
  [
    'Your flight',
    'Your flight on 3 July departing 07:15 has been rescheduled. / New departure: 3 July at 09:40',
    ['07-03 09:40 New departure'],
  ],
  ['What a win', 'Thank you for Saturday! What a day at the park on Sunday.', []],
  [
    'Swimming',
    'Leo’s Tuesday class this week will not run. It has moved from Tue 5/1 at 4pm to Thu 7/1 at 5pm.',
    ['07 17:00 Swimming'],
  ],
  ['Your plan', 'It renews on 4 April. You can see it until 31 December 2030. £5 may be due.', []],
  [
    'Weekend',
    'They are with me from Friday 15 January at 6pm until Sunday at 5pm. / I can have them on Friday 29 January at 4pm and drop them back to you on Saturday at 9am.',
    [
      '15 18:00 They are with me',
      '17 17:00 They are with me',
      '29 16:00 I can have them',
      '30 09:00 drop them back to you',
    ],
  ],
  [
    'Trip',
    'The trip is on Wednesday 20 January at 9am. Please bring the slip back on Thursday at 8am.',
    ['20 09:00 The trip', '07 08:00 Please bring the slip back'],
  ],
  [
    'Robots',
    'Camp is January 11-15. There is a show on the Friday at 3pm.',
    ['11..15 Camp', '15 15:00 show'],
  ],
  [
    'Canoe trip',
    'We leave on Friday 15 January at 9am and should be home around 6pm on Sunday.',
    ['15 09:00 Canoe trip', '17 18:00 Canoe trip'],
  ],
  ['Training', 'Training is on Saturday at 6pm. / See you on Saturday!', ['02 18:00 Training']],
  [
    'Hut',
    'It is booked for Saturday 16 January! Let’s leave at 8am, I’ll fetch you and the kids, and be home Sunday night.',
    ['16 08:00 Hut'],
  ],
  [
    'Car',
    'Your test is due on Monday 11 January. / We’re open Monday to Friday 8 till 5.30.',
    ['11 Your test'],
  ],
  ['Blitz', 'We have a team in for the blitz on Tuesday fortnight, the 19th.', ['19 Blitz']],
  ['Testing', 'January 18: Session 1 / January 19: Session 2', ['18 Session 1', '19 Session 2']],
  [
    'Meets',
    '16 January no meet / 23 January final, details later / Towels are soaked by 8am.',
    ['23 final, details later'],
  ],
  [
    'March dates',
    '17 March: St. Patrick’s Day parade, 10am / 19 March: P.A. Day, no school / END OF TERM is Friday 26 March at noon.',
    ['03-17 10:00 St. Patrick’s Day parade', '03-19 P.A. Day, no school', '03-26 12:00 END OF TERM'],
  ],
  [
    'Cub camp',
    'Arrive: Friday 15 January, 6pm / Collect: Sunday 17 January, 11am / Please pay by Monday 11 January.',
    ['15 18:00 Arrive: Cub camp', '17 11:00 Collect: Cub camp', '11 Please pay: Cub camp'],
  ],
  [
    'Ballet',
    'There will be a dress rehearsal on Thursday 14 January at 4pm. Costumes must be in by Monday 11 January or we can’t use them.',
    ['14 16:00 dress rehearsal', '11 Costumes due'],
  ],
  [
    'Week 2',
    'SPORTS DAY / Friday 15 January from 1pm on the field. / BOOK FAIR / Monday 18 January, after school in the hall. / 12 Jan (Tue) Library day / Wed 13 and Thurs 14 January, parent interviews',
    ['15 13:00 SPORTS DAY', '18 BOOK FAIR', '12 Library day', '13 parent interviews', '14 parent interviews'],
  ],
  [
    'Mia turns seven',
    'We would love to see you! Bounce World, Saturday 16 January, 2-4pm.',
    ['16 14:00-16:00 Mia turns seven'],
  ],
  [
    'Easter',
    'School closes on Friday 26 March at noon. Term starts on Tuesday 13 April.',
    ['03-26 12:00 School closes', '04-13 Term starts'],
  ],
  ['World Book Day', 'There will be no school on Monday 8 March.', ['03-08 no school']],
  [
    'Spring term',
    'Photos: your order must be in by Monday 11 January. / Term ends on Friday 26 March. / The pool is closed for the period 18-22 January. / Ring me when you need help on Saturday 9 January.',
    [
      '11 Photos: your order due',
      '03-26 Term ends',
      '18..22 The pool is closed for the period',
      '09 Ring me when you need help',
    ],
  ],
  [
    'Evenings',
    'PTA meeting: Wednesday 13 January, 7.30 at the Red Lion / Investiture: Friday 15 January, 7 to 8.30 / School play: Thursday 14 January, adults 4.50, children 2.50 / Massage: Friday 8 January, 9-12 months',
    ['13 PTA meeting', '15 Investiture', '14 School play', '08 Massage'],
  ],
  [
    'Museum trip',
    'The trip is on Thursday 28 January. / It costs $12; please return the slip by Monday. / Parents’ evening is on Tuesday 9 February so football club will not run.',
    ['28 The trip', '04 please return the slip', '02-09 Parents’ evening'],
  ],
  [
    'Evenings',
    'Quiz night is on Friday 8 January at 9.30. / Dance class is on Sunday 10 January at 9.30. / The coach leaves at 8.45 on Tuesday 12 January. / Training is sat 10am. / The AGM is on Thursday 14 January at half 7. / The disco is on Friday 15 January at half 7.',
    [
      '08 21:30 Quiz night',
      '10 09:30 Dance class',
      '12 08:45 The coach leaves',
      '02 10:00 Training',
      '14 The AGM',
      '15 19:30 The disco',
    ],
  ],
  [
    'Spring soccer',
    'Registration ends Sunday 31 January. Siblings get 10% off. / Book through the app by Friday 22 January. / Our Back to School sale ends Sunday 24 January.',
    ['31 Registration', '22 Book through the app'],
  ],
  [
    'New lunch menu',
    'The new lunch menu starts Monday 11 January. / Tuesday 12 January: pasta',
    ['11 The new lunch menu'],
  ],
  [
    'Quick question',
    'We are going to the panto on Saturday 16 January at 2pm.',
    ['16 14:00 We are going to the panto'],
  ],
  ['Tent', 'Could you bring it when you pick up Fred on Sunday?', ['03 Tent']],
  [
    'School news',
    'Year One workshop is on Thursday 21 January at 9am. / After school football starts on Tuesday 19 January. / Training is Monday as usual and now also at the astro on Wednesday.',
    [
      '21 09:00 Year One workshop',
      '19 After school football',
      '04 Training',
      '06 as usual and now also at the astro',
    ],
  ],
  [
    'See you soon',
    'Just a reminder of your appointments with Gemma on Thursday 28 January at 4pm.',
    ['28 16:00 appointments with Gemma'],
  ],
  [
    'Your visit',
    'We look forward to seeing you for your eye test on Tuesday 19 January at 4pm.',
    ['19 16:00 your eye test'],
  ],
  [
    'This week’s game',
    'We’re at Henley Oval this Sat, 7.45 for an 8.30 start.',
    ['02 08:30 This week’s game'],
  ],
  [
    'PTA',
    'We are having a quiz on Friday 5 February at 7.30pm. / The season starts Saturday 6 March. Practices are one weeknight, 5:30-6:30.',
    ['02-05 19:30 quiz', '03-06 The season'],
  ],
];

/** As mail programs lay them out: each label and what it says on lines of their own, or all as an office letter. */
const markup = [
  (line: string) => `<p>${line.replace(LABEL, '<b>$1</b>')}</p>`,
  (line: string) =>
    `<p class=MsoNormal>${broken(line.replace(LABEL, '<b><span>$1</span></b>')).replace(/(?<=\d)(?:st|nd|rd|th)\b/g, '<sup>$&</sup>')}<o:p></o:p></p>\n`,
];
const LABEL = /^([A-Z][\w ]{1,14}[:?])(?!\d)/;

/** Into lines of at most 72 characters. */
function broken(line: string): string {
  return line.replace(/(.{1,72})(?: |$)/g, '$1\n').trim();
}

test.each(invitations)('%s: %s', (subject, text, dates) => {
  const read = (mail: Partial<InboxItem>) =>
    proposalsFromText(emailParseText({ id: 'i', subject, ...mail }), '2027-01-01', subject).map((found) => {
      const { date, dateEnd, time, timeEnd, title } = found;
      const [from, to] = [date, dateEnd].map((day) => day?.replace(/^2027-(?:01-)?/, ''));
      const hours = timeEnd ? `${time}-${timeEnd}` : time;
      return [to ? `${from}..${to}` : from, hours, title].filter(Boolean).join(' ');
    });
  const lines = text.split(' / ');
  const escaped = lines.map((line) => line.replaceAll('<', '&lt;'));
  expect(read({ text: lines.join('\n') })).toEqual(dates);
  expect(read({ text: lines.map((line) => broken(line.replace(LABEL, '*$1*'))).join('\n') })).toEqual(dates);
  for (const laidOut of markup) expect(read({ html: escaped.map(laidOut).join('') })).toEqual(dates);
});
