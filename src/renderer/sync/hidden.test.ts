// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { randomFrom } from '../../../tools/sample-photos';
import { openPage, type Op, type Page } from './fake-family';

/** More by hand, as in `histories.test.ts`. */
const HISTORIES = Number(process.env['KH_HISTORIES'] ?? 200);
const FIRST = Number(process.env['KH_SEED'] ?? 1);
const STEPS = 40;
const START = Date.UTC(2026, 4, 20, 10);

/** What a parent does, with a word of its own in it. */
type Deed = (word: string) => unknown;
type Parent = Awaited<ReturnType<typeof openParent>>;

async function openParent(role: 'admin' | 'coparent', skew: number) {
  const page = await openPage(role, skew);
  const [folders, pushSet, notes, shopping, letters] = await Promise.all([
    import('../sharing/folders'),
    import('../sharing/push-set'),
    import('../lists/notes'),
    import('../lists/shopping'),
    import('../letters/store'),
  ]);
  return { page, folders, pushSet, notes, shopping, letters, waiting: [] as Op[] };
}

let parents: [hers: Parent, his: Parent];
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  document.body.innerHTML = '<i id="toast"></i>';
  parents = [await openParent('admin', 90_000), await openParent('coparent', 0)];
  return () => void vi.useRealTimers();
}, 60_000);

test('nothing leaves a computer while it is private, and once it is shared both parents have the same', async () => {
  for (let seed = FIRST; seed < FIRST + HISTORIES; seed++) {
    const random = randomFrom(seed);
    const upTo = (limit: number) => Math.floor(random() * limit);
    vi.spyOn(Math, 'random').mockImplementation(randomFrom(seed + 0.5));
    const pace = random();
    let now = START;

    const send = (from: Parent): void => {
      const ops = from.page.leaving();
      const told = JSON.stringify(ops);
      const leaked = privateWords(from).filter((word) => told.includes(word));
      expect(leaked, `private words, history ${seed}`).toEqual([]);
      for (const each of parents) if (each !== from) each.waiting.push(...ops);
    };
    const deliver = async ({ page, waiting }: Parent, isGoingOn: () => boolean): Promise<void> => {
      while (waiting.length && isGoingOn()) {
        const [op] = waiting.splice(upTo(waiting.length), 1);
        page.use(now);
        await page.take(op!);
        if (random() < 0.1) waiting.push(op!);
      }
    };

    for (const each of parents) {
      each.page.begin();
      each.waiting.length = 0;
    }
    for (let step = 0; step < STEPS; step++) {
      now += 1 + upTo(random() < 0.2 ? 60_000 : 3_000);
      const parent = parents[upTo(5) < 3 ? 0 : 1]!;
      parent.page.use(now);
      const areas = deedsOf(parent, upTo);
      const deeds = areas[seed % areas.length]!;
      await deeds[upTo(deeds.length)]!(`w${seed}x${step}x`);
      if (random() < 0.6) send(parent);
      for (const each of parents) await deliver(each, () => random() < pace);
    }
    for (const each of parents) {
      each.page.use((now += 1000));
      await shareAll(each);
    }
    for (let round = 0; round < 5; round++) {
      for (const each of parents) {
        each.page.use((now += 1000));
        send(each);
      }
      for (const each of parents) await deliver(each, () => true);
    }
    const [hers, his] = parents.map(({ page }) => seen(page));
    expect(his, `his computer, history ${seed}`).toEqual(hers);
  }
}, 600_000);

