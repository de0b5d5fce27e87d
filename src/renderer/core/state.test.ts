// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../shared/document';
import { fakeBridge } from './fake-bridge';
import { provide } from './hooks';
import * as page from './state';
import { state } from './state';

let disk: Record<string, unknown>;
let damaged: string[];
let calls: string[];

beforeEach(() => {
  disk = {};
  damaged = [];
  calls = [];
  const get = (key: string): unknown => {
    calls.push(`get ${key}`);
    return disk[key] ?? null;
  };
  fakeBridge({
    'storage:get': get,
    'storage:first-moments': () => get('events') as Moment[] | null,
    'storage:moments-file': () => null,
    'storage:set': (key, value) => {
      calls.push(`set ${key}`);
      disk[key] = structuredClone(value);
      return true;
    },
    'storage:delete': (key) => {
      calls.push(`delete ${key}`);
      return false;
    },
    'storage:damaged': () => damaged,
    'calendar:get': () => ({ events: [], deleted: [] }),
  });
});

test('a computer without any record starts with the built-in folders and empty members', async () => {
  await page.loadAll();
  const read =
    'config family events people inbox dismissedEmails newsletters lists listOps lettersCards memory';
  expect(calls).toEqual([
    'delete chat_sessions',
    'delete chat_history',
    ...read.split(' ').map((key) => `get ${key}`),
    'set config',
  ]);
  const folders = (disk['config'] as typeof state.config).folders;
  expect(folders?.map(({ id, name, type }) => [id, name, type])).toEqual([
    ['health', 'Health', 'health'],
    ['gallery', 'Gallery', 'gallery'],
    ['timeline', 'Timeline', 'timeline'],
    ['letters', 'Letters & Cards', 'letters'],
  ]);
  expect(state).toMatchObject({
    calendar: { events: [], deleted: [] },
    lists: {
      todo: { lists: [], items: [] },
      shopping: { cats: [], items: [] },
      notes: { items: [] },
      recipes: { lists: [], items: [] },
      wishlist: { lists: [], items: [] },
      custom: {},
    },
    lettersCards: { folders: {}, items: {} },
    memory: { senderRules: {} },
  });

  calls.length = 0;
  await page.loadAll();
  expect(calls.filter((call) => call.startsWith('set'))).toEqual([]);
});

test('nothing is saved in the place of settings that can’t be read', async () => {
  damaged = ['config'];
  await page.loadAll();
  expect(calls.filter((call) => call.startsWith('set'))).toEqual([]);
  expect(state.config.folders).toHaveLength(4);
});

test('what is stored stays as it is; only missing containers are added', async () => {
  const todo = { lists: [{ id: 'tl-1' }], items: [{ id: 'td-1', text: 'Milk' }] };
  disk = { lists: { todo }, lettersCards: 7, events: [{ id: 'm1' }] };
  await page.loadAll();
  expect(state.events).toEqual([{ id: 'm1' }]);
  expect(state.lists.todo).toEqual(todo);
  expect(state.lists.shopping).toEqual({ cats: [], items: [] });
  expect(state.lettersCards).toEqual({ folders: {}, items: {} });
});

test('one bad record costs nothing of the others, and what phones wrote as null heals', async () => {
  const note = { id: 'nt-1', text: 'Ours', scope: 'private' };
  disk = {
    config: { folders: [null, { id: 'f', name: 'Beach' }], familyName: 'Finch', _earlyChanges: [null, {}] },
    people: [{ id: 'p', name: 'Nan', email: null, mobile: null, kids: null }],
    inbox: [null, { id: 'e', from: null, subject: null, text: null }],
    listOps: [null, { id: 'op', kind: 'names-op' }],
    lists: {
      notes: { items: [note, 5, { id: 'nt-2', text: null }] },
      shopping: 7,
      custom: {
        'custom-1': { name: 'Books', items: [null, { id: 'b', text: 'Emma' }] },
        'custom-2': null,
        items: [null, { id: 'of a phone' }],
      },
    },
    lettersCards: { folders: { a: null }, items: { l: { id: 'l', text: null, photo: 'https://x.example' } } },
    memory: { senderRules: { 'a@b.example': null, 'c@b.example': { email: 'c@b.example', child: 'Ava' } } },
  };
  await page.loadAll();
  expect(state.config.familyName).toBe('Finch');
  expect(state.config.folders?.[0]).toEqual({ id: 'f', name: 'Beach' });
  expect(state.config).toMatchObject({ _earlyChanges: [{}] });
  expect(state.people).toEqual([{ id: 'p', name: 'Nan', email: '', mobile: '', kids: [] }]);
  expect(state.inbox).toEqual([{ id: 'e', from: '', subject: '', text: '' }]);
  expect(state.listOps).toHaveLength(1);
  expect(state.lists).toMatchObject({
    notes: { items: [note, { id: 'nt-2', text: '' }] },
    shopping: { cats: [], items: [] },
    custom: {
      'custom-1': { name: 'Books', items: [{ id: 'b', text: 'Emma' }] },
      items: [{ id: 'of a phone' }],
    },
  });
  expect(state.lettersCards).toEqual({ folders: {}, items: { l: { id: 'l', text: '' } } });
  expect(state.memory).toEqual({ senderRules: { 'c@b.example': { email: 'c@b.example', child: 'Ava' } } });
});

