// Which of the days that a text names are appointments. One press puts them all onto the family's calendar, and a wrong day
// there is worse than none: what surely is no appointment is left out.
import { WEEKDAYS, weekdayOf } from '../days';
import {
  EXPLICIT,
  INSTEAD,
  MOVED,
  RANGE,
  referenceOf,
  statedDates,
  TODAY,
  WEEKDAY_ONLY,
  YEAR_GRACE_DAYS,
  type DateCandidate,
  type Reference,
} from './candidates';
import { remember, type Layout } from './layout';
import { HOME, inTheirWeeks, openingDays, weeklyDays, WEEK_OF, type Mention } from './weekdays';
import { hasWords } from './wording';
import { MONTH, NUMBERS, WEEKDAY } from './words';

interface Found {
  /** Those that count, the most specific first. */
  dates: DateCandidate[];
  off: DateCandidate[];
  /** When something doesn't take place. */
  notHeld: DateCandidate[];
}

export function findDates(layout: Layout, reference: Reference): Found {
  const without = (mentions: readonly Mention[], reasons: readonly Reason[]): Mention[] => {
    const text = surroundingsOf(layout, mentions, reference);
    const isOut = (mention: Mention) =>
      reasons.some(({ upTo = RANGE, holds }) => mention.date.specificity <= upTo && holds(mention, text));
    return mentions.filter((mention) => !isOut(mention));
  };
  const all = inTheirWeeks(layout, statedDates(layout.text, reference), reference);
  const [standing, held] = [OFF, NOT_HELD].map((reasons) => new Set(without(all, reasons)));
  // `Instead of Friday 4 June at 7pm`: the time is the new day's.
  const off = all.filter((mention) => !standing!.has(mention) && !INSTEAD.test(mention.lead));
  const notHeld = all.filter((mention) => !held!.has(mention));
  const dateOf = ({ date }: Mention) => date;
  return {
    dates: without([...standing!], VAGUE).map(dateOf),
    off: off.map(dateOf),
    notHeld: notHeld.map(dateOf),
  };
}

/** What the reasons below ask of a text as a whole. */
interface Surroundings {
  reference: Reference;
  mentions: readonly Mention[];
  /** The dates that say more than `today` or `Monday`. */
  clear: readonly Mention[];
  /** Those, and the others that say at what hour. */
  telling: readonly Mention[];
  /** The lines and the sentences that hold an explicit date. */
  explicitLines: ReadonlySet<number>;
  explicitSegments: ReadonlySet<number>;
  weekly: ReadonlySet<Mention>;
  opening: ReadonlySet<Mention>;
  isOfHours: (segment: number) => boolean;
  sells: boolean;
  isMenu: boolean;
}

function surroundingsOf(layout: Layout, mentions: readonly Mention[], reference: Reference): Surroundings {
  const explicit = mentions.filter(({ date }) => date.specificity >= EXPLICIT);
  return {
    reference,
    mentions,
    clear: mentions.filter(({ date }) => date.specificity > TODAY),
    telling: mentions.filter(({ date, tail }) => date.specificity > TODAY || SAYS_HOUR.test(tail)),
    explicitLines: new Set(explicit.map(({ line }) => line)),
    explicitSegments: new Set(explicit.map(({ segment }) => segment)),
    weekly: weeklyDays(layout, mentions),
    opening: openingDays(layout, mentions),
    isOfHours: saysHours(layout),
    sells: SELLS.test(layout.text),
    isMenu: /^.*\b(?:lunch|dinner|canteen|term) menu\b/i.test(layout.text),
  };
}

function anyOf(...phrases: string[]): RegExp {
  return new RegExp(phrases.join('|'), 'i');
}

interface Reason {
  name: string;
  /** The words between the brackets are no appointment. */
  example: string;
  /** Of how clear a date it may be said, if not of all. */
  upTo?: number;
  holds: (mention: Mention, text: Surroundings) => boolean;
}

