// What the row of a date in an e-mail holds, on the e-mail's card and among the suggestions of an open one: the ways onto the
// calendar, and the fields in which the date is corrected before.

import { $ } from '../../core/basics';
import { dateField, datesAreWhole, dayIn } from '../../core/date-field';
import { html, type Html } from '../../core/markup';

export interface Ways {
  /** What the date is called, for who hears the buttons. */
  name: string;
  isOnCalendar: boolean;
  /** The actions behind the buttons. */
  edit: string;
  add: string;
  editHint: string;
  addHint?: string | false;
}

export function waysOntoCalendar({ name, isOnCalendar, edit, add, editHint, addHint }: Ways): Html {
  const label = isOnCalendar ? '✓ In calendar' : 'Add to calendar';
  const hint = isOnCalendar ? 'Already on the family calendar — click to add it again anyway' : addHint;
  return html`<button
      class="sign"
      data-do="${edit}"
      title="${editHint}"
      aria-label="Tweak before saving: ${name}"
    >
      <svg viewBox="0 0 16 16"><path d="m3 13 .8-3L10.6 3.2l2.2 2.2L6 12.2zM9.2 4.6l2.2 2.2" /></svg>
    </button>
    <button
      class="button small ${isOnCalendar && 'good'}"
      data-do="${add}"
      ${hint && html`title="${hint}"`}
      aria-label="${label}: ${name}"
    >
      ${label}
    </button>`;
}

interface Written {
  title: string;
  date: string;
  time?: string | null;
}

/** `save`: the action that puts on the calendar what stands in the fields. */
export function dateEditor(
  id: string,
  { title, date, time }: Written,
  { save, isOpen = false, above }: { save: string; isOpen?: boolean; above?: Html },
): Html {
  const field = (part: string, type: string, label: string, value: string | null | undefined): Html =>
    html`<input
      id="${id}-${part}"
      class="field"
      type="${type}"
      aria-label="${label}"
      ${type === 'text' && html`placeholder="Event title"`}
      value="${value}"
      data-on-enter="${save}"
    />`;
  return html`<div class="mail-edit" id="${id}" ${!isOpen && 'hidden'}>
    ${above} ${field('title', 'text', 'Event title', title)}
    ${dateField({ id: `${id}-date`, value: date }, html`aria-label="Date" data-on-enter="${save}"`)}
    ${field('time', 'time', 'Time', time)}
    <button class="button small" data-do="${save}">Save to calendar</button>
  </div>`;
}

/** Null while its day is only half written; the parent has heard so. */
export function typedDate(id: string): { title: string; date: string; time: string } | null {
  if (!datesAreWhole($(id))) return null;
  const value = (part: string): string => $<HTMLInputElement>(`${id}-${part}`)?.value ?? '';
  return { title: value('title').trim(), date: dayIn(`${id}-date`), time: value('time') };
}
