// An invitation says `When:`, `Where:` and `Time:`, and writes `Sat., Jan. 16, 2 p.m.`. Here a text loses what isn't its words
// without getting shorter, so that its dates stay where they were.
import { MONTH, NUMBERS, WEEKDAY } from './words';

const SHORT = [
  new RegExp(
    `\\b(?:Sun|Mon|Tue|Wed|Thu|Fri|Sat|Jan|Feb|Mar|Apr|Jun|Jul|Aug|Sept?|Oct|Nov|Dec)\\.(?=[\\s,]*(?:\\d|[A-Z][a-z]{2,8}\\.?\\s+\\d))`,
    'g',
  ),
  // `3 p.m. Children` is where a sentence ends.
  /[apAP]\.[mM]\b(?<=\d\s*...)(?:\.(?!\s[A-Z][a-z]*(?<!day)\s[a-z]))?/g,
  /\br\.s\.v\.p\b\.?/gi,
];

// prettier-ignore
const ORDINALS = [
  'first', 'second', 'third', 'fourth', 'fifth', 'sixth', 'seventh', 'eighth', 'ninth', 'tenth', 'eleventh', 'twelfth',
  'thirteenth', 'fourteenth', 'fifteenth', 'sixteenth', 'seventeenth', 'eighteenth', 'nineteenth', 'twentieth',
];
const HOUR_IN_WORDS = new RegExp(`\\b(?:${NUMBERS.join('|')})(?=\\s+o\\s*(?:['’]\\s*)?clock\\b)`, 'gi');
const IN_WORDS = new RegExp(
  `\\b(?:(twenty|thirty)[-\\s])?(${ORDINALS.join('|')}|thirtieth)(?=\\s+(?:day\\s+)?of\\s+${MONTH})`,
  'gi',
);

/** `We land at 6.05 in the morning.` */
const IN_THE = /(?<=\d[:.]\d\d|\bat \d{1,2})\s+in\s+the\s+(morning|afternoon|evening)\b/g;

/** `Pizza at 5 before we go`. But `at 8` may be in either half of the day, and `at 5 Mill Lane` is a house. */
export const AT_HOUR =
  /\b(?:at|by|(?<!\b(?:children|kids|ages?) )from|(?<!\bfor )(?:around|about)) (9|1[0-2]|[1-6])(?=\s*(?:[.,;!?)](?!\s?\d)|\n|$)|\s(?:and|as|at|before|but|by|for|from|if|in|like|on|sharp|so|then|to(?!\s\d)|until|we|with)\b)/gi;

/** `17h30`. But `1h30` is how long something lasts. */
const HOUR_H = /\b(0?[7-9]|1\d|2[0-3])\s?h\s?([0-5]\d)\b/g;

/** `half 5`, `half past six`, `quarter to twelve`. But `the first half 2-1` is a score. */
const HALF_HOUR = new RegExp(
  `\\b(?:(half)(?:\\s+past)?|quarter\\s+(past|to))\\s+(\\d{1,2}|${NUMBERS.join('|')})(?![\\w:/-]|\\.\\d|\\s(?:of|days?|hours?|minutes|years?))`,
  'gi',
);

/** What takes place late in the day. */
export const EVENING =
  /\b(?:(?<!\bgood )evening(?! all| every| folks| both)|tonight|night|dinner|drinks|party|bbq|barbecue|concert|disco|dance|sunset|supper)\b/i;
/** In characters: how far from `half 7` its line may tell of which half of the day that is. */
const NEAR = 60;

/** `March 20-24`, as `20-24 March`. But `29 Jan 2-4` is an afternoon, and so is `Jan 29, 2-4pm`. */
const MONTH_FIRST_RANGE = new RegExp(
  `(?<!\\d(?:st|nd|rd|th)?\\s+(?:of\\s+)?)(${MONTH})(\\.?\\s)(\\d{1,2}(?:st|nd|rd|th)?(?:[-–]|\\s[-–]\\s(?=\\d+\\W*(?:\\n|$))|\\s(?:to|through)\\s)\\d{1,2}(?:st|nd|rd|th)?\\b)(?![:./]\\d|\\s?(?:[ap]m|noon|[-–])|\\s(?:grade|class|year)\\b)`,
  'gi',
);

