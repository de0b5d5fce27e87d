// What the sample family keeps beside its moments: health, contacts, calendar, lists, letters, mail and settings.

import type {
  CalendarEvent,
  Child,
  Config,
  InboxItem,
  LettersCards,
  Lists,
  Moment,
  Person,
} from '../src/shared/document';
import { mails } from './sample-mail-texts';
import { recipes } from './sample-texts';

/**
 * Milliseconds in 24 hours. It serves the functions that count elapsed time; those that return a
 * calendar day count with the local calendar instead.
 */
const day = 86_400_000;

/**
 * Everything the sample holds is placed relative to one moment through these functions, so it
 * looks current whenever it is made. Negative days lie in the past.
 */
export interface Times {
  /** The local day so many days from now, `YYYY-MM-DD`, and so many years earlier. */
  date(days: number, yearsEarlier?: number): string;
  /** The next such weekday, 0 for Sunday, today included, moved by whole weeks. */
  weekday(weekday: number, weeks?: number): string;
  /**
   * Milliseconds since 1970, with the time of day kept. Fractions are welcome: -0.3 is 7.2 hours
   * ago.
   */
  ms(days: number): number;
  /**
   * The same moment as ms would give, written in UTC. Its date part can therefore differ from what
   * date() returns for the same number of days.
   */
  iso(days: number): string;
  /** "Thursday 14 January": that day, or the first after it that is one of these weekdays. */
  words(days: number, weekdays: number[]): string;
}

/**
 * now is fixed for all the functions returned. Pass the same Times to every maker below, or dates
 * that belong together, such as a to-do and its calendar entry, may drift apart around midnight.
 */
export function timesAround(now: Date): Times {
  // Date carries a day that is out of range into the next or previous month: 30 January plus 5
  // becomes 4 February. Noon leaves room on both sides, so a clock change of an hour can't move
  // the result to another day.
  const at = (days: number, years = 0): Date =>
    new Date(now.getFullYear() - years, now.getMonth(), now.getDate() + days, 12);
  // Put together from the local parts, because toISOString would give the day in UTC, which can be
  // the one before or after.
  const text = (date: Date): string =>
    [
      date.getFullYear(),
      String(date.getMonth() + 1).padStart(2, '0'),
      String(date.getDate()).padStart(2, '0'),
    ].join('-');
  return {
    date: (days, years) => text(at(days, years)),
    // Adding 7 before the remainder keeps it from going negative. On a Wednesday (3), Monday (1)
    // gives (1 - 3 + 7) % 7 = 5 days ahead, and Wednesday itself gives 0. Weeks of -20 then go
    // back to the same weekday.
    weekday: (weekday, weeks = 0) => text(at(((weekday - now.getDay() + 7) % 7) + weeks * 7)),
    ms: (days) => Math.round(now.getTime() + days * day),
    iso: (days) => new Date(now.getTime() + days * day).toISOString(),
    words(days, weekdays) {
      // Steps forward one day at a time, at most six times. The list needs at least one number
      // from 0 to 6, otherwise the loop would not end.
      while (!weekdays.includes(at(days).getDay())) days++;
      const words = { weekday: 'long', day: 'numeric', month: 'long' } as const;
      // The comma is removed in case the platform's British format puts one after the weekday.
      return at(days).toLocaleDateString('en-GB', words).replace(',', '');
    },
  };
}

/**
 * The ids tie the sample together: health records, calendar, wish lists, letters and child
 * profiles refer to them. The birthdays are relative as well: Theo turns 7 in 12 days, which is
 * why a hall has to be booked, and June turned 3 sixty days ago, just before the letter that calls
 * her three.
 */
export function children(time: Times): Child[] {
  return [
    {
      id: 'k-ava',
      name: 'Ava',
      dob: time.date(-130, 9),
      notes: 'Allergic to cashews. Year 3, Ms Okafor. Shoes 34.',
    },
    {
      id: 'k-theo',
      name: 'Theo',
      dob: time.date(12, 7),
      notes: 'Year 1. Won’t wear anything that itches.',
    },
    {
      id: 'k-june',
      name: 'June',
      dob: time.date(-60, 3),
      notes: 'Sleeps with the grey rabbit, only the grey one.',
    },
  ];
}

