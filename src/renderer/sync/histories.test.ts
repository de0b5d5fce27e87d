// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import { randomFrom } from '../../../tools/sample-photos';
import { CHILD_FIELDS, SHARED_LISTS } from '../../shared/ops-reducer/shared-records';
import { deedsOfPhone, deedsOn, LISTS, type Draw } from './fake-deeds';
import { openPage, phoneThatHeard, stampOf, type Op, type Page } from './fake-family';

/** More by hand: `KH_HISTORIES=5000 npx vitest run src/renderer/sync/histories.test.ts`; `KH_SEED` begins elsewhere. */
const HISTORIES = Number(process.env['KH_HISTORIES'] ?? 300);
const FIRST = Number(process.env['KH_SEED'] ?? 1);
const STEPS = 60;
const START = Date.UTC(2026, 4, 20, 10);

let pages: Page[];
beforeEach(async () => {
  vi.useFakeTimers({ toFake: ['Date'] });
  pages = [await openPage('admin', 90_000), await openPage('coparent', 0)];
  return () => void vi.useRealTimers();
}, 60_000);

test('two computers and a phone end with the same, whatever was changed where and arrived when', async () => {
  for (let seed = FIRST; seed < FIRST + HISTORIES; seed++) {
    const heard = await live(seed, pages);
    const [hers, his, phones] = [...pages.map(({ state }) => state as Op), phoneThatHeard(heard)].map(seen);
    // Only his own computer knows then whose change is whose.
    if (isTied(heard.filter(({ from }) => from !== 'admin'))) continue;
    expect(his, `his computer, history ${seed}`).toEqual(hers);
    if (isTied(heard)) continue;
    expect(phones, `the phone, history ${seed}`).toEqual({ ...hers, ofComputers: phones!['ofComputers'] });
  }
}, 600_000);

test('a computer that was away has all of it again after one full copy', async () => {
  const [hers, his] = pages as [Page, Page];
  for (let seed = FIRST; seed < FIRST + HISTORIES / 3; seed++) {
    await live(seed, pages, STEPS / 2);
    for (const op of await hers.fullCopy()) await his.take(op);
    // What he changed since she deleted it goes to her again.
    for (const op of his.leaving()) await hers.take(op);
    const [there, here] = [hers, his].map(({ state }) => seen(state as Op));
    expect(here, `history ${seed}`).toEqual(there);
  }
}, 600_000);

test('a computer that a backup was put back on has all that was done since, after one full copy', async () => {
  const [hers, his] = pages as [Page, Page];
  for (let seed = FIRST; seed < FIRST + HISTORIES / 3; seed++) {
    await live(seed, pages, Infinity, STEPS / 2);
    const upTo = drawFrom(seed + 0.25);
    let now = START + 3_600_000;
    const act = async (page: Page, step: number): Promise<void> => {
      page.use((now += 5000));
      const areas = deedsOn(page, `${seed}.since ${step}`, upTo);
      const deeds = areas[seed % areas.length]!;
      await deeds[upTo(deeds.length)]!();
    };
    const tell = async (from: Page, to: Page, ops = from.leaving()): Promise<void> => {
      to.use(now);
      for (const op of ops) await to.take(op);
      from.use(now);
    };
    hers.state.config._toldPhonesAt = now + 90_000;
    const backup = structuredClone({ ...hers.state });
    for (let step = 0; step < STEPS / 2; step++) {
      await act(pages[upTo(2)]!, step);
      for (const [from, to] of [pages, pages.toReversed(), pages] as [Page, Page][]) {
        from.use(now);
        await tell(from, to);
      }
    }
    hers.use(now);
    const onPhones = await hers.phonesCopy();
    // Hers is gone, and he goes on.
    for (let step = 0; step < 5; step++) await act(his, STEPS + step);
    his.leaving();
    const copy = await his.fullCopy();
    hers.use(now);
    await hers.restore(backup, onPhones);
    await tell(his, hers, copy);
    hers.use(now);
    await tell(hers, his);
    // Phones aren't told whose a moment or a folder is, so that his deletion counts for nothing.
    const { deletedMoments, deletedFolders } = his.state.config;
    const isLeft = ({ id }: { id: string }) => !Object.hasOwn({ ...deletedMoments, ...deletedFolders }, id);
    hers.state.events = hers.state.events.filter(isLeft);
    hers.state.config.folders = hers.state.config.folders!.filter(isLeft);
    const [here, there] = [hers, his].map(({ state }) => {
      const { moments, ...all } = seen(state as Op);
      // Phones show a health record as what it is, wherever it was filed.
      return { ...all, moments: Object.entries(moments).filter(([id]) => !/^hp? /.test(id)) };
    });
    expect(here, `history ${seed}`).toEqual(there);
  }
}, 600_000);

