// The family document in the page: loaded once when the page starts, changed in place by the features and saved by
// them, one storage key at a time. The calendar alone is kept by the host.

import type {
  CalendarStore,
  Config,
  FamilyDocument,
  LettersCards,
  Lists,
  Moment,
  NotifySettings,
  StoredDocument,
} from '../../shared/document';
import { isRecord } from '../../shared/ops-reducer/foreign';
import { sharedLists } from '../../shared/ops-reducer/shared-records';
import { wellFormedList } from '../../shared/well-formed';
import { _backfillFolderTombstones, ensureFolders } from './records/ensure-folders';
import { call } from './hooks';
import { allMoments, setFirstMoments, setMoments } from './records/long-timeline';
import { withoutPages } from './records/mail-pages';
import { html, render, type Html } from './markup';
import { isShrinking, saveRecord } from './records/saving';
import { soundConfig, soundLetters, soundLists, soundMemory } from './records/sound-records';

declare module './hooks' {
  interface Hooks {
    /** Folds the retired list of newsletter subscribers into the contacts. */
    migrateSubscribersToContacts(): void | Promise<void>;
  }
}

/** Whether this computer runs Windows, and the word for it in every message. Set by `startPage`, before any use. */
export let KH_WIN = false;
export let HOST: 'Mac' | 'PC' | 'computer' = 'computer';

/** What the views remember until the page ends. Never saved. */
export interface ViewState {
  view: string;
  /** `all` or a child's id. */
  tlFilter: string;
  galleryKid: string | null;
  listsTab?: string;
  todoListId?: string;
  shopCatId?: string;
  recipeListId?: string;
  recipeAll?: boolean;
  wishlistListId?: string;
  letterFolderId?: string | null;
  inboxSearch?: string;
  inboxFilter?: string;
}

export const state: FamilyDocument & ViewState = {
  // Null until `loadAll` has read them: nothing reads them before, and a save before it must not empty them.
  config: null as unknown as Config,
  family: [],
  get events() {
    return allMoments();
  },
  set events(moments) {
    setMoments(moments);
  },
  people: [],
  inbox: [],
  dismissedEmails: [],
  newsletters: [],
  calendar: { events: [], deleted: [] },
  lists: null as unknown as Lists,
  listOps: [],
  lettersCards: null as unknown as LettersCards,
  memory: { senderRules: {} },
  view: 'timeline',
  tlFilter: 'all',
  galleryKid: null,
};

/** The page's first step: names this computer in the page's own markup. */
export function startPage(page: Document = document): void {
  KH_WIN = kinhaven.platform === 'win32';
  HOST = KH_WIN ? 'PC' : kinhaven.platform === 'darwin' ? 'Mac' : 'computer';
  page.documentElement.classList.toggle('kh-win', KH_WIN);
  for (const word of page.querySelectorAll('.kh-host')) word.textContent = HOST;
  render(page.getElementById('phoneInstallStep'), phoneInstallStep());
}

/** "Get the app on the phone", the first step of connecting one. */
export function phoneInstallStep({ phoneApp, webSite } = kinhavenSettings): Html {
  const { mode, url } = phoneApp;
  const button = (label: string): Html =>
    html`<a class="button" href="${url}" target="_blank" rel="noopener">${label}</a>`;
  const iPhone =
    mode === 'appstore'
      ? html`${url && html`${button('Download on the App Store')}<br />`}<b>iPhone:</b> install
          <b>Kinhaven</b> from the App Store${url ? '' : ' (search “Kinhaven”)'}.`
      : html`<b>iPhone (beta):</b> install the free <b>TestFlight</b> app from the App Store, then open the
          Kinhaven beta invite we send you and tap <b>Install</b>.${
            url && html`<br />${button('Open the beta invite')}`
          }`;
  return html`${iPhone}<br /><b>Android:</b> coming soon — it is being built. Add your email at
    <b>${webSite.replace(/^https?:\/\//, '')}</b> and we will tell you the day it lands.`;
}

