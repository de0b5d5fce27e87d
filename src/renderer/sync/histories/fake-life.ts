// Random histories of a family: what its computers and her phone do, when each hears of it, and what all of them end with.

import { vi } from 'vitest';
import { randomFrom } from '../../../../tools/sample-photos';
import type { Role } from '../../../shared/document';
import { CHILD_FIELDS, SHARED_LISTS } from '../../../shared/ops-reducer/shared-records';
import { AREAS, deedsOn, LISTS, type Deed, type Draw } from './fake-deeds';
import { phoneThatHeard, stampOf, type Op, type Page } from './fake-family';
import { deedsOfPhone } from './fake-phone';
import { DAY, type Relay } from './fake-relay';
import type { Witness } from './fake-words';

/** More by hand: `KH_HISTORIES=5000 npx vitest run src/renderer/sync/histories.test.ts`; `KH_SEED` begins elsewhere. */
export const HISTORIES = Number(process.env['KH_HISTORIES'] ?? 300);
export const FIRST = Number(process.env['KH_SEED'] ?? 1);
export const STEPS = 60;
export const START = Date.UTC(2026, 4, 20, 10);

/** Parents do nothing in the same millisecond, also where their clocks are a little apart. */
const APART = 100;

/** What differs though two tell the same. */
const SAID_ANYWAY = new Set(['from', 'isCopy', 'owner', '_role', '_at', '_sentAt', 'again', 'writtenAt']);

export interface Life {
  steps?: number;
  /** The last of the computers is off from this step on. */
  offFrom?: number;
  /** What is done beside the deeds of every day. */
  more?: (page: Page, upTo: Draw) => Deed[][];
  /** Sees what each deed changes. */
  witness?: Witness;
  /** Sees what leaves a computer. */
  sent?: (page: Page, ops: readonly Op[]) => void;
  /** Before all that is on its way arrives. */
  end?: (page: Page) => unknown;
  rest?: Rest;
}

/** For a third of the steps one computer is off, and the others are in use every day. */
export interface Rest {
  relay: Relay;
  /** Its place among all. */
  who: number;
  days: number;
  /** Nothing is done once it is back. */
  isLast?: boolean;
  /** Whose computers send it a copy, where not all do. */
  filledBy?: Role;
}

