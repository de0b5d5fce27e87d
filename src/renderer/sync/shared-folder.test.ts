// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Role } from '../../shared/document';
import { openPage, type Op } from './histories/fake-family';

const START = Date.UTC(2026, 4, 20, 10);

async function openComputer(role: Role) {
  const page = await openPage(role, 0);
  const [shared, fold, arrivals, lists, { _sync }] = await Promise.all([
    import('./shared-folder'),
    import('./fold'),
    import('./arrivals'),
    import('../lists/shopping'),
    import('../core/sync-state'),
  ]);
  page.begin();
  Object.assign(_sync.folder, { paired: true, folder: '/family' });
  return { page, shared, fold, lists, arrivals, outbox: [] as Op[] };
}
type Computer = Awaited<ReturnType<typeof openComputer>>;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'], now: START });
  document.body.innerHTML = '<i id="toast"></i>';
  return () => void vi.useRealTimers();
});

/** One pass: its file is written anew, and all of the other's is read. Answers whether that brought anything. */
async function pass(own: Computer, other: Computer, now: number): Promise<boolean> {
  own.page.use(now);
  const { state, role } = own.page;
  const sync = {
    push: async (events: readonly object[]) => {
      own.outbox = JSON.parse(JSON.stringify(events)) as Op[];
      return { ok: true, count: events.length };
    },
    pull: async () => ({ ok: true, events: structuredClone(other.outbox), peers: 1, undecryptable: 0 }),
  };
  Object.assign(globalThis, { kinhaven: { ...kinhaven, sync } });
  await own.page.judgeWaiting();
  own.page.onceShared.toldWhole(own.page.onceShared.tellWhatBecameShared());
  await own.shared.pushToFolder(state.listOps, false);
  const answer = await own.shared.pullFromFolder();
  const arrived = own.arrivals.noArrivals(role);
  for (const op of answer.ok ? answer.events : []) await own.fold.foldOp(op, arrived);
  return own.arrivals.hasChanges(arrived);
}

test.each<[string, Role]>([
  ['the other parent’s', 'coparent'],
  ['that of a parent who began a family too', 'admin'],
])(
  'through a shared folder a computer gets all that the family shares, and then has peace: %s',
  async (_, role) => {
    const [hers, his] = [await openComputer('admin'), await openComputer(role)];
    hers.page.use(START);
    const { state } = hers.page;
    Object.assign(state.config, {
      parentNames: { admin: 'Mia' },
      healthShare: { 'kid-ava': 'private' },
      folderVisibility: { f_diary: { visibility: 'custom', parentIds: [] } },
    });
    const folders = [
      { id: 'f_school', name: 'School' },
      { id: 'f_diary', name: 'Diary' },
    ];
    state.config.folders!.push(...folders);
    state.family = [{ id: 'kid-ava', name: 'Ava', dob: '2019-03-02' }];
    state.people = [{ id: 'nana', name: 'Nana' }];
    state.events = [
      { id: 'm1', text: 'First day', folderId: 'f_school', addedAt: 1 },
      { id: 'm2', text: 'My own words', folderId: 'f_diary', addedAt: 1 },
    ];
    state.lists.shopping.cats.push({ id: 'sc-1', name: 'Market' } as never);
    state.lists.shopping.items.push({ id: 'sh-1', catId: 'sc-1', text: 'Milk' } as never);
    state.lists.recipes.items.push({
      id: 'ri-1',
      listId: state.lists.recipes.lists[0]?.id,
      name: 'Soup',
    } as never);
    state.lettersCards.items['lc-1'] = { id: 'lc-1', kind: 'letter', text: 'For you' };

    his.page.use(START);
    // What he has from before she hid it opens nothing of hers.
    Object.assign(his.page.state.config, {
      parentNames: { admin: 'Ben' },
      healthShare: { 'kid-ava': 'shared' },
    });
    his.page.state.config.folders!.push(folders[1]!);
    await pass(hers, his, START + 1000);
    const asToldFirst = hers.outbox.find(({ id }) => id === 'm1');
    await pass(his, hers, START + 2000);
    const got = his.page.state;
    expect(got.events).toMatchObject([{ text: 'First day', folderId: 'f_school' }]);
    expect(got.family).toMatchObject([{ name: 'Ava', dob: '2019-03-02' }]);
    expect([got.people, Object.values(got.lettersCards.items)]).toMatchObject([
      [{ name: 'Nana' }],
      [{ text: 'For you' }],
    ]);
    expect(got.lists.shopping.items).toMatchObject([{ text: 'Milk' }]);
    expect(got.config.parentNames).toMatchObject({ admin: role === 'admin' ? 'Ben' : 'Mia' });

    his.page.use(START + 3000);
    await his.lists.addToShopCat('sc-1', 'Nappies');
    await pass(his, hers, START + 4000);
    expect(await pass(hers, his, START + 5000)).toBe(true);
    expect(state.lists.shopping.items).toMatchObject([{ text: 'Milk' }, { text: 'Nappies' }]);
    expect(state.config).toMatchObject({
      parentNames: { admin: 'Mia' },
      healthShare: { 'kid-ava': 'private' },
      folderVisibility: { f_diary: { visibility: 'custom' } },
    });
    for (const [own, other] of [
      [his, hers],
      [hers, his],
      [his, hers],
    ] as const)
      await pass(own, other, START + 6000);
    const more = [await pass(hers, his, START + 7000), await pass(his, hers, START + 8000)];
    expect(more).toEqual([false, false]);
    // Its photo would be written once more.
    expect(hers.outbox.find(({ id }) => id === 'm1')).toEqual(asToldFirst);
  },
);

