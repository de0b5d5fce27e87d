import { expect, test } from 'vitest';
import { applyOp } from './index';

// Tens of thousands of ops, most of them nonsense, delivered to two devices in different orders and partly twice.

type Fields = Record<string, any>;

const NOW = Date.UTC(2026, 4, 20);
const WELL_FORMED = 12_000;
const NONSENSE = 18_000;

/** Names that every record or function inherits. */
const hostileNames = Object.getOwnPropertyNames(Object.prototype).concat('prototype', 'length');
const kinds = [
  ...`calendar list-op health-op names-op health-share-op holiday-region-op media-req thumb-req file-email-op
  email-triage-op family-op people-op people-nl-op folder-op folder-vis-op folder-reach-op newsletter-op event-del
  event-cap photo-edit event-nl event-folder constructor __proto__`.split(/\s+/),
  undefined,
  null,
  7,
  {},
];
const fields =
  `id op domain item itemId container containerId folder folderId rule email _deleted updatedAt scope kidId
  ts admin coparent familyName kidKey region eventId targetId ids relayId act who folderName child person subscribed
  name visibility reach newsletter send alreadySent noBin text photo video editedAt revert revertReq exclude meta items
  parentIds lcItemId listId catId done calEventId owner icon notes photoData dob kids _role _videoRef source addedAt
  created_ts publishedEventIds received title __proto__ constructor toString`.split(/\s+/);
const words =
  `item del container delContainer memrule memdel delFolder delete save send mark-sent file read unread
  reopen todo shopping notes recipes wishlist custom letters memory admin coparent family local AU-NSW
  data:image/png;base64,A`.split(/\s+/);
const huge = 'x'.repeat(1_000_000);

const random = generator(20260520);
const upTo = (limit: number) => Math.floor(random() * limit);
const pick = <T>(list: readonly T[]): T => list[upTo(list.length)]!;

test('no op fails, none reaches a prototype, and what must converge converges', () => {
  const inherited = [Object, Array, Function, String, Number].map((type) =>
    JSON.stringify(Object.getOwnPropertyNames(type.prototype)),
  );
  const sound = wellFormed();
  const ops = [...sound.ops, ...Array.from({ length: NONSENSE }, nonsense)].map(frozen);

  const ends = [0, 1].map(() => {
    const state: Fields = { events: structuredClone(sound.pictures) };
    for (const op of shuffled([...ops, ...ops.filter(() => random() < 0.3)])) {
      const { effects } = applyOp(state, op, { now: () => NOW, bin: true });
      for (const effect of effects) if (Object.keys(effect).length !== 1) expect(effect).toBe('one key');
    }
    return state;
  });

  expect(
    [Object, Array, Function, String, Number].map((type) =>
      JSON.stringify(Object.getOwnPropertyNames(type.prototype)),
    ),
  ).toEqual(inherited);
  for (const state of ends) {
    expect(strangePrototypes(state)).toEqual([]);
    expect(sound.look(state)).toEqual(sound.expected);
  }
});