/** Answers all that was sent. The last of the computers may be off from some step on. */
async function live(seed: number, all: readonly Page[], offFrom = Infinity, steps = STEPS): Promise<Op[]> {
  let pages = all;
  const random = randomFrom(seed);
  const upTo = (limit: number) => Math.floor(random() * limit);
  vi.spyOn(Math, 'random').mockImplementation(randomFrom(seed + 0.5));
  const heard: Op[] = [];
  const waiting = new Map(pages.map((page) => [page, [] as Op[]]));
  const pace = random();
  let now = START;

  const send = (ops: Op[], from?: Page): void => {
    heard.push(...ops.map((op) => ({ ...op, from: from?.role })));
    for (const page of pages) if (page !== from) waiting.get(page)!.push(...ops);
  };
  const deliver = async (page: Page, isGoingOn: () => boolean): Promise<void> => {
    const ops = waiting.get(page)!;
    while (ops.length && isGoingOn()) {
      const [op] = ops.splice(upTo(ops.length), 1);
      page.use(now);
      await page.take(op!);
      if (random() < 0.1) ops.push(op!);
    }
  };
  const act = async (page: Page, name: string): Promise<void> => {
    page.use(now);
    const areas = deedsOn(page, name, upTo);
    // Most of a history is about one thing, so that both change the same.
    const deeds = areas[random() < 0.7 ? seed % areas.length : upTo(areas.length)]!;
    await deeds[upTo(deeds.length)]!();
    if (random() < 0.6) send(page.leaving(), page);
  };
  const actOnPhone = (step: number): void => {
    const ts = Math.max(now, ...heard.map(stampOf)) + 1 + upTo(99);
    const deeds = deedsOfPhone(phoneThatHeard(heard), `${seed}.${step}`, ts, upTo);
    const op = deeds[upTo(deeds.length)]!() as Op | undefined;
    if (op) send([{ id: `phone ${step}`, ...(op.kind && { ts }), ...op, _role: 'admin' }]);
  };

  for (const page of pages) page.begin();
  for (let step = 0; step < steps; step++) {
    if (step === offFrom) {
      send(pages.at(-1)!.leaving(), pages.at(-1));
      pages = pages.slice(0, -1);
    }
    now += 1 + upTo(random() < 0.2 ? 60_000 : 3_000);
    if (upTo(5)) await act(pages[upTo(pages.length)]!, `${seed}.${step}`);
    else actOnPhone(step);
    for (const page of pages) await deliver(page, () => random() < pace);
  }
  // What arrives can be answered, as for a list that was changed here later than it was deleted there.
  for (let round = 0; round < 5; round++) {
    for (const page of pages) {
      page.use((now += 1000));
      send(page.leaving(), page);
    }
    for (const page of pages) await deliver(page, () => true);
  }
  return heard;
}

function drawFrom(seed: number): Draw {
  const random = randomFrom(seed);
  return (limit) => Math.floor(random() * limit);
}

/** Of two changes to one thing in the same millisecond a phone keeps the one that arrives last. */
function isTied(heard: readonly Op[]): boolean {
  const senders = new Map<string, unknown>();
  return heard.some((op) => {
    const record =
      op['item'] ?? op['container'] ?? op['folder'] ?? op['rule'] ?? op['person'] ?? op['child'] ?? op;
    const { eventId, itemId, containerId, folderId, email, id } = record;
    const at = op['person']?.updatedAt ?? stampOf(op);
    const change = `${at} ${eventId ?? itemId ?? containerId ?? folderId ?? email ?? id}`;
    if (!senders.has(change)) senders.set(change, op['from']);
    return at > 0 && senders.get(change) !== op['from'];
  });
}

/** What the family sees of a document. */
function seen(document: Op): Op {
  const { config, events, family, people, lists = {}, lettersCards = {}, memory = {}, calendar } = document;
  const folders: Op[] = (config.folders ?? []).filter(({ isSystem }: Op) => !isSystem);
  const homes = new Set([...folders.map(({ id }) => id), 'health', 'gallery', 'letters', 'timeline']);
  const by = (records: Op[], ...fields: string[]) =>
    Object.fromEntries(
      records
        .toSorted((a, b) => (a.id < b.id ? -1 : 1))
        .map((record) => [record.id, fields.map((field) => record[field] || null).join(' | ')]),
    );
  const ofLists = LISTS.map((domain) => {
    const { lists: containers, cats, items = [] } = lists[domain] ?? {};
    const named: Op[] = containers ?? cats ?? [];
    const isThere = ({ listId, catId }: Op) =>
      !SHARED_LISTS[domain].containers || named.some(({ id }) => id === (listId ?? catId));
    return [by(named, 'name'), by(items.filter(isThere), 'text', 'done')];
  });
  const records = events.filter(({ type }: Op) => type === 'health-record');
  const cards: Op[] = Object.values(lettersCards.items ?? {});
  return {
    // Phones make no cards of moments, and get a health record of a computer's once.
    ofComputers: [
      by(records, 'title', 'severity'),
      by(
        cards.filter(({ id }) => !/^lc-(letter-|h)/.test(id)),
        'text',
      ),
    ],
    moments: by(
      events.map((each: Op) => ({ ...each, home: homes.has(each.folderId) && each.folderId })),
      'text',
      'newsletterExclude',
      'newsletterPublished',
      'home',
      'kidId',
      'type',
    ),
    folders: by(folders, 'name', 'icon'),
    visible: folders
      .filter(({ id }) => config.folderVisibility?.[id]?.visibility !== 'family')
      .map(({ id }) => id),
    names: [
      config.parentNames?.admin || '',
      config.parentNames?.coparent || '',
      config.familyName,
      config.holidayRegion,
    ],
    healthShare: config.healthShare,
    mail: mailIn(config.emailTriage ?? {}),
    family: by(family, ...CHILD_FIELDS),
    people: by(
      // For an address that it doesn't know each device makes a contact of its own.
      people.filter(({ id }: Op) => id.startsWith('p ')),
      'name',
      'mobile',
      'canReceive',
    ),
    lists: ofLists,
    letters: [
      by(
        cards.filter(({ id }) => id.startsWith('lc-letter-')),
        'text',
      ),
      by(Object.values(lettersCards.folders ?? {}), 'name'),
    ],
    rules: by(
      Object.values(memory.senderRules ?? {}).map((rule: any) => ({ id: rule.email, ...rule })),
      'folderName',
    ),
    calendar: by(calendar.events ?? [], 'title'),
  };
}

function mailIn(triage: Op): Op {
  const mail = Object.entries(triage).map(([id, { f, d, r = {} }]) => [
    id,
    [f?.n, !!d, !!r.admin, !!r.coparent],
  ]);
  return Object.fromEntries(mail);
}
