// What a date says, and who sees it: one parent can move it while the other renames or hides it, and the later word of each part
// stands. Devices keep the latest revision of a date whole, so whoever has both makes one revision of them.

import type { CalendarEvent, Times } from '../../shared/document';
import { find } from '../../shared/ops-reducer/by-id';
import { asId, asTime, mapIn, own, type Fields } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { isAhead } from './clocks';
import { isShared } from './scopes';

/** What is changed together with another field. */
const PART_OF: Fields = {
  timeEnd: 'time',
  recurring: 'date',
  byWeekday: 'date',
  recEvery: 'date',
  recUntil: 'date',
  recSkip: 'date',
  dayOfWeek: 'date',
  startDate: 'date',
};
const NO_PARTS = ['id', 'created_ts', 'updatedAt', '_at', 'kind', '_role'];
/** Each day of a series is ticked off by itself, and is a part with this before the day. */
const TICK = 'done ';
/** Ticks whose time is kept: of a daily one those of some months. */
const TIMED_TICKS = 100;

/** When a part of an event was written, such as its `title`. */
export function partAt({ updatedAt, _at }: CalendarEvent | Fields, part: string): number {
  const times = mapIn({ _at }, '_at');
  const at = asTime(own(times, part) ?? times.rest);
  return times.revision !== updatedAt || isAhead(at) ? asTime(updatedAt) : at;
}

/** When a parent wrote the latest of what the event says, `but` for these parts. */
export function wordsAt(event: CalendarEvent | Fields, ...but: readonly string[]): number {
  const parts = [...partsOf(event)].filter((part) => part !== 'scope' && !but.includes(part));
  return Math.max(0, ...parts.map((part) => partAt(event, part)));
}

/** To call for a revision that is made here. `at`: when a part was written, unless that is now. */
export function keepTimes(
  event: CalendarEvent,
  before: CalendarEvent,
  at: (part: string) => number = () => event.updatedAt!,
): void {
  const changed = changedParts(event, before);
  event._at = timesOf(event, (part) => (changed.has(part) ? at(part) : partAt(before, part)));
}

/** A revision that arrives, with what was written later in the one that is here. */
export function withLaterWords(op: Fields): Fields {
  const event = op.kind === 'calendar' && !op._deleted ? find(state.calendar.events, asId(op.id)) : undefined;
  if (!event) return op;
  const told = hasPrivateWords(event) ? withScopeOf(event, op) : op;
  const both = bothOf(withTicks(told), withTicks(event));
  return both ? withDoneDates(both) : told;
}

/** Whether a parent wrote something into the event here since it is private. Whoever shares it elsewhere hasn't seen that. */
function hasPrivateWords(event: Fields): boolean {
  const shutAt = partAt(event, 'scope');
  const isWritten = (part: string) =>
    part !== 'scope' && !part.startsWith(TICK) && partAt(event, part) >= shutAt;
  return !isShared(event) && shutAt > partAt(event, '') && [...partsOf(event)].some(isWritten);
}

function withScopeOf(event: Fields, op: Fields): Fields {
  const at = (part: string) => partAt(part === 'scope' ? event : op, part);
  return { ...op, scope: event.scope, _at: timesOf({ ...op, scope: event.scope }, at) };
}

/** Null when the one that arrives already says it all. */
function bothOf(op: Fields, held: Fields): Fields | null {
  const [at, heldAt] = [op, held].map((each) => asTime(each.updatedAt)) as [number, number];
  const [last, first] = at > heldAt ? [op, held] : [held, op];
  const parts = [...changedParts(op, held)];
  const later = parts.filter((part) => partAt(first, part) > partAt(last, part));
  // Two that were put together in the same millisecond: others have the one that came, and hear of both in one.
  const isTied = at === heldAt && parts.some((part) => partAt(first, part) < partAt(last, part));
  if (!later.length && !isTied) return null;
  const updatedAt = Math.max(at, heldAt) + 1;
  const fields = new Set([...Object.keys(last), ...Object.keys(first)]);
  // Phones leave out what they don't know, such as the end of a series and its cancelled days.
  const isSaid = (name: string): boolean => name in first || name.startsWith(TICK);
  const taken = [...fields].filter((name) => later.includes(partOf(name)) && isSaid(name));
  const { kind, _role } = op;
  const both: Fields = { ...last, ...Object.fromEntries(taken.map((name) => [name, first[name] ?? null])) };
  const _at = timesOf({ ...first, ...both, updatedAt }, (part) =>
    Math.max(partAt(first, part), partAt(last, part)),
  );
  return { ...both, kind, _role, updatedAt, _at };
}

function withTicks(event: object): Fields {
  const { doneDates, ...fields } = event as Fields;
  const untickedAgain = Object.keys(mapIn(fields, '_at')).filter((part) => part.startsWith(TICK));
  const ticked = Array.isArray(doneDates) ? doneDates.map((day) => [`${TICK}${day}`, true]) : [];
  return {
    ...Object.fromEntries(untickedAgain.map((part) => [part, false])),
    ...fields,
    ...Object.fromEntries(ticked),
  };
}

function withDoneDates(fields: Fields): Fields {
  const [ticks, others] = [true, false].map((isTick) =>
    Object.entries(fields).filter(([name]) => name.startsWith(TICK) === isTick),
  ) as [[string, unknown][], [string, unknown][]];
  const doneDates = ticks.filter(([, isDone]) => isDone).map(([name]) => name.slice(TICK.length));
  return { ...Object.fromEntries(others), ...(ticks.length && { doneDates: doneDates.toSorted() }) };
}

function partOf(name: string): string {
  return NO_PARTS.includes(name) ? '' : asId(own(PART_OF, name)) || name;
}

function partsOf(event: object): Set<string> {
  return new Set(['title', ...Object.keys(withTicks(event)).map(partOf)].filter(Boolean));
}

/** A blank field is as good as none. */
function changedParts(event: CalendarEvent | Fields, before: CalendarEvent | Fields): Set<string> {
  const [now, then] = [withTicks(event), withTicks(before)];
  const names = Object.keys({ ...then, ...now });
  const isChanged = (name: string) =>
    JSON.stringify(now[name] || null) !== JSON.stringify(then[name] || null);
  return new Set(names.filter(isChanged).map(partOf).filter(Boolean));
}

function timesOf(event: CalendarEvent | Fields, at: (part: string) => number): Times {
  const times = [...partsOf(event)].map((part) => [part, at(part)] as const);
  // What it has no field for was never changed.
  const rest = Math.min(at(''), ...times.map(([, time]) => time));
  const isTick = ([part]: readonly [string, number]): boolean => part.startsWith(TICK);
  const later = times.filter(([, time]) => time > rest);
  const ticks = later.filter(isTick).toSorted(([, a], [, b]) => b - a);
  const forgotten = new Set(ticks.slice(TIMED_TICKS));
  return {
    revision: asTime(event.updatedAt),
    rest,
    ...Object.fromEntries(later.filter((time) => !forgotten.has(time))),
  };
}
