import { extractCost, extractEventNotes, extractLocation, extractRsvp } from '../../../shared/mail-text';

export interface Facts {
  place: string;
  bring: string;
  cost: string;
  rsvp: string;
}

export function factsIn(text = ''): Facts {
  return {
    place: extractLocation(text),
    bring: extractEventNotes(text),
    cost: extractCost(text),
    rsvp: extractRsvp(text),
  };
}

/** What an e-mail says of its event, as the notes of the calendar's; blank when it says nothing. */
export function eventNotesFrom(text: string | undefined): string {
  const { place, bring, cost, rsvp } = factsIn(text);
  return [place && `📍 ${place}`, bring, cost && `💲 ${cost}`, rsvp].filter(Boolean).join(' · ');
}
