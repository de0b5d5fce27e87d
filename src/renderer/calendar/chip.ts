// An occurrence in one line, for the month and for the all-day entries of a day. Its looks are in `calendar.css`.

import { _to12 } from '../../shared/days';
import { html, type Html } from '../core/markup';
import { _calDoneOn, isStored, type Occurrence } from './occurrences';
import { _evKidColor, childName } from './owners';

/** The title is cut to the chip's width; the tooltip has it whole. With its circle it has the room to name the child. */
export function _calChipHtml(occurrence: Occurrence, withCheck = false): Html {
  const { time, title, who, scope } = occurrence;
  const edge =
    _evKidColor(occurrence) ??
    (who === 'coparent' ? 'var(--other)' : scope === 'private' ? 'var(--faint)' : 'var(--gold)');
  const child = withCheck && isStored(occurrence) && childName(occurrence);
  return html`<span
    class="cal-chip ${!time && 'all-day'} ${_calDoneOn(occurrence) && 'done'}"
    style="--edge: ${edge}"
    title="${title}"
    ${_calEditAttr(occurrence, withCheck)}
    >${withCheck && _calCkHtml(occurrence)}<span ${withCheck && openerAttr(occurrence)}
      >${time && `${_to12(time)} `}${title}${child && ` · ${child}`}</span
    ></span
  >`;
}

/** The circle that ticks it off; birthdays and holidays have none. */
export function _calCkHtml(occurrence: Occurrence): Html | null {
  if (!isStored(occurrence)) return null;
  const done = _calDoneOn(occurrence);
  const what = done ? 'Done — tap to undo' : 'Mark done';
  return html`<button
    class="cal-tick"
    data-do="toggleCalDone"
    data-id="${occurrence.id}"
    data-date="${occurrence.date}"
    title="${what}"
    aria-label="${what}"
    aria-pressed="${done ? 'true' : 'false'}"
  >
    ✓
  </button>`;
}

/**
 * Attributes for an element that stands for an occurrence: a click, Enter or Space opens its form, and `data-event-id`
 * says which one it is. On a birthday or a holiday a click does nothing, neither there nor on what lies below. What holds
 * buttons is none itself: there the title gets `openerAttr`.
 */
export function _calEditAttr(occurrence: Occurrence, holdsButtons = false): Html {
  return html`data-event-id="${occurrence.id}"
  ${holdsButtons ? html`data-do="openCalEvent"` : openerAttr(occurrence)}`;
}

export function openerAttr(occurrence: Occurrence): Html {
  return html`data-do="openCalEvent" ${isStored(occurrence) && html`role="button" tabindex="0"`}`;
}
