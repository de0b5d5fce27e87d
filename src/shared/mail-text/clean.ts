// Turns an e-mail into the plain lines that the date engine and the extractors read, and finds the day it speaks from.
import type { DayText, InboxItem } from '../document';
import { getMonthIndex, MONTH, WEEKDAY } from '../date-engine/words';
import { _ymdLocal } from '../days';
import { character, decodeCharacters } from './entities';
import { HINT } from './kinhaven-mail';
import { replaceBetween, withoutElements } from './markup';

/** What an e-mail brings: its text, its HTML for when there is no text, and the text read from its attachments. */
export interface EmailSource {
  text?: string | null;
  html?: string | null;
  extra?: string | null;
}

interface Reading {
  limit?: number;
  /** What the phones read: they take each `Date:` for that of a forwarded mail. */
  asPhones?: boolean;
}

const CLEAN_LENGTH = 4000;
const PARSE_LENGTH = 20_000;

/** The readable lines of an e-mail: no tags, forwarded headers, quoted replies, disclaimers or repeated blocks. */
export function cleanEmailText(src: EmailSource | null | undefined, opts?: Reading | null): string {
  const { limit, asPhones } = opts ?? {};
  // Mail comes from outside: whatever its fields hold is read as text.
  const [text = '', html = '', extra = ''] = [src?.text, src?.html, src?.extra].map((part) =>
    String(part ?? ''),
  );
  // Some senders put a blank text beside their HTML.
  const body = text.trim() || !html ? text : textOfHtml(html, asPhones);
  const raw = decodeEntities(extra ? `${body}\n${extra}` : body, !asPhones).replace(/data:[^\s"')]+/g, ' ');
  const length = limit || CLEAN_LENGTH;
  const seen = new Set<string>();
  const kept: string[] = [];
  let total = 0;
  const lines = (asPhones ? raw : raw.replace(HINT, '')).split('\n');
  for (const rawLine of asPhones ? lines : withoutHeaders(rejoined(lines), body !== text)) {
    // Zero-width blanks and the places of embedded objects count as blanks.
    const line = rawLine.replace(/[\s\u200b\ufffc]+/g, ' ').trim();
    if (/^disclaimer\b/i.test(line) || total > length) break;
    if (!line || NOT_CONTENT.test(line) || seen.has(line.toLowerCase())) continue;
    if (!asPhones && QUOTES.every((words) => words.test(line))) continue;
    seen.add(line.toLowerCase());
    kept.push(line);
    total += line.length + 1;
  }
  return kept.join('\n').slice(0, length);
}

/** Headers and marks of forwarded and quoted mail, and the signatures that phones add. */
const NOT_CONTENT =
  /^(?:sent from my (?:iphone|ipad|mobile)|begin forwarded message:?$|-+\s*forwarded message\s*-|(?:from|to|date|subject|reply-to|b?cc|sent)\s*:|>)/i;

/** `On Mon, 14 Sep 2026 at 9:14 am Jo Marsh wrote:` */
const QUOTES = [/^on\s/i, /\bwrote:$/i];

/** Mail programs break lines at some seventy characters. */
const BROKEN_AT = 70;
const GOES_ON = new RegExp(
  `(?:[,&–-]|\\b(?:a|an|and|at|by|for|from|in|is|of|on|our|the|to|until|with|your)|${WEEKDAY}|${MONTH})\\n|\\d(?:st|nd|rd|th)?\\n${MONTH}`,
  'i',
);

/** Sentences that a mail program has broken into lines, and the words that it has put between stars for bold ones. */
function rejoined(lines: readonly string[]): string[] {
  const kept: string[] = [];
  let last = '';
  for (const written of lines) {
    const line = written.replace(/\*([^*]+)\*/g, '$1').trim();
    kept.push(isBroken(last, line) ? `${kept.pop()} ${line}` : line);
    last = line;
  }
  return kept;
}

function isBroken(last: string, line: string): boolean {
  if (!last || !line || last.startsWith('>') || last.length + line.length < BROKEN_AT) return false;
  const [word] = /^\S*/.exec(line)!;
  if (last.length + word.length < BROKEN_AT) return false;
  return /^[a-z]/.test(line) || GOES_ON.test(`${last.slice(-12)}\n${line.slice(0, 12)}`);
}

const HEADER = /^[\s\u200b\ufffc*]*(from|to|date|subject|reply-to|b?cc|sent)\s*:[\s*|]*([^]*)$/i;
const ADDRESS = /^\s*[<([]?\S+@\S+\s*$/;

/**
 * Each label with what it says goes with the others beside it. Where they are those of an event, and not of a forwarded
 * e-mail, its day and hours stay.
 */
function withoutHeaders(lines: readonly string[], isMarkup: boolean): string[] {
  const kept: string[] = [];
  for (let at = 0; at < lines.length;) {
    const labels = new Map<string, string>();
    let end = at;
    for (;;) {
      const [, label = '', words = ''] = HEADER.exec(lines[end] ?? '') ?? [];
      const name = label.toLowerCase();
      // Those of an invitation may follow a header at once.
      if (!name || labels.has(name) || (name === 'date' && labels.has('sent'))) break;
      const next = end + 1;
      end = writtenFrom(lines, next);
      // In markup each stands on a line of its own, and an address behind a name as well. Nobody may have got a copy.
      const isApart =
        !words && !/subject|cc/.test(name) && !HEADER.test(lines[end] ?? '') && (isMarkup || end === next);
      labels.set(name, isApart ? (lines[end] ?? '') : words);
      if (isApart)
        do end = writtenFrom(lines, end + 1);
        while (ADDRESS.test(lines[end] ?? ''));
    }
    if (end === at) kept.push(lines[at++]!);
    else if (!labels.has('subject') || isOfEvent(labels.get('date'), lines[writtenFrom(lines, end)]))
      for (const [name, words] of labels)
        if (name === 'date' || (/^(?:from|to)$/.test(name) && /^\s*\d/.test(words))) kept.push(words);
    at = Math.max(at, end);
  }
  return kept;
}

/** A mail program names the year of what it forwards. A school's `Date:` below `Subject:` may stand above its `Time:`. */
function isOfEvent(day: string | undefined, below = ''): boolean {
  return !!day && (!/\d{4}|\/\d\d\b/.test(day) || /^[\s*]*(?:time|venue|where|place)\b/i.test(below));
}

function writtenFrom(lines: readonly string[], start: number): number {
  let at = start;
  while (at < lines.length && !lines[at]!.trim()) at++;
  return at;
}

/** Styles, scripts and heads go with what they hold, before their tags would leave it behind. */
function textOfHtml(html: string, asPhones = false): string {
  const shown = withoutElements(html, ['style', 'script', 'head']);
  // For the phones each tag ends a line, where `<b>Time:</b> 2pm` is one, and so is the row of a table.
  const lines = asPhones ? shown : linesOfHtml(shown);
  return replaceBetween(replaceBetween(lines, '<!--', '-->', ' '), '<', '>', '\n');
}

const WITHIN_LINE = '</?(?:a|b|strong|i|em|u|span|font|sup|o:p)(?:\\s[^<>]*)?>';
/** Between `26` and `th`, which some programs raise. */
const ORDINAL = new RegExp(`(?<=\\d)(?:${WITHIN_LINE})+(?=(?:st|nd|rd|th)\\b)`, 'gi');

/** Some programs put a paragraph into each cell of a table. */
const ONE_LINE_CELL = /(<t[dh](?:\s[^<>]*)?>)\s*<(p|div)(?:\s[^<>]*)?>([^<]*)<\/\2>\s*(?=<\/t[dh]>)/gi;

/** Where a line ends in markup is for its tags to say, unless the text keeps its own lines. */
function linesOfHtml(html: string): string {
  const flowing = /<pre\b|white-space:\s*pre/i.test(html) ? html : html.replace(/\s+/g, ' ');
  return flowing
    .replace(ORDINAL, '')
    .replace(new RegExp(WITHIN_LINE, 'gi'), ' ')
    .replace(ONE_LINE_CELL, '$1$3')
    .replace(/<\/t[dh]>\s*<t[dh](?:\s[^<>]*)?>/gi, ' | ');
}

// prettier-ignore
const ENTS = new Map([
  ['nbsp', ' '], ['#160', ' '], ['#xa0', ' '], ['lt', '<'], ['gt', '>'],
  ['quot', '"'], ['ldquo', '"'], ['rdquo', '"'], ['#8220', '"'], ['#8221', '"'],
  ['apos', "'"], ['rsquo', "'"], ['lsquo', "'"], ['#39', "'"], ['#8217', "'"], ['#8216', "'"],
  ['ndash', '-'], ['#8211', '-'], ['mdash', '—'], ['#8212', '—'], ['hellip', '…'], ['#8230', '…'],
  ['bull', '·'], ['#8226', '·'], ['deg', '°'], ['#176', '°'],
]);
const NAMED = new RegExp(`&(${[...ENTS.keys()].join('|')});`, 'gi');

/**
 * Curly quotes and dashes come out plain. `&amp;` is last, so that nothing is decoded twice. `all`: also the names that the
 * phones leave as they are, such as `&pound;`.
 */
export function decodeEntities(str: string | null | undefined, all = false): string {
  const text = String(str ?? '')
    .replace(NAMED, (_, name: string) => ENTS.get(name.toLowerCase())!)
    .replace(/&#(\d{1,7});/g, (_, code: string) => character(Number(code)))
    .replace(/&#x([\da-f]{1,5});/gi, (_, code: string) => character(Number.parseInt(code, 16)));
  return (all ? decodeCharacters(text) : text).replace(/&amp;/gi, '&');
}

/** Joins parts of an e-mail, each on lines of its own. */
export function parseSourceText(parts: readonly (string | null | undefined)[] | null | undefined): string {
  return (parts ?? [])
    .map((part) => String(part ?? '').trim())
    .filter(Boolean)
    .join('\n');
}

/** An inbox item's readable text with that of its attachments. */
export function cleanEmailContent(
  { subject, text, html, attText }: InboxItem,
  limit?: number,
  asPhones = false,
): string {
  // Some programs quote what they forward, from its `> From:` on.
  const isQuoted = !asPhones && /^\s*fwd?\s*:/i.test(subject ?? '') && /^> ?from:/im.test(text ?? '');
  const whole = isQuoted ? text?.replace(/^> ?/gm, '') : text;
  return cleanEmailText({ text: whole, html, extra: attText }, { limit, asPhones });
}

/** The text in which an inbox item's dates are looked for. Every place that shows them reads this one. */
export function emailParseText(it: InboxItem, asPhones = false): string {
  return parseSourceText([it.subject, cleanEmailContent(it, PARSE_LENGTH, asPhones)]);
}

/**
 * The day from which an e-mail's `tomorrow` is counted: where the family lives, the one on which it came. A wrong clock
 * never moves it past today.
 */
export function refDayFor(emailDate: string | null | undefined, now: Date = new Date()): DayText {
  const received = new Date(emailDate ?? '');
  return _ymdLocal(received < now ? received : now);
}

const WRITTEN = new RegExp(`(?:(\\d{1,2})\\s+(${MONTH})|(${MONTH})\\s+(\\d{1,2})),?\\s+(20\\d\\d)`, 'i');

/** `See you tomorrow!`, `Can you take her on Friday?` */
const NAMES_DAY = new RegExp(
  `\\b(?:today|tonight|tomorrow|this\\s+(?:afternoon|evening)|${WEEKDAY})\\b`,
  'i',
);

/**
 * The day that the first header of a forwarded e-mail names. Those below are of older e-mails. Blank where it can't be read, and
 * where whoever forwards it speaks of a day above it, which is counted from their own.
 */
export function dayWritten(text: string): DayText {
  const lines = text.split('\n');
  // Some programs begin with the subject and the date.
  const start = lines.findIndex((line) => /^[\s*]*(?:from|date|sent|subject)\s*:/i.test(line));
  if (lines.slice(0, Math.max(start, 0)).some((line) => NAMES_DAY.test(line))) return '';
  const header = lines.find((line) => /^[\s*]*(?:date|sent)\s*:/i.test(line)) ?? '';
  const [, day, month, monthBefore, dayBehind, year] = WRITTEN.exec(header) ?? [];
  const index = getMonthIndex(month ?? monthBefore ?? '');
  return index < 0 ? '' : _ymdLocal(new Date(Number(year), index, Number(day ?? dayBehind)));
}