export function healthRecords(time: Times): Moment[] {
  // Fills in what health entries have in common, and the fields given last win. The scope follows
  // from the id: one that starts with k- is a child's and shared, while 'adult:admin' makes the
  // record private.
  const record = (
    id: string,
    kidId: string,
    days: number,
    hkind: string,
    title: string,
    fields: Partial<Moment> = {},
  ): Moment => ({
    id: `health-${id}`,
    ts: new Date(`${time.date(days)}T12:00:00`).toISOString(),
    addedAt: time.ms(days),
    kidId,
    type: 'health-record',
    hkind,
    title,
    text: '',
    photo: '',
    attachment: null,
    folderId: 'health',
    newsletterExclude: true,
    scope: kidId.startsWith('k-') ? 'shared' : 'private',
    ...fields,
  });
  // The text has no time zone, so it is read as local noon and then written in UTC.
  const noon = (days: number): string => new Date(`${time.date(days)}T12:00:00`).toISOString();
  // A child's id, followed by days from now, weight and height, oldest first. as const keeps the
  // rows as tuples, so the code below can split the id from the measurements with their types
  // intact. The position becomes part of the record's id, as in health-k-june-growth-0.
  const growth = [
    ['k-june', [-700, '9.4', '74'], [-420, '11.8', '85'], [-190, '13.2', '91'], [-40, '14.3', '95']],
    ['k-theo', [-690, '17.9', '106'], [-330, '20.1', '113'], [-35, '22.6', '119']],
    ['k-ava', [-680, '23.0', '121'], [-320, '26.2', '128'], [-30, '29.1', '134']],
  ] as const;
  // Takes a moment in milliseconds instead of a number of days, since the hour matters for a
  // medicine. June's was given 7.2 hours ago, Theo's at 18:40 on the day after his ear infection
  // was recorded.
  const dose = (id: string, kidId: string, at: number, name: string, amount: string): Moment => ({
    id: `dose-${id}`,
    ts: new Date(at).toISOString(),
    addedAt: at,
    kidId,
    type: 'medicine',
    med: { name, dose: amount },
    text: `${name} ${amount} given`,
    scope: 'shared',
  });
  // The due dates meet other parts of the sample: Theo's next check is today, like the dentist
  // entry in the calendar, and June's next vaccination comes 365 days after the last.
  return [
    ...growth.flatMap(([kidId, ...measured]) =>
      measured.map(([days, weight, height], i) =>
        record(`${kidId}-growth-${i}`, kidId, days, 'growth', 'Measured at home', {
          growth: { weight, height, head: '' },
        }),
      ),
    ),
    record('june-vaccine', 'k-june', -341, 'immunisation', 'Flu vaccination', {
      vaccine: 'Influenza',
      text: 'Cried for four seconds, then chose a sticker.',
      nextDue: noon(24),
    }),
    record('theo-teeth', 'k-theo', -182, 'appointment', 'Dentist', {
      text: 'All good. The wobbly one may take its time.',
      nextDue: noon(0),
    }),
    record('ava-cashews', 'k-ava', -610, 'allergy', 'Cashews', {
      severity: 'moderate',
      text: 'Hives within minutes. Antihistamine in the green bag and at school.',
    }),
    record('theo-ears', 'k-theo', -75, 'illness', 'Ear infection', {
      text: 'Left ear. Five days of antibiotics, back at school on the third.',
    }),
    record('hannah-eyes', 'adult:admin', -95, 'appointment', 'Eye test', { text: 'New glasses. Finally.' }),
    dose('june', 'k-june', time.ms(-0.3), 'Paracetamol', '5 mL'),
    dose('theo', 'k-theo', Date.parse(`${time.date(-74)}T18:40:00`), 'Antibiotics', '7.5 mL'),
  ];
}

