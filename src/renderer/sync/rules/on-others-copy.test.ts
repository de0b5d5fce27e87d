// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent } from '../../../shared/document';
import { openPage, type Op, type Page } from '../histories/fake-family';

const HOUR = 3_600_000;
const start = Date.UTC(2026, 4, 20, 10);
let archive: Page;
let others: Page;

beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  archive = await openPage('admin', 0);
  others = await openPage('admin', 0);
  for (const page of [archive, others]) {
    page.use(start);
    page.begin();
  }
  archive.state.config.archiveMachine = true;
  archive.othersHave.lookAtRecords();
  return () => void vi.useRealTimers();
});

interface Kind {
  /** What a phone tells of a record that says this. */
  told(fields: Op, at: number): Op;
  held(page: Page): Op;
  change(page: Page, fields: Op): unknown;
  /** Of two parts one is changed here, the other one by the phone. */
  parts: [mine: string, theirs: string];
}

const change = (page: Page, record: Op, fields: Op) =>
  Object.assign(page.change.stamp(record as { updatedAt?: number }), fields);

const onList = (
  domain: 'recipes' | 'todo' | 'wishlist' | 'shopping' | 'notes',
  ...parts: Kind['parts']
): Kind => ({
  told: (fields, ts) => ({
    kind: 'list-op',
    domain,
    op: 'item',
    ts,
    item: { id: 'r', updatedAt: ts, ...fields },
  }),
  held: ({ state }) => state.lists[domain].items.find(({ id }) => id === 'r')!,
  change(page, fields) {
    const item = change(page, this.held(page), fields);
    page.outbox.emitListOp({ domain, op: 'item', item } as never);
  },
  parts,
});

const KINDS: { [name: string]: Kind } = {
  recipe: onList('recipes', 'method', 'text'),
  'to-do': onList('todo', 'text', 'done'),
  wish: onList('wishlist', 'done', 'text'),
  'thing to buy': onList('shopping', 'done', 'qty'),
  note: onList('notes', 'text', 'color'),
  letter: {
    told: (fields, ts) => ({
      kind: 'list-op',
      domain: 'letters',
      op: 'item',
      ts,
      item: { id: 'r', updatedAt: ts, ...fields },
    }),
    held: ({ state }) => state.lettersCards.items['r']!,
    change(page, fields) {
      return page.letters.changeLettersItem(this.held(page) as never, fields);
    },
    parts: ['text', 'occasion'],
  },
  contact: {
    told: (fields, ts) => ({ kind: 'people-op', ts, person: { id: 'r', updatedAt: ts, ...fields } }),
    held: ({ state }) => state.people.find(({ id }) => id === 'r')!,
    change(page, fields) {
      page.contacts.emitPersonUpsert(Object.assign(this.held(page), fields) as never);
    },
    parts: ['address', 'name'],
  },
  date: {
    told: (fields, updatedAt) => ({ kind: 'calendar', id: 'r', date: '2026-06-01', updatedAt, ...fields }),
    held: ({ state }) => state.calendar.events.find(({ id }) => id === 'r')!,
    change: (page, fields) => page.calendar.changeCalEvent('r', () => fields),
    parts: ['notes', 'title'],
  },
  'health record': {
    told: (fields, updatedAt) => ({ kind: 'health-op', id: 'r', scope: 'shared', updatedAt, ...fields }),
    held: ({ state }) => state.events.find(({ id }) => id === 'r')!,
    change(page, fields) {
      page.records.changeRecord(this.held(page) as never, fields);
    },
    parts: ['text', 'title'],
  },
};

