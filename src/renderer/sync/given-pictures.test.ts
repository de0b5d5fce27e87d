// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { ensureLettersCards, ensureLists, ensureMemory, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { stampChange } from '../sharing/latest';
import { noArrivals } from './arrivals';
import { saveArrived } from './effects/calendar-writes';
import { foldOp } from './fold';
import { noteGiven } from './given-pictures';

provide({ stampChange, _drainedItemPath: () => '' });

const full = `data:full${'x'.repeat(5000)}`;
const file = '/letters/dear ava.jpg';
const small = (max: number) => `data:small ${max}`;
const now = Date.now();
const saved = new Set<string>();
const waited = `/kinhaven-data/archive/carried/${'a'.repeat(40)}-9.jpg`;

beforeEach(() => {
  fakeBridge({
    'storage:set': (key) => !!saved.add(key),
    'carried:read': (paths) => paths.map((path) => (path === waited ? 'data:odd' : null)),
    'photo:thumb': ({ path, max }) =>
      [full, file].includes(path) ? { ok: true, dataUrl: small(max!) } : { ok: false, error: 'none' },
  });
  _sync.relay = { paired: true, url: '', account: 'a' };
  Object.assign(state, { config: {}, events: [], newsletters: [], listOps: [] });
  state.family = [{ id: 'ava', name: 'Ava', photoData: full }];
  state.people = [{ id: 'nana', name: 'Nana', photo: full }];
  ensureLists();
  ensureLettersCards();
  ensureMemory();
  state.lists.recipes.lists = [{ id: 'rl-1', name: 'Cakes' }];
  state.lists.recipes.items = [{ id: 'ri-1', listId: 'rl-1', text: 'Cake', photo: full, updatedAt: 5 }];
  state.lists.notes.items = [{ id: 'nt-1', text: 'Sizes', photo: full, updatedAt: 5 }];
  state.lettersCards.items = { 'lc-1': { id: 'lc-1', text: 'Dear Ava', photo: file, updatedAt: 5 } };
});

const listed = (domain: string, id: string) => (photo: unknown) => ({
  kind: 'list-op',
  domain,
  op: 'item',
  item: { id, listId: 'rl-1', text: 'corrected', photo, updatedAt: now },
});
const told: { [what: string]: (photo: unknown) => object } = {
  recipe: listed('recipes', 'ri-1'),
  note: listed('notes', 'nt-1'),
  letter: listed('letters', 'lc-1'),
  contact: (photo) => ({
    kind: 'people-op',
    person: { id: 'nana', name: 'corrected', photo, updatedAt: now },
  }),
  child: (photoData) => ({ kind: 'family-op', child: { id: 'ava', name: 'corrected', photoData } }),
};
/** What is here now, as words and picture. */
const here = (what: string): unknown[] => {
  const [ava, nana, { recipes, notes }] = [state.family[0]!, state.people[0]!, state.lists];
  const { text, photo } =
    { recipe: recipes.items[0]!, note: notes.items[0]!, letter: state.lettersCards.items['lc-1']! }[what] ??
    (what === 'child'
      ? { text: ava.name, photo: ava.photoData }
      : { text: nana.name, photo: nana.photo as string });
  return [text, photo];
};
const given = (photo: string) => ({
  kids: [{ id: 'ava', photo }],
  people: [{ id: 'nana', photo }],
  lists: {
    recipes: { items: [{ id: 'ri-1', photo }] },
    notes: { items: [{ id: 'nt-1', photo }] },
    letters: { items: [{ id: 'lc-1', photo }] },
  },
});

test('what came out of the phones’ copy small or without its picture gets that from another computer', async () => {
  const [recipe] = state.lists.recipes.items;
  const letter = state.lettersCards.items['lc-1']!;
  for (const photo of [small(600), ''])
    for (const [domain, record, what] of [
      ['recipes', recipe!, 'recipe'],
      ['letters', letter, 'letter'],
    ] as const) {
      record.photo = photo;
      const item = { ...record, photo: full };
      const op = { kind: 'list-op', id: `seed-${record.id}`, domain, op: 'item', item };
      await foldOp({ ...op, _role: 'coparent' }, noArrivals('admin'));
      expect(here(what)).toEqual([record.text, full]);
      // It was taken out here since.
      Object.assign(record, { photo: '', updatedAt: 6 });
      await foldOp({ ...op, _role: 'coparent' }, noArrivals('admin'));
      expect(here(what)).toEqual([record.text, '']);
      record.updatedAt = 5;
    }
  saved.clear();
  await saveArrived();
  expect([...saved].toSorted()).toEqual(['lettersCards', 'lists']);
});