/** As the rules for dates know them: `Jan 16`, `2 pm`, `the 10th of October`. The phones know no `Thurs`. */
export function withoutAbbreviations(text: string, asPhones = false): string {
  const plain = (word: string): string => word.replaceAll('.', '').padEnd(word.length);
  const days = asPhones
    ? text
    : text
        .replace(/\b(?:https?:\/\/|www\.)\S+/gi, blank)
        .replace(MONTH_FIRST_RANGE, (words, month: string, blank: string, range: string) => {
          const [first, last] = range.match(/\d+/g)!;
          return Number(first) < Number(last) ? `${range}${blank.replace('.', ' ')}${month}` : words;
        })
        .replace(/\b(?:Tues|Weds|Thurs?)\b\.?/gi, (word) => word.slice(0, 3).padEnd(word.length))
        .replace(/ish\b(?<=(?:\d|\b(?:half|past|to) \w+)ish)/gi, blank)
        .replace(HOUR_H, (words, hour: string, minute: string) => `${hour}:${minute}`.padEnd(words.length))
        .replace(HALF_HOUR, (words, half?: string, side?: string, said = '', at = 0, all = '') => {
          const hour = Number(said) || NUMBERS.indexOf(said.toLowerCase()) + 1;
          const clock = half ? `${hour}:30` : side === 'past' ? `${hour}:15` : `${hour - 1 || 12}:45`;
          const [lead] = /.*$/.exec(all.slice(Math.max(0, at - NEAR), at))!;
          const [rest] = /.*/.exec(all.slice(at, at + NEAR))!;
          const tellsHalf = EVENING.test(lead + rest) || /\bmorning\b/i.test(lead + rest);
          // `The meeting is at half 7` may be in either half of the day.
          return clock.startsWith('7') && !tellsHalf ? words : clock.padEnd(words.length);
        })
        .replace(IN_THE, (words, half: string) => (half === 'morning' ? ' am' : ' pm').padEnd(words.length));
  const hours = days.replace(HOUR_IN_WORDS, (word) =>
    `${NUMBERS.indexOf(word.toLowerCase()) + 1}`.padEnd(word.length),
  );
  return SHORT.reduce((rest, words) => rest.replace(words, plain), hours).replace(
    IN_WORDS,
    (words, tens: string | undefined, last: string) => {
      const units = ORDINALS.indexOf(last.toLowerCase()) + 1 || 30;
      const date = units + (tens ? (/^tw/i.test(tens) ? 20 : 30) : 0);
      return `${date}th`.padEnd(words.length);
    },
  );
}

const BLANKS = '[^\\S\\n\\r\\u2028\\u2029]*';
const PLACE = 'where|place|venue|address|location';
const ASIDE = 'pick[-\\s]?up|drop[-\\s]?off|bring|wear|dress(?:\\s+code)?|gifts?|cost|price|who|meet|kit';
const LABEL = `${PLACE}|${ASIDE}|when|dates?(?:\\s*(?:and|&|/)\\s*time)?|day|time|(?:starts?|ends?|finish)(?:\\s+time)?|what|event|occasion|rsvp|on|at`;

/** Where one label follows another, both head the columns of a table. */
const HEADS = new RegExp(`^(?:${BLANKS}(?:${LABEL})${BLANKS}\\n){2,}`, 'gim');
/** In markup what a label says stands on the next line. */
const APART = new RegExp(`^${BLANKS}(?:${LABEL})${BLANKS}(?:[:?]${BLANKS})?\\n${BLANKS}(?=\\S)`, 'gim');
const LABELLED = new RegExp(
  `^(${BLANKS}(${LABEL})\\b(${BLANKS}(?:(?:[:?=]${BLANKS})?\\||[:?=]|[-–—](?=\\s)))?)(.*)`,
  'gim',
);
const IS_BARE = new RegExp(`^(?:${PLACE}|time|when)\\s+\\d`, 'i');
const DAY = new RegExp(`${WEEKDAY}|${MONTH}`, 'i');
const NAMES_NOTHING = new RegExp(`^(?:${PLACE}|${ASIDE}|at)$`, 'i');
const DAYS =
  '(?:sun|mon|tues|wednes|thurs|fri|satur)days\\b(?:\\s(?:at\\s)?\\d{1,2}(?:[:.]\\d\\d)?(?:-\\d{1,2})?(?:\\s?[ap]m)?\\b)?';