/** Reads the whole document from disk, one record after the other. Nothing reads `state` before it is done. */
export async function loadAll(): Promise<void> {
  const read = async <K extends keyof StoredDocument>(key: K) =>
    (await kinhaven.storage.get(key)) as StoredDocument[K] | null;

  // All are asked for at once: the host finds the next while the page takes in the last.
  const retired = ['chat_sessions', 'chat_history'].map((key) =>
    kinhaven.storage.delete(key).catch(() => false),
  );
  const [config, family, , people, inbox, dismissedEmails, newsletters] = await Promise.all([
    read('config'),
    read('family'),
    readMoments(),
    read('people'),
    read('inbox'),
    read('dismissedEmails'),
    read('newsletters'),
  ]);
  const [calendar, lists, listOps, lettersCards, memory] = await Promise.all([
    readCalendar(),
    read('lists'),
    read('listOps'),
    read('lettersCards'),
    read('memory'),
    ...retired,
  ]);
  state.family = wellFormedList(family, 'child');
  state.people = wellFormedList(people, 'contact');
  state.inbox = wellFormedList(inbox, 'item');
  state.dismissedEmails = dismissedEmails ?? [];
  state.newsletters = wellFormedList(newsletters, 'issue');
  state.calendar = calendar;
  state.lists = soundLists(lists);
  state.listOps = wellFormedList(listOps);
  state.lettersCards = soundLetters(lettersCards);
  ensureLettersCards();
  state.memory = soundMemory(memory);
  // Where the settings can't be read, their file stays as it is: the disk may give it at the next start.
  const isLost = config === null && (await kinhaven.storage.damaged()).includes('config');
  state.config = soundConfig(config);
  try {
    await call('migrateSubscribersToContacts');
  } catch (error) {
    console.error('The old list of newsletter subscribers stays as it is:', error);
  }
  const before = state.config.folders?.length ?? 0;
  const remembered = _backfillFolderTombstones(state);
  const isNew = ensureFolders(state.config).length > before || remembered;
  if (isNew && !isLost) await saveConfig();
}

async function readMoments(): Promise<void> {
  const { storage } = kinhaven;
  const [first, file] = await Promise.all([storage.firstMoments(), storage.momentsFile()]);
  if (!first || Array.isArray(first)) state.events = wellFormedList(first, 'moment');
  else if (file) setFirstMoments(first, file);
  else state.events = wellFormedList((await storage.get('events')) as Moment[] | null, 'moment');
}

async function readCalendar(): Promise<CalendarStore> {
  const stored = (await kinhaven.calendar.get()) as Partial<CalendarStore> | null;
  const [events, deleted] = [wellFormedList(stored?.events), wellFormedList(stored?.deleted)];
  return { ...stored, events, deleted };
}

/** Gives `lists` whichever of its containers are missing. */
export function ensureLists(): void {
  const lists: Lists = isRecord(state.lists) ? state.lists : (state.lists = {} as Lists);
  for (const [name, { containers }] of sharedLists)
    lists[name] ??= { ...(containers && { [containers]: [] }), items: [] } as never;
  lists.custom ??= {};
}

/** Gives `lettersCards` its two maps and turns the older letters, grouped by sender, into folders of letters. */
export function ensureLettersCards(now: () => number = Date.now): void {
  const box = isRecord(state.lettersCards) ? state.lettersCards : (state.lettersCards = {} as LettersCards);
  if (!isRecord(box.folders)) box.folders = {};
  if (!isRecord(box.items)) box.items = {};
  if (!isRecord(box.letters) || box._migrated) return;

  for (const [sender, group] of Object.entries(box.letters)) {
    const at = now();
    const folderId = lettersFolderId(at);
    box.folders[folderId] = {
      id: folderId,
      name: group?.name || sender,
      parentId: null,
      scope: 'shared',
      createdAt: at,
      updatedAt: at,
    };
    for (const old of group?.items ?? []) {
      box.items[old.id] = {
        id: old.id,
        kind: 'letter',
        folderId,
        from: old.senderId || sender,
        kidId: old.kidId || null,
        occasion: '',
        subject: old.subject || '',
        text: old.text || '',
        photo: old.photo || '',
        scope: old.scope || 'shared',
        createdAt: old.createdAt || at,
        updatedAt: old.updatedAt || at,
      };
    }
  }
  box._migrated = true;
  delete box.letters;
}

/** A new id for a folder of letters and cards. */
export function lettersFolderId(now = Date.now()): string {
  for (;;) {
    const random = Math.floor(Math.random() * 0x10000);
    const id = `lcf-${now.toString(36)}-${random.toString(16).padStart(4, '0')}`;
    if (!Object.hasOwn(state.lettersCards.folders, id)) return id;
  }
}