export function contacts(time: Times): Person[] {
  // dob stands after the spread on purpose: fields may leave it out, and then it becomes null
  // instead of missing. birthday repeats the same date, or is empty when there is none, so the two
  // can't disagree.
  const person = (id: string, name: string, relationship: string, fields: Partial<Person> = {}): Person => {
    const dob = fields.dob ?? null;
    return {
      id: `person-${id}`,
      name,
      relationship,
      email: '',
      mobile: '',
      address: '',
      canReceive: false,
      canContribute: false,
      updatedAt: time.ms(-200),
      ...fields,
      dob,
      birthday: dob ?? '',
    };
  };
  // Both permissions at once, for the relatives who also send something back. Aunt Lena gets
  // canReceive alone, and the contacts without either keep the false from above.
  const gets = { canReceive: true, canContribute: true };
  return [
    person('nana', 'Nana Rosemary', 'grandparent', {
      ...gets,
      email: 'rosemary.marlow@mail.example',
      mobile: '0400 000 101',
      address: '3 Fig Lane, Rivertown',
      dob: time.date(2, 68),
    }),
    person('grandad', 'Grandad Arthur', 'grandparent', {
      ...gets,
      email: 'arthur.marlow@mail.example',
      dob: time.date(-64, 70),
    }),
    person('pete', 'Uncle Pete', 'aunt-uncle', {
      ...gets,
      email: 'pete.marlow@mail.example',
      mobile: '0400 000 102',
      dob: time.date(40, 36),
    }),
    person('lena', 'Aunt Lena', 'aunt-uncle', {
      canReceive: true,
      email: 'lena.berg@mail.example',
      address: 'Storgatan 8, Malmö',
      dob: time.date(155, 41),
    }),
    person('otto', 'Otto', 'cousin', { dob: time.date(85, 8) }),
    person('okafor', 'Ms Okafor', 'teacher', { email: 'ms.okafor@hillview-primary.example' }),
    person('marta', 'Coach Marta', 'coach', { email: 'coach@riversidefc.example', mobile: '0400 000 103' }),
    person('priya', 'Priya (Mila’s mum)', 'classmate', { mobile: '0400 000 104' }),
    person('sam', 'Sam and Jo next door', 'friend', { mobile: '0400 000 105' }),
  ];
}

/**
 * Needs the same lists that go into the sample, because entries for dated to-dos are derived from
 * them and carry the ids already stored there.
 */