const HEADER = /(?:^|\n)[^\S\n]*(?:sent|date|received)[^\S\n]*:[^\S\n]*$/i;
/** `We booked`, and `I asked`, what is still to come. */
const PLANNED =
  '(?:re)?(?:add|agree|approv|arrang|ask|book|chang|confirm|decid|expect|hir|hop|invit|manag|mov|need|offer|organi|plann|postpon|promis|regist|reserv|schedul|sign|suggest|swapp|want|wonder)';
/** `Payment received` today, `we tried to call you at 10.15` today. But it may still have to `be paid by` then. */
const DONE = anyOf(
  '(?<!\\bbe )\\b(?:sent|received|paid|delivered|dispatched|issued|printed|published|updated|ordered|placed|taken|returned|(?:order|letter|invoice) date)\\b[^.,;!?\\n]*$',
  `\\b(?!${PLANNED})(?:[a-z]{3,}ed on|since) $`,
);
const WE_DID = /\bwe (?!need)[a-z]+ed\b(?:[^.!?\n]|\.\d)*$/i;

const SESSION =
  '(?:class|lesson|training|practice|rehearsal|game|match|meet|session|club|meeting|choir|swimming|cubs|scouts|brownies)';
/** From a date to what is said of it: `at 10:00, is`. But it may take place `unless it is` cancelled. */
const SAME_CLAUSE = '^(?:(?![.!?]\\s|[,–-]\\s(?!at|\\d|has|is)|\\b(?:unless|if)\\b)[^\\n]){0,50}\\b';
/** But `parents' evening is on Tuesday so football club will not run` cancels no parents' evening. */
const IS_CANCELLED = anyOf(
  `${SAME_CLAUSE}(?:is|are|was|were|been) (?:now )?(?:cancell?ed|called off|(?:postponed|rescheduled)(?=[.,;!\\n]|$| (?:due|because|until)))\\b`,
  `${SAME_CLAUSE}(?:(?:move[ds]|changed|postponed|rescheduled) (?:to|until)|(?<!\\band )now (?:\\w+,? ){0,6}on) (?:the )?(?:${WEEKDAY}|\\d+(?:st|nd|rd|th)? ${MONTH})`,
  `^[ ,:–-]*no ${SESSION}|^(?: ${SESSION}|['’]s(?: \\w+){1,3})? (?:is|are) off\\b(?! to\\b)`,
  `^(?: (?!and |so )[\\w.]+){0,2} ${SESSION}\\b[^.!?\\n]{0,20} (?:will not|won['’]t) (?:run|take place|go ahead|be held)\\b`,
);
/** Behind these, and behind a comma that lists no further day, something else takes place: `so we play on` Saturday. */
const ELSE = `\\b(?:new|now|will|but|so|we|(?:is|are)(?= on))\\b|, (?!(?:and |or )?(?:on )?${WEEKDAY})`;
/** But `if you have to cancel your appointment on` Monday, you still have it. */
const CANCELS = anyOf(
  `\\b(?:cancell(?:ed|ing)|(?:(?<!\\byou )ha(?:ve|s|d) to|please) cancel|call(?:ed|ing) off)\\b:?(?:(?!${ELSE})[^.!?;:\\n])*$`,
  "(?<!\\byou )\\b(?:won['’]t|can['’]?t|cannot|will not) (?:be )?\\w+ (?:(?:it|place|ahead) )?(?:(?:on|this|next) )*$",
  `\\b(?:no ${SESSION}(?:e?s)?|${SESSION} (?:is|are) off)\\b(?:(?!${ELSE})[^.!?;\\d\\n])*$`,
);

const WAS =
  /\b(?:(?:was|were|originally|previously)(?:\s+(?:originally|previously|going|to|be|held|born|scheduled|planned|due|set|meant|supposed|for|on|the))*\s+|(?:d\.?o\.?b|date\s+of\s+birth|born(?:\s+on)?)\W*|\bturn(?:s|ing)?\s+\w+\s+(?:on\s+or\s+)?(?:before|by)\s+)$/i;

