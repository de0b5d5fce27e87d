// The row of a date in an e-mail, on the e-mail's card and among the suggestions of an open one: its frame, the ways onto the
// calendar, and the fields in which the date is corrected before.

import type { InboxItem, Proposal } from '../../../shared/document';
import { $ } from '../../core/basics';
import { dateField, datesAreWhole, dayIn } from '../../core/forms/date-field';
import { html, type Html } from '../../core/markup';
import { _mismatchNoteDesk } from '../date-words';

export type Written = NonNullable<Proposal['written']>;

const TITLE_LENGTH = 120;

interface Row {
  hint?: string | null | false;
  /** When it is, and what it is called. */
  words: Html;
  /** Nothing once it is on the calendar. */
  ways: Html | false;
}

/** Its buttons find the date by it: it names the e-mail, and the place among the e-mail's dates. */
export function dateRow({ id }: InboxItem, at: number, { hint, words, ways }: Row): Html {
  return html`<div
    class="mail-date"
    data-key="date-${at}"
    data-id="${id}"
    data-at="${at}"
    ${hint && html`title="${hint}"`}
  >
    ${words} ${ways || html`<span class="good">✓ On calendar</span>`}
  </div>`;
}

export function dateName(date: Proposal, name = date.title): Html {
  const mismatch = _mismatchNoteDesk(date);
  return html`<b>${name}</b> ${mismatch && html`<span class="warn" title="${mismatch}">⚠️ weekday</span>`}`;
}

export interface Ways {
  /** What the date is called, for who hears the buttons. */
  name: string;
  isOnCalendar: boolean;
  editHint: string;
  addHint?: string | false;
}

export function waysOntoCalendar({ name, isOnCalendar, editHint, addHint }: Ways): Html {
  const label = isOnCalendar ? '✓ In calendar' : 'Add to calendar';
  const hint = isOnCalendar ? 'Already on the family calendar — click to add it again anyway' : addHint;
  return html`<button
      class="sign"
      data-do="toggleDateEdit"
      title="${editHint}"
      aria-label="Tweak before saving: ${name}"
    >
      <svg viewBox="0 0 16 16"><path d="m3 13 .8-3L10.6 3.2l2.2 2.2L6 12.2zM9.2 4.6l2.2 2.2" /></svg>
    </button>
    <button
      class="button small ${isOnCalendar && 'good'}"
      data-do="approveProposal"
      ${hint && html`title="${hint}"`}
      aria-label="${label}: ${name}"
    >
      ${label}
    </button>`;
}

/** It stays open over a redraw, with all that stands in it. */
export function dateEditor(
  id: string,
  { title, date, time }: Pick<Proposal, 'title' | 'date' | 'time'>,
  above?: Html,
): Html {
  const field = (part: string, type: string, label: string, value: string | null | undefined): Html =>
    html`<input
      id="${id}-${part}"
      class="field"
      type="${type}"
      aria-label="${label}"
      ${type === 'text' && html`placeholder="Event title"`}
      value="${value}"
      data-on-enter="approveProposal"
    />`;
  return html`<div class="mail-edit" id="${id}" ${$(id)?.hidden !== false && 'hidden'}>
    ${above} ${field('title', 'text', 'Event title', title)}
    ${dateField({ id: `${id}-date`, value: date }, html`aria-label="Date" data-on-enter="approveProposal"`)}
    ${field('time', 'time', 'Time', time)}
    <button class="button small" data-do="approveProposal">Save to calendar</button>
  </div>`;
}

/** Opens or closes the fields in which a date is corrected before it goes onto the calendar. */
export function toggleDateEdit(control: HTMLElement): void {
  const editor = control.closest('.mail-date')?.querySelector<HTMLElement>('.mail-edit');
  if (!editor) return;
  editor.hidden = !editor.hidden;
  if (!editor.hidden) editor.querySelector('input')?.focus();
}

/** What a parent has written into a row's open fields. Null while its day is only half written; the parent has heard so. */
export function writtenIn(row: Element | null): Written | null {
  const editor = row?.querySelector('.mail-edit:not([hidden])');
  if (!editor) return {};
  if (!datesAreWhole(editor)) return null;
  const changed = (part: string): HTMLInputElement | null => {
    const field = $<HTMLInputElement>(`${editor.id}-${part}`);
    return field && field.value !== field.defaultValue ? field : null;
  };
  const title = changed('title')?.value.trim().slice(0, TITLE_LENGTH);
  const date = dayIn(changed('date'));
  const time = changed('time');
  return { ...(title && { title }), ...(date && { date }), ...(time && { time: time.value || null }) };
}

/**
 * Takes over what stands in the open fields of all dates of an e-mail, before it is filed. Answers false while a day is only
 * half written.
 */
export function takeWritten({ proposals = [] }: InboxItem, place: Element | null): boolean {
  const rows = [...(place?.querySelectorAll<HTMLElement>('.mail-date') ?? [])];
  return rows.every((row) => {
    const written = writtenIn(row);
    const date = proposals[Number(row.dataset['at'])];
    if (written && date && Object.keys(written).length) date.written = { ...date.written, ...written };
    return written;
  });
}