export function calendar(time: Times, lists: Lists): CalendarEvent[] {
  // The defaults describe a shared activity without a time, for both parents. Entries override
  // what differs, and a time left at null sorts before those that have one.
  const event = (
    id: string,
    date: string,
    title: string,
    fields: Partial<CalendarEvent> = {},
  ): CalendarEvent => ({
    id: `cal-${id}`,
    title,
    date,
    time: null,
    timeEnd: null,
    type: 'activity',
    notes: '',
    scope: 'shared',
    who: 'both',
    created_ts: time.iso(-80),
    updatedAt: time.ms(-80),
    ...fields,
  });
  // The first date is stored twice, as the entry's own date and as the start of the series, so
  // passing it once keeps the two equal.
  const series = (
    id: string,
    date: string,
    title: string,
    recurring: string,
    fields: Partial<CalendarEvent>,
  ) => event(id, date, title, { recurring, startDate: date, ...fields });
  // Only to-dos with both a due date and an event id appear: the library, the camp form and the
  // hall. The blank id passed to event() is replaced by the one the to-do names, which keeps the
  // link working. Empty times become null and an empty who becomes 'both'.
  const todos = lists.todo.items
    .filter((item) => item.calEventId && item.due)
    .map((item) => ({
      ...event('', item.due ?? '', item.text ?? '', {
        time: item.time || null,
        type: 'todo',
        who: item.who || 'both',
      }),
      id: item.calEventId ?? '',
    }));
  // Starts are whole weeks back, so that a series lands on the day meant. Swimming began 70 days
  // ago, ten weeks, and so falls on today. The fortnightly ones began 4 and 10 weeks before the
  // coming Friday and Wednesday; an even number makes those days a turn of theirs. The camp is
  // three entries, one per day, with ids ending in a, b and c.
  const events = [
    series('swim', time.date(-70), 'Swim squad', 'weekly', {
      time: '09:30',
      timeEnd: '10:30',
      type: 'sport',
      who: 'kid:k-ava',
    }),
    event('dentist', time.date(0), 'Dentist', {
      time: '15:15',
      timeEnd: '15:45',
      type: 'appointment',
      who: 'kid:k-theo',
      notes: 'Weir Street Dental, Dr Lindqvist',
    }),
    event('dinner', time.date(0), 'Dinner at Nana’s', { time: '18:00', timeEnd: '20:00' }),
    series('playgroup', time.weekday(1, -20), 'Playgroup', 'weekly', {
      time: '10:00',
      timeEnd: '12:00',
      who: 'kid:k-june',
    }),
    series('piano', time.weekday(2, -16), 'Piano', 'weekly', {
      time: '16:00',
      timeEnd: '16:45',
      who: 'kid:k-ava',
      recSkip: [time.weekday(2, 2)],
    }),
    series('football', time.weekday(2, -8), 'Football training', 'weekdays', {
      time: '16:30',
      timeEnd: '17:45',
      type: 'sport',
      who: 'kid:k-theo',
      byWeekday: [2, 4],
      recEvery: 1,
    }),
    series('netball', time.weekday(6, -6), 'Netball', 'weekly', {
      time: '08:00',
      timeEnd: '10:00',
      type: 'sport',
      who: 'kid:k-ava',
      recUntil: time.weekday(6, 12),
    }),
    series('date-night', time.weekday(5, -4), 'Date night', 'every-other-week', { time: '18:30' }),
    series('bins', time.weekday(3, -10), 'Recycling out', 'every-other-week', {
      type: 'reminder',
      who: 'coparent',
    }),
    series('anniversary', time.date(33, 11), 'Wedding anniversary', 'yearly', {}),
    event('parents-evening', time.date(9), 'Parents’ evening', {
      time: '17:30',
      timeEnd: '18:00',
      type: 'school',
      who: 'admin',
      source: 'email',
    }),
    event('work-trip', time.date(5), 'Ben in Malmö for work', { who: 'coparent' }),
    event('present', time.date(4), 'Pick up Ben’s present', {
      time: '12:30',
      scope: 'private',
      who: 'admin',
    }),
    ...[0, 1, 2].map((i) =>
      event(`camp-${'abc'[i]}`, time.date(16 + i), `Lakeside Camp · day ${i + 1} of 3`, { type: 'holiday' }),
    ),
    event('library', time.date(-4), 'Story time at the library', {
      time: '10:30',
      who: 'kid:k-june',
      done: true,
    }),
    ...todos,
  ];
  // The agenda shows a day's events as they are stored.
  return events.toSorted((a, b) => ((a.time ?? '') < (b.time ?? '') ? -1 : 1));
}

/**
 * Items point to their list or category by id, so an id changed in one place has to be changed in
 * the other. The to-dos must be made before the calendar, which reads them.
 */
