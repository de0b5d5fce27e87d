// The one field in which a parent writes a day. The browser's own takes "5/1/27" for a day of the year 27, so the year is
// completed when the field is left or Enter is pressed, never while somebody is still typing it:
//
//   dateField({ id: 'calDate', value: event.date })        in the form's markup
//   if (!datesAreWhole(dialog.card)) return;               before it is saved
//   dayIn('calDate')                                       a real day, or a blank text

import { getTodayStr } from '../../../shared/days';
import type { DayText } from '../../../shared/document';
import { $, toast } from '../basics';
import { html, type Html } from '../markup';

export interface DateField {
  id?: string | undefined;
  value?: string | null | undefined;
  /** A day with a time, as `YYYY-MM-DDTHH:MM`. */
  withTime?: boolean;
  /** Nobody is born tomorrow: "85" is 1985, and "27" is 1927 until 2027 has come. */
  isBirthday?: boolean;
  className?: string;
}

/**
 * `more` stands in the field's tag as it is: its label, its range, its actions. The language is its own, for a dialog is built
 * before it joins the page, and the field would begin with the month in some of them.
 */
export function dateField(
  { id, value, withTime, isBirthday, className = '' }: DateField,
  more: Html | null = null,
): Html {
  return html`<input
    ${id && html`id="${id}"`}
    class="${`field ${className}`.trim()}"
    type="${withTime ? 'datetime-local' : 'date'}"
    max="${withTime ? '9999-12-31T23:59' : '9999-12-31'}"
    value="${value}"
    lang="en-AU"
    ${isBirthday && 'data-birthday'}
    ${more}
  />`;
}

/** The day that a field holds, blank while it holds none. */
export function dayIn(field: string | HTMLInputElement | null | undefined): DayText {
  const found = typeof field === 'string' ? $<HTMLInputElement>(field) : field;
  if (!found) return '';
  const { birthday, yearZero } = found.dataset;
  const written = yearZero ? found.value.replace(/^0001/, '0000') : found.value;
  return completed(written, birthday !== undefined);
}

/**
 * Half a date reads as none, and would take the place of the one that is known: then the parent is told. So does a time whose
 * "am" or "pm" is missing.
 */
export function datesAreWhole(form: Element | null | undefined): boolean {
  const half = [...(form?.querySelectorAll<HTMLInputElement>(`${FIELDS}, ${TIMES}`) ?? [])].find(
    isHalfWritten,
  );
  half?.focus();
  if (half)
    toast(`Write the whole ${half.matches(TIMES) ? `time, such as ${EXAMPLE}` : 'date'}, or clear it`);
  return !half;
}

/** Begins to complete short years; called once, when the page starts. */
export function listenForDates(page: Document = document): void {
  const complete = ({ target }: Event): void => {
    if (!(target instanceof HTMLInputElement) || !target.matches(FIELDS)) return;
    const day = dayIn(target);
    delete target.dataset['yearZero'];
    if (!day || day === target.value) return;
    target.value = day;
    for (const kind of ['input', 'change']) target.dispatchEvent(new Event(kind, { bubbles: true }));
  };
  page.addEventListener('focusout', complete, true);
  page.addEventListener(
    'keydown',
    (event) => {
      if (event.key !== 'Enter') return;
      const { target } = event;
      // Only a field that is left takes this year.
      if (target instanceof HTMLInputElement && target.dataset['yearZero'] && !target.value) {
        target.blur();
        target.focus();
      } else complete(event);
    },
    true,
  );
  listenForYearZero(page);
}

/**
 * The browser makes the year 1 of "00", as of "01". Only while it is typed is the field of "00" still without a day.
 */
function listenForYearZero(page: Document): void {
  let typed = '';
  let isHere = false;
  page.addEventListener('focusin', () => (typed = ''), true);
  page.addEventListener(
    'keydown',
    ({ key }) => {
      if (!/^\d$/.test(key)) isHere = false;
      typed = /^\d$/.test(key) ? typed + key : '';
    },
    true,
  );
  page.addEventListener(
    'keyup',
    ({ target, key }) => {
      if (!/^\d$/.test(key) || !(target instanceof HTMLInputElement) || !target.matches(FIELDS)) return;
      // With a time beside it these can be minutes.
      const isYear = target.type === 'date' ? typed.endsWith('00') : /^(\d{4})?00$/.test(typed);
      const isZero = isYear && !target.value;
      if (isZero) target.dataset['yearZero'] = 'true';
      // Typed on: "001".
      else if (isHere) delete target.dataset['yearZero'];
      isHere = isZero;
    },
    true,
  );
}

const FIELDS = 'input[type="date"], input[type="datetime-local"]';
const TIMES = 'input[type="time"]';
/** As the browser has it: with "PM" in some countries only. */
const EXAMPLE = new Date(2000, 0, 1, 16, 30).toLocaleTimeString([], { timeStyle: 'short' });

function isHalfWritten(field: HTMLInputElement): boolean {
  return field.validity.badInput || (field.matches(FIELDS) && !!field.value && !dayIn(field));
}

/** A short year becomes the nearest that ends so, or for a birthday the last. One of three digits is none. */
export function completed(written: string, isBirthday = false, today = getTodayStr()): string {
  const [, short, rest = ''] = /^00(\d\d)(-.+)/.exec(written) ?? [];
  if (!short) return /^[1-9]\d{3}-/.test(written) ? written : '';
  const thisYear = Number(today.slice(0, 4));
  const year = thisYear - (thisYear % 100) + Number(short);
  const isOver = isBirthday ? `${year}${rest}` > today : year - thisYear > 50;
  return `${isOver ? year - 100 : year}${rest}`;
}
