// The dates that an e-mail names, as the family is offered them for the calendar. There is one list of them, whichever screen
// shows it.

import type { CalendarEvent, DayText, InboxItem, Proposal } from '../../shared/document';
import { groupBy, proposalsFromText, type DateProposal } from '../../shared/date-engine';
import { emailParseText, refDayFor } from '../../shared/mail-text';
import { isMonthFirst } from '../calendar/holidays';
import { isAway, isLost } from '../core/records/mail-pages';
import { DAY_BEGINS, entryOf, slotOf } from './entries';
import { emailRefDay } from './item';

/** Of the rules by which dates are read. Mail that waits is read anew by later ones. */
const VERSION = 18;
/** In characters; each date is compared with it. */
const LONGEST_SUBJECT = 1000;

export function areDatesOld(item: InboxItem): boolean {
  const { kind, isReply, _propsV } = item;
  return kind === 'email' && !isReply && _propsV !== VERSION && !isAway(item) && !isLost(item);
}

/**
 * Reads the e-mail's dates. What the family made of one stays with it; if they can't be read, all stay as they were. The
 * caller saves the inbox.
 */
export function readDates(item: InboxItem): void {
  try {
    joinDates(item);
    const known = item.proposals ?? [];
    const dates = datesIn(item);
    item.proposals = dates.map((found) => withMarks(item, found, known) ?? readAnew(found, known, dates));
  } catch (error) {
    console.warn('The dates of an e-mail stay as they were:', error);
  }
  item._propsV = VERSION;
}

/** The date with what a parent wrote over it. */
export function asWritten(date: Proposal): Proposal {
  const { written } = date;
  const isMoved = written?.date !== undefined || written?.time !== undefined;
  return { ...date, ...written, ...(isMoved && { timeEnd: null, weekdayMismatch: false }) };
}

/** A reply is correspondence, and no dates are looked for in it. */
function datesIn(item: InboxItem): Proposal[] {
  if (item.isReply) return [];
  const subject = item.subject?.slice(0, LONGEST_SUBJECT);
  const [came, refDay] = [refDayFor(item.date), emailRefDay(item)];
  const read = (asPhones: boolean, day = refDay): DateProposal[] => {
    const text = emailParseText({ ...item, subject }, asPhones);
    const dates = proposalsFromText(text, day, subject || 'Event', {
      asPhones,
      monthFirst: !asPhones && isMonthFirst(),
    });
    if (day === came) return dates;
    // What comes every week goes on when it is forwarded: it begins on the same day as on the phones, and on the calendar.
    const series = read(asPhones, came).filter(({ recurring }) => recurring);
    return [...dates.filter(({ recurring }) => !recurring), ...series];
  };
  const found = read(false).filter((date) => !isReport(item, date, refDay));
  const known = pairs(found, read(true));
  return found.map((date) => proposalOf(date, known.get(date)));
}

/** `Delivered on 24 August at 11:31`, `We held a drill at 7.55 this morning`: over when the e-mail was sent. */
function isReport(item: InboxItem, found: DateProposal, refDay: DayText): boolean {
  const { date, dateEnd, time, timeEnd, recurring, raw } = found;
  if (!time || dateEnd || recurring || !/\d|day$|^this/i.test(raw) || date !== refDay) return false;
  return [time, timeEnd ?? time].every((hour) => new Date(`${date}T${hour}`) < new Date(item.date ?? ''));
}

/** Which of `others` is which date: best by its time and title, at least by the words that name its day. */
function pairs(
  dates: readonly DateProposal[],
  others: readonly DateProposal[],
): ReadonlyMap<DateProposal, DateProposal> {
  const found = new Map<DateProposal, DateProposal>();
  const left = new Set(others);
  for (const said of [
    (date: DateProposal) => `${slotOf(date)} ${date.title}`,
    slotOf,
    ({ date, raw }: DateProposal) => `${date} ${raw}`,
  ]) {
    const waiting = groupBy(left, said);
    for (const date of dates) {
      const other = found.has(date) ? undefined : waiting.get(said(date))?.shift();
      if (!other) continue;
      found.set(date, other);
      left.delete(other);
    }
  }
  return found;
}

