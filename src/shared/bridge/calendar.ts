import type { CalendarEvent, CalendarStore, Milliseconds, Tombstone } from '../document/index';
import { area, request } from './table';

/** The family calendar. The host keeps it; the page holds a mirror, changed from each answer. A write that fails rejects. */
export interface CalendarArea {
  get(): Promise<CalendarStore>;
  /** Stamps the event as made now, whatever it says itself, and gives it an id when it has none. */
  addEvent(event: Partial<CalendarEvent>): Promise<CalendarEvent>;
  /** Lays the fields over the stored event. Null when the event was deleted later than the given `updatedAt`. */
  upsertEvent(event: Partial<CalendarEvent>): Promise<CalendarEvent | null>;
  /** `at` is the time of a deletion made on another device; now when absent. */
  deleteEvent(id: string, at?: Milliseconds): Promise<{ ok: true; tombstone: Tombstone }>;
  /** For a family that starts anew: nothing of this reaches other devices, and old deletions are forgotten. */
  replaceAll(store: { events?: CalendarEvent[] }): Promise<{ ok: true }>;
}

export const calendar = area<CalendarArea>()({
  get: request('calendar:get'),
  addEvent: request('calendar:add-event'),
  upsertEvent: request('calendar:upsert-event'),
  deleteEvent: request('calendar:delete-event'),
  replaceAll: request('calendar:replace-all'),
});