/** Answers all that was sent. */
export async function live(seed: number, all: readonly Page[], life: Life = {}): Promise<Op[]> {
  const { steps = STEPS, offFrom = Infinity, more, witness, sent, end, rest } = life;
  let pages = all;
  const random = randomFrom(seed);
  const upTo = (limit: number) => Math.floor(random() * limit);
  vi.spyOn(Math, 'random').mockImplementation(randomFrom(seed + 0.5));
  const heard: Op[] = [];
  const waiting = new Map(pages.map((page) => [page, [] as Op[]]));
  const pace = random();
  let now = START;

  const send = (ops: Op[], from?: Page, isCopy = false): void => {
    heard.push(...ops.map((op) => ({ ...op, from: from && all.indexOf(from), ...(isCopy && { isCopy }) })));
    if (from) sent?.(from, ops);
    for (const page of all) if (page !== from) waiting.get(page)!.push(...ops);
  };
  const push = async (page: Page): Promise<void> => {
    await page.judgeWaiting();
    send(page.leaving(), page);
  };
  const deliver = async (page: Page, isGoingOn: () => boolean): Promise<void> => {
    const ops = waiting.get(page)!;
    while (ops.length && isGoingOn()) {
      const [op] = ops.splice(upTo(ops.length), 1);
      page.use((now += APART));
      await page.take(op!);
      if (rest) await settled();
      if (random() < 0.1) ops.push(op!);
    }
    await page.clearAway();
    page.sync._sync.relay.lastPull = new Date().toISOString();
  };
  /** Most of a history is about one thing, so that all change the same. */
  const pick = (areas: readonly Deed[][]): Deed | undefined => {
    const deeds = areas[random() < 0.7 ? seed % AREAS : upTo(areas.length)]!;
    return deeds[upTo(deeds.length)];
  };
  const act = async (page: Page, name: string): Promise<void> => {
    page.use(now);
    const areas = more && !upTo(4) ? more(page, upTo) : deedsOn(page, name, upTo);
    witness?.before(page);
    await pick(areas)?.();
    witness?.after(page);
    if (rest) await settled();
    if (random() < 0.6) await push(page);
  };
  const actOnPhone = (step: number): void => {
    const ts = Math.max(now, ...heard.map(stampOf)) + 1 + upTo(99);
    const name = `${seed}.${step}`;
    const deeds = deedsOfPhone(phoneThatHeard(heard), name, ts, upTo);
    const op = pick(deeds)!() as Op | undefined;
    // The relay brings a record before what a phone makes of it.
    const isOnItsWay = ({ kind, id }: Op) => !kind && id === op?.['id'];
    if (!op || (op['kind'] === 'health-op' && [...waiting.values()].flat().some(isOnItsWay))) return;
    const told = { id: `phone ${step}`, ...(op.kind && { ts }), ...op, _role: 'admin' };
    witness?.ofPhone(told, name);
    send([told]);
  };

  // What arrives can be answered, as for a list that was changed here later than it was deleted there.
  const tellAll = async (): Promise<void> => {
    for (;;) {
      const told = heard.length;
      for (const page of pages) {
        page.use((now += 1000));
        await push(page);
      }
      if (heard.length === told && pages.every((page) => !waiting.get(page)!.length)) return;
      for (const page of pages) await deliver(page, () => true);
    }
  };
  const lookAround = async (): Promise<void> => {
    for (const page of pages) {
      page.use((now += 1000));
      await page.lookAround();
    }
  };
  const restAt = async (step: number, { relay, who, days }: Rest): Promise<void> => {
    const third = Math.floor(steps / 3);
    const page = all[who]!;
    if (step === third) {
      await push(page);
      await lookAround();
      pages = all.filter((each) => each !== page);
    }
    if (step >= third && step < 2 * third && step % 5 === 0) {
      await tellAll();
      now += (days / (third / 5)) * DAY;
      await lookAround();
      // Long ago something else was done.
      for (const { state } of pages) state.listOps = [];
    }
    if (step !== 2 * third) return;
    await tellAll();
    pages = all;
    if (relay.isBack(who, now)) waiting.set(page, []);
    page.use((now += 1000));
    await push(page);
    await deliver(page, () => true);
    await lookAround();
  };

  if (rest) {
    rest.relay.begin(now);
    rest.relay.deliver = (ops, from) => {
      const { role } = all[from]!;
      if ((rest.filledBy ?? role) !== role) return;
      send(
        ops.map((op) => ({ ...JSON.parse(JSON.stringify(op)), _role: role })),
        all[from],
        true,
      );
    };
  }
  for (const page of pages) page.begin();
  // She has shared two folders and he has one, with a moment in each.
  for (const [i, page] of [0, 0, 1].flatMap((i) => pages[i] ?? []).entries()) {
    page.use((now += APART));
    const name = `${seed}.first${i}`;
    witness?.before(page);
    const folder = (await page.folders.createCustomFolder(name))!;
    if (page.role === 'admin') await page.folders.setFolderVisibility(folder.id, { visibility: 'family' });
    await page.moments.addEvent({ id: name, text: name, folderId: folder.id });
    witness?.after(page);
    await push(page);
  }
  for (const page of pages) await deliver(page, () => true);
  for (let step = 0; step < steps; step++) {
    if (step === offFrom) {
      send(pages.at(-1)!.leaving(), pages.at(-1));
      pages = pages.slice(0, -1);
    }
    if (rest) await restAt(step, rest);
    if (rest?.isLast && step >= 2 * Math.floor(steps / 3)) break;
    now += 3 * APART + upTo(random() < 0.2 ? 60_000 : 3_000);
    if (upTo(5)) await act(pages[upTo(pages.length)]!, `${seed}.${step}`);
    else actOnPhone(step);
    for (const page of pages) await deliver(page, () => random() < pace);
  }
  for (const page of end ? pages : []) {
    page.use((now += 1000));
    witness?.before(page);
    await end!(page);
    witness?.after(page);
  }
  await tellAll();
  return heard;
}