function proposalOf(found: DateProposal, known = found): Proposal {
  const { date, dateEnd, time, timeEnd, title, context, weekdayMismatch } = found;
  const { recurring, byWeekday = null, recEvery = 1 } = found;
  const series = recurring && { recurring, byWeekday, recEvery };
  const proposal = { date, dateEnd, time, timeEnd, title, ctx: context, weekdayMismatch, ...series };
  if (known.title === title && known.time === time) return proposal;
  return { ...proposal, knownAs: { time: known.time, title: known.title } };
}

/** What is the same day and time is the same date, and so is one that a parent has moved there on the calendar. */
function withMarks(item: InboxItem, found: Proposal, known: readonly Proposal[]): Proposal | null {
  const same = known.filter((date) => slotsOf(found).includes(slotOf(date)));
  const held =
    same.find((date) => isTitled(found, date)) ??
    same[0] ??
    known.find((date) => date.added && slotIn(entryOf(item, date) ?? asWritten(date)) === slotIn(found));
  if (!held) return null;
  const { added } = held;
  return { ...marked(found, held), ...(added && { added }) };
}

/**
 * An earlier version may have read the date with other hours. Then it is offered anew, unless a parent had no use for it or the
 * calendar has what was made of it.
 */
function readAnew(found: Proposal, known: readonly Proposal[], dates: readonly Proposal[]): Proposal {
  const onDay = ({ date }: Proposal): boolean => date === found.date;
  const isRead = (date: Proposal): boolean => dates.some((each) => slotsOf(each).includes(slotOf(date)));
  const before = known.filter((date) => onDay(date) && !isRead(date));
  const isAlone = before.length === 1 && dates.filter(onDay).length === 1;
  const held = before.find((date) => isTitled(found, date)) ?? (isAlone ? before[0] : undefined);
  return held ? marked(found, held) : found;
}

function marked(found: Proposal, held: Proposal): Proposal {
  const { dismissed, written, formerly = { time: held.time, title: held.title, ...held.knownAs } } = held;
  const now = { ...found, ...found.knownAs };
  const isOther = slotOf({ ...formerly, date: found.date }) !== slotOf(now) || formerly.title !== now.title;
  return {
    ...found,
    ...(dismissed && { dismissed }),
    ...(written && { written }),
    ...(held.date === found.date && isOther && { formerly }),
  };
}

function isTitled({ title, knownAs }: Proposal, date: Proposal): boolean {
  return [title, knownAs?.title].includes(date.title);
}

function slotsOf(found: Proposal): string[] {
  return [found, { ...found, ...found.knownAs }].map(slotOf);
}

/** Where the calendar has it. */
function slotIn({ date, time }: Pick<CalendarEvent | Proposal, 'date' | 'time'>): string {
  return slotOf({ date, time: time || DAY_BEGINS });
}

/** Takes over what an earlier version noted in a second list, before that goes. */
function joinDates(item: InboxItem): void {
  const { proposals = [], suggestion } = item;
  if (!suggestion?.dates) return;
  const known = proposals.map((date) => ({ ...date }));
  for (const [i, noted] of suggestion.dates.entries()) {
    const { date, time, title, added, dismissed } = noted;
    const [beside, slot] = [known[i], slotOf(noted)];
    const own = beside && beside.ctx === noted.ctx ? beside : known.find((each) => slotOf(each) === slot);
    if (!own) known.push(noted);
    else {
      own.added ||= added;
      own.dismissed ||= dismissed;
      if (slotOf(own) !== slot || !own.title.startsWith(title)) own.written = { date, time, title };
    }
  }
  item.proposals = known;
  delete suggestion.dates;
}
