// @vitest-environment happy-dom
import { cpSync, mkdirSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { CARRIED, carriedChannels } from '../../../host/archive/carried';
import { _packForSync } from '../../../host/sync/packing';
import type { NoteItem, Role } from '../../../shared/document';
import { isCarried } from '../../../shared/document/carried';
import { eachFile, FILES } from '../../../shared/document/files';
import type { Deed, Draw } from './fake-deeds';
import type { openPage, Op, Page } from './fake-family';
import { FIRST, HISTORIES, live, START, STEPS } from './fake-life';

/** Few enough to be given to several records, and two of the same length. */
const PICTURES = [1500, 1500, 1600, 2000].map(
  (bytes, i) => `data:image/jpeg;base64,${Buffer.alloc(bytes, i + 1).toString('base64')}`,
);

/** Until when it gives nothing. */
let busyDisk: Promise<unknown> | undefined;

beforeEach(() => {
  vi.useFakeTimers({ toFake: ['Date'] });
  return () => void vi.useRealTimers();
});

/** What is done about pictures, in the areas of the other deeds. */
function picturesOn(page: Page, upTo: Draw): Deed[][] {
  const { state, recipes, letters, outbox, contacts } = page;
  const pick = <T>(list: readonly T[]): T | undefined => list.slice(-2)[upTo(Math.min(2, list.length))];
  const photo = PICTURES[upTo(PICTURES.length + 1)] ?? '';
  const id = `${upTo(1e9)}`;
  const recipe = pick(state.lists.recipes.items);
  const note = pick(state.lists.notes.items);
  const person = pick(state.people.filter((each) => each.id.startsWith('p ')));
  const letter = pick(Object.values(state.lettersCards.items));
  const put = (item: NoteItem) => {
    if (!state.lists.notes.items.includes(item)) state.lists.notes.items.push(item);
    outbox.emitListOp({ domain: 'notes', op: 'item', item: page.change.stamp(item) });
  };
  const ofLists: Deed[] = [
    () => recipes.addRecipe({ id: `ri-${id}`, text: id, photo, listId: recipes.folderForRecipe().id }),
    () => recipe && recipes.changeRecipe(recipe.id, { photo }),
    () => recipe && recipes.changeRecipe(recipe.id, { text: id }),
    () => put({ id: `n-${id}`, text: id, photo }),
    () => note && put(Object.assign(note, { photo })),
  ];
  const ofFamily: Deed[] = [
    () => person && contacts.emitPersonUpsert(Object.assign(person, { photo })),
    () => person && contacts.emitPersonUpsert(Object.assign(person, { mobile: id })),
  ];
  const ofLetters: Deed[] = [
    () => letters.addLettersItem({ text: id, photo } as never, undefined, `lc-letter-${id}`),
    async () => {
      // The form gives back what it was opened with.
      const isSame = !letter || (await page.carried.carriedIn(String(letter.photo ?? ''))) === photo;
      if (!isSame) await letters.changeLettersItem(letter, { photo } as never);
    },
  ];
  return [ofFamily, ofFamily, ofLists, ofLists, ofLetters];
}

interface Computer extends Page {
  /** Where they lie, and where a backup has them. */
  pictures: string;
  backup: string;
}

async function computer(open: typeof openPage, role: Role, isNaming: boolean): Promise<Computer> {
  const dataDir = mkdtempSync(join(tmpdir(), 'kh-carried-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const pictures = join(dataDir, CARRIED);
  mkdirSync(pictures, { recursive: true });
  const channels = carriedChannels({ dataDir });
  const page = await open(role, role === 'admin' ? 90_000 : 0, {
    ...(channels as object),
    async 'carried:read'(paths) {
      await busyDisk;
      return channels['carried:read'](paths);
    },
    // Whatever the page lets go of is gone.
    'media:purge-deleted'({ paths }) {
      for (const path of paths) rmSync(path, { force: true });
      return { ok: true, removed: [...paths], kept: [] };
    },
  });
  const setApart = () => (isNaming ? page.carried.settleAll() : undefined);
  return {
    ...page,
    pictures,
    backup: join(dataDir, 'backup'),
    async judgeWaiting() {
      await setApart();
      await Promise.all([page.judgeWaiting(), page.looseFiles.letGoOfUnnamed()]);
    },
    leaving() {
      const ops = _packForSync(page.leaving(), dataDir) as Op[];
      page.outbox.outboxTaken(page.state.listOps);
      return ops;
    },
    fullCopy: async () => _packForSync(await page.fullCopy(), dataDir) as Op[],
    async take(op) {
      expect(JSON.stringify(op)).not.toContain(CARRIED);
      await page.take(op);
      await setApart();
    },
  };
}

/** The records with their pictures in them. */
function seenOn({ state }: Page): Op {
  const { lists, lettersCards, people } = structuredClone({ ...state });
  for (const [key, record] of Object.entries({ lists, lettersCards, people }))
    eachFile(FILES.stored[key as 'lists'], record, (path) =>
      isCarried(path) ? `data:image/jpeg;base64,${readFileSync(path, 'base64')}` : undefined,
    );
  // For an address that it doesn't know each device makes a contact of its own.
  const known = people.filter(({ id }) => id.startsWith('p '));
  // By its number, or a difference would be as long as they are.
  return JSON.parse(JSON.stringify({ lists, lettersCards, known }), (_, value) => {
    const number = PICTURES.indexOf(value as string);
    return number < 0 ? value : `picture ${number}`;
  }) as Op;
}

/** His and hers. */
async function family(isNaming: boolean): Promise<Computer[]> {
  vi.resetModules();
  // Each family's ids begin with the same numbers.
  const { openPage: open } = await import('./fake-family');
  return [await computer(open, 'admin', isNaming), await computer(open, 'coparent', isNaming)];
}

test('records that name their pictures end on all devices as if these stood in them', async () => {
  const [holding, naming] = [await family(false), await family(true)];
  let pictures = 0;
  for (let seed = FIRST; seed < FIRST + HISTORIES / 3; seed++) {
    const ends = [];
    for (const pages of [holding, naming]) {
      const [hers, his] = pages as [Computer, Computer];
      const isAway = seed % 3 === 0;
      let backup = {};
      const end = (page: Page) => {
        if (page !== hers) return;
        backup = structuredClone({ ...page.state });
        cpSync(hers.pictures, hers.backup, { recursive: true });
      };
      await live(seed, pages, { more: picturesOn, end, ...(isAway && { offFrom: STEPS / 2 }) });
      if (isAway) for (const op of await hers.fullCopy()) await his.take(op);
      // Out of a backup, with what the phones have.
      if (seed % 3 === 1) {
        const copy = await hers.phonesCopy();
        cpSync(hers.backup, hers.pictures, { recursive: true });
        await hers.restore(backup, copy);
      }
      ends.push(pages.map(seenOn));
    }
    expect(ends[1], `history ${seed}`).toEqual(ends[0]);
    pictures += JSON.stringify(ends[1]).split('picture ').length - 1;
  }
  expect(pictures).toBeGreaterThan(HISTORIES);
}, 600_000);

test('the new photo of a letter that was hidden here is there once it is shown again', async () => {
  const [hers, his] = (await family(true)) as [Computer, Computer];
  let now = START;
  const on = (page: Computer) => page.use((now += 200_000));
  const tell = async (from: Computer, to: Computer) => {
    on(from);
    const ops = from.leaving();
    on(to);
    for (const op of ops) await to.take(op);
  };
  for (const page of [hers, his]) {
    on(page);
    page.begin();
  }
  on(hers);
  await hers.letters.addLettersItem({ text: 'Dear Ava', photo: PICTURES[2]! }, undefined, 'lc-1');
  await tell(hers, his);
  on(hers);
  await hers.letters.lcToggleItemScope('lc-1');
  on(his);
  await his.letters.changeLettersItem(his.state.lettersCards.items['lc-1']!, { photo: PICTURES[3]! });
  await tell(his, hers);
  on(hers);
  await hers.letters.lcToggleItemScope('lc-1');
  // Files that nothing names are cleared away meanwhile.
  busyDisk = new Promise((resolve) => setTimeout(resolve, 100));
  await hers.judgeWaiting();
  const { photo } = hers.state.lettersCards.items['lc-1']!;
  expect(await hers.carried.carriedIn(String(photo))).toBe(PICTURES[3]);
});

test('on a computer that keeps the archive a recipe has its new photo, whatever a phone says of the recipe', async () => {
  vi.resetModules();
  const { openPage: open } = await import('./fake-family');
  const archive = await computer(open, 'admin', true);
  const { state, recipes, othersHave, carried } = archive;
  archive.use(START);
  archive.begin();
  state.config.archiveMachine = true;
  othersHave.lookAtRecords();
  const tell = (id: string, text: string, at: number) => {
    const item = { id, text, photo: PICTURES[3], updatedAt: START + at };
    return archive.take({ kind: 'list-op', domain: 'recipes', op: 'item', id: text, ts: START + at, item });
  };
  await tell('soup', 'Soup', 1);
  await tell('cake', 'Cake', 1);
  archive.use(START + 1000);
  recipes.changeRecipe('cake', { ingredients: 'Flour' });
  expect(Object.keys(state.config._othersHave!['cake']!)).not.toContain('photo');

  // As after a start.
  othersHave.lookAtRecords(true);
  recipes.changeRecipe('soup', { photo: PICTURES[2]! });
  await carried.settleAll();
  archive.use(START + 9000);
  await tell('soup', 'Hot soup', 5000);
  const { text, photo } = recipes.recipeById('soup')!;
  expect([text, await carried.carriedIn(String(photo))]).toEqual(['Hot soup', PICTURES[2]]);
});