/** What a shop writes: then `ends Sunday` is the end of an offer, unless it is that of a term. */
const SELLS =
  /\b(?:\d+% off|(?:discount|sale|offer|prices|code),? (?:is |are |must )?(?:valid|ends?|until)|free (?:delivery|shipping|returns)|stocks? last|shop now|your (?:order|points)|gift card|2 for 1|3 for 2)\b/i;
const ENDS =
  /\b(?:ends?|expires?|until|till?|through(?=(?: \w+day,)? $)|valid(?! on\b)|extended to)\b(?!.*\d\s?[ap]m\b)[^.!?\n]{0,20}$/i;
const IS_HELD =
  /(?:^|[.!?\n])(?![^.!?\n]*\b(?:off|offers?|prices|sale)\b)[^.!?\n]*\b(?:camp|class|club|course|exhibition|fair|lessons?|MOT|nursery|registration|school|season|term)\b[^.!?\n]*$/i;
const PERIOD =
  /\b(?:renews?(?: automatically)? on|takes? effect on|valid(?: until| to| from)?(?: at least)?) $|(?:^|\n|\b(?:bill|billing|statement|(?:bill|statement) for the) )period(?: is)?(?:\W*\d+\/\d+\/\d+)?\W*$/i;

/** `You can see your forms until` a day more than a year ahead. */
const UNTIL = /\b(?:until|till|valid to)\W+$/i;

const WEEK_HEADING = new RegExp(`(?:^|\\n)\\W*${WEEK_OF.source}`, 'i');

/**
 * `Office hours`, `stores open 9-5`, `I work`, `closed on Mondays`: when somebody is there, and no event. But a class may last
 * `two hours`.
 */
const HOURS_OF = anyOf(
  `\\b(?:(?<!\\b(?:\\d+|${NUMBERS.join('|')})\\s)hours|daily|I work)\\b|\\btimes:`,
  '\\bopen (?:(?:from|between) )?\\d',
  // `Mon-Thu 8-6, Fri 8-4`, `8am - 6pm weekdays, 9am - 1pm Saturdays`
  `${WEEKDAY}\\s?(?:[-–]|to|through|thru)\\s?${WEEKDAY},?\\s\\d`,
  '\\bweekdays\\b[^\\n]{0,40}\\b(?:satur|sun)days\\b',
  `\\b(?:open|closed)\\b[^\\n]{0,80}\\b(?:every|each|(?:${WEEKDAYS.join('|')})s)\\b`,
);

export function saysHours({ text, segments }: Layout): (segment: number) => boolean {
  return remember((segment) => {
    const { start, end } = segments[segment]!;
    return HOURS_OF.test(text.slice(start, end));
  });
}

/** `We went sledging on` Saturday, `on` Tuesday `Kai turned four`. But `it was moved to` Monday. */
const PAST = anyOf(
  '\\b(?:was|were) (?!you\\b|\\w+ing\\b|(?:\\w+ed|put|due)\\b.*\\b(?:(?<!\\bdue )to|for|until)\\b)\\w',
  '(?<!\\b(?:be|is|are|has|have) )\\b(?:gave|went|came|saw|lost|fell|enjoyed|visited|played|celebrated|learn(?:ed|t)|performed|took part|joined|attended|helped|turned|raised|arrived|reported|sang|scored|spoke)\\b',
  "\\b(?:born|did (?:you|any\\w+(?! (?:want|need)))\\b|won(?!['’])|for (?:coming|having|joining))\\b",
  '\\b(?:we|they|i|he|she) (?:all )?(?:had|made|did|met|took|got|wrote)\\b(?! to\\b|.*\\bfor\\b)',
);
/** On Tuesday `we walked`, `Mr Lee presented the cups`, `Year 4 sang`. But `we have opened a class`. */
const DID = anyOf(
  `\\b(?:we|i|he|she|they|it|year \\d+) (?:all )?(?!${PLANNED})[a-z]+ed\\b`,
  `(?<!\\b(?:have|has|['’]ve|is|are|be) (?:\\w+ )?)\\b(?!${PLANNED})[a-z]+ed (?:the|their|his|her|our|my|an?)\\b`,
  '\\b(?:ate|became|began|broke|chose|drew|drove|flew|grew|had an?|ran|rode|sang|spent|swam|threw|took|woke|wore|wrote)\\b',
);
/** `Thank you for` Saturday, `what a day at the park on` Saturday, `a narrow win for the under 12s on` Saturday. */
const RECALLED = anyOf(
  '\\bthank(?:s| you)(?: \\w+){0,2} for $',
  '\\b(?:congratulations on (?:finish|complet|pass|winn|rais)ing\\b.*|since (?:the|our|last)(?: \\w+){1,2}) on $',
  '^\\W*(?:what an?(?: \\w+)? (?:day|night|game|match|show)(?! (?:we|it)\\b)|good game|an?(?: \\w+){0,2} (?:win|victory|defeat|loss))\\b.* on $',
  "\\bwhen (?:(?!ha[sv]|is |are |get)[\\w’']+ ){1,6}(?!need)[a-z]{3,}ed\\b.* on $",
);
/** But on Tuesday `we see a play called The Owl`, `we feed the ducks`. */
const OF_ANOTHER =
  /\b(?:(?:about|for|of) (?:an?|the|our)|that|is|are|has|have|could|feed|called|attached|mentioned)\b/i;
