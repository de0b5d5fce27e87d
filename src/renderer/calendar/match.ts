// Whether a date of an e-mail is on the family's calendar already.

import { calendarMatch, type CalendarMatch, type Proposed } from '../../shared/mail-text';
import { state } from '../core/state';

/** A check that fails finds nothing: it never keeps a parent from adding a date. */
export function _calMatchDesk(p: Proposed | null | undefined): CalendarMatch | null {
  try {
    return calendarMatch(p, state.calendar.events);
  } catch (error) {
    console.warn('Could not look for an e-mail date on the calendar:', error);
    return null;
  }
}