export function madeLists(time: Times): Lists {
  // Both times are the same, as for something not edited since it was made. A later spread can
  // still replace one of them.
  const stamps = (days: number) => ({ createdAt: time.ms(days), updatedAt: time.ms(days) });
  // A due date brings an event id with it, and calendar() makes the matching entry. With null
  // there is neither. The extra fields come last, which lets the lunch box be done and get a newer
  // updatedAt than its six days.
  const todo = (id: string, text: string, color: string, due: number | null, fields: object = {}) => ({
    id: `td-${id}`,
    listId: 'tl-home',
    text,
    due: due === null ? '' : time.date(due),
    time: '',
    who: '',
    color,
    done: false,
    doneAt: 0,
    calEventId: due === null ? null : `cal-todo-${id}`,
    ...stamps(-6),
    ...fields,
  });
  // A ticked item gets a time 2.4 hours ago, an open one 0. The item itself was added a day ago,
  // so it isn't ticked before it exists.
  const shopping = (id: string, catId: string, text: string, done = false) => ({
    id: `sh-${id}`,
    catId,
    text,
    done,
    doneAt: done ? time.ms(-0.1) : 0,
    ...stamps(-1),
  });
  // As with the shopping, done and doneAt go together: a granted wish was ticked three days ago,
  // well after it was written down.
  const wish = (id: string, listId: string, text: string, note = '', done = false) => ({
    id: `wi-${id}`,
    listId,
    text,
    note,
    done,
    doneAt: done ? time.ms(-3) : 0,
    ...stamps(-20),
  });
  // The head of a list or category. Shared unless the fields say otherwise, as they do for the
  // presents, which hold a surprise for the other parent.
  const container = (id: string, name: string, icon: string, fields: object = {}) => ({
    id,
    name,
    icon,
    scope: 'shared' as const,
    createdAt: time.ms(-300),
    ...fields,
  });
  // A recipe's list must be one of the three rl-seed ids. Recipes get times one day apart, from
  // 120 days ago onwards, so they keep a clear order by age. The packing list is keyed by its
  // creation time; the key and createdAt agree because time.ms(-45) gives the same number at each
  // call.
  return {
    todo: {
      lists: [container('tl-home', 'To-Do', '✅', { purpose: '' })],
      items: [
        todo('library', 'Return library books', 'red', -3),
        todo('camp', 'Camp form for Ava', 'red', 0, { time: '17:00', who: 'admin' }),
        todo('hall', 'Book the hall for Theo’s birthday', 'yellow', 3, { who: 'coparent' }),
        todo('bike', 'Pump up everybody’s tyres', 'green', null),
        todo('photos', 'Ask Pete for his beach photos', 'white', null),
        todo('lunchbox', 'Find the other lunch box', 'white', null, {
          done: true,
          doneAt: time.ms(-1),
          updatedAt: time.ms(-1),
        }),
      ],
    },
    shopping: {
      cats: [
        container('sc-food', 'Groceries', '🛒'),
        container('sc-school', 'School things', '🎒'),
        container('sc-gifts', 'Presents', '🎁', { scope: 'private' }),
      ],
      items: [
        shopping('milk', 'sc-food', 'Milk'),
        shopping('bananas', 'sc-food', 'Bananas, not the green ones'),
        shopping('pasta', 'sc-food', 'Small pasta for soup'),
        shopping('eggs', 'sc-food', 'Eggs', true),
        shopping('glue', 'sc-school', 'Glue sticks'),
        shopping('hat', 'sc-school', 'A hat that Theo can’t lose'),
        shopping('mug', 'sc-gifts', 'The blue mug for Ben'),
      ],
    },
    notes: {
      items: [
        {
          id: 'nt-wifi',
          text: 'Beach house: key under the second pot, water tap behind the shed',
          ...stamps(-90),
        },
        {
          id: 'nt-june',
          text: 'June’s rabbit: Linden & Moss, grey, 22 cm. Buy a second one!',
          ...stamps(-12),
        },
      ],
    },
    recipes: {
      lists: [
        container('rl-seed-your', 'Your recipes', '🍳'),
        container('rl-seed-cooking', 'Cooking recipes', '🍳'),
        container('rl-seed-baking', 'Baking recipes', '🧁'),
      ],
      items: recipes.map(({ list, text, ingredients, method }, i) => ({
        id: `ri-${i + 1}`,
        listId: list,
        text,
        ingredients,
        method,
        photo: '',
        ...stamps(-120 + i),
      })),
    },
    wishlist: {
      lists: [
        container('wl-seed-admin', 'Hannah', '🎁'),
        container('wl-seed-cp', 'Ben', '🎁'),
        container('wl-seed-k-ava', 'Ava', '🎁'),
        container('wl-seed-k-theo', 'Theo', '🎁'),
        container('wl-seed-k-june', 'June', '🎁'),
      ],
      items: [
        wish('wool', 'wl-seed-admin', 'The thick wool blanket', 'in the colour of the old one'),
        wish('knife', 'wl-seed-cp', 'A good bread knife', 'https://shop.example/knives/bread-24cm'),
        wish('surf', 'wl-seed-k-ava', 'Bodyboard', '37 inch, not pink'),
        wish('sharks', 'wl-seed-k-theo', 'The big shark book', 'https://books.example/sharks'),
        wish('bell', 'wl-seed-k-theo', 'Bicycle bell', 'the loudest one', true),
        wish('rabbit', 'wl-seed-k-june', 'A friend for the grey rabbit'),
      ],
    },
    custom: {
      [`custom-${time.ms(-45)}`]: {
        name: 'Beach house packing',
        createdAt: time.ms(-45),
        items: ['Grey rabbit', 'Sunscreen', 'Board games', 'Coffee'].map((text, i) => ({
          id: `ci-${i + 1}`,
          text,
          ...stamps(-45),
        })),
      },
    },
  };
}