/** `Ava turned six, and we have a party on` Saturday. */
const BREAK =
  /[;\n]|[,:](?!\d)|[.!?](?=\s)|\s[-–—]\s|\b(?:but|so(?!\s(?:many|much)\b)|because)\b|\band\b(?=\s(?:we|i|it|they|he|she|there|on|will|please)\b)/i;

function looksBack({ date, lead, tail }: Mention): boolean {
  const own = lead.split(BREAK).at(-1)!;
  const clause = `${own}${date.raw}${tail.replace(/^,/, '').split(BREAK)[0]}`;
  if (/\b(?:will|would|can|must|please)\b/i.test(clause)) return false;
  if (RECALLED.test(own) && !/^['’]s/.test(tail)) return true;
  if (/\bfor\s+$/i.test(lead)) return false;
  // Behind the deed stands the day of something else: `I baked a cake for Dad's party on` Tuesday.
  const isTold = /^\W*on\s+$/i.test(own) && !OF_ANOTHER.test(clause);
  return PAST.test(clause) || (isTold && DID.test(clause));
}

/** Another than the coming one, or any. But below `Choir as usual` the next line begins with its own day. */
const NAMED_DAY = /\b(?:an?|any|the|that|following|since|black|happy)\s+$|\busual +$/i;
/** `Thank you for your` Friday `letter`. But `our` Saturday `match starts at 10.30am`. */
const OWN_DAY = /\b(?:our|your|my|his|her|their)\s+$/i;

const NAMES_YEAR = /\d{4}|\d\D\d+\D\d\d$/;
/** Further ahead, a date without a year may be one that is over. */
const FAR = 200;

/** `Training is on Thursday at 6pm`, `the meeting is tomorrow night at 6.30`. */
const HAS_HOUR =
  /^(?:\s(?:morning|afternoon|evening|night))?,?\s*(?:(?:(?:at|from|between)\s+)?\d{1,2}(?:[:.]\d\d)?(?:\s?[-–]\s?\d{1,2}(?:[:.]\d\d)?)?\s?[ap]m\b|(?:(?:at|from)\s+)?\d{1,2}[:.]\d\d\b)/i;

/** Anywhere in the sentence. */
const SAYS_HOUR = /^(?:[^.!?\n]|\.\d)*\d(?:[:.]\d\d|\s?[ap]m)\b/i;

/** `Old appointment:`, above the new one. */
const FORMER =
  /(?:^|\n)\W*(?:(?:old|former|previous|original|normal|usual)\b[^.:\n]{0,30}:\s*|(?:old|previous):[^.\n]*)$/i;

/** Up to this many dates belong to one event, and up to this many sentences speak of the same one. */
const FEW = 3;

/** Why something doesn't take place on a day. */
const NOT_HELD: readonly Reason[] = [
  {
    name: 'cancelled, or moved away',
    example: 'Your appointment on [22 March] at 10:00 has been cancelled.',
    holds: ({ lead, tail }) => IS_CANCELLED.test(tail) || CANCELS.test(lead),
  },
  {
    name: 'replaced by another day',
    example: 'Sports day is on Friday 19 March instead of [Friday 12 March].',
    holds: ({ date, lead }) =>
      INSTEAD.test(lead) || FORMER.test(lead) || (date.specificity < RANGE && MOVED.test(lead)),
  },
  {
    name: 'left out',
    example: 'We have the hall on Sundays except 17 January and [14 February].',
    holds: ({ lead }) =>
      /\b(?:except|excluding)\b(?:[^.!?\n]*(?:,|&|\band))?(?:\s+(?:for|on|the))*\s*$/i.test(lead),
  },
];

/** Why a date is off, however clearly it is stated. */
export const OFF: readonly Reason[] = [
  {
    name: 'the day on which it was written, or something was done',
    example: 'This message was sent to you on [1 January 2027].',
    holds: ({ day, lead }, { reference }) =>
      HEADER.test(lead) || (day <= reference.day && (DONE.test(lead) || WE_DID.test(lead))),
  },
  ...NOT_HELD,
  {
    name: 'what was to be, and a birthday',
    example: 'It was going to be on [Friday 18 September].',
    holds: ({ lead }) => WAS.test(lead),
  },
  {
    name: 'the end of an offer',
    example: 'Our sale ends [Sunday 24 January].',
    holds: ({ lead }, { sells }) => sells && ENDS.test(lead) && !IS_HELD.test(lead),
  },
  {
    name: 'the time for which a bill or a contract runs',
    example: 'Billing period: [4 January - 3 February]',
    holds: ({ day, lead }, { reference }) =>
      PERIOD.test(lead) || (day > reference.day + 365 && UNTIL.test(lead)),
  },
  {
    name: 'what there is to eat',
    example: 'Lunch menu\n[Monday 11 January]: pasta',
    holds: ({ lead, tail }, { isMenu }) =>
      isMenu && !/\b(?:by|for|is|on|starts) (?:\w+ )?$/i.test(lead) && !SAYS_HOUR.test(tail),
  },
  {
    name: 'the heading of a week',
    example: 'Week commencing [11 January]\nTuesday: football',
    // But `Clubs begin the week of 11 January.`, and so may a subject say above the one day by which to answer.
    holds: ({ line, day, lead, tail }, { mentions }) => {
      if (!/^\W*?(?:\n|$)/.test(tail)) return false;
      const { length } = mentions.filter(
        (other) => other.line > line && other.day >= day && other.day < day + 7,
      );
      return WEEK_HEADING.test(lead) ? length > 0 : line === 0 && length > 1 && WEEK_OF.test(lead);
    },
  },
  {
    name: 'when a shop or a practice is open',
    example: 'Easter hours:\n[Friday 26 March] 9-12\nSaturday 27 March closed\nMonday 29 March closed',
    holds: (mention, { opening }) => opening.has(mention),
  },
  {
    name: 'over, though it names no year',
    example: 'The photos of the play on [10 December] are ready.',
    holds: (mention, { reference, clear }) => {
      const { date, day, lead } = mention;
      const ahead = day - reference.day;
      if (date.specificity < EXPLICIT || NAMES_YEAR.test(date.raw)) return false;
      if (ahead < FAR) return /\blast year\b/i.test(lead) && looksBack(mention);
      // `Autumn 2026: 3 September`
      const [, year = ''] = /\b(20\d\d)\W*$/.exec(lead) ?? [];
      if (looksBack(mention) || DONE.test(lead) || !date.date.startsWith(year)) return true;
      const isLastMonth = referenceOf(date.dateEnd ?? date.date).day - reference.day > 365 - YEAR_GRACE_DAYS;
      if (date.specificity === 100) return isLastMonth && date.weekdayMismatch;
      // A list of the year's dates names others before it.
      const isListed = clear.some(
        (other) => other.day > reference.day + YEAR_GRACE_DAYS && other.day < reference.day + FAR,
      );
      const isInSentence = hasWords(lead.slice(lead.lastIndexOf('\n') + 1));
      return !isListed && (/^\d+\/\d+$/.test(date.raw) || (isLastMonth && isInSentence));
    },
  },
];

/** Of those that are left: why a vague one is none, such as `tomorrow`, `next Friday`, and least of all `Monday`. */
export const VAGUE: readonly Reason[] = [
  {
    name: 'beside an explicit date',
    example: 'The game is on 9 January, a [Saturday].',
    upTo: EXPLICIT - 1,
    // But `Tomorrow is mufti day. Term ends on 1 April`, and `Football is on Monday at 4pm, the party on 9 May.`
    holds: ({ date, day, line, segment, tail }, { reference, clear, explicitLines, explicitSegments }) => {
      if (!explicitLines.has(line)) return false;
      if (HAS_HOUR.test(tail))
        return clear.some(
          (other) =>
            other.line === line &&
            other.date.specificity >= EXPLICIT &&
            (date.specificity === WEEKDAY_ONLY ? weekdayOf(other.day) === weekdayOf(day) : other.day === day),
        );
      return explicitSegments.has(segment) || date.specificity === WEEKDAY_ONLY || day === reference.day;
    },
  },
  {
    name: 'the last one, or one of a month',
    example: 'The first [Friday] of the month',
    upTo: EXPLICIT - 1,
    holds: ({ lead }) => /\b(?:last|first|second|third|fourth|fifth|1st|2nd|3rd|4th|5th)\s+$/i.test(lead),
  },
  {
    name: 'looked back on',
    example: 'It was lovely to see you on [Saturday]!',
    upTo: EXPLICIT,
    // But `We have won a place in the final on Saturday at 11am.`
    holds: (mention) => looksBack(mention) && !HAS_HOUR.test(mention.tail),
  },
  {
    name: 'the end of what a date before it begins',
    example: 'Sleepover on 9 January!\nPick up [Sunday]',
    upTo: EXPLICIT - 1,
    holds: ({ date, lead }, { clear }) =>
      HOME.test(lead) && clear.some((other) => other.date.index < date.index),
  },
  {
    name: 'of every week',
    example: 'Uniform shop: [Tue] and Thu 8.15 - 9.15am',
    upTo: WEEKDAY_ONLY,
    holds: (mention, { weekly, isOfHours }) =>
      weekly.has(mention) || (isOfHours(mention.segment) && !/\bon\s+$/i.test(mention.lead)),
  },
  {
    name: 'no weekday in particular',
    example: 'Have a happy [Friday]!',
    upTo: WEEKDAY_ONLY,
    holds: ({ lead, tail }) => NAMED_DAY.test(lead) || (OWN_DAY.test(lead) && !SAYS_HOUR.test(tail)),
  },
  {
    name: 'named more clearly nearby',
    example: 'The party is on 9 January.\nSee you on [Saturday]!',
    upTo: TODAY,
    holds: ({ date, day, line, segment, lead, tail }, { mentions, clear, telling }) => {
      const isBare = date.specificity === WEEKDAY_ONLY;
      const hasHour = SAYS_HOUR.test(tail);
      // `Monday memo`, and `Re: Saturday?` above `See you on Saturday!`
      const isBelow = (other: Mention) =>
        other.line > 0 && (other.date.specificity > TODAY || other.day === day);
      if (isBare && line === 0 && !hasHour && mentions.some(isBelow)) return true;
      return telling.some((other) => {
        const isFar = clear.length > FEW && Math.abs(other.segment - segment) > FEW;
        if (isFar || other.line === line || other.date.dateEnd) return false;
        // But `Friday is mufti day` may be more than the 5 March on which there is a disco, too.
        if (other.day === day) return !hasHour && (line === 0 || /\bsee you (?:\w+ ){0,2}$/i.test(lead));
        const isBefore = other.line < line || /^['’]s\b/.test(tail);
        const isClear = other.date.specificity > TODAY;
        return isBare && isClear && isBefore && other.day > day && weekdayOf(other.day) === weekdayOf(day);
      });
    },
  },
];
