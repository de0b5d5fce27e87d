// Two computers' pages and a phone, for tests of what they end with. The phone has the shared rules alone and hears of every
// change in the order of its stamps; the pages get each late, out of turn and more than once.

import { vi } from 'vitest';
import { randomFrom } from '../../../../tools/sample-photos';
import { _pushKey } from '../../../shared/push-key';
import type { CalendarEvent, CalendarStore, Role } from '../../../shared/document';
import { eachFile, FILES, filesIn } from '../../../shared/document/files';
import { BUILT_IN_PLACES } from '../../../shared/leaving';
import { applyOp } from '../../../shared/ops-reducer';
import type { Answers } from '../../core/fake-bridge';

export type Op = Record<string, any>;
export type Random = (limit: number) => number;

let opened = 0;

async function allOf<M extends object>(modules: M): Promise<{ [name in keyof M]: Awaited<M[name]> }> {
  const loaded = await Promise.all(Object.values(modules));
  return Object.fromEntries(Object.keys(modules).map((name, i) => [name, loaded[i]])) as never;
}

/** A page with its own copy of every module, as in an app of its own. */
export async function openPage(role: Role, skew: number, more: Answers = {}) {
  vi.resetModules();
  // Each begins its ids with a number of its own, and the same one in every run.
  vi.spyOn(Math, 'random').mockImplementation(randomFrom(++opened));
  const modules = await allOf({
    bridge: import('../../core/fake-bridge'),
    core: import('../../core/state'),
    hooks: import('../../core/hooks'),
    outbox: import('../../core/outbox'),
    latest: import('../../sharing/latest'),
    carried: import('../../core/records/carried'),
    door: import('../../sharing/door'),
    pushSet: import('../../sharing/push-set'),
    fold: import('../fold'),
    deletions: import('../effects/deletions'),
    filesLeft: import('../effects/files-left'),
    looseFiles: import('../../core/records/loose-files'),
    mediaFiles: import('../../moments/media-files'),
    arrivals: import('../arrivals'),
    seeds: import('../seed-corpus'),
    ensured: import('../../core/records/ensure-folders'),
    onceShared: import('../../sharing/once-shared'),
    firstLists: import('../../sharing/first-lists'),
    change: import('../../sharing/change'),
    calendar: import('../../calendar/store'),
    folders: import('../../folders/actions'),
    filing: import('../../folders/filing'),
    children: import('../../people/children'),
    contacts: import('../../people/contacts'),
    moments: import('../../moments/store'),
    newsletter: import('../../moments/newsletter'),
    records: import('../../sharing/health-records'),
    othersHave: import('../../sharing/others-have'),
    othersCopy: import('../rules/on-others-copy'),
    staysHere: import('../../sharing/stays-here'),
    rules: import('../../core/family/sender-rules'),
    lacking: import('../../sharing/lacking'),
    phonesNews: import('../returned/phones-news'),
    snapshot: import('../snapshot/build'),
    visibility: import('../../sharing/folders'),
    shopping: import('../../lists/shopping'),
    notes: import('../../lists/notes'),
    notesView: import('../../lists/notes-view'),
    noteWords: import('../../lists/note-words'),
    wishlist: import('../../lists/wishlist'),
    recipes: import('../../recipes/store'),
    letters: import('../../letters/store'),
    lettersFolders: import('../../letters/folders'),
    todoEntry: import('../../lists/todo-entry'),
    todoWords: import('../../lists/todo-words'),
    todo: import('../../lists/todo'),
    sync: import('../../core/sync-state'),
    author: import('../../sharing/author'),
    seeding: import('../returned/seeding'),
  });
  const {
    bridge,
    core,
    hooks,
    latest,
    door,
    fold,
    arrivals,
    seeds,
    ensured,
    onceShared,
    pushSet,
    lacking,
    phonesNews,
    snapshot,
    todoEntry,
  } = modules;
  modules.sync._sync.relay.coParent = role === 'coparent';
  hooks.provide({
    stampChange: latest.stampChange,
    isKeptBeside: modules.othersHave.isKeptBeside,
    calEventRevised: todoEntry.followEntry,
    calEventGoes: todoEntry.tellWhatIsFollowed,
  });
  const { state } = core;
  let disk: CalendarStore = { events: [], deleted: [] };
  let onPhones: Op = {};
  /** As the host keeps the calendar, without its file. */
  const { kinhaven } = bridge.fakeBridge({
    'storage:set': () => true,
    'diag:log-error': () => ({ ok: true }),
    'relay:time': () => Date.now(),
    'photo:thumb': () => ({ ok: false, error: 'none' }),
    'media:purge-deleted': ({ paths }) => {
      for (const path of paths) files.delete(path);
      return { ok: true, removed: [], kept: [] };
    },
    'relay:snapshot-read': () => ({ ok: true, snapshot: onPhones }),
    'calendar:add-event': (event) => keep({ ...event, updatedAt: Date.now() } as CalendarEvent),
    'calendar:upsert-event': (event) => {
      const { id, updatedAt = Date.now() } = event;
      if (disk.deleted.some((gone) => gone.id === id && gone.at > updatedAt)) return null;
      return keep({ ...disk.events.find((held) => held.id === id), ...event, updatedAt } as CalendarEvent);
    },
    'calendar:delete-event': (id, at = Date.now()) => {
      const others = <T extends { id: string }>(records: T[]) => records.filter((each) => each.id !== id);
      disk = { events: others(disk.events), deleted: [...others(disk.deleted), { id, at }] };
      return { ok: true, tombstone: { id, at } };
    },
    ...more,
  });
  function keep(event: CalendarEvent): CalendarEvent {
    // A disk takes its time.
    vi.setSystemTime(Date.now() + 7);
    const others = disk.events.filter(({ id }) => id !== event.id);
    disk = { events: [...others, event], deleted: disk.deleted.filter(({ id }) => id !== event.id) };
    return structuredClone(event);
  }
  const sent = new Set<string | null>();
  const folder = `/archive-${opened}/`;
  const files = new Set<string>();
  /** What the moments had here, but for those that somebody deleted. */
  let had: { [momentId: string]: string[] } = {};
  const heldMoment = (id: string) => state.events.find((moment) => moment.id === id);

  return {
    role,
    state,
    sent,
    ...modules,
    /** Lays a file into this computer's archive. */
    file(momentId: string, name: string): string {
      const path = folder + name;
      files.add(path);
      (had[momentId] ??= []).push(path);
      return path;
    },
    deleteMoment(id: string): void {
      void modules.looseFiles.letGo(modules.mediaFiles.filesOf(id), id);
      modules.records.noteWhose(heldMoment(id)!);
      state.events = state.events.filter((moment) => moment.id !== id);
      delete had[id];
    },
    /** As a pass ends that is on disk. */
    async clearAway(): Promise<void> {
      modules.deletions.purgeDeleted();
      await modules.filesLeft.forgetFilesLeft();
      await modules.looseFiles.whileArriving(async () => undefined);
    },
    filesOnDisk: () => [...files].map((path) => path.slice(folder.length)).toSorted(),
    /** Of the moments that are here. */
    lostFiles(): string[] {
      return state.events.flatMap((moment) => {
        const here = filesIn(FILES.moment, moment).filter((path) => files.has(path));
        return (had[moment.id] ?? []).filter((path) => !here.includes(path));
      });
    },
    /** A computer that has just joined. */
    begin(): void {
      Object.assign(state, {
        config: { isCoParent: role === 'coparent' },
        events: [],
        people: [],
        family: [],
      });
      Object.assign(state, { lists: null, lettersCards: null, memory: null, listOps: [], newsletters: [] });
      state.calendar = { events: [], deleted: [] };
      disk = { events: [], deleted: [] };
      core.ensureLists();
      core.ensureLettersCards();
      core.ensureMemory();
      ensured.ensureFolders(state.config);
      sent.clear();
      files.clear();
      had = {};
    },
    /** Its clock and its host are the page's from now on. */
    use(now: number): void {
      vi.setSystemTime(now + skew);
      Object.assign(globalThis, { kinhaven });
    },
    /** As each pass begins. */
    async judgeWaiting(): Promise<void> {
      await fold.foldWaiting(arrivals.noArrivals(role));
    },
    /** What the next push takes. */
    leaving(): Op[] {
      const again = onceShared.tellWhatBecameShared(state.events.filter(onceShared.mayBeUntold));
      onceShared.toldWhole(again);
      for (const { id } of again) sent.delete(id);
      const shared = door.forBothParents([
        ...state.events.map((moment) => ({
          ...(moment._role !== role && again.includes(moment) ? seeds.withMaker(moment) : moment),
          _sentAt: Date.now(),
        })),
        ...pushSet.sharedCalendarForSync(),
        ...state.listOps,
      ]) as readonly Op[];
      const fresh = shared.filter((op) => !sent.has(_pushKey(op)));
      for (const op of fresh) sent.add(_pushKey(op));
      modules.noteWords.noteLinesLeft();
      onceShared.noteHeldBack(state.listOps.filter((op) => !sent.has(_pushKey(op))));
      return fresh.map((op) => ({ ...JSON.parse(JSON.stringify(op)), _role: role }));
    },
    async fullCopy(): Promise<Op[]> {
      const copy = await seeds.buildSeedCorpus();
      return copy.map((op) => ({ ...JSON.parse(JSON.stringify(op)), _role: role }));
    },
    /** As each pass ends. */
    async lookAround(): Promise<void> {
      const roster = await kinhaven.relay.devices();
      await modules.author.becomesAuthor(roster);
      if (roster.ok) await modules.seeding.seedSometimes(roster);
    },
    async phonesCopy(): Promise<Op> {
      return JSON.parse(JSON.stringify(await snapshot.buildPhoneSnapshot()));
    },
    /** Loses all that was done here since the backup, and takes in what the phones have. */
    async restore(backup: object, copy: Op): Promise<void> {
      onPhones = copy;
      Object.assign(state, backup);
      await lacking.readPhonesCopy();
      for (const op of await phonesNews.phonesNews()) await this.take(op);
      onPhones = {};
      await lacking.readPhonesCopy();
    },
    async take(op: Op): Promise<void> {
      sent.add(_pushKey(op));
      // As the host unpacks it: the photo comes along, and a document stays where it is.
      const received = structuredClone(op);
      let came = '';
      eachFile(FILES.op, received, (path) => {
        if (!path.startsWith('/archive-')) return undefined;
        if (path !== op['photo']) return null;
        files.add((came = folder + path.split('/').at(-1)!));
        return came;
      });
      await fold.foldOp(received, arrivals.noArrivals(role));
      const id: string = op['eventId'] ?? op['id'];
      const isHere = heldMoment(id);
      if (op['kind'] === 'event-del' && !isHere) delete had[id];
      if (came && isHere?.photo === came && !had[id]?.includes(came)) (had[id] ??= []).push(came);
    },
  };
}