/**
 * rainbow is the picture for June's card and goes into photo unchanged, so the caller passes it in
 * the form that field expects. Folders and letters are returned as objects keyed by id.
 */
export function letters(time: Times, rainbow: string): LettersCards {
  const stamps = (days: number) => ({ createdAt: time.ms(days), updatedAt: time.ms(days) });
  // parentId is null for a folder at the top. The birthday cards lie inside Nana's folder, so the
  // sample also shows one level of nesting.
  const folder = (
    id: string,
    name: string,
    parentId: string | null,
    scope: 'shared' | 'private' = 'shared',
  ) => ({
    id,
    name,
    parentId,
    scope,
    ...stamps(-400),
  });
  // as const keeps 'letter' and 'shared' as literal types. The extra fields are typed as a plain
  // object, so a misspelt name in them isn't caught here.
  const item = (id: string, days: number, fields: object) => ({
    id: `lc-${id}`,
    kind: 'letter' as const,
    folderId: null,
    from: '',
    kidId: null,
    occasion: '',
    subject: '',
    text: '',
    photo: '',
    scope: 'shared' as const,
    ...stamps(days),
    ...fields,
  });
  // A letter's folderId has to match a folder below. Scope isn't inherited: the letter for Ava is
  // marked private itself, as is the folder it lies in.
  const items = [
    item('nana', -58, {
      folderId: 'lcf-nana',
      from: 'Nana',
      kidId: 'k-june',
      subject: 'To June, who is three',
      text: 'My dear June,\n\nwhen your father was three he wanted to marry the postman. I hope that you aim as high.\n\nYou have the best laugh in this family, and I have heard them all.\n\nYour Nana',
    }),
    item('rainbow', -30, {
      kind: 'card',
      folderId: 'lcf-cards',
      from: 'June',
      occasion: 'Get well soon',
      subject: 'Rainbow for Nana',
      text: 'We kept a copy. The original is on her fridge.',
      photo: rainbow,
    }),
    item('ava', -125, {
      folderId: 'lcf-keep',
      from: 'Hannah',
      kidId: 'k-ava',
      subject: 'For Ava, when she is eighteen',
      text: 'Today you walked in front for the first time, and didn’t look round. I did.',
      scope: 'private',
    }),
  ];
  // Keys are taken from the entries' own ids, so key and id can't differ. Two entries with the
  // same id would leave just the later one.
  return {
    folders: Object.fromEntries(
      [
        folder('lcf-nana', 'From Nana', null),
        folder('lcf-cards', 'Birthday cards', 'lcf-nana'),
        folder('lcf-keep', 'For later', null, 'private'),
      ].map((each) => [each.id, each]),
    ),
    items: Object.fromEntries(items.map((each) => [each.id, each])),
  };
}

/**
 * Keeps the order and number of the mail texts. sampleMail depends on this when it looks up
 * attachments by position, so don't sort or filter here.
 */