test('what he writes while she keeps it to herself is there once she shares it, through a folder too', async () => {
  const [hers, his] = [await openComputer('admin'), await openComputer('coparent')];
  let now = START;
  const on = ({ page }: Computer) => (page.use((now += 5000)), page);
  const settle = async () => {
    for (let round = 0; round < 3; round++)
      for (const [own, other] of [
        [hers, his],
        [his, hers],
      ] as const)
        await pass(own, other, (now += 1000));
  };
  const { state, folders, notes, shopping, moments } = on(hers);
  await shopping.addShopCat('Groceries');
  const { id } = state.lists.shopping.cats.at(-1)!;
  await notes.writeNote('Party');
  const note = state.lists.notes.items[0]!.id;
  const trip = (await folders.createCustomFolder('Trip'))!.id;
  await folders.setFolderVisibility(trip, { visibility: 'family' });
  await moments.addEvent({ id: 'm', text: 'Day at the see', folderId: trip });
  await settle();
  const share = async (visibility: 'custom' | 'family') => {
    await on(hers).shopping.toggleShopCatScope(id);
    await notes.toggleNoteScope(note);
    await folders.setFolderVisibility(trip, { visibility });
  };
  await share('custom');
  await on(his).shopping.addToShopCat(id, 'Nappies');
  await his.page.notes.editNote(note, 'Party on Sunday');
  await his.page.moments.updateEventText('m', 'Day at the sea');
  await settle();
  const words = () => {
    const { lists, events } = state;
    return [...lists.shopping.items, ...lists.notes.items, ...events].map(({ text }) => text);
  };
  expect(words()).toEqual(['Party', 'Day at the see']);
  await share('family');
  await settle();
  expect(words()).toEqual(['Nappies', 'Party on Sunday', 'Day at the sea']);
});

test('a recipe that is changed again and again brings its picture with the last change, and keeps it', async () => {
  const [hers, his] = [await openComputer('admin'), await openComputer('coparent')];
  const photo = `/data/archive/carried/${'a'.repeat(40)}-1900000.jpg`;
  let now = START;
  const change = ({ page }: Computer, fields: Op) => {
    page.use((now += 1000));
    const item = page.state.lists.recipes.items.find(({ id }) => id === 'ri-1')!;
    page.outbox.emitListOp({
      domain: 'recipes',
      op: 'item',
      item: page.change.stamp(Object.assign(item, fields)),
    });
  };
  const settle = async () => {
    for (const [own, other] of [
      [hers, his],
      [his, hers],
      [hers, his],
    ] as const)
      await pass(own, other, (now += 1000));
  };
  hers.page.use(now);
  hers.page.state.lists.recipes.items.push({ id: 'ri-1', listId: 'rl-1', text: 'Soup', photo } as never);
  for (const method of ['Stir', 'Stir well', 'Stir gently']) change(hers, { method });
  await settle();
  const sent = hers.outbox.slice(0, 3).map(({ item }) => (item as Op).photo);
  expect(sent).toEqual(['1', '1', photo]);
  change(his, { ingredients: 'Carrots' });
  change(hers, { method: 'Stir all day' });
  await settle();
  for (const { page } of [hers, his])
    expect(page.state.lists.recipes.items.find(({ id }) => id === 'ri-1')).toMatchObject({
      photo,
      text: 'Soup',
      method: 'Stir all day',
    });
});