export function ensureMemory(): void {
  if (!isRecord(state.memory)) state.memory = { senderRules: {} };
  state.memory.senderRules ??= {};
}

/** The notification settings, made with their defaults on first use. They are saved with the next save of `config`. */
export function _notifyCfg(): NotifySettings {
  const settings = (state.config.notify ??= {
    master: true,
    moments: true,
    calendar: true,
    todos: true,
    ownUploads: true,
    quiet: false,
    quietStart: '21:00',
    quietEnd: '07:00',
  });
  // Records of earlier versions lack this one.
  settings.ownUploads ??= true;
  return settings;
}

// Each saver writes its member whole, as it is at the call or became until it was written, and answers true only when it
// is on disk.

export function saveConfig(): Promise<boolean> {
  return save('config', () => state.config);
}

export function saveFamilyList(): Promise<boolean> {
  return save('family', () => state.family);
}

export const _saveFamilyToStorage = saveFamilyList;

export function saveEvents(): Promise<boolean> {
  return save('events', () => state.events);
}

export function savePeople(): Promise<boolean> {
  return save('people', () => state.people);
}

/** Saves the keys of dismissed e-mails beside the inbox; the answer is the inbox's. */
export function saveInbox(): Promise<boolean> {
  void save('dismissedEmails', () => state.dismissedEmails);
  return save('inbox', () => withoutPages(state.inbox));
}

export function saveNewsletters(): Promise<boolean> {
  return save('newsletters', () => state.newsletters);
}

export function saveLists(): Promise<boolean> {
  return save('lists', () => state.lists);
}

export function saveLetttersCards(): Promise<boolean> {
  return save('lettersCards', () => state.lettersCards);
}

export function saveMemory(): Promise<boolean> {
  ensureMemory();
  return save('memory', () => state.memory);
}

/** At once, however many there are: the last are told while the page is going. */
export function saveListOps(): Promise<boolean> {
  return save(
    'listOps',
    () => state.listOps,
    (key, read) => (isShrinking(key) ? saveRecord(key, read) : kinhaven.storage.set(key, read())),
  );
}

/** By the record that each writes. */
export const savers = {
  events: saveEvents,
  lists: saveLists,
  lettersCards: saveLetttersCards,
  memory: saveMemory,
  family: saveFamilyList,
  people: savePeople,
  config: saveConfig,
  newsletters: saveNewsletters,
  inbox: saveInbox,
  listOps: saveListOps,
};

export type Store = keyof typeof savers;

/** What the disk refused: a parent is told that it goes in with whatever is saved next. */
const refused = new Map<string, () => Promise<boolean>>();

/** What else the disk didn't take goes in with the next save, too. `write` answers whether it did. */
export function writeLater(name: string, write: () => Promise<boolean>): void {
  refused.set(name, async () => {
    refused.delete(name);
    const isWritten = await write().catch(() => false);
    if (!isWritten) writeLater(name, write);
    return isWritten;
  });
}

export function isRefused(): boolean {
  return refused.size > 0;
}

/** What the disk has yet to answer. */
const underWay = new Set<Promise<boolean>>();

/** Tries once more; answers whether nothing is refused any longer. */
export async function saveRefused(): Promise<boolean> {
  await answered();
  await Promise.all(Array.from(refused.values(), (again) => again()));
  await answered();
  return !isRefused();
}

/** Whatever the disk takes has it asked once more for what it refused. */
async function answered(): Promise<void> {
  while (underWay.size) await Promise.all(underWay);
}

async function save<K extends keyof StoredDocument>(
  key: K,
  read: () => StoredDocument[K] | null,
  put = saveRecord,
): Promise<boolean> {
  if (read() === null) return false;
  refused.delete(key);
  const writing = isWritten(key, read, put);
  underWay.add(writing);
  const isKept = await writing;
  underWay.delete(writing);
  call('setPicturesApart', key);
  if (!isKept) {
    refused.set(key, () => save(key, read, put));
    return false;
  }
  for (const again of refused.values()) void again();
  return true;
}

async function isWritten(key: string, read: () => unknown, put: typeof saveRecord): Promise<boolean> {
  try {
    return (await put(key, read)) === true;
  } catch (error) {
    console.error(`Saving "${key}" failed:`, error);
    return false;
  }
}
