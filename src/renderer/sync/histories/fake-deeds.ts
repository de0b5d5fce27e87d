// What parents do on their computers and phones, at random, for tests of what all of them end with.

import {
  CHILD_FIELDS,
  SHARED_LISTS,
  sharedLists,
  wholeChild,
  type ChildFields,
} from '../../../shared/ops-reducer/shared-records';
import { applyOp } from '../../../shared/ops-reducer';
import type { Page, Op } from './fake-family';

export const LISTS = sharedLists.map(([domain]) => domain);
/** How the ids of an item and of a list begin. */
export const IDS: { readonly [D in (typeof LISTS)[number]]: readonly string[] } = {
  todo: ['td', 'tl'],
  shopping: ['sh', 'sc'],
  notes: ['nt'],
  recipes: ['ri', 'rl'],
  wishlist: ['wi', 'wl'],
};

/** Moments, the family, the calendar, lists and letters. */
export const AREAS = 5;

/** A number below the limit. */
export type Draw = (limit: number) => number;
export type Deed = () => unknown;

/** Most of a history is about one kind of list. `name`: begins with the history's number. */
export function domainIn(name: string, upTo: Draw): (typeof LISTS)[number] {
  return LISTS[upTo(3) ? Math.floor(Number.parseInt(name) / AREAS) % LISTS.length : upTo(LISTS.length)]!;
}

