// What the words around a date are: a name, a date row, a schedule, a heading, a place; and how a name is tidied into a
// title. The phones word the same titles, by which the calendar knows an event that the other parent has added.
import { MONTHS, WEEKDAYS } from '../days';
import { WEEKDAY } from './words';

const TITLE_LENGTH = 60;

const CLOCK = '\\b\\d{1,2}(?:[:.]\\d{2})?';
const HALF = '\\s*(?:am|pm)\\b';

const SEPARATORS = ' -–—:•·,*';
const TAIL_SEPARATORS = ' ,;:.-–—';

const GREETING = /^(?:hi|hello|hey|dear)\b[^,.]*[,.]\s*/i;
const REMINDER =
  /^(?:just\s+)?(?:a\s+)?(?:(?:quick|friendly|gentle)\s+)?(?:reminder|note|fyi|heads[-\s]?up|please\s+note)[:,\-\s]+/i;
const ANNOUNCEMENT =
  /^(?:we|i)\s+(?:(?:excitedly|warmly)\s+)?(?:remind|encourage|inform|advise)\b(?:\s+you\b)?(?:\s+that\b)?\s*/i;
/** What is left of a range whose dates were taken out: `(Wed 12 - )`. */
const OPEN_GROUP = /\([^()]*[-–]\s*\)$/;
const STRANDED_WEEKDAY = new RegExp(`^${WEEKDAY}\\s*[,:.\\-–—]*`, 'i');
const DANGLING =
  /(?:\b(?:on|for|at|from|in|to|of|by|until|till|starting|commencing|beginning|every|each|is|are|then|runs|ends|finishes|coming|due|this|and|fortnightly|weekly)|(?<![^\s,;:])&)$/i;

/** Makes a title of a stretch of text: no greeting, no loose ends, at most `limit` characters. */
export function tidyTitle(text: string, limit = TITLE_LENGTH): string {
  let title = text
    .replace(/\s+/g, ' ')
    .replace(/ (?=[,.;:!?])/g, '')
    .trim()
    .replace(GREETING, '')
    .replace(REMINDER, '')
    .replace(ANNOUNCEMENT, '')
    .replace(/\b(until)\s+at\b/i, '$1')
    .replace(OPEN_GROUP, '')
    .replace(/\(\s*\)/g, ' ');
  title = trimStartOf(trimEndOf(title, SEPARATORS), SEPARATORS).replace(STRANDED_WEEKDAY, '');
  title = withoutDanglingWords(trimStartOf(title, SEPARATORS));
  if (title.length <= limit) return title;
  const cut = title.slice(0, limit - 1);
  const lastSpace = cut.lastIndexOf(' ');
  return `${lastSpace < 0 ? cut : cut.slice(0, lastSpace)}…`;
}

/** `Athletics Day is on` names an Athletics Day. */
function withoutDanglingWords(text: string): string {
  let rest = trimEndOf(text, TAIL_SEPARATORS);
  // The longest of these words has eleven letters.
  for (let match; (match = DANGLING.exec(rest.slice(-13)));) {
    rest = trimEndOf(rest.slice(0, -match[0].length), TAIL_SEPARATORS);
  }
  return rest;
}

/** Three letters make a word worth a title. */
export function hasWords(text: string): boolean {
  return /[a-z][^a-z]*[a-z][^a-z]*[a-z]/i.test(text);
}

const SHORT_NAMES = [...WEEKDAYS, ...MONTHS].map((name) => name.slice(0, 3)).join('|');
const DATE_ROW_WORDS = [
  new RegExp(`\\b(?:${SHORT_NAMES})[a-z]*`, 'gi'),
  new RegExp(`${CLOCK}${HALF}`, 'gi'),
  /\b(?:am|pm|noon|midday|midnight)\b/gi,
];

/** A line of weekdays, months and times: `Fri 31 July`, `1:00pm - 2:00pm`. */
export function looksLikeDateRow(text: string): boolean {
  return !hasWords(DATE_ROW_WORDS.reduce((rest, words) => rest.replace(words, ''), text));
}