test('a folder that the outbox remembers as deleted gets its tombstone', async () => {
  await page.loadAll();
  const kept = { visibility: 'custom', parentIds: [] };
  disk['config'] = {
    ...state.config,
    folderVisibility: { f_gone: { visibility: 'family' }, f_kept: kept },
  };
  disk['listOps'] = [
    { kind: 'folder-op', id: 'op-1', ts: 5, folder: { id: 'f_gone', _deleted: true } },
    { kind: 'folder-op', id: 'op-2', ts: 6, folder: { id: 'health', _deleted: true } },
    { kind: 'folder-op', id: 'op-3', ts: 7, folder: { id: 'f_kept', _deleted: true } },
  ];
  await page.loadAll();
  // What the admin kept from the co-parent stays so.
  expect(disk['config']).toMatchObject({
    deletedFolders: { f_gone: 5, f_kept: 7 },
    folderVisibility: { f_kept: kept },
  });
  expect(Object.keys(state.config.folderVisibility ?? {})).toEqual(['f_kept']);
});

test('letters of the older form become a folder for each sender', async () => {
  disk['lettersCards'] = {
    letters: {
      'nan@example.com': { name: 'Nan', items: [{ id: 'l1', subject: 'Happy birthday', createdAt: 3 }] },
      'joe@example.com': {},
    },
  };
  await page.loadAll();
  const folders = Object.values(state.lettersCards.folders);
  expect(folders.map(({ name, parentId, scope }) => [name, parentId, scope])).toEqual([
    ['Nan', null, 'shared'],
    ['joe@example.com', null, 'shared'],
  ]);
  expect(folders[0]?.id).toMatch(/^lcf-[0-9a-z]{8}-[0-9a-f]{4}$/);
  expect(state.lettersCards.items['l1']).toMatchObject({
    kind: 'letter',
    folderId: folders[0]?.id,
    from: 'nan@example.com',
    subject: 'Happy birthday',
    createdAt: 3,
  });
  expect(state.lettersCards).toMatchObject({ _migrated: true });
  expect('letters' in state.lettersCards).toBe(false);
});

test('a save that did not reach the disk answers false, and goes in with the next', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  let isFull = true;
  const kept = new Set<string>();
  fakeBridge({
    'storage:set': (key) => {
      if (isFull && key === 'events') throw new Error('The window is closing');
      if (isFull && ['lettersCards', 'listOps'].includes(key)) return false;
      kept.add(key);
      return true;
    },
  });
  const savers = [page.saveConfig, page.saveEvents, page.saveLetttersCards, page.saveListOps, page.saveInbox];
  expect(await Promise.all(savers.map((save) => save()))).toEqual([true, false, false, false, true]);
  isFull = false;
  kept.clear();
  await page.saveConfig();
  await vi.waitFor(() =>
    expect([...kept].toSorted()).toEqual(['config', 'events', 'lettersCards', 'listOps']),
  );
});

test('nothing is written in the place of records that were never read', async () => {
  const { config } = state;
  state.config = null as never;
  expect(await page.saveConfig()).toBe(false);
  state.config = config;
  expect(disk).toEqual({});
});

test('a failure of the subscriber fold does not stop loading', async () => {
  vi.spyOn(console, 'error').mockImplementation(() => undefined);
  provide({
    migrateSubscribersToContacts: () => {
      throw new Error('broken');
    },
  });
  await page.loadAll();
  expect(state.config.folders).toHaveLength(4);
});

test('notification settings of an earlier version read own uploads as on', () => {
  state.config = { notify: { master: false } as never };
  expect(page._notifyCfg()).toEqual({ master: false, ownUploads: true });
});

test('the page names the computer that it runs on', () => {
  document.body.innerHTML = '<b class="kh-host">Mac</b><div id="phoneInstallStep"></div>';
  const named = (platform: string) => {
    fakeBridge({}, { platform });
    page.startPage();
    return [page.HOST, document.querySelector('.kh-host')?.textContent, document.documentElement.className];
  };
  expect(['linux', 'darwin', 'win32'].map(named)).toEqual([
    ['computer', 'computer', ''],
    ['Mac', 'Mac', ''],
    ['PC', 'PC', 'kh-win'],
  ]);

  const words = (mode: 'testflight' | 'appstore', url: string) => {
    const step = document.createElement('div');
    step.innerHTML = page.phoneInstallStep({ ...kinhavenSettings, phoneApp: { mode, url } }).markup;
    return step.textContent.replace(/\s+/g, ' ').trim();
  };
  const android =
    'Android: coming soon — it is being built. Add your email at kinhaven.example and we will tell you the day it lands.';
  expect(words('appstore', '')).toBe(
    `iPhone: install Kinhaven from the App Store (search “Kinhaven”).${android}`,
  );
  expect(words('testflight', 'https://invite.example')).toBe(
    `iPhone (beta): install the free TestFlight app from the App Store, then open the Kinhaven beta invite we send you and tap Install.Open the beta invite${android}`,
  );
});
