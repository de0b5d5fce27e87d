import type { InboxItem } from '../../../shared/document';
import {
  extractCost,
  extractEventNotes,
  extractLocation,
  extractRsvp,
  wordsOfMail,
} from '../../../shared/mail-text';

export interface Facts {
  place: string;
  bring: string;
  cost: string;
  rsvp: string;
}

type Words = Pick<InboxItem, 'text' | 'html'>;

export function factsIn(item: Words): Facts {
  const text = wordsOfMail(item);
  return {
    place: extractLocation(text),
    bring: extractEventNotes(text),
    cost: extractCost(text),
    rsvp: extractRsvp(text),
  };
}

/** What an e-mail says of its event, as the notes of the calendar's; blank when it says nothing. */
export function eventNotesFrom(item: Words): string {
  const { place, bring, cost, rsvp } = factsIn(item);
  return [place && `📍 ${place}`, bring, cost && `💲 ${cost}`, rsvp].filter(Boolean).join(' · ');
}