const CLOCK_TIMES = [
  new RegExp(`${CLOCK}\\s*(?:-|–|—|to|until|till)\\s*\\d{1,2}(?:[:.]\\d{2})?${HALF}`, 'gi'),
  new RegExp(`${CLOCK}${HALF}`, 'gi'),
  /\b(?:[01]?\d|2[0-3]):[0-5]\d\b/g,
  /\b(?:1[3-9]|2[0-3])\.[0-5]\d\b/g,
  /\b(?:12\s*)?(?:noon|midday|midnight)\b/gi,
  /\b\d{1,2}\s*o\s*(?:['’]\s*)?clock\b/gi,
];

export function withoutTimes(text: string): string {
  return CLOCK_TIMES.reduce((rest, time) => rest.replace(time, ' '), text);
}

const SCHEDULE_TAILS = [
  new RegExp(`(?:\\b(?:from|at|between|(?:starting|beginning)(?:\\s+at)?)\\s+)?${CLOCK}${HALF}`, 'i'),
  /(?:\b(?:from|at|between)\s+)?\b(?:noon|midday|midnight)\b/i,
];

/** `Netball Training, 4:00pm to 5:00pm at Oakfield Courts` is `Netball Training,`. */
export function stripScheduleTail(text: string): string {
  return SCHEDULE_TAILS.reduce((rest, tail) => upTo(rest, tail), text);
}

/** Behind a comma or a blank; what stands before those is the name. */
const PLACE =
  /(?<=[,\s])(?:at|in|outside|inside)\s+(?:the\s+)?[A-Z][\w'’&.-]*(?:\s+[A-Z\d][\w'’&.-]*)*\s*\.?$/;

/** `Swim Squad at Oakfield Aquatic Centre` is `Swim Squad`; `Lunch at home` stays whole. */
export function withoutPlace(text: string): string {
  const place = text.search(PLACE);
  const name = place < 0 ? '' : trimEndOf(text.slice(0, place), ' ,');
  return hasWords(name) ? name : text;
}

// prettier-ignore
const SCHEDULE_ONLY = new Set([
  'at', 'from', 'to', 'until', 'till', 'between', 'and', 'the', 'for', 'in', 'on', 'by', 'approx', 'approximately',
  'sharp', 'onward', 'onwards', 'start', 'starts', 'starting', 'begin', 'begins', 'beginning', 'commence', 'commences',
  'commencing', 'finish', 'finishes', 'finishing', 'end', 'ends', 'ending', 'return', 'returns', 'returning', 'depart',
  'departs', 'departing', 'arrive', 'arrives', 'arriving', 'doors', 'open', 'opens', 'close', 'closes', 'pm', 'am',
  'noon', 'midday', 'midnight',
]);

/** `at 9:15am, returning at 2:30pm` names nothing. */
export function looksLikeScheduleRow(text: string): boolean {
  const words = withoutTimes(text)
    .toLowerCase()
    .split(/[^a-z\d'’]+/)
    .filter((word) => /[a-z]/.test(word));
  return words.length > 0 && words.every((word) => SCHEDULE_ONLY.has(word));
}

/** `will be held on` and its like, up to the end of the text. */
const CONNECTIVE_TAIL = new RegExp(
  `\\b(?:${[
    'will\\s+(?:take\\s+place|be\\s+held|be\\s+running|run|start|begin|commence)s?',
    '(?:is|are)\\s+(?:being\\s+)?(?:held|scheduled|planned|running|on|due)',
    '(?:has|have)\\s+been\\s+scheduled',
    'runs|ends|finishes|closes|takes?\\s+place|commences|commencing|begins?|starts?|is|are|will\\s+be',
  ].join('|')})\\b(?:\\s+(?:for|on|at|from|in|to)\\b)*[\\s,:;.\\-–—]*$`,
  'i',
);

export function withoutConnectiveTail(text: string): string {
  return upTo(text, CONNECTIVE_TAIL);
}

const LEAD_PREAMBLE = new RegExp(
  `\\b(?:${[
    'selected\\s+to\\s+(?:participate\\s+in|attend|join)',
    'invited\\s+to(?:\\s+(?:attend|join))?',
    'reminder\\s+(?:about|for|that)',
    'remind\\s+you\\s+(?:of|about|that)',
    'please\\s+note(?:\\s+that)?',
    '(?:we|i)\\s+(?:are\\s+)?(?:writing|wish)\\s+to\\s+\\w+',
  ].join('|')})\\s+(?:(?:the|our|your)\\b\\s*)?`,
  'i',
);

/** `Your child has been selected to participate in the Regional Cross Country` is about the Regional Cross Country. */
export function withoutPreamble(text: string): string {
  const preamble = LEAD_PREAMBLE.exec(text);
  return preamble ? text.slice(preamble.index + preamble[0].length) : text;
}

/** The event that a line without a date names. */
export function nameFromLine(line: string): string {
  const name = withoutPlace(stripScheduleTail(line)) || line;
  return tidyTitle(withoutPreamble(withoutConnectiveTail(name)));
}

// prettier-ignore
const LISTING_WORD = new Set([
  'the', 'your', 'our', 'this', 'next', 'for', 'of', 'and', 'on', 'in', 'at', 'whats', 'coming', 'up', 'upcoming',
  'event', 'events', 'schedule', 'schedules', 'scheduled', 'calendar', 'agenda', 'week', 'weeks', 'weekly', 'term',
  'day', 'days', 'date', 'dates', 'time', 'times', 'reminder', 'reminders', 'notice', 'notices', 'update', 'updates',
  'newsletter', 'newsletters',
]);

/** The heading of a list of events: `This Week's Events`. */
export function isListingHeader(text: string): boolean {
  const words = wordsOf(text);
  return words.length > 0 && words.every((word) => LISTING_WORD.has(word));
}

// prettier-ignore
const EVENTS = [
  'appointment', 'assembly', 'ball', 'baptism', 'barbecue', 'bbq', 'birthday', 'booking', 'break', 'breakfast', 'camp', 'carnival',
  'carol', 'celebration', 'ceremony', 'check-?up', 'christening', 'christmas', 'class', 'clinic', 'clos(?:e|ed|ing|ure)', 'club',
  'collection', 'concert', 'conference', 'consent', 'contest', 'course', 'dance', 'day', 'deadline', 'delivery', 'dentist',
  'dinner', 'disco', 'easter', 'evening', 'exam', 'excursion', 'exhibition', 'fair', 'fayre', 'festival', 'fete', 'final',
  'fireworks', 'flight', 'form', 'funeral', 'game', 'graduation', 'halloween', 'holiday', 'hunt', 'interview', 'lesson', 'lunch',
  'market', 'mass', 'match', 'meet', 'meeting', 'night', 'open(?:ing)?', 'order', 'orientation', 'outing', 'parade', 'party',
  'parties', 'payment', 'performance', 'photo', 'picnic', 'play', 'playdate', 'practice', 'presentation', 'prize-?giving', 'quiz', 'race',
  'recital', 'registration', 'rehearsal', 'run', 'sale', 're-?open', 'season', 'service', 'session', 'show', 'sleepover', 'social',
  'sport', 'stall', 'start', 'swim(?:ming)?', 'tea', 'term', 'test', 'tour', 'tournament', 'training', 'trial', 'trip', 'vaccination', 'visit', 'vs?',
  'walk', 'wedding', 'week', 'weekend', 'workshop',
];
/** What families put on a calendar. */
export const EVENT = new RegExp(`\\b(?:${EVENTS.join('|')})(?:e?s)?\\b`, 'i');

/** `There will be no school`, `we are closed`: a day that takes its name and its hour from nothing else. */
export const CLOSED =
  /\b(?:no\sschool\b|(?:school|nursery|students|pupils|we)\s(?:(?:is|are|will|be|remains?)\s)*(?:closed?|closes|shut|dismissed|breaks?\sup)(?=$|\s(?:all|at|early|for|one|to)\b)).*/i;

// prettier-ignore
const GENERIC_WORDS = new Set([
  'event', 'events', 'reminder', 'notice', 'update', 'updates', 'newsletter', 'invitation', 'email', 'please',
  'attached',
]);

/** The words that tell one event from another. */
export function significantWords(text: string): string[] {
  return wordsOf(text).filter((word) => word.length >= 4 && !GENERIC_WORDS.has(word));
}

/** `Father's Day` and `Fathers' breakfast` share one. */
export function sharesSignificantWord(a: string, b: string): boolean {
  const others = significantWords(b);
  return significantWords(a).some((word) =>
    others.some((other) => word.startsWith(other) || other.startsWith(word)),
  );
}

function wordsOf(text: string): string[] {
  return text
    .toLowerCase()
    .replace(/['’]/g, '')
    .split(/[^a-z\d]+/)
    .filter(Boolean);
}

/** The text before the first match, without the blanks at its end; all of it when there is none. */
function upTo(text: string, pattern: RegExp): string {
  const at = text.search(pattern);
  return at < 0 ? text : text.slice(0, at).trimEnd();
}

// A pattern such as /[ ,]+$/ takes the square of a long run's length when the run isn't at the end; these don't.

export function trimStartOf(text: string, characters: string): string {
  let start = 0;
  while (start < text.length && characters.includes(text[start]!)) start++;
  return text.slice(start);
}

export function trimEndOf(text: string, characters: string): string {
  let end = text.length;
  while (end > 0 && characters.includes(text[end - 1]!)) end--;
  return text.slice(0, end);
}
