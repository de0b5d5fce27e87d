// The page's mirror of the family calendar and the ways to change it. The host has the calendar on disk; the mirror
// follows each of its answers.

import type { CalendarEvent, Milliseconds, Times } from '../../shared/document';
import { toast } from '../core/basics';
import { ask } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { keepTimes } from '../sharing/calendar-words';
import { changeTime } from '../sharing/latest';
import { noteOwnChange } from '../sharing/others-have';
import { isShared } from '../sharing/scopes';
import { areSiblings } from './owners';

type Change = (event: Readonly<CalendarEvent>) => Partial<CalendarEvent> | null;

/**
 * Adds an event and answers it as stored; rejects when the disk refuses. Two mails may tell of the same date: then the
 * event that is there already is the answer. What a parent adds by hand is always added, and so is what they want a
 * second time (`again`).
 */
export async function addCalendarEvent(
  event: Partial<CalendarEvent>,
  { again = false } = {},
): Promise<CalendarEvent> {
  const isFromMail = event.source === 'email' && !again;
  const isHeld = (each: CalendarEvent): boolean => _sameCalEvent(each, event) && !areSiblings(each, event);
  const held = isFromMail && state.calendar.events.find(isHeld);
  if (held) {
    console.warn('Already on the calendar, not added again:', held.id);
    return held;
  }
  const stored = await kinhaven.calendar.addEvent(event);
  state.calendar.events.push(stored);
  noteOwnChange(stored, null);
  return stored;
}

/**
 * Deletes an event, a series with all its days; rejects when the disk refuses. `at` is the time of a deletion that was
 * made on another device.
 */
export async function deleteCalendarEvent(id: string, at?: Milliseconds): Promise<void> {
  call('calEventGoes', id);
  const answer = await kinhaven.calendar.deleteEvent(id, at ?? nextRevision(id));
  const { calendar } = state;
  calendar.events = calendar.events.filter((event) => event.id !== id);
  if (answer?.tombstone)
    calendar.deleted = [...calendar.deleted.filter((held) => held.id !== id), answer.tombstone];
}

/** Puts an event into the mirror as the host stored it, in its old place when it has one. */
export function mirrorCalEvent(stored: CalendarEvent): void {
  const { events, deleted } = state.calendar;
  const at = events.findIndex(({ id }) => id === stored.id);
  if (at < 0) events.push(stored);
  else events[at] = stored;
  // An event that is back must not be followed by its old deletion to the other devices.
  state.calendar.deleted = deleted.filter(({ id }) => id !== stored.id);
}

/**
 * Changes some fields of a stored event at once, here and on disk. When the disk refuses, the old fields return, the
 * view is drawn again and a parent is told; the answer is null then, and when the event is gone or `change` gives null.
 */
export async function changeCalEvent(id: string, change: Change): Promise<CalendarEvent | null> {
  try {
    return await reviseCalEvent(id, change);
  } catch (error) {
    console.error('Changing a calendar event:', error);
    refreshCurrentView();
    toast('That couldn’t be saved, so nothing was changed. Please try again.');
    return null;
  }
}

/** The same for a caller that tells the parent itself: rejects when the disk refuses. */
export function reviseCalEvent(id: string, change: Change): Promise<CalendarEvent | null> {
  // One after the other: each begins with what the one before has left, also with what it had to put back.
  const changed = lastChange.then(() => changeNow(id, change));
  lastChange = changed.catch(() => null);
  return changed;
}

/**
 * Puts an event back that was deleted, or isn't here yet, as `event` says it; rejects when the disk refuses. It is the same
 * event to all devices, so that it stands in no calendar twice. `written`: when parts of it were, unless that is now.
 */
export async function bringBackCalEvent(event: CalendarEvent, written?: Times): Promise<CalendarEvent> {
  const updatedAt = nextRevision(event.id);
  const _at = written && { ...written, rest: updatedAt, revision: updatedAt };
  const revision = { ...event, updatedAt, ...(_at && { _at }) };
  const stored = (await kinhaven.calendar.upsertEvent(revision)) ?? revision;
  const isSame = ({ id }: { id: string }) => id === stored.id;
  const { events, deleted } = state.calendar;
  // Of a deletion on a computer that keeps the archive nobody heard: they still have it.
  noteOwnChange(stored, events.find(isSame) ?? (deleted.some(isSame) ? stored : null));
  mirrorCalEvent(stored);
  return stored;
}

let lastChange: Promise<unknown> = Promise.resolve();

async function changeNow(id: string, change: Change): Promise<CalendarEvent | null> {
  const event = state.calendar.events.find((each) => each.id === id);
  const fields = event && change(event);
  if (!fields) return null;
  const before = { ...event };
  // Stamped before it is on disk, so that an older revision that arrives meanwhile doesn't win.
  Object.assign(event, fields, { updatedAt: nextRevision(id) });
  keepTimes(event, before);
  try {
    await kinhaven.calendar.upsertEvent(event);
  } catch (error) {
    const { events } = state.calendar;
    const at = events.indexOf(event);
    if (at >= 0) events[at] = before;
    throw error;
  }
  noteOwnChange(event, before);
  call('calEventRevised', event, before);
  return event;
}

/** The stamp of a change that is made now. */
function nextRevision(id: string): Milliseconds {
  const { events, deleted } = state.calendar;
  const changed = events.find((event) => event.id === id)?.updatedAt;
  const deletedAt = deleted.find((tombstone) => tombstone.id === id)?.at;
  return changeTime(changed, deletedAt);
}

/** Tells the family's other devices soon, unless the event is this computer's own. */
export function shareCalEvent(event: Pick<CalendarEvent, 'scope'>): void {
  if (isShared(event)) syncPushSoon();
}

/**
 * Deletes an event for a parent: on the screen, on disk and on the other devices. A series goes with all its days, so it asks
 * first; `asks` makes it ask about any other too.
 */
export async function removeCalEvent(id: string, asks = false): Promise<boolean> {
  const repeats = !!state.calendar.events.find((event) => event.id === id)?.recurring;
  const question = `Delete this event?${repeats ? ' It repeats: all its dates go.' : ''}`;
  if ((asks || repeats) && !(await ask(question, 'Delete'))) return false;
  try {
    await deleteCalendarEvent(id);
  } catch (error) {
    console.error('Deleting a calendar event:', error);
    toast('That couldn’t be deleted. Please try again.');
    return false;
  }
  refreshCurrentView();
  syncPushSoon();
  return true;
}

/** The delete button of the events in "Today's Focus". */
export async function dashDeleteCalEvent(id: string): Promise<void> {
  await removeCalEvent(id, true);
}

/** One day, one time, one title. */
export function _sameCalEvent(a: Partial<CalendarEvent>, b: Partial<CalendarEvent>): boolean {
  return a.date === b.date && (a.time || '') === (b.time || '') && titleKey(a) === titleKey(b);
}

/** Titles that differ only in letter case or surrounding blanks are the same title. */
export function titleKey({ title }: Pick<CalendarEvent, 'title'>): string {
  return `${title ?? ''}`.trim().toLowerCase();
}
