// The event form: one dialog that adds events, changes them, and holds what else can be done with one.

import { fmtDate, getTodayStr } from '../../shared/days';
import type { CalendarEvent, DayText, TimeText } from '../../shared/document';
import { occurrencesInRange } from '../../shared/recur';
import { $, myRole, toast } from '../core/basics';
import { withBoth } from '../core/forms/both-texts';
import { changedFields } from '../core/forms/changed-fields';
import { datesAreWhole, dayIn } from '../core/forms/date-field';
import { toDate, writeDate } from '../core/dates';
import { openConfirm, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';
import { openWriting } from '../core/forms/writing-dialog';
import { isShared } from '../sharing/scopes';
import { keepsArchive, mayHide, privateFromNow, saidHere } from '../sharing/stays-here';
import { openBumpChooser, showSaved, toggleCalDone } from './actions';
import { formFields } from './form-fields';
import { _calWhoValue, setCalWho } from './form-owner';
import { _calEventById } from './occurrences';
import { ownerOf } from './owners';
import { wholeStays } from './stays';
import {
  addCalendarEvent,
  bringBackCalEvent,
  removeCalEvent,
  reviseCalEvent,
  shareCalEvent,
  titleKey,
} from './store';

let form: Dialog | null = null;
/** The event that is being changed, as it was when the form opened; null for a new one. */
let edited: CalendarEvent | null = null;
/** What the form said when it opened. */
let shown: Fields | null = null;
let saving = false;

type Fields = ReturnType<typeof readForm>;

/** The repeat is one thing: a change to one of these is a change to all. */
const REPEAT: readonly (keyof Fields)[] = ['recurring', 'byWeekday', 'recEvery'];

/**
 * With an `eventId` the form changes that event, from any day of a series the whole series. Otherwise it adds one, on
 * `date` and at `time` when they are given.
 */
export function openCalEventModal(
  opts: { eventId?: string | undefined; date?: DayText; time?: TimeText } = {},
): void {
  closeCalendarModal();
  const event = (opts.eventId && _calEventById(opts.eventId)) || null;
  const start = event ?? { date: opts.date || getTodayStr(), time: opts.time ?? null };
  form = openWriting(formFields(start, !!event, !!event && isHalf(event)), {
    width: 700,
    className: 'cal-form',
    read: () => (event ? isTouched() : ['calTitle', 'calType', 'calNotes'].map(valueOf)),
    onClose: () => (form = edited = shown = null),
  });
  edited = event && { ...event };
  form.veil.scrollTop = 0;
  setCalWho(event ? ownerOf(event) : myRole());
  updateCalSelected();
  if (!event?.byWeekday) toggleCalWeekdayRow();
  shown = readForm();
}

export function closeCalendarModal(): void {
  form?.close();
}

/** Writes the chosen day in words below its field, once its year is written. */
export function updateCalSelected(): void {
  const day = dayIn('calDate');
  const form = { weekday: 'long', day: 'numeric', month: 'long', year: 'numeric' } as const;
  const words = day === valueOf('calDate') ? writeDate(day, form) : '';
  const line = $('calSelected');
  if (line) line.textContent = words && `📅 ${words}`;
}

export function setCalScope(scope: string): void {
  if (!mayHide(edited)) return;
  for (const chip of chipsIn('calScopeChips')) press(chip, chip.dataset['id'] === scope);
}

/** The weekdays show only while they count. They begin with that of the event's own day. */
export function toggleCalWeekdayRow(): void {
  const row = $('calWeekdayRow');
  if (!row) return;
  row.hidden = valueOf('calRecurring') !== 'weekdays';
  if (row.hidden || selectedWeekdays().length) return;
  const weekday = String(toDate(dayIn('calDate')).getDay());
  for (const chip of chipsIn('calWeekdays')) press(chip, chip.dataset['id'] === weekday);
}

export function toggleWeekdayChip(chip: HTMLElement): void {
  press(chip, !isPressed(chip));
}

/** 0 (Sunday) to 6, ascending. */
export function selectedWeekdays(): number[] {
  return chipsIn('calWeekdays')
    .filter(isPressed)
    .map((chip) => Number(chip.dataset['id']))
    .toSorted((a, b) => a - b);
}

export async function saveCalendarEvent(): Promise<void> {
  if (!form || saving || !datesAreWhole(form.card)) return;
  const fields = readForm();
  const missing =
    (!fields.title && (['Add a title', 'calTitle'] as const)) ||
    (!fields.date && (['Pick a date', 'calDate'] as const)) ||
    (fields.byWeekday?.length === 0 && (['Pick at least one weekday', 'calRecurring'] as const));
  if (missing) {
    toast(missing[0]);
    $(missing[1])?.focus();
    return;
  }

  const { title, date, recurring } = fields;
  const series = edited && _calEventById(edited.id);
  const isLater = !!series?.recurring && date !== shown?.date && date > (series.date ?? '');
  if (!isLater) return store(fields);
  const going = recurring ? `dates before ${fmtDate(date)}` : 'other dates';
  openConfirm(`“${title}” repeats: all its ${going} go.`, () => store(fields), 'Save');
}

async function store(fields: Fields): Promise<void> {
  if (!form || saving) return;
  const [open, event] = [form, edited];
  let stored: CalendarEvent | null;
  saving = true;
  try {
    // What a family has lived with stays as it is until a parent chooses other days.
    const isAsBefore =
      !!event && [...REPEAT, 'date' as const].every((key) => isSame(fields[key], event[key]));
    const [own, apart] = isAsBefore ? [fields] : wholeStays(fields);
    // First: no day is missing should the disk refuse the other.
    if (apart && !isThere(apart, event?.id)) {
      const { recUntil, recSkip = null } = event ?? {};
      const end = recUntil && recUntil >= fields.date ? recUntil : null;
      await addCalendarEvent({ ...completed(apart), kidId: null, recUntil: end, recSkip });
    }
    stored = event ? await saveEdit(event, own) : await addCalendarEvent({ ...completed(own), kidId: null });
  } catch (error) {
    console.error('Saving a calendar event:', error);
    const line = $('calError');
    if (line) line.hidden = false;
    return;
  } finally {
    saving = false;
  }
  open.close();
  if (!stored) return;
  const toShare = isShared(stored);
  if (event && !toShare && isShared(event)) toast(`🔒 ${privateFromNow()}`);
  else if (event || (toShare && keepsArchive()))
    toast(saidHere(`📅 ${stored.title} ${event ? 'updated' : 'added to calendar'}`));
  else toast(`📅 ${stored.title} added to calendar${toShare ? '' : ' 🔒'}`, { sync: toShare });
  // A series begins long ago: the calendar stays with the day that the parent is looking at.
  if (event?.recurring && stored.recurring) refreshCurrentView();
  else await showSaved(stored.date ?? '', stored.id);
  shareCalEvent(stored);
  // One that is private from now on leaves the phones' snapshot.
  if (event) shareCalEvent(event);
}

export async function toggleCalDoneFromModal(): Promise<void> {
  const id = await leaveForm();
  if (id) await toggleCalDone(id, '');
}

export async function bumpCalFromModal(): Promise<void> {
  const id = await leaveForm();
  if (id) openBumpChooser(id);
}

export async function deleteCalFromModal(): Promise<void> {
  const id = edited?.id;
  if (!id || !(await removeCalEvent(id))) return;
  if (edited?.id === id) closeCalendarModal();
  toast(saidHere('Event deleted'));
}

/** Answers null when there is nothing to save: a revision that says nothing new would undo what another device says. */
async function saveEdit(event: CalendarEvent, fields: Fields): Promise<CalendarEvent | null> {
  const changed = changedFields(fields, shown ?? {});
  // Whoever says whose it is says so in place of the child that a mail named.
  const owner = ({ who }: CalendarEvent) => ('who' in changed ? { kidId: null } : { who: who || fields.who });
  // It was deleted on another device while the form was open.
  if (!_calEventById(event.id)) {
    const back = await bringBackCalEvent({ ...event, ...completed(fields), ...owner(event) });
    call('calEventRevised', back, event);
    return back;
  }
  const keys = Object.keys(fields) as (keyof Fields)[];
  const isMine = (key: keyof Fields): boolean =>
    REPEAT.includes(key) ? REPEAT.some((each) => each in changed) : key in changed;
  return reviseCalEvent(event.id, (current) => {
    // Other devices may have changed it since the form opened: what this parent left alone stays as they have it.
    const theirs = keys.filter((key) => !isSame(current[key], event[key]) && !isMine(key));
    const kept = Object.fromEntries(theirs.map((key) => [key, current[key]])) as Partial<Fields>;
    const notes = isMine('notes') && { notes: withBoth(event.notes, current.notes, fields.notes) || null };
    const revised = { ...fields, ...kept, ...notes, ...owner(current) };
    if (keys.every((key) => isSame(revised[key], current[key]))) return null;
    // An end before its first day would leave the series without any: no view could show it.
    const isOver = !!current.recUntil && current.recUntil < revised.date;
    return { ...completed(revised), ...(isOver && { recUntil: null }) };
  });
}

function readForm() {
  const date = dayIn('calDate');
  const recurring = valueOf('calRecurring') || null;
  const onWeekdays = recurring === 'weekdays';
  const isPrivate = chipsIn('calScopeChips').some(
    (chip) => isPressed(chip) && chip.dataset['id'] === 'private',
  );
  return {
    title: valueOf('calTitle').trim(),
    date,
    time: valueOf('calTime').slice(0, 5) || null,
    timeEnd: valueOf('calTimeEnd').slice(0, 5) || null,
    type: valueOf('calType').trim() || 'activity',
    notes: valueOf('calNotes').trim() || null,
    scope: isPrivate ? ('private' as const) : ('shared' as const),
    who: _calWhoValue(),
    recurring,
    byWeekday: onWeekdays ? selectedWeekdays() : null,
    recEvery: onWeekdays ? Math.max(1, Number(valueOf('calWdEvery')) || 1) : null,
  };
}

/** Whether another series has the other days of the same stays. */
function isHalf(event: CalendarEvent): boolean {
  return (event.recEvery ?? 1) > 1 && seriesLike(event, event.id).length > 0;
}

/** Whether one has these days already: the disk refused the rest at first, or a parent missed them in the half that is open. */
function isThere(apart: Fields, id?: string): boolean {
  const { date } = apart;
  const days = ({ time, byWeekday }: Partial<CalendarEvent>) => [time || '', byWeekday];
  return seriesLike(apart, id).some(
    (each) => isSame(days(each), days(apart)) && occurrencesInRange(each, date, date).length > 0,
  );
}

/** What is called the same, is the same person's and as frequent, but for the one with this `id`. */
function seriesLike(event: Partial<CalendarEvent>, id?: string): CalendarEvent[] {
  return state.calendar.events.filter(
    (each) =>
      each.id !== id &&
      each.recEvery === event.recEvery &&
      titleKey(each) === titleKey(event) &&
      ownerOf(each) === ownerOf(event),
  );
}

/** With what follows from the form's fields. */
function completed(fields: Fields) {
  const { date, recurring } = fields;
  return {
    ...fields,
    dayOfWeek: recurring && writeDate(date, { weekday: 'long' }),
    startDate: recurring && date,
  };
}

/** A blank field says as much as a missing one. */
function isSame(a: unknown, b: unknown): boolean {
  return JSON.stringify(a || null) === JSON.stringify(b || null);
}

function isTouched(): boolean {
  return !!shown && !isSame(readForm(), shown);
}

/** Closes the form for what one of its buttons does with the event, and keeps what was changed in it. */
async function leaveForm(): Promise<string | undefined> {
  const id = edited?.id;
  if (isTouched()) await saveCalendarEvent();
  else closeCalendarModal();
  return form ? undefined : id;
}

function valueOf(id: string): string {
  return $<HTMLInputElement>(id)?.value ?? '';
}

function chipsIn(id: string): HTMLElement[] {
  return [...($(id)?.querySelectorAll<HTMLElement>('.chip') ?? [])];
}

function press(chip: HTMLElement, on: boolean): void {
  chip.classList.toggle('on', on);
  chip.setAttribute('aria-pressed', String(on));
}

function isPressed(chip: HTMLElement): boolean {
  return chip.classList.contains('on');
}