/** Ops whose result no order changes, with that result worked out from their times alone. */
function wellFormed() {
  const ops: Fields[] = [];
  const pictures: Fields[] = [];
  const expected: Fields = {};
  const latest = new Map<string, number>();
  const names = [...hostileNames, ...Array.from({ length: 60 }, (_, at) => `r${at}`)].map((name) => [name]);
  // Deletes are told from the other records by their ids, which stay below the bounds of what is remembered.
  const deleted = new Set(names.filter((_, at) => at % 3 === 0).map(([name]) => name));
  for (const [name] of names) pictures.push({ id: `picture ${name}`, photo: 'first.jpg' });

  /** Notes the latest writer; a delete has the last word. */
  const wins = (key: string, at: number, value: unknown) => {
    if (at < (latest.get(key) ?? 0)) return;
    latest.set(key, at);
    expected[key] = value;
  };
  for (let at = 1; at <= WELL_FORMED; at++) {
    const [id] = pick(names) as [string];
    const text = `${at}`;
    switch (at % 8) {
      case 0:
        ops.push({ kind: 'calendar', id, title: text, updatedAt: at });
        wins(`event ${id}`, at, text);
        break;
      case 1:
        ops.push({ kind: 'list-op', domain: 'todo', op: 'item', item: { id, text, updatedAt: at } });
        wins(`todo ${id}`, at, text);
        break;
      case 2:
        ops.push({ kind: 'list-op', domain: 'letters', op: 'item', item: { id, text, updatedAt: at } });
        wins(`letter ${id}`, at, text);
        break;
      case 3:
        ops.push({ kind: 'people-op', person: { id, name: text, updatedAt: at } });
        wins(`person ${id}`, at, text);
        break;
      case 4:
        ops.push({ kind: 'email-triage-op', relayId: id, act: 'read', who: 'admin', ts: at });
        wins(`mail ${id}`, at, at);
        break;
      case 5:
        ops.push({ kind: 'photo-edit', eventId: `picture ${id}`, photo: text, editedAt: at });
        wins(`picture ${id}`, at, `${text} of first.jpg`);
        break;
      case 6:
        ops.push({ kind: 'health-op', id: `health ${id}`, title: text, updatedAt: at });
        wins(`health ${id}`, at, text);
        break;
      default:
        ops.push({ id, text: id, _role: deleted.has(id) ? 'coparent' : 'admin' });
        wins(`moment ${id}`, 1, id);
        // The co-parent deletes his own moments; his delete of the others is refused.
        ops.push({ kind: 'event-del', eventId: id, _role: 'coparent' });
    }
  }
  for (const id of deleted) {
    ops.push({ kind: 'calendar', id, _deleted: true, updatedAt: WELL_FORMED + 1 });
    ops.push({ kind: 'people-op', person: { id, _deleted: true, updatedAt: WELL_FORMED + 1 } });
    for (const what of ['event', 'person', 'moment']) delete expected[`${what} ${id}`];
  }

  const ours = new Set(names.map(([name]) => name));
  const look = (state: Fields) => {
    const seen: Fields = {};
    const see = (what: string, records: Fields[], value: (record: Fields) => unknown) => {
      for (const record of records) if (ours.has(record.id)) seen[`${what} ${record.id}`] = value(record);
    };
    see('event', state.calendar.events, (event) => event.title);
    see('todo', state.lists.todo.items, (item) => item.text);
    see('letter', Object.values(state.lettersCards.items), (item) => item.text);
    see('person', state.people, (person) => person.name);
    see('moment', state.events, (moment) => moment.text);
    for (const id of ours) {
      if (Object.hasOwn(state.config.emailTriage, id!)) {
        seen[`mail ${id}`] = state.config.emailTriage[id!].r.admin;
      }
    }
    for (const { id, photo, origPhoto, title } of state.events) {
      if (String(id).startsWith('picture ') && photo !== 'first.jpg') seen[id] = `${photo} of ${origPhoto}`;
      if (String(id).startsWith('health ')) seen[id] = title;
    }
    return seen;
  };
  return { ops, pictures, expected, look };
}

/** A record of the protocol's own field names with anything in them. */
function nonsense(): Fields {
  const op: Fields = record(2);
  op.kind = pick(kinds);
  if (random() < 0.5) op._role = pick(['admin', 'coparent', '', null, 'archive', {}]);
  return op;
}

function record(depth: number): Fields {
  // `__proto__` becomes a field of its own, as in everything that is read from JSON.
  return Object.fromEntries(
    Array.from({ length: 3 + upTo(12) }, () => [pick(fields), anything(depth)] as const),
  );
}

function anything(depth: number): unknown {
  const chance = upTo(20);
  if (chance === 0 && random() < 0.01) return huge;
  if (chance < 6) return pick(words);
  // Ids of its own: `wellFormed` has other ones.
  if (chance < 12) return `x ${pick(hostileNames)}`;
  if (chance < 15 && depth > 0) return record(depth - 1);
  if (chance < 16 && depth > 0) return Array.from({ length: upTo(4) }, () => anything(depth - 1));
  return pick([0, 1, -1, 1e308, -1e308, 8.64e15 + 1, true, false, null, '', {}, [], NOW]);
}

/** Ops belong to the caller: to write into one fails. */
function frozen<T>(value: T): T {
  if (typeof value === 'object' && value !== null && !Object.isFrozen(value)) {
    Object.values(Object.freeze(value)).forEach(frozen);
  }
  return value;
}

/** Where a record of the document has lost or exchanged its prototype. */
function strangePrototypes(value: unknown, path = 'state'): string[] {
  if (typeof value !== 'object' || value === null) return [];
  const prototype: unknown = Object.getPrototypeOf(value);
  if (prototype !== Object.prototype && prototype !== Array.prototype) return [path];
  return Object.keys(value).flatMap((key) => strangePrototypes((value as Fields)[key], `${path}.${key}`));
}

function shuffled<T>(list: T[]): T[] {
  const mixed = [...list];
  for (let at = mixed.length - 1; at > 0; at--) {
    const other = upTo(at + 1);
    [mixed[at], mixed[other]] = [mixed[other]!, mixed[at]!];
  }
  return mixed;
}

function generator(seed: number): () => number {
  let state = seed;
  return () => {
    state = (state + 0x6d2b79f5) | 0;
    let mixed = Math.imul(state ^ (state >>> 15), 1 | state);
    mixed = (mixed + Math.imul(mixed ^ (mixed >>> 7), 61 | mixed)) ^ mixed;
    return ((mixed ^ (mixed >>> 14)) >>> 0) / 4294967296;
  };
}