/** On a computer, by what they are about. */
export function deedsOn(page: Page, name: string, upTo: Draw): Deed[][] {
  const { state, outbox, calendar, folders, filing, children, contacts, moments, rules, role } = page;
  const { onceShared, firstLists, newsletter, records } = page;
  const pick = <T>(list: readonly T[] | undefined): T | undefined => list?.[upTo(list.length)];
  /** Few enough to be changed on both sides. */
  const recent = <T>(list: readonly T[] | undefined): T | undefined => pick(list?.slice(-2));
  /** He deletes folders and photos of his own for a day. */
  const isYoung = (at: number) => Date.now() - at < 86_400_000;
  const tell = outbox.emitSyncOp;
  const stamp = <T extends object>(record: T) => page.change.stamp(record as T & { updatedAt?: number });
  const moment = recent(state.events);
  const record = recent(state.events.filter(({ id }) => id.startsWith('h ')));
  const folder = recent(state.config.folders?.filter(({ isSystem }) => !isSystem));
  const person = recent(state.people.filter(({ id }) => id.startsWith('p ')));
  const child = recent(state.family);
  const event = recent(state.calendar.events);
  const domain = domainIn(name, upTo);
  const { items, lists, cats } = state.lists[domain] as Op;
  const containers: Op[] | undefined = lists ?? cats;
  const container = recent(containers);
  const place = SHARED_LISTS[domain].itemField ?? 'listId';
  // What was put on a list that was deleted meanwhile isn't seen.
  const item = recent(
    (items as Op[]).filter((each) => !containers || containers.some(({ id }) => id === each[place])),
  );
  const [itemPrefix, listPrefix] = IDS[domain];
  const letter = recent(
    Object.values(state.lettersCards.items).filter(({ id }) => id.startsWith('lc-letter-')),
  );
  const drawer = recent(Object.values(state.lettersCards.folders));
  const list = (op: Op) => outbox.emitListOp({ domain, ...op } as never);
  const letters = (op: Op) => outbox.emitListOp({ domain: 'letters', ...op } as never);

  const ofMoments: Deed[] = [
    () =>
      moments.addEvent({
        id: name,
        text: name,
        folderId: folder?.id ?? null,
        photo: page.file(name, `${name}.jpg`),
      }),
    () => moment && moments.updateEventText(moment.id, name),
    () => {
      if (!moment) return;
      moment.newsletterExclude = !moment.newsletterExclude;
      onceShared.tellOfMoment(moment, 'event-nl');
    },
    () => moment?.type === 'moment' && newsletter.useUp(new Set([moment.id])),
    async () => {
      if (!moment) return;
      const folderId = pick([folder?.id, 'letters', 'gallery', null]) ?? null;
      await filing.fileMomentToFolder(moment, folderId, { received: false });
      tell({ kind: 'event-folder', eventId: moment.id, folderId });
    },
    () => {
      // What she deletes may have been his.
      if (!moment || (role === 'coparent' && (moment._role || !isYoung(moment.addedAt ?? 0)))) return;
      page.deleteMoment(moment.id);
      (state.config.deletedMoments ??= {})[moment.id] = Date.now();
      tell({ kind: 'event-del', eventId: moment.id });
    },
    () =>
      moments.addEvent({
        id: `h ${name}`,
        type: 'health-record',
        folderId: 'health',
        scope: 'shared',
        newsletterExclude: true,
        title: name,
        photo: page.file(`h ${name}`, `${name}-scan.jpg`),
        attachment: {
          path: page.file(`h ${name}`, `${name}.pdf`),
          name: 'Letter.pdf',
          mime: 'application/pdf',
        },
      }),
    () => record && records.changeRecord(record, { [pick(['title', 'severity'])!]: name }),
  ];
  const ofTheFamily: Deed[] = [
    async () => {
      const made = await folders.createCustomFolder(name);
      if (made && role === 'admin') await folders.setFolderVisibility(made.id, { visibility: 'family' });
    },
    () => {
      if (!folder) return;
      folder.name = name;
      tell({ kind: 'folder-op', folder: { id: folder.id, name } });
    },
    // Hers are not his to delete.
    () => {
      const isHis = isYoung(Date.parse(folder?.createdAt ?? ''));
      return folder && (role === 'admin' || isHis) && folders.deleteFolder(folder.id);
    },
    () => {
      const who = pick(['admin', 'coparent'] as const)!;
      (state.config.parentNames ??= {})[who] = name;
      tell({ kind: 'names-op', [who]: name });
    },
    () => {
      state.config.familyName = name;
      tell({ kind: 'names-op', familyName: name });
    },
    () => {
      const region = pick(['AU', 'NZ', 'none', 'AU-NSW'])!;
      const updatedAt = page.latest.changeTime(state.config.holidayRegionAt);
      Object.assign(state.config, { holidayRegion: region, holidayRegionAt: updatedAt });
      tell({ kind: 'holiday-region-op', region, updatedAt });
    },
    () => children.addChild(allFields(name)),
    () => {
      if (!child) return;
      return children.changeChild(child, { ...wholeChild(child, ''), [pick(CHILD_FIELDS)!]: name });
    },
    () => child && children.removeChild(child.id),
    () => {
      const added = { id: `p ${name}`, name, email: `${name}@mail.example`, mobile: '', canReceive: false };
      state.people.push(added);
      contacts.emitPersonUpsert(added);
    },
    () => person && contacts.emitPersonUpsert(Object.assign(person, { mobile: name })),
    () => person && contacts.emitPersonUpsert(Object.assign(person, { canReceive: !person.canReceive })),
    () => person && contacts.tellAgain(person),
    () => {
      if (!person) return;
      contacts.emitPersonDelete(person.id);
      state.people.splice(state.people.indexOf(person), 1);
    },
    () => {
      const relayId = `mail ${upTo(2)}`;
      const { f, r } = state.config.emailTriage?.[relayId] ?? {};
      const act = pick([f ? 'reopen' : 'file', r?.[role] ? 'unread' : 'read', 'delete'] as const)!;
      const mail = {
        kind: 'email-triage-op',
        relayId,
        act,
        who: role,
        folderName: name,
      } as const;
      tell(mail);
      applyOp(state, structuredClone(mail));
    },
    () => rules.learnSenderFolder(`${upTo(3)}@mail.example`, 'health', name),
    () => rules.forgetSenderRule(`${upTo(3)}@mail.example`),
  ];
  const ofTheCalendar: Deed[] = [
    () => calendar.addCalendarEvent({ id: `e ${name}`, title: name }),
    () => event && calendar.changeCalEvent(event.id, () => ({ title: name })),
    () => event && calendar.deleteCalendarEvent(event.id),
    () =>
      event &&
      calendar.changeCalEvent(event.id, ({ doneDates = [] }) => {
        const day = `2026-06-0${1 + upTo(4)}`;
        const others = doneDates.filter((each) => each !== day);
        return { doneDates: others.length < doneDates.length ? others : [...others, day].toSorted() };
      }),
    async () => {
      const due = await calendar.addCalendarEvent({ id: `due ${name}`, title: name });
      const list = pick(state.lists.todo.lists);
      if (!list) return;
      const todo = stamp({ id: `td-due-${name}`, listId: list.id, text: name, calEventId: due.id });
      state.lists.todo.items.push(todo);
      outbox.emitListOp({ domain: 'todo', op: 'item', item: todo });
    },
    async () => {
      const todo = pick(state.lists.todo.items.filter(({ done }) => !done));
      if (!todo) return;
      if (todo.calEventId) await calendar.deleteCalendarEvent(todo.calEventId);
      stamp(Object.assign(todo, { done: true, calEventId: null }));
      outbox.emitListOp({ domain: 'todo', op: 'item', item: todo });
    },
  ];
  const ofLists: Deed[] = [
    () => {
      if (!containers) return;
      const made = { id: `${listPrefix}-${name}`, name, scope: 'shared' };
      containers!.push(made);
      list({ op: 'container', container: made });
    },
    () => {
      const first = { id: `${listPrefix}-seed-ava`, name: `Ava’s ${domain}` };
      if (domain !== 'recipes' && domain !== 'wishlist') return;
      if (containers!.some(({ id }) => id === first.id) || state.config._gone?.[first.id]) return;
      containers!.push(first);
      firstLists.tellOfFirstList(domain, first);
    },
    () => container && list({ op: 'container', container: Object.assign(container, { name }) }),
    () => {
      if (!container) return;
      list({ op: 'delContainer', containerId: container.id });
      containers!.splice(containers!.indexOf(container), 1);
      (state.lists[domain] as Op).items = items.filter((each: Op) => each[place] !== container.id);
    },
    ...Array.from({ length: 2 }, () => () => {
      if (!container && containers) return;
      const made = stamp({
        id: `${itemPrefix}-${name}`,
        text: name,
        ...(container && { [place]: container.id }),
      });
      items.push(made);
      list({ op: 'item', item: made });
    }),
    () => {
      if (!item) return;
      // A to-do with a date and its entry in the calendar say the same.
      const entry = state.calendar.events.find(({ id }) => id === item.calEventId);
      if (entry) return calendar.changeCalEvent(entry.id, () => ({ title: name }));
      const { reworded, tellTodo } = page.todoWords;
      if (domain === 'todo') return tellTodo(reworded(item as never, { text: name }));
      list({ op: 'item', item: stamp(Object.assign(item, { text: name })) });
    },
    async () => {
      if (!item) return;
      if (item.calEventId) await calendar.deleteCalendarEvent(item.calEventId);
      list({ op: 'del', itemId: item.id });
      items.splice(items.indexOf(item), 1);
    },
  ];
  const ofLetters: Deed[] = [
    () => {
      const folder = stamp({ id: `lcf-${name}`, name, parentId: null });
      state.lettersCards.folders[folder.id] = folder;
      letters({ op: 'folder', folder });
    },
    () => drawer && letters({ op: 'folder', folder: stamp(Object.assign(drawer, { name })) }),
    () => {
      if (!drawer) return;
      const within = Object.values(state.lettersCards.items).filter(({ folderId }) => folderId === drawer.id);
      return page.letters.deleteLetters(within, [drawer.id]);
    },
    () => {
      const item = stamp({ id: `lc-letter-${name}`, text: name, folderId: drawer?.id ?? null });
      state.lettersCards.items[item.id] = item;
      letters({ op: 'item', item });
    },
    () => letter && letters({ op: 'item', item: stamp(Object.assign(letter, { text: name })) }),
    () => {
      if (!letter) return;
      letters({ op: 'del', itemId: letter.id });
      delete state.lettersCards.items[letter.id];
    },
  ];
  return [ofMoments, ofTheFamily, ofTheCalendar, ofLists, ofLetters];
}

export function allFields(text: string): ChildFields {
  return Object.fromEntries(CHILD_FIELDS.map((field) => [field, text])) as ChildFields;
}