test.each(Object.keys(told))('a word corrected on a phone costs no picture: %s', async (what) => {
  const own = what === 'letter' ? file : full;
  const cases: [had: string, back: unknown, kept: unknown][] = [
    ['data:odd', 'data:odd', own],
    ['', '', own],
    ['data:odd', 1, own],
    // In a change that had to wait here.
    ...(what === 'child' ? [] : [['data:odd', waited, own] as [string, string, string]]),
    // A backup was put back since.
    ['', small(320), own],
    ['data:odd', 'data:new', 'data:new'],
    // It was shown there, and taken out. A child keeps one.
    ['data:odd', '', what === 'child' ? own : ''],
  ];
  const before = structuredClone({ ...state });
  for (const [had, back, kept] of cases) {
    Object.assign(state, structuredClone(before));
    expect([noteGiven(given(had)), noteGiven(given(had))]).toEqual([true, false]);
    await foldOp({ id: 'op', ts: now, _role: 'admin', ...told[what]!(back) }, noArrivals('admin'));
    expect(here(what)).toEqual(['corrected', kept]);
    // The other parent’s computer has taken the small one.
    const isTold = kept === own && !(what === 'child' && !back);
    expect(JSON.stringify(state.listOps).includes(own)).toBe(isTold);
  }
});

test.each(
  ['recipe', 'note', 'letter', 'contact'].flatMap((what) => [
    [what, small(600), 'data:own'] as const,
    [what, 'data:new', 'data:new'] as const,
  ]),
)(
  'a photo that was replaced on an archive computer stays until somebody else replaces it: %s',
  async (what, back, kept) => {
    const { lists, lettersCards, people } = state;
    const held = {
      recipe: lists.recipes.items[0]!,
      note: lists.notes.items[0]!,
      letter: lettersCards.items['lc-1']!,
      contact: people[0]!,
    }[what]!;
    state.config = { archiveMachine: true, _othersHave: { [held.id]: { photo: held.photo! } } };
    held.photo = 'data:own';
    await foldOp({ id: 'op', ts: now, _role: 'coparent', ...told[what]!(back) }, noArrivals('admin'));
    expect(here(what)).toEqual(['corrected', kept]);
  },
);

test('a photo that was taken out of a recipe on another computer is gone, also where the phones had no room for it', async () => {
  noteGiven(given(''));
  const [recipe] = state.lists.recipes.items;
  const item = { ...recipe, photo: '', photoOutAt: now, updatedAt: now };
  const op = { kind: 'list-op', id: 'op', ts: now, domain: 'recipes', op: 'item', item };
  await foldOp({ ...op, _role: 'coparent' }, noArrivals('admin'));
  expect(here('recipe')).toEqual(['Cake', '']);
});

test('a second correction that was on its way with the first one stands', async () => {
  for (const what of ['recipe', 'note', 'contact', 'child']) {
    noteGiven(given('data:odd'));
    const arrivals = noArrivals('admin');
    for (const [ago, words] of [
      [2000, 'corrected'],
      [1000, 'corrected twice'],
    ] as const) {
      const ts = now - ago;
      const op = JSON.stringify({ id: 'op', _role: 'admin', ...told[what]!('data:odd'), ts });
      await foldOp(
        JSON.parse(
          op.replace('"corrected"', `"${words}"`).replace(`"updatedAt":${now}`, `"updatedAt":${ts}`),
        ) as object as never,
        arrivals,
      );
    }
    expect(here(what)).toEqual(['corrected twice', full]);
  }
  // As others hear it: right after the phone's own, and before anything newer.
  for (const { ts } of state.listOps) expect(ts).toBeLessThan(now);
});