const NO_NAME = [
  /^(?:hi|hello|hey|dear|(?:good\s)?(?:morning|afternoon|evening)|g['’]day) (?:\w+ )?(?:all|both|every(?:one|body)|folks|friends|guys|team|families|parents)\b(?!['’]) ?[-–—!:,]*/gim,
  // `every Thursday from 4:30 pm to 5:45 pm on the lower oval`
  /\bfrom(?=\s\d{1,2}(?:[:.]\d\d)?\s?(?:[ap]m\s?)?(?:-|–|—|to|until|till)\s?\d{1,2}(?:[:.]\d\d|(?:[:.]\d\d)?\s?[ap]m)\b)/gi,
  // Of `2-4.30pm` the last clock ends the name before it.
  /\b\d{1,2}(?:[:.]\d\d)?\s*(?:-|–|—|to|until|till)\s*(?=\d{1,2}(?:[:.]\d\d)?\s*[ap]m\b)/gi,
  /\bbetween(?=\s\d{1,2}(?:[:.]\d\d)?(?:\s?[ap]m)?\sand\s\d)/gi,
  /\bdoors(?:\s+open)?(?:\s+at)?\s+(?=\d)/gi,
  new RegExp(`(?:${WEEKDAY}[\\s,]+)?\\bthe\\s+(?=\\d{1,2}(?:st|nd|rd|th)\\b)`, 'gi'),
  new RegExp(`${WEEKDAY}[\\s,]+(?=\\d{1,2}[/.]\\d)`, 'gi'),
  new RegExp(`(?<=${WEEKDAY}\\s)(?:morning|afternoon|evening|night)(?=\\s*(?:,|$))`, 'gim'),
  /\b(?:on\s)?(?:good\s+(?=friday\b)|ash\s+(?=wednesday\b)|shrove\s+(?=tuesday\b))/gi,
  // `PE is on Mondays and Thursdays`, `on Mondays at 4 and Thursdays at 5`
  new RegExp(`\\b(?:on\\s)?${DAYS}(?:\\s?(?:,|and|&)\\s?${DAYS})+`, 'gi'),
  // `April 14-16` begins on the 14th.
  new RegExp(
    `(?<=(?<!\\d(?:st|nd|rd|th)?\\s)${MONTH}\\s{1,2}\\d{1,2})\\s?[-–]\\s?\\d{1,2}\\b(?![:.]\\d|\\s?[ap]m)`,
    'gi',
  ),
  new RegExp(`\\b(?:on\\sthe|this|next|coming|(?:today|tomorrow)(?:\\s*,)?)\\s+(?=${WEEKDAY})`, 'gi'),
  /(?<=day|tomorrow|tonight)['’]s\b/gi,
  // `10am – 12pm Eastern Standard Time`
  /\b(?:[A-Z][a-z]+\s){0,3}(?:Standard|Daylight|Summer|Kingdom|European|Eastern|Central|Mountain|Pacific)\sTime\b.*/g,
  /(?<=[ap]m\s)\(?[A-Z]{2,4}T\b\)?|(?<=[AP]M\s)\(?[A-Z]{2,4}T\b\)?/g,
  /\btwo thousand and \w+(?:-\w+)?/gi,
  /\bsave the date\b[^\w\n]*/gi,
  /📍.*/g,
  AT_HOUR,
];

/** A text in which titles are looked for. */
export function withoutLabels(text: string): string {
  const words = text
    .replace(HEADS, blank)
    .replace(APART, (lines) => lines.replace('\n', ':'))
    .replace(LABELLED, (line, lead: string, label: string, mark: string | undefined, said: string) => {
      // `When we meet on Friday` is a sentence; `WHEN Friday` and `Time 2pm` aren't.
      const isLabel =
        mark || (label === label.toUpperCase() && !/^\s[A-Z]{2}/.test(said)) || IS_BARE.test(label + said);
      if (/^rsvp$/i.test(label) || !isLabel || (/^(?:pick|drop)/i.test(label) && DAY.test(said))) return line;
      return blank(lead) + (NAMES_NOTHING.test(label) ? blank(said) : said);
    });
  return NO_NAME.reduce((rest, phrase) => rest.replace(phrase, blank), words);
}

function blank(text: string): string {
  return text.replace(/[^\n]/g, ' ');
}