function deedsOf(
  { page, folders, notes, shopping, letters }: Parent,
  upTo: (limit: number) => number,
): Deed[][] {
  const { state, role, moments, records, calendar, filing, onceShared, outbox } = page;
  const recent = <T>(list: readonly T[]): T | undefined => list.slice(-2)[upTo(Math.min(2, list.length))];
  const folder = recent((state.config.folders ?? []).filter(({ isSystem }) => !isSystem));
  const moment = recent(state.events);
  const note = recent(state.lists.notes.items);
  const cat = recent(state.lists.shopping.cats);
  const letter = recent(Object.values(state.lettersCards.items));
  const date = recent(state.calendar.events);
  return [
    [
      async (word) => {
        const made = await page.folders.createCustomFolder(word);
        if (made && role === 'admin')
          await page.folders.setFolderVisibility(made.id, { visibility: 'family' });
      },
      (word) => moments.addEvent({ text: word, folderId: folder?.id ?? null }),
      (word) => moment && moments.updateEventText(moment.id, word),
      async () => {
        const folderId = [folder?.id, folder?.id, 'gallery'][upTo(3)] ?? null;
        if (!moment || folderId === moment.folderId) return;
        await filing.fileMomentToFolder(moment, folderId, { received: false });
        if (role === 'coparent' && folders._folderIsAdminOnly(folderId))
          onceShared.tellOfMoment(moment, 'event-folder');
        else outbox.emitSyncOp({ kind: 'event-folder', eventId: moment.id, folderId });
      },
      () => {
        const visibility = folder && folders.isKeptToAdmin(folder.id) ? 'family' : 'custom';
        return folder && role === 'admin' && page.folders.setFolderVisibility(folder.id, { visibility });
      },
    ],
    [
      (word) => notes.writeNote(word),
      (word) => note && notes.editNote(note.id, word),
      () => note && notes.toggleNoteScope(note.id),
      () => note && notes.deleteNote(note.id),
    ],
    [
      (word) => letters.addLettersItem({ text: word }),
      (word) => letter && letters.changeLettersItem(letter, { text: word }),
      () => letter && letters.lcToggleItemScope(letter.id),
    ],
    [
      (word) =>
        moments.addEvent({ type: 'health-record', folderId: 'health', scope: 'private', title: word }),
      (word) => moment && records.changeRecord(moment, { title: word }),
      (word) => moment && records.changeRecord(moment, { severity: word }),
      () =>
        moment && records.changeRecord(moment, { scope: moment.scope === 'shared' ? 'private' : 'shared' }),
    ],
    [
      (word) => calendar.addCalendarEvent({ id: `e ${state.calendar.events.length} ${role}`, title: word }),
      (word) => date && calendar.changeCalEvent(date.id, () => ({ title: word })),
      () =>
        date &&
        calendar.changeCalEvent(date.id, ({ scope }) => ({
          scope: scope === 'private' ? 'shared' : 'private',
        })),
    ],
    // What he puts on a list that she keeps to herself by then stays with him: here only she writes.
    [
      (word) => {
        const container = { id: `sc-${Date.now()}`, name: word, scope: 'shared' as const };
        if (role !== 'admin') return;
        state.lists.shopping.cats.push(container);
        outbox.emitListOp({ domain: 'shopping', op: 'container', container });
      },
      (word) => {
        if (!cat || role !== 'admin') return;
        const item = { id: `sh-${Date.now()}`, catId: cat.id, text: word };
        state.lists.shopping.items.push(item);
        outbox.emitListOp({ domain: 'shopping', op: 'item', item });
      },
      () => cat && role === 'admin' && shopping.toggleShopCatScope(cat.id),
      () => cat && role === 'admin' && upTo(3) === 0 && shopping.removeShopCat(cat.id),
    ],
  ];
}

async function shareAll({ page, folders, notes, shopping, letters }: Parent): Promise<void> {
  const { state, role } = page;
  const isPrivate = ({ scope }: { scope?: string | undefined }) => scope === 'private';
  for (const { id } of state.config.folders ?? [])
    if (role === 'admin' && folders.isKeptToAdmin(id))
      await page.folders.setFolderVisibility(id, { visibility: 'family' });
  for (const { id } of state.lists.notes.items.filter(isPrivate)) await notes.toggleNoteScope(id);
  for (const { id } of state.lists.shopping.cats.filter(isPrivate)) await shopping.toggleShopCatScope(id);
  for (const { id } of Object.values(state.lettersCards.items).filter(isPrivate))
    await letters.lcToggleItemScope(id);
  for (const record of state.events.filter(isPrivate)) page.records.changeRecord(record, { scope: 'shared' });
  for (const { id } of state.calendar.events.filter(isPrivate))
    await page.calendar.changeCalEvent(id, () => ({ scope: 'shared' }));
}

/** The words of what the other parent may not see now. */
function privateWords({ page, pushSet }: Parent): string[] {
  const { events, lists, lettersCards, calendar } = page.state;
  const isHidden = (item: Op, domain: string) =>
    page.outbox._opIsPrivate({ domain, op: 'item', item } as never);
  const hidden: Op[] = [
    ...events.filter((moment) => !pushSet.mayLeave(moment, 'both parents')),
    ...lists.notes.items.filter((item) => isHidden(item, 'notes')),
    ...lists.shopping.items.filter((item) => isHidden(item, 'shopping')),
    ...Object.values(lettersCards.items).filter((item) => isHidden(item, 'letters')),
    ...calendar.events.filter((event) => !pushSet.isSharedEvent(event)),
  ];
  return hidden.flatMap(({ text, title }) => text ?? title ?? []);
}

function seen({ state }: Page): Op {
  const { config, events, lists, lettersCards, calendar } = state;
  const by = (records: readonly object[], ...fields: string[]) =>
    Object.fromEntries(
      (records as Op[]).map((record) => [
        record['id'],
        fields.map((field) => record[field] || '').join(' | '),
      ]),
    );
  return {
    folders: by(
      (config.folders ?? []).filter(({ isSystem }) => !isSystem),
      'name',
    ),
    moments: by(events, 'text', 'title', 'severity', 'folderId'),
    notes: by(lists.notes.items, 'text'),
    shopping: [by(lists.shopping.cats, 'name'), by(lists.shopping.items, 'text')],
    letters: by(Object.values(lettersCards.items), 'text'),
    dates: by(calendar.events, 'title'),
  };
}
