// Whether a date of an e-mail is on the family's calendar already. Both parents get the same e-mail: whoever adds its
// event second is told so.
import { sharesSignificantWord } from '../date-engine';
import type { CalendarEvent, DayText, TimeText } from '../document';

export interface CalendarMatch {
  event: CalendarEvent;
  /** `same`: an exact copy. `similar`: almost certainly the same event, for a person to decide. */
  confidence: 'same' | 'similar';
}

/** A proposal of the date engine, of the inbox or of a suggestion. */
export interface Proposed {
  date?: DayText;
  time?: TimeText | null;
  title?: string;
}

type MaybeDeleted = CalendarEvent & { _deleted?: boolean; deleted?: boolean };

export function calendarMatch(
  proposal: Proposed | null | undefined,
  events: readonly (MaybeDeleted | null | undefined)[] | null | undefined,
  mayBe: (event: CalendarEvent) => boolean = () => true,
): CalendarMatch | null {
  const title = normalised(proposal?.title);
  if (!proposal?.date || !title) return null;
  let similar: CalendarMatch | null = null;
  for (const event of events ?? []) {
    if (!event || event._deleted || event.deleted || event.date !== proposal.date) continue;
    const other = normalised(event.title);
    if (!other || !mayBe(event)) continue;
    if (other === title && slot(event.time) === slot(proposal.time)) return { event, confidence: 'same' };
    const isSimilar =
      other.includes(title) ||
      title.includes(other) ||
      (!!proposal.time &&
        proposal.time.slice(0, 5) === event.time?.slice(0, 5) &&
        sharesSignificantWord(proposal.title ?? '', event.title ?? ''));
    if (isSimilar) similar ??= { event, confidence: 'similar' };
  }
  return similar;
}

function normalised(title: string | undefined): string {
  return String(title ?? '')
    .toLowerCase()
    .replace(/['’]/g, '')
    .replace(/[^a-z\d]+/g, ' ')
    .trim();
}

/** The desktop saves a date without a time at 08:00, the phones without one. */
function slot(time: TimeText | null | undefined): string {
  const text = time?.slice(0, 5) ?? '';
  return text === '08:00' ? '' : text;
}