/** What a page does beside its work is done, too. */
const settled = () => new Promise((done) => setImmediate(done));

export function drawFrom(seed: number): Draw {
  const random = randomFrom(seed);
  return (limit) => Math.floor(random() * limit);
}

/** Of two changes to one thing in the same millisecond a phone keeps the one that arrives last. */
export function isTied(heard: readonly Op[]): boolean {
  const changes = new Map<string, { from: unknown; said: string }>();
  return heard.some((op) => {
    if (op['isCopy']) return false;
    const { item, container, folder, rule, person, child } = op;
    // A letter names its folder, too.
    const record = item ? { id: item.id } : (container ?? folder ?? rule ?? person ?? child ?? op);
    const { eventId, itemId, containerId, folderId, email, id } = record;
    const at = person?.updatedAt ?? stampOf(op);
    const change = `${at} ${eventId ?? itemId ?? containerId ?? folderId ?? email ?? id}`;
    const { from } = op;
    const said = JSON.stringify(op, (name, value) =>
      name && !SAID_ANYWAY.has(name) ? value : name ? undefined : { ...value, id: '' },
    );
    const first = changes.get(change) ?? { from, said };
    changes.set(change, first);
    // Two may tell the same.
    return at > 0 && first.from !== from && first.said !== said;
  });
}

/** What the family sees of a document. */
export function seen(document: Op): Op {
  const { config, events, family, people, lists = {}, lettersCards = {}, memory = {}, calendar } = document;
  const folders: Op[] = (config.folders ?? []).filter(({ isSystem }: Op) => !isSystem);
  const homes = new Set([...folders.map(({ id }) => id), 'health', 'gallery', 'letters', 'timeline']);
  const by = (records: Op[], ...fields: string[]) =>
    Object.fromEntries(
      records
        .toSorted((a, b) => (a.id < b.id ? -1 : 1))
        .map((record) => [record.id, fields.map((field) => record[field] || null).join(' | ')]),
    );
  const dates = new Set(calendar.events?.map(({ id }: Op) => id));
  const lacksDate = ({ calEventId }: Op) => !!calEventId && !dates.has(calEventId);
  const ofLists = LISTS.map((domain) => {
    const { lists: containers, cats, items = [] } = lists[domain] ?? {};
    const named: Op[] = containers ?? cats ?? [];
    const isThere = ({ listId, catId }: Op) =>
      !SHARED_LISTS[domain].containers || named.some(({ id }) => id === (listId ?? catId));
    const shown = items.filter(isThere).map((item: Op) => (lacksDate(item) ? { ...item, text: '' } : item));
    return [by(named, 'name'), by(shown, 'text', 'done')];
  });
  const records = events.filter(({ type }: Op) => type === 'health-record');
  const cards: Op[] = Object.values(lettersCards.items ?? {});
  return {
    // Phones make no cards of moments, and get a health record of a computer's once. A date that one of them renames may have been
    // deleted before that is heard of, and its to-do stays as it was.
    ofComputers: [
      by(lists.todo?.items.filter(lacksDate) ?? [], 'text'),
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

/** What is seen of the records with such ids. */
export function only(isWanted: (id: string) => boolean, all: Op): Op {
  const isMap = (value: unknown): value is Op => typeof value === 'object' && value !== null;
  if (Array.isArray(all)) return all.map((each: unknown) => (isMap(each) ? only(isWanted, each) : each));
  const kept = Object.entries(all).filter(([id]) => isWanted(id));
  return Object.fromEntries(kept.map(([id, each]) => [id, isMap(each) ? only(isWanted, each) : each]));
}

function mailIn(triage: Op): Op {
  const mail = Object.entries(triage).map(([id, { f, d, r = {} }]) => [
    id,
    [f?.n, !!d, !!r.admin, !!r.coparent],
  ]);
  return Object.fromEntries(mail);
}
