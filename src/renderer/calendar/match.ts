// Whether a date of an e-mail is on the family's calendar already.

import { calendarMatch, type CalendarMatch, type Proposed } from '../../shared/mail-text';
import { _niceDate } from '../core/dates';
import { ask } from '../core/forms/dialogs';
import { state } from '../core/state';
import { areSiblings } from './owners';

/** A check that fails finds nothing: it never keeps a parent from adding a date. `kidId`: whose the date would be. */
export function _calMatchDesk(p: Proposed | null | undefined, kidId?: string | null): CalendarMatch | null {
  try {
    return calendarMatch(p, state.calendar.events, (event) => !areSiblings(event, { kidId }));
  } catch (error) {
    console.warn('Could not look for an e-mail date on the calendar:', error);
    return null;
  }
}

/** Asks before a date is added that may be there already. Answers whether it is to be added all the same, null when the
 * parent said neither. */
export function _calDupConfirmDesk({ event, confidence }: CalendarMatch): Promise<boolean | null> {
  const { date, time, title } = event;
  return ask(
    `${confidence === 'same' ? 'Already on your calendar:' : 'This might already be on your calendar:'}

    ${_niceDate(date)}${time ? ` ${time}` : ''} — ${title ?? ''}

Your co-parent may have added it from the same email.

OK = add it again anyway · Cancel = it's the same, don't add`,
    'OK',
    { isMild: true },
  );
}
