// What a date says, and who sees it: one parent can write the one while the other changes the other, and the later word of each
// stands. Devices keep the latest revision of a date whole, so whoever has both makes one revision of them.

import type { CalendarEvent, Times } from '../../shared/document';
import { find } from '../../shared/ops-reducer/by-id';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { contentOf } from '../core/changed-fields';
import { state } from '../core/state';

declare module '../../shared/document/calendar' {
  interface CalendarEvent {
    /** When each was changed, of the revision in which only `scope` was: `rest` is older then. Of any other it says nothing. */
    _at?: Times;
  }
}

const NOT_SAID = ['scope', 'updatedAt', '_at'];
const WIRE = [...NOT_SAID, 'kind', '_role'];

/** When a parent wrote what the event says. */
export function wordsAt(event: CalendarEvent | Fields): number {
  const { scope, rest } = mapIn(event as Fields, '_at');
  const at = asTime(event.updatedAt);
  return at && scope === at ? Math.min(asTime(rest), at) : at;
}

/** To call for a revision that is made here. */
export function keepWordsTime(event: CalendarEvent, before: CalendarEvent): void {
  const isSame = contentOf(event, NOT_SAID) === contentOf(before, NOT_SAID);
  if (isSame) event._at = { scope: event.updatedAt!, rest: wordsAt(before) };
}

/** A revision that arrives, with the later words where it is the later one, and as the later one where its words are. */
export function withLaterWords(op: Fields): Fields {
  const held = op.kind === 'calendar' && !op._deleted ? find(state.calendar.events, asId(op.id)) : undefined;
  if (!held) return op;
  const [rest, known] = [wordsAt(op), wordsAt(held)];
  const [at, heldAt] = [op, held].map((each) => asTime(each.updatedAt)) as [number, number];
  const isLater = at > heldAt;
  const isTold = at === heldAt ? contentOf(op, WIRE) === contentOf(held, WIRE) : isLater === rest > known;
  if (!rest || !known || rest === known || isTold) return op;
  const updatedAt = Math.max(at, heldAt) + 1;
  const { kind, _role } = op;
  const { scope } = isLater ? op : held;
  return {
    ...(rest > known ? op : held),
    scope,
    kind,
    _role,
    updatedAt,
    _at: { scope: updatedAt, rest: Math.max(rest, known) },
  };
}
