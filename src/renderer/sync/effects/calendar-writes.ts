// Calendar changes of other devices on their way into the host's store, which alone has the calendar on disk.

import type { CalendarOp } from '../../../shared/document';
import { asTime, type Fields } from '../../../shared/ops-reducer/foreign';
import { deleteCalendarEvent, mirrorCalEvent } from '../../calendar/store';
import { state } from '../../core/state';
import { saveNoted } from '../../core/records/to-save';
import { syncPushSoon } from '../../sharing/ask-for-pass';

/** What the disk has refused so far, by event. */
const waiting = new Map<string, CalendarOp>();

/** False when the host holds a newer deletion: the event has left the page's calendar again. */
export async function writeCalendarOp(op: CalendarOp): Promise<boolean> {
  waiting.delete(op.id);
  try {
    return await write(op);
  } catch (error) {
    console.error('A calendar change that arrived is not on disk yet:', error);
    waiting.set(op.id, op);
    return true;
  }
}

/**
 * A date was deleted here in the millisecond in which another device changed it. The mailbox knows both by the same key and would
 * never take the deletion: it is made a later one.
 */
export async function tellDeletedOnce({ kind, id, updatedAt, _deleted }: Fields): Promise<void> {
  if (kind !== 'calendar' || _deleted) return;
  const tombstone = state.calendar.deleted.find((each) => each.id === id);
  if (!tombstone || tombstone.at !== updatedAt) return;
  await writeCalendarOp({ kind, id: tombstone.id, _deleted: true, updatedAt: tombstone.at + 1 });
  syncPushSoon();
}

/** Answers whether everything that ever arrived is on disk now: the relay keeps its copy until this computer acknowledges it. */
export async function saveArrived(): Promise<boolean> {
  const isSaved = await saveNoted();
  const again = [...waiting.values()];
  for (const op of again) await writeCalendarOp(op);
  return isSaved && waiting.size === 0;
}

/** What the shared rules made of the change goes to the host, never the change itself: it may say who sees the event. */
async function write({ id, _deleted, updatedAt }: CalendarOp): Promise<boolean> {
  if (_deleted) {
    await deleteCalendarEvent(id, asTime(updatedAt) || undefined);
    return true;
  }
  const { calendar } = state;
  const event = calendar.events.find((each) => each.id === id);
  if (!event) return true;
  const stored = await kinhaven.calendar.upsertEvent(event);
  if (!stored) {
    calendar.events = calendar.events.filter((each) => each.id !== id);
    return false;
  }
  // A parent may have changed or deleted it here in the meantime.
  const shown = calendar.events.find((each) => each.id === id);
  if (shown && (shown.updatedAt ?? 0) <= (stored.updatedAt ?? 0)) mirrorCalEvent(stored);
  return true;
}
