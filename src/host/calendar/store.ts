// The family calendar on disk, `calendar.json`: every change reads it, changes it and writes it whole, in one step.
// Deletions stay as tombstones for a while, because sync only ever adds and replaces.

import { randomBytes } from 'node:crypto';
import { renameSync } from 'node:fs';
import { basename, join } from 'node:path';
import type { calendar, CalendarArea } from '../../shared/bridge/calendar';
import type { Handlers } from '../../shared/bridge/table';
import type { CalendarEvent, CalendarStore } from '../../shared/document/index';
import { wellFormedList } from '../../shared/well-formed';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { asideName, readText } from '../core/private-file';
import { ensureDataDir, type Store } from '../core/store';

/** A computer that was off for this long still hears of them. */
export const CAL_TOMB_TTL_MS = 3 * 366 * 24 * 60 * 60 * 1000;

type Given = Parameters<CalendarArea['addEvent']>[0];

export function calendarChannels(
  { dataDir, log, now }: Pick<Host, 'dataDir' | 'log' | 'now'>,
  { tellDamaged }: Pick<Store, 'tellDamaged'>,
  /** Null while nobody knows. */
  relayNow: () => number | null,
): Handlers<typeof calendar> {
  const file = join(dataDir, 'calendar.json');
  /** The page began with an empty calendar because the disk didn't give this one. */
  let openedWithoutIt = false;

  /** Throws while the disk holds a calendar back, unless the family already works without it. */
  function read(): CalendarStore {
    let store: CalendarStore | null = null;
    try {
      const text = readText(file);
      if (text === null) return { events: [], deleted: [] };
      store = parse(text);
    } catch (error) {
      if (!openedWithoutIt) throw error;
    }
    return store ?? startAnew();
  }

  function startAnew(): CalendarStore {
    tellDamaged('calendar');
    const aside = asideName(file, now());
    renameSync(file, aside);
    log('calendar', `The calendar can't be read. It is kept as ${basename(aside)}.`);
    return { events: [], deleted: [] };
  }

  function write(store: CalendarStore): void {
    ensureDataDir(dataDir);
    _atomicWriteSync(file, JSON.stringify(store, null, 2));
  }

  function append(store: CalendarStore, event: Given, updatedAt: number): CalendarEvent {
    const id = event?.id || `cal-${now()}-${randomBytes(7).toString('hex')}`;
    const record = { ...event, id, created_ts: new Date(now()).toISOString(), updatedAt };
    store.events.push(record);
    write(store);
    return record;
  }

  return {
    'calendar:get'() {
      try {
        return read();
      } catch (error) {
        openedWithoutIt = true;
        tellDamaged('calendar');
        log('calendar', error);
        return { events: [], deleted: [] };
      }
    },

    'calendar:add-event': (event) => append(read(), event, now()),

    'calendar:upsert-event'(event) {
      const store = read();
      // A stamp that came with the event is another device's. A new one would send it back there, for ever.
      const updatedAt = event?.updatedAt ?? now();
      if (!event?.id) return append(store, event, updatedAt);

      const { id } = event;
      if (store.deleted.some((tombstone) => tombstone.id === id && (tombstone.at || 0) > updatedAt))
        return null;
      store.deleted = store.deleted.filter((tombstone) => tombstone.id !== id);
      const at = store.events.findIndex((held) => held.id === id);
      const record: CalendarEvent = { ...store.events[at], ...event, id, updatedAt };
      if (at < 0) store.events.push(record);
      else store.events[at] = record;
      write(store);
      return record;
    },

    'calendar:delete-event'(id, at) {
      const store = read();
      const tombstone = { id, at: at ?? now() };
      // By a clock that is ahead they would end early, and what was deleted would come back.
      const time = relayNow() ?? 0;
      const kept = store.deleted.filter((held) => held.id !== id && time - (held.at || 0) < CAL_TOMB_TTL_MS);
      write({ events: store.events.filter((event) => event.id !== id), deleted: [...kept, tombstone] });
      return { ok: true, tombstone };
    },

    'calendar:replace-all'(store) {
      // What can't be read is set aside here too: nobody has seen what it holds.
      read();
      write({ events: store?.events ?? [], deleted: [] });
      return { ok: true };
    },
  };
}

/** Null when the text holds no calendar. */
function parse(text: string): CalendarStore | null {
  try {
    const found = JSON.parse(text) as Partial<CalendarStore>;
    if (Array.isArray(found)) return null;
    // As the page reads it, which names each event by its id.
    return { events: wellFormedList(found.events), deleted: wellFormedList(found.deleted) };
  } catch {
    return null;
  }
}