export function inbox(time: Times): InboxItem[] {
  // The days on which a date in a mail may fall. A placeholder that names no weekday gets Monday
  // to Friday, so school dates don't land on a weekend.
  const weekdays: Record<string, number[]> = { '': [1, 2, 3, 4, 5], wed: [3], sat: [6] };
  // The number counts from the day of the mail, so the age is taken off: {10 wed} in a mail 3 days
  // old means 7 days from now, or the first Wednesday after that. Ages can be fractions, hence the
  // rounding. The pattern admits just the three keys above, so the lookup finds a list.
  const dated = (text: string, age: number): string =>
    text.replace(/\{(\d+) ?(wed|sat|)\}/g, (_, days: string, weekday: string) =>
      time.words(Math.round(Number(days) - age), weekdays[weekday]!),
    );
  // A mail with a state has been read; 'filed' and 'done' also set its status. A filed one names
  // the f_school folder from the settings and was filed half a day after it came: at age 2, that
  // is 1.5 days ago. The sender's address is split at the @ for the name and the message id.
  return mails.map(({ from, subject, age, text, html = '', state, reply }, i) => ({
    id: `mail-${i + 1}`,
    relayId: `sample-${i + 1}`,
    kind: 'email',
    from,
    fromName: from.slice(0, from.indexOf('@')),
    subject,
    date: time.iso(-age),
    text: dated(text, age),
    html: dated(html, age),
    attachments: [],
    proposals: [],
    messageId: `<sample-${i + 1}@${from.slice(from.indexOf('@') + 1)}>`,
    kidId: 'k-ava',
    isReply: !!reply,
    attText: '',
    read: !!state,
    filed: state === 'filed',
    status: state === 'filed' ? 'filed' : state === 'done' ? 'actioned' : null,
    ...(state === 'filed' && { folderId: 'f_school', folderName: 'School', filedAt: time.ms(-age + 0.5) }),
  }));
}

/**
 * The default puts the last newsletter 27 days back, close to a month for the monthly cadence. A
 * caller that has a real last issue passes its time instead.
 */
export function settings(time: Times, lastNewsletterAt = time.ms(-27)): Config {
  // The id doubles as the folder's type. 'health' is also the folderId that the health records
  // carry.
  const builtIn = [
    ['health', 'Health', '❤️'],
    ['gallery', 'Gallery', '🖼️'],
    ['timeline', 'Timeline', '📊'],
    ['letters', 'Letters & Cards', '✉️'],
  ] as const;
  // These get the type 'custom' and are created 90 days apart, from 600 to 330 days ago. Their ids
  // are used again in folderVisibility, and f_school by the filed mail.
  const own = [
    ['f_beach', 'Beach house', '🏠'],
    ['f_words', 'First words', '⭐'],
    ['f_school', 'School', '🎓'],
    ['f_later', 'For the big birthdays', '🎉'],
  ] as const;
  // The keys admin and coparent give names to the same two roles that the calendar and the to-dos
  // use in who. The folders made for the family come after the built-in ones.
  return {
    setupComplete: true,
    isCoParent: false,
    archiveMachine: false,
    parentNames: { admin: 'Hannah', coparent: 'Ben' },
    familyName: 'The Marlows',
    parentEmail: 'hannah.marlow@mail.example',
    holidayRegion: 'AU-QLD',
    holidayRegionAt: time.ms(-300),
    folders: [
      ...builtIn.map(([id, name, icon]) => ({
        id,
        name,
        type: id,
        icon,
        isSystem: true,
        createdAt: time.iso(-730),
      })),
      ...own.map(([id, name, icon], i) => ({
        id,
        name,
        type: 'custom',
        icon,
        createdAt: time.iso(-600 + i * 90),
      })),
    ],
    folderVisibility: {
      f_beach: { visibility: 'family' },
      f_words: { visibility: 'family' },
      f_school: { visibility: 'family' },
      f_later: { visibility: 'custom', parentIds: [] },
    },
    deletedFolders: {},
    tourSeen: true,
    onboard: { import: true },
    newsletterCadence: 'monthly',
    lastNewsletterAt,
    newsletterSubscribers: [],
    childProfiles: {
      'k-ava': {
        facts: [{ text: 'Plays goal attack on Saturdays', source: 'email', ts: time.iso(-70) }],
      },
    },
    lastBackupAt: time.ms(-9),
    recipesSeeded: true,
    recipesIntroSeen: true,
    wishlistSeeded: true,
    wishlistIntroSeen: true,
  };
}