test.each(Object.entries(KINDS))(
  'what is written into a %s on an archive computer stays there until somebody else writes that part',
  async (_, kind) => {
    const [mine, theirs] = kind.parts;
    const says = () => [mine, theirs].map((part) => kind.held(archive)[part]);
    const hears = async (fields: Op, at: number) => {
      archive.use(start + 10 * HOUR + at);
      const op = kind.told(fields, start + at);
      await archive.take({ ...op, _role: 'coparent' });
      await others.take({ ...op, _role: 'coparent' });
    };
    await hears({ [mine]: 'first', [theirs]: 'first' }, 0);
    archive.use(start + 2 * HOUR);
    await kind.change(archive, { [mine]: 'hers' });
    expect(archive.leaving().filter(({ kind: told }) => told && told !== 'calendar')).toEqual([]);

    // Written before hers, and heard of after it.
    await hears({ [mine]: 'first', [theirs]: 'second' }, HOUR);
    expect(says()).toEqual(['hers', 'second']);
    // The same once more, as after an acknowledgement that was lost.
    await hears({ [mine]: 'first', [theirs]: 'second' }, HOUR);
    await hears({ [mine]: 'first', [theirs]: 'third' }, 3 * HOUR);
    expect(says()).toEqual(['hers', 'third']);

    const before = structuredClone({
      config: archive.state.config,
      record: kind.held(archive),
      theirs: kind.held(others),
    });
    await hears({ [mine]: 'theirs', [theirs]: 'third' }, 4 * HOUR);
    expect([says(), archive.state.config._othersHave]).toEqual([['theirs', 'third'], {}]);

    // Had the handover been undone before that, everybody would have heard of it. Out of a backup of then it comes too late.
    const later = { ...kind.held(others) };
    Object.assign(archive.state, { config: { ...before.config, archiveMachine: false } });
    archive.othersHave.become(kind.held(archive), before.record);
    archive.use(start + 20 * HOUR);
    await archive.othersCopy.tellKeptChanges();
    const told = archive.leaving();
    for (const [held, said] of [
      [before.theirs, 'hers'],
      [later, 'theirs'],
    ] as const) {
      archive.othersHave.become(kind.held(others), held);
      for (const op of structuredClone(told)) await others.take(op);
      expect([mine, theirs].map((part) => kind.held(others)[part])).toEqual([said, 'third']);
    }
  },
);

test('what was written into a date of an e-mail on an archive computer stays when he makes the same one', async () => {
  const museum = { id: 'em-1', title: 'Museum', date: '2026-06-01' };
  await archive.calendar.bringBackCalEvent(museum);
  for (const notes of ['Inhaler', 'Inhaler in the red bag'])
    await archive.calendar.changeCalEvent('em-1', () => ({ notes }));
  expect(archive.staysHere.isMadeHere(museum)).toBe(true);
  archive.use(start + 2 * HOUR);
  await archive.take({
    ...museum,
    kind: 'calendar',
    time: '10:00',
    updatedAt: start + HOUR,
    _role: 'coparent',
  });
  expect(archive.state.calendar.events).toMatchObject([{ time: '10:00', notes: 'Inhaler in the red bag' }]);
  expect(archive.staysHere.isMadeHere(museum)).toBe(false);
});

test('what an archive computer kept to itself is told once the disk takes all of it', async () => {
  let isFull = false;
  const page = await openPage('admin', 0, {
    'calendar:upsert-event': (event) => {
      if (isFull) throw new Error('ENOSPC');
      return event as CalendarEvent;
    },
  });
  page.begin();
  page.use(start);
  const kinds = [KINDS['date']!, KINDS['note']!];
  for (const kind of kinds) await page.take({ ...kind.told({}, start), _role: 'coparent' });
  page.state.config.archiveMachine = true;
  page.othersHave.lookAtRecords();
  for (const kind of kinds) await kind.change(page, { [kind.parts[0]]: 'hers' });
  page.leaving();
  page.state.config.archiveMachine = false;
  isFull = true;
  await expect(page.othersCopy.tellKeptChanges()).rejects.toThrow('ENOSPC');
  expect(page.leaving()).toEqual([]);
  isFull = false;
  await page.othersCopy.tellKeptChanges();
  expect(page.leaving()).toMatchObject([{ notes: 'hers' }, { item: { text: 'hers' } }]);
});