export type Page = Awaited<ReturnType<typeof openPage>>;

/** The page that a computer shows once its app has started anew, with the lists and what hasn't left yet. */
export async function startedAnew({ role, sent, state }: Page): Promise<Page> {
  const next = await openPage(role, 0);
  next.begin();
  for (const key of sent) next.sent.add(key);
  const { config, lists, listOps } = state;
  Object.assign(next.state, structuredClone({ config, lists, listOps }));
  return next;
}

/** The document of a phone that heard of all this in the order of its stamps. */
export function phoneThatHeard(ops: readonly Op[]): Op {
  const document: Op = { config: {}, events: [], people: [], family: [], calendar: {}, hidden: {} };
  /** Whose the records were that were deleted for good. */
  const deleted = new Map<string, Op>();
  const isHeldChild = (child: Op) => document.family.some(({ id }: Op) => id === child['id']);
  const isKnown = ({ kind, child, folder, eventId }: Op) => {
    const { id, _deleted } = child ?? folder ?? { id: kind !== 'event-del' && eventId };
    const held: Op[] = [...document.family, ...(document.config.folders ?? []), ...document.events];
    return kind === 'names-op' || (!!id && !_deleted && held.some((each) => each['id'] === id));
  };
  // A to-do that a phone ticks off and opens again: where every computer hears of the latter first none deletes its date, and the
  // next copy has it.
  const isDateKept = (date: string, { item, ts }: Op): boolean => {
    const isOpened = ({ from, item: told, ts: at }: Op) =>
      from === undefined && told?.id === item?.id && told?.done === false && at > ts;
    const isDeletion = ({ kind, id, _deleted }: Op) => kind === 'calendar' && id === date && !!_deleted;
    return ops.some(isOpened) && !ops.some(isDeletion);
  };
  const fold = (op: Op): void => {
    const { child, person } = op;
    // A full copy names these too.
    if (BUILT_IN_PLACES.has(op['folder']?.id)) return;
    // A full copy tells the whole as of its latest change: phones may take an older word from it until their next copy.
    if (op['isCopy'] && isKnown(op)) return;
    // The copy that the phones read has no child that was deleted and came back in part.
    if (child && (child.name === undefined || child.dob === undefined) && !isHeldChild(child)) return;
    // Nor a contact that a device made for an address whose own one came back.
    if (person?.email && person.email === person.name) return;
    if (person?.email)
      document.people = document.people.filter(({ id, email }: Op) => id !== 'new' || email !== person.email);
    // Nor what was put on a list between two deletions of it.
    const { [op['domain']]: list } = document.lists ?? {};
    const isOlder = ({ listId, catId = listId, updatedAt }: Op) =>
      catId === op['containerId'] && updatedAt <= op['ts'];
    if (op['op'] === 'delContainer' && list) list.items = list.items.filter((item: Op) => !isOlder(item));
    // Whose a moment is outlasts that the other parent tells of it again.
    const told = { ...structuredClone(op), ...(op['_made'] && { _role: op['_made'] }) };
    const recordIn = () => document.events.find(({ id }: Op) => id === op['id']);
    const { _role, addedAt } = recordIn() ?? {};
    const doomed = op['kind'] === 'event-del' && document.events.find(({ id }: Op) => id === op['eventId']);
    if (doomed) deleted.set(doomed.id, { _role: doomed._role, addedAt: doomed.addedAt });
    const { effects } = applyOp(document, told, { now: () => stampOf(op), uid: () => 'new' });
    if (op['kind'] === 'health-op' && op['op'] === 'delete') {
      document.hidden[op['id']] ??= { _role, addedAt };
    } else if (op['kind'] === 'health-op' && document.hidden[op['id']]) {
      // It isn't hidden any more, whoever deletes it then, and the next copy knows whose it is.
      Object.assign(recordIn(), document.hidden[op['id']]);
      document.hidden[op['id']] = null;
    } else if (op['kind'] === 'health-op' && !addedAt && deleted.has(op['id'])) {
      // So does it of one that a phone writes anew though it was deleted.
      Object.assign(recordIn(), deleted.get(op['id']));
    }
    // In the next copy a moment has left the letters with its card.
    const filed =
      op['domain'] === 'letters' && document.events.find(({ id }: Op) => `lc-${id}` === op['itemId']);
    if (filed?.folderId === 'letters') filed.folderId = null;
    // What a phone calls a date its to-do is called in the next copy, unless that date was deleted before anybody heard of it.
    const todo = document.lists?.todo?.items.find(
      ({ calEventId }: Op) => calEventId && calEventId === op['id'],
    );
    const isGone = ({ id, _deleted, updatedAt }: Op) =>
      !!_deleted && id === op['id'] && updatedAt > op['updatedAt'];
    // It may only have been private for a while.
    const isHeard = ({ from, id, title }: Op) =>
      from !== undefined && id === op['id'] && title === op['title'];
    if (todo && op['from'] === undefined && op['title'] && (!ops.some(isGone) || ops.some(isHeard)))
      Object.assign(todo, { text: op['title'], updatedAt: op['updatedAt'] });
    for (const effect of effects) {
      if ('fileMoment' in effect) {
        const { eventId, folderId } = effect.fileMoment;
        document.events.find(({ id }: Op) => id === eventId).folderId = folderId;
      } else if ('calEventDelete' in effect && !isDateKept(effect.calEventDelete, op)) {
        fold({ kind: 'calendar', id: effect.calEventDelete, _deleted: true, updatedAt: op.ts });
      }
    }
  };
  const inTurn = ops.toSorted((a, b) => stampOf(a) - stampOf(b));
  for (const [i, op] of inTurn.entries()) {
    const { kind, id } = op;
    const isHeld = () => document.events.some((each: Op) => each.id === id);
    const wasHeld = isHeld();
    fold(op);
    const isBack = !kind && !wasHeld && isHeld() && id in document.hidden;
    // With a record that a computer tells of again the next copy has all that was written about it since a phone wrote it whole.
    const isAbout = (each: Op) => each.kind && each['op'] !== 'delete' && (each['eventId'] ?? each.id) === id;
    const before = isBack ? inTurn.slice(0, i).filter(isAbout) : [];
    const whole = before.findLastIndex((each) => each.kind === 'health-op');
    for (const each of before.slice(Math.max(0, whole))) fold(each);
  }
  return document;
}

/** Moments are there before anything can happen to them. */
export function stampOf(op: Op): number {
  if (!op.kind) return op._at?.record ?? 0;
  return op.kind === 'calendar' || op.kind === 'health-op' ? op.updatedAt : op.ts;
}
