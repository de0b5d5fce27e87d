// What an e-mail says beside its dates: who really sent it, where, what to bring, what it costs, by when to answer. Each
// reader answers nothing rather than a doubtful guess, and reads a long e-mail in one go.
import { fmtDate } from '../days';
import { MONTH, STREET } from '../date-engine/words';
import { trimEndOf, trimStartOf } from '../date-engine/wording';
import type { DayText, TimeText } from '../document';

const NOTE_LENGTH = 100;
const PLACE_LENGTH = 140;
const SUMMARY_LENGTH = 140;

/** A sentence ends with its line, or at a mark that a blank follows: there is none in `$2.50` nor in `office@hillview.example`. */
const END = '(?:[.!?](?=\\s|$)|\\n)';

/** The sender in the first `From:` line of a forwarded e-mail; its envelope names whoever forwarded it. */
export function extractOriginalSender(text: string): { name: string; email: string } | null {
  for (const line of text.split('\n')) {
    const from = /^[\s*]*from\s*:(.+)/i.exec(line)?.[1];
    if (!from) continue;
    // A label in bold comes as `*From:* Jane`.
    const sender = trimStartOf(trimEndOf(from.trim(), '* '), '* ');
    const address = /(?<![\w.%+-])[\w.%+-]+@[a-z\d.-]+\.[a-z]{2,}/i.exec(sender)?.[0] ?? '';
    const words = withoutBrackets(sender).replace(/[",]/g, '').trim();
    const name = address && words.toLowerCase() === address.toLowerCase() ? '' : words;
    if (!address && !/^[a-z][a-z .'-]{1,40}$/i.test(name)) continue;
    return { name: name || address.slice(0, address.indexOf('@')), email: address.toLowerCase() };
  }
  return null;
}

function withoutBrackets(text: string): string {
  const start = text.indexOf('<');
  const end = text.indexOf('>', start);
  return start < 0 || end < 0 ? text : text.slice(0, start) + text.slice(end + 1);
}

const PLACE_WORDS =
  /\d|\bst\b|street|road|rd\b|ave|lane|drive|court|place|hall|park|centre|center|club|library|oval|church|school|hotel|cafe|room/i;
const LABELLED_PLACE = new RegExp(
  `\\b(?:address|venue|location)\\b\\s*(?:(?:is\\b|at\\b|[:=])\\s*)?([^\\s.!?;](?:(?!${END})[^;])*)`,
  'i',
);
/**
 * In `21 August 2026: Book Week parade` and `at 9.30 the parade` no number is a street number; in `12 March Street` it is.
 * An address stands on one line with its suburb.
 */
const GAP = '[^\\S\\n]+';
const YEAR = `(?<=${MONTH}(?:,?\\s+\\d{1,2}(?:st|nd|rd|th)?)?,?\\s+|\\d[/.-])(?:19|20)\\d\\d\\b`;
const HOUSE = `(?=\\d)(?<!${MONTH}\\s+|\\d[.:]|\\d{4}-\\d\\d?-)\\b(?!${YEAR})\\d{1,5}[a-z]?(?!\\s+${MONTH}\\s+(?!${STREET}))`;
const STREET_ADDRESS = new RegExp(
  `${HOUSE}${GAP}(?:[\\w'.-]+${GAP}){1,4}${STREET}(?:${GAP}(?!(?:and|or)\\b)[a-z][\\w'.-]+){0,2}`,
  'i',
);
const NAMED_VENUE =
  /\bat\s+(?:the\s+)?((?:[A-Z][\w'&.-]*\s+){1,5}(?:Hall|School|College|Park|Library|Centre|Center|Club|Oval|Church|Stadium|Hotel|Cafe|Restaurant|Gardens|Reserve|Pool|Grounds?))\b/;

/** The place: one that is labelled as such, a street address, or `at` a named hall, school or park. */
export function extractLocation(text: string): string {
  const labelled = LABELLED_PLACE.exec(text)?.[1];
  const isEmailAddress = /^\S+@\S/.test(labelled ?? '');
  if (labelled && PLACE_WORDS.test(labelled) && !isEmailAddress) return _cleanLoc(labelled);
  return _cleanLoc(STREET_ADDRESS.exec(text)?.[0] ?? NAMED_VENUE.exec(text)?.[1] ?? '');
}

export function _cleanLoc(s: string): string {
  const place = oneLine(s)
    .replace(/^(?:the )?(?:address|venue|location)\b ?(?:(?:is\b|[:=]) ?)?/i, '')
    .replace(/ (?:at|on|from|by|@) \d.*$/i, '');
  let rest = trimEndOf(place, ' ,;.');
  const lastWord = / (?:on|at|in|for|the|and|from|by|to|of|with)$/i;
  for (let match; (match = lastWord.exec(rest.slice(-5)));) rest = rest.slice(0, -match[0].length);
  return rest.slice(0, PLACE_LENGTH).trim();
}

const BRING = /\b(?:please\s+)?(?:bring|wear|don'?t\s+forget|remember\s+to\s+bring|remember\s+your)\s+/gi;
const BRING_END = new RegExp(
  `${END}|;|(?<=\\s)(?:and|&|,)\\s+(?:bring|wear|please|don'?t|remember)\\b|$`,
  'gi',
);

/** What to bring or wear: `Bring a hat · Bring sports shoes`. */
export function extractEventNotes(text: string): string {
  const notes: string[] = [];
  const bring = new RegExp(BRING);
  const ending = new RegExp(BRING_END);
  while (bring.test(text)) {
    ending.lastIndex = bring.lastIndex;
    const end = ending.exec(text)?.index ?? text.length;
    const item = oneLine(text.slice(bring.lastIndex, end));
    if (item) notes.push(`Bring ${item}`.slice(0, NOTE_LENGTH));
    bring.lastIndex = end;
  }
  return notes.join(' · ');
}

const AMOUNT = '\\$\\d+(?:,\\d{3})*(?:\\.\\d{2}(?!\\d))?';
const LABELLED_AMOUNT = new RegExp(
  `(?:cost|price|fee|entry|tickets?)\\s*(?:(?:is|of|[:=])\\s*)?(${AMOUNT})`,
  'i',
);

export function extractCost(text: string): string {
  if (/\b(?:free\s+of\s+charge|no\s+cost|free\s+event|it'?s\s+free)\b/i.test(text)) return 'Free';
  const labelled = LABELLED_AMOUNT.exec(text)?.[1];
  if (labelled) return labelled;
  if (/\bgold\s+coin\b/i.test(text)) return 'Gold coin donation';
  return new RegExp(AMOUNT).exec(text)?.[0] ?? '';
}

/** Of whole words: half an address would be somebody else's. */
const SHORT_LINE = /^.{0,90}(?!\S)/;

/** The line that says by when to answer. */
export function extractRsvp(text: string): string {
  const sentences = text.split(new RegExp(END));
  const rsvp = sentences.map((sentence) => from(sentence, /\brsvp\b/i)).find(Boolean);
  const request = sentences
    .map((sentence) => from(sentence, /\b(?:let\s+(?:us|me)\s+know|reply|respond|confirm)\b/i))
    .find((words) => /\bby\b[^]/i.test(words));
  const line = oneLine(rsvp ? `RSVP${rsvp.slice(4)}` : (request ?? ''));
  return SHORT_LINE.exec(line)?.[0] ?? '';
}

/** The text from the first match on, or nothing. */
function from(text: string, pattern: RegExp): string {
  const start = text.search(pattern);
  return start < 0 ? '' : text.slice(start);
}

/** One line for the inbox: the first event with its day, time and place, or else the e-mail's first sentence. */
export function composeSummary(
  email: { subject?: string; text?: string },
  interp: {
    events?: readonly { date: DayText; time?: TimeText | null; title?: string }[];
    location?: string;
  },
): string {
  const event = interp.events?.[0];
  if (event) {
    const time = event.time ? ` at ${event.time}` : '';
    const place = interp.location ? `, ${interp.location}` : '';
    const title = event.title || email.subject || 'Event';
    return `${title} — ${dayWords(event.date)}${time}${place}`.slice(0, SUMMARY_LENGTH);
  }
  const words = (email.text ?? '')
    .replace(/^[^\S\n\r\u2028\u2029]*(?:from|to|sent|subject|date)[^\S\n]*:.*/gim, '')
    .trim();
  const end = words.search(/(?<=[.!?])\s/);
  return oneLine(end < 0 ? words : words.slice(0, end)).slice(0, SUMMARY_LENGTH);
}

/** `Fri, 21 Aug`; a text that is no day comes back as it is. */
function dayWords(day: DayText): string {
  return fmtDate(day).replace(/^(\w{3})\w*, (\d+) (\w{3})\w*$/, '$1, $2 $3');
}

function oneLine(text: string): string {
  return text.replace(/\s+/g, ' ').trim();
}