test('the words that a to-do was given on an archive computer outlast another time for it and for its entry in the calendar', async () => {
  let [title, time, due] = ['Bins', '10:00', '2026-06-01'];
  const listed = (part: string, record: Op, ts: number): Op => {
    return { kind: 'list-op', domain: 'todo', op: part, ts, [part]: { ...record, updatedAt: ts } };
  };
  const list = (ts: number) => listed('container', { id: 'l', name: 'Home' }, ts);
  const todo = (ts: number) =>
    listed('item', { id: 'r', listId: 'l', calEventId: 'due', done: false, text: title, time, due }, ts);
  const entry = (ts: number): Op => ({ kind: 'calendar', id: 'due', title, time, date: due, updatedAt: ts });
  const hear = async (told: (ts: number) => Op, at: number) => {
    archive.use(start + at);
    await archive.take({ ...told(start + at), _role: 'coparent' });
  };
  for (const told of [list, entry, todo]) await hear(told, 0);
  title = 'Bins out';
  await hear(entry, HOUR);
  archive.use(start + 2 * HOUR);
  await archive.calendar.changeCalEvent('due', () => ({ title: 'Both bins' }));
  time = '13:00';
  await hear(entry, 3 * HOUR);
  due = '2026-06-04';
  await hear(todo, 4 * HOUR);
  const { lists, calendar } = archive.state;
  expect([lists.todo.items, calendar.events]).toMatchObject([
    [{ text: 'Both bins', time, due }],
    [{ title: 'Both bins', time, date: due }],
  ]);
});

test('others still have what was deleted on an archive computer and made there anew', async () => {
  const kinds = [KINDS['date']!, KINDS['letter']!] as const;
  for (const kind of kinds) {
    const [mine, theirs] = kind.parts;
    archive.use(start);
    await archive.take({ ...kind.told({ [mine]: 'first', [theirs]: 'first' }, start), _role: 'coparent' });
    archive.use(start + HOUR);
    await kind.change(archive, { [mine]: 'hers' });
    const held = { ...kind.held(archive) } as never;
    if (kind === kinds[0]) {
      await archive.calendar.deleteCalendarEvent('r');
      await archive.calendar.bringBackCalEvent(held);
    } else {
      archive.outbox.emitListOp({ domain: 'letters', op: 'del', itemId: 'r' });
      delete archive.state.lettersCards.items['r'];
      await archive.letters.addLettersItem(held, undefined, 'r');
    }
    expect(archive.state.config._othersHave).toMatchObject({ r: { [mine]: 'first' } });
    archive.use(start + 3 * HOUR);
    const told = kind.told({ [mine]: 'first', [theirs]: 'second' }, start + 2 * HOUR);
    await archive.take({ ...told, _role: 'coparent' });
    expect([mine, theirs].map((part) => kind.held(archive)[part])).toEqual(['hers', 'second']);
    archive.begin();
    archive.state.config.archiveMachine = true;
    archive.othersHave.lookAtRecords();
  }
});

test('nothing is kept of how others had what they deleted', async () => {
  const note = KINDS['note']!;
  await archive.take({ ...note.told({ text: 'first' }, start), _role: 'coparent' });
  archive.use(start + HOUR);
  note.change(archive, { text: 'hers' });
  const deletion = { kind: 'list-op', domain: 'notes', op: 'del', itemId: 'r', ts: start + 2 * HOUR };
  archive.use(start + 2 * HOUR);
  await archive.take({ ...deletion, _role: 'coparent' });
  archive.othersHave.lookAtRecords(true);
  expect([note.held(archive), archive.state.config._othersHave]).toEqual([undefined, {}]);
});

test('a contact who has got another address on an archive computer still hears of the newsletter as the phones say', async () => {
  const nana = KINDS['contact']!;
  const email = 'nana@mail.example';
  await archive.take({ ...nana.told({ name: 'Nana', email, canReceive: false }, start), _role: 'coparent' });
  archive.use(start + HOUR);
  nana.change(archive, { email: 'nana@new.example' });
  archive.use(start + 2 * HOUR);
  const op = { kind: 'people-nl-op', email, subscribed: true, ts: start + 2 * HOUR, _role: 'coparent' };
  await archive.take(op);
  expect(archive.state.people).toHaveLength(1);
  expect(nana.held(archive)).toMatchObject({ email: 'nana@new.example', canReceive: true });
});
