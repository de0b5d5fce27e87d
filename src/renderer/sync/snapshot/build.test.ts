import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../../shared/document';
import { wholeChild } from '../../../shared/ops-reducer/shared-records';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, ensureLists, state } from '../../core/state';
import { buildPhoneSnapshot } from './build';

const HOUR = 3_600_000;
const DAY = 24 * HOUR;
const now = Date.UTC(2026, 5, 20, 12);
const ago = (time: number) => new Date(now - time).toISOString();

/** How long the small picture of each source is, by the length that its name ends in. */
const small = (source: string, max?: number) =>
  `data:${max}:${source}`.padEnd(Number(/\d+$/.exec(source)?.[0] ?? 0), '.');

beforeEach(() => {
  vi.useFakeTimers({ now });
  fakeBridge({
    'storage:set': () => true,
    'photo:thumb': ({ path, max }) =>
      path.includes('broken') ? { ok: false, error: 'broken' } : { ok: true, dataUrl: small(path, max) },
  });
  Object.assign(state, {
    family: [],
    events: [],
    people: [],
    newsletters: [],
    lists: null,
    lettersCards: null,
  });
  state.calendar = { events: [], deleted: [] };
  state.config = { referralCode: 'AVA1234' };
  ensureLists();
  ensureLettersCards();
});
afterEach(() => vi.useRealTimers());

test('phones get what they are meant to, and nothing else', async () => {
  state.config = {
    referralCode: 'AVA1234',
    accountId: 'SECRET',
    admin: { name: ' Hannah Marlow', email: ' Hannah@Mail.example ' },
    familyName: 'Marlow',
    holidayRegion: 'AU-QLD',
    holidayRegionAt: 5,
    healthShare: { ava: 'shared' },
    folders: [
      { id: 'timeline' },
      { id: 'gallery', name: 'Gallery', icon: '🎨' },
      { id: 'f1', name: 'School', created_ts: '2026-01-01' },
      { id: 'f2', name: 'At home' },
    ],
    folderVisibility: { f1: { visibility: 'custom', parentIds: ['nana'] } },
    folderReach: { f2: 'local' },
    deletedFolders: { late: now - 59 * DAY, early: now - 61 * DAY },
    emailTriage: { mail: { d: now - DAY }, old: { d: now - 91 * DAY } },
  };
  state.family = [
    { id: 'ava', name: 'Ava', dob: '2019-03-02', photo: '/ava' },
    { id: 'theo', name: 'Theo', notes: 'Itches', photoData: 'data:own', photo: '/theo' },
    { id: 'june', name: 'June', photo: '/broken' },
  ];
  state.people = [
    { id: 'ben', name: 'Ben', relationship: 'partner', mobile: '0400' },
    {
      id: 'nana',
      email: 'n@mail.example',
      canReceive: true,
      birthday: '1950-01-02',
      kids: [{ name: 'Pete' }],
    },
  ];
  state.calendar = {
    events: [
      {
        id: 'swim',
        title: 'Swim',
        date: '2026-06-21',
        kidId: 'ava',
        recurring: 'weekly',
        recUntil: '2026-09-30',
        recSkip: ['2026-07-05'],
        srcUid: 'SECRET',
      },
      { id: 'gift', title: 'SECRET', scope: 'private' },
      { id: 'secret-todo', title: 'SECRET' },
    ],
    deleted: [{ id: 'gone', at: 1 }],
  };
  state.lists.todo = {
    lists: [{ id: 'mine', name: 'SECRET', scope: 'private' }],
    items: [{ id: 't', listId: 'mine', text: 'SECRET', calEventId: 'secret-todo' }],
  };
  state.events = [
    { id: 'h1', type: 'health-record', ts: ago(DAY), kidId: 'ava', folderId: 'health', photo: '/h1' },
    {
      id: 'h2',
      type: 'health-record',
      ts: ago(0),
      photo: 1,
      attachment: { path: 'SECRET', name: 'a.pdf', mime: '' },
    },
    { id: 'd1', type: 'medicine', ts: ago(HOUR), kidId: 'adult:coparent', med: { name: 'Drops', dose: '2' } },
    { id: 'm1', ts: ago(2 * HOUR), text: 'Here', photo: 'SECRET', folderId: 'f1', scope: 'private' },
    { id: 'm2', ts: ago(0), text: 'SECRET', folderId: 'f2' },
  ];
  state.newsletters = [
    { id: 'n1', html: '<p>One</p>', sent: false },
    { id: 'n2', title: 'May', sentAt: 7 },
  ];
  const snapshot = await buildPhoneSnapshot();
  const { timeline, index, lists, ...rest } = snapshot;
  expect([timeline.map(({ id }) => id), index.map(({ id }) => id)]).toEqual([
    ['d1', 'm1'],
    ['d1', 'm1'],
  ]);
  expect(Object.keys(lists)).toEqual(['todo', 'shopping', 'recipes', 'wishlist', 'notes', 'letters']);
  const health = {
    kidId: null,
    kidName: '',
    hkind: 'other',
    title: '',
    text: '',
    vaccine: '',
    nextDue: '',
    severity: '',
    growth: null,
    scope: 'private',
    updatedAt: 0,
    hasPhoto: true,
    hasDoc: false,
    docName: '',
    thumb: '',
  };
  const issue = { title: 'Family newsletter', month: '', year: '', sentAt: 0, sent: true };
  const person = {
    relationship: 'other',
    email: '',
    subscribed: false,
    phone: '',
    address: '',
    birthday: '',
    dob: '',
    bdayLead: null,
    photo: '',
    kids: [],
    updatedAt: 0,
  };
  const { photoData: _, ...child } = wholeChild({ id: '' });
  expect(rest).toEqual({
    v: 1,
    updatedAt: now,
    kids: [
      { ...child, id: 'ava', name: 'Ava', dob: '2019-03-02', photo: 'data:600:/ava' },
      { ...child, id: 'theo', name: 'Theo', notes: 'Itches', photo: 'data:own' },
      { ...child, id: 'june', name: 'June', photo: '' },
    ],
    calendar: [
      {
        id: 'swim',
        date: '2026-06-21',
        time: '',
        timeEnd: '',
        title: 'Swim',
        notes: '',
        kidId: 'ava',
        kidName: 'Ava',
        type: '',
        recurring: 'weekly',
        byWeekday: null,
        recEvery: null,
        recUntil: '2026-09-30',
        recSkip: ['2026-07-05'],
        who: null,
        done: false,
        doneDates: null,
        updatedAt: 0,
      },
    ],
    folders: [
      {
        id: 'gallery',
        name: 'Gallery',
        icon: '🎨',
        count: 0,
        visibility: 'family',
        created_ts: null,
        sharedWith: 0,
      },
      {
        id: 'f1',
        name: 'School',
        icon: '📁',
        count: 1,
        visibility: 'custom',
        created_ts: '2026-01-01',
        sharedWith: 1,
      },
      {
        id: 'f2',
        name: 'At home',
        icon: '📁',
        count: 1,
        visibility: 'family',
        created_ts: null,
        sharedWith: 0,
        reach: 'local',
      },
    ],
    deletedFolders: { late: now - 59 * DAY },
    people: [
      { ...person, id: 'ben', name: 'Ben', relationship: 'partner', phone: '0400' },
      {
        ...person,
        id: 'nana',
        email: 'n@mail.example',
        subscribed: true,
        birthday: '1950-01-02',
        dob: '1950-01-02',
        kids: [{ name: 'Pete', dob: '' }],
      },
    ],
    coparent: 'Ben',
    admin: 'Hannah',
    familyName: 'Marlow',
    holidayRegion: 'AU-QLD',
    holidayRegionAt: 5,
    adminEmail: 'hannah@mail.example',
    emailTriage: { mail: { d: now - DAY } },
    newsletter: { ...issue, id: 'n1', sent: false, html: '<p>One</p>' },
    newsletters: [
      { ...issue, id: 'n2', title: 'May', sentAt: 7 },
      { ...issue, id: 'n1', sent: false, html: '<p>One</p>' },
    ],
    subscriberCount: 1,
    health: [
      { ...health, id: 'h2', ts: ago(0), hasDoc: true, docName: 'a.pdf' },
      { ...health, id: 'h1', ts: ago(DAY), kidId: 'ava', kidName: 'Ava', thumb: 'data:700:/h1' },
    ],
    healthShare: { ava: 'shared' },
    doses: [{ id: 'd1', kidId: 'adult:coparent', kidName: 'Ben', name: 'Drops', dose: '2', ts: ago(HOUR) }],
    code: 'AVA1234',
    gone: [
      { id: 'seed-del-late', kind: 'folder-op', folder: { id: 'late', _deleted: true }, ts: now - 59 * DAY },
      {
        id: 'seed-del-early',
        kind: 'folder-op',
        folder: { id: 'early', _deleted: true },
        ts: now - 61 * DAY,
      },
      { id: 'gone', kind: 'calendar', _deleted: true, updatedAt: 1, ts: 1 },
    ],
  });
  expect(JSON.stringify(snapshot)).not.toContain('SECRET');
});

const moment = (id: string, age: number, fields: Partial<Moment> = {}): Moment => ({
  id,
  ts: ago(age),
  ...fields,
});

test('recent moments ride in full, older ones when a folder holds them, all of them in short', async () => {
  const cases: [recent: number, old: number, shown: number][] = [
    [40, 1000, 150],
    [150, 1000, 150],
    [151, 1000, 151],
    [600, 100, 450],
  ];
  for (const [recent, old, shown] of cases) {
    const filed = { folderId: 'f1' };
    state.events = [
      moment('filed', 900 * DAY, filed),
      ...Array.from({ length: old }, (_, i) => moment(`old${i}`, 36 * DAY + i)),
      ...Array.from({ length: recent }, (_, i) => moment(`new${i}`, i)),
    ];
    const { timeline, index } = await buildPhoneSnapshot();
    expect([timeline.length, timeline[0]?.id, timeline.at(-1)?.id]).toEqual([shown + 1, 'new0', 'filed']);
    expect([index.length, index.at(-1)?.id]).toEqual([recent + old + 1, 'filed']);
  }
});

test('a moment tells its phone what it needs, in as few words as it can', async () => {
  const photo = { photo: '/p.jpg', text: 'Words' };
  const cases: [fields: object, short: object, full: object][] = [
    [{}, {}, {}],
    [{ video: 1 }, { vi: 1 }, { hasVideo: true }],
    [photo, { p: 1, t: 'Words', nl: 'in' }, { hasPhoto: true, caption: 'Words', nl: 'in' }],
    [
      { ...photo, text: ' ' },
      { p: 1, nl: 'nocap' },
      { hasPhoto: true, caption: ' ', nl: 'nocap' },
    ],
    [
      { ...photo, newsletterExclude: true, title: 'T', caption: 'C' },
      { p: 1, t: 'T', nl: 'out' },
      { hasPhoto: true, title: 'T', caption: 'C', nl: 'out' },
    ],
    [
      { ...photo, newsletterExclude: true, folderOnly: true },
      { p: 1, t: 'Words', nl: 'folder', fo: 1 },
      { hasPhoto: true, caption: 'Words', nl: 'folder', folderOnly: 1 },
    ],
    [
      { ...photo, newsletterPublished: true, folderOnly: true },
      { p: 1, t: 'Words', nl: 'sent', fo: 1 },
      { hasPhoto: true, caption: 'Words', nl: 'sent', folderOnly: 1 },
    ],
    [{ photoEdited: true, photoEditedAt: 9 }, { pa: 9 }, { pe: 1, peAt: 9 }],
    [
      { type: 'drawing', dest: 'timeline', source: 'import' },
      { ty: 'drawing', dt: 1, im: 1 },
      { type: 'drawing', dt: 1, imported: 1 },
    ],
    [{ addedAt: now - 47 * HOUR }, { a: now - 47 * HOUR }, { addedAt: now - 47 * HOUR }],
    [{ addedAt: now - 49 * HOUR }, {}, {}],
    [{ text: ` ${'x'.repeat(79)}😀 ` }, { t: 'x'.repeat(79) }, { caption: ` ${'x'.repeat(79)}😀 ` }],
  ];
  state.events = cases.map(([fields], i) => moment(`m${i}`, 9 * DAY + i, fields));
  const { timeline, index } = await buildPhoneSnapshot();
  const row = (i: number, plain: object, fields: object) => ({
    id: `m${i}`,
    ts: ago(9 * DAY + i),
    nl: '',
    ...plain,
    ...fields,
  });
  const short = { ty: 'note', t: '', k: null, f: null, p: 0, vi: 0 };
  expect(index).toEqual(cases.map(([, fields], i) => row(i, short, fields)));
  const none = { kidId: null, kidName: '', folderId: null, hasPhoto: false, hasVideo: false, addedAt: 0 };
  const full = { type: 'note', title: '', caption: '', ...none };
  expect(timeline).toEqual(cases.map(([, , fields], i) => row(i, full, fields)));
});

test('private lists and letters stay here, and what piles up rides with its newest part', async () => {
  const many = <T>(length: number, make: (i: number) => T): T[] => Array.from({ length }, (_, i) => make(i));
  const isPrivate = { scope: 'private' as const };
  state.lists = {
    ...state.lists,
    todo: {
      lists: [{ id: 'ours' }, { id: 'mine', ...isPrivate }],
      items: [
        { id: 'secret', listId: 'mine' },
        ...many(90, (i) => ({ id: `done${i}`, listId: 'ours', done: true, updatedAt: i })),
        { id: 'open', listId: 'ours', updatedAt: 5 },
      ],
    },
    shopping: {
      cats: [
        { id: 'food', hidden: [] } as never,
        { id: 'gifts', ...isPrivate },
        { id: 'rest', hidden: ['a'] } as never,
      ],
      items: [
        { id: 'secret', catId: 'gifts' },
        { id: 'hooks', catId: 'rest' },
        ...many(401, (i) => ({ id: `s${i}`, catId: 'food', done: true })),
      ],
    },
    notes: {
      items: [
        { id: 'secret', ...isPrivate },
        { id: 'note', createdAt: 1 },
        { id: 'newer', createdAt: 2 },
      ],
    },
  };
  state.lettersCards.folders = {
    open: { id: 'open', name: 'Nana' },
    closed: { id: 'closed', ...isPrivate },
    below: { id: 'below', parentId: 'closed' },
  };
  state.lettersCards.items = {
    loose: { id: 'loose', createdAt: 1 },
    filed: { id: 'filed', folderId: 'open', createdAt: 2 },
    below: { id: 'below', folderId: 'below' },
    own: { id: 'own', ...isPrivate },
  };
  const record = { type: 'health-record' };
  state.events = [
    moment('nuts', 4000 * DAY, { ...record, hkind: 'allergy' }),
    ...many(301, (i) => moment(`cold${i}`, i * DAY, record)),
  ];
  const { lists, health } = await buildPhoneSnapshot();
  const { todo, shopping, notes, letters } = lists;
  expect(health.map(({ id }) => id).slice(299)).toEqual(['cold299', 'nuts']);
  expect(todo.lists).toEqual([{ id: 'ours', icon: '✅', purpose: '' }]);
  expect([todo.items.length, todo.items[0]?.id, todo.items[1]?.id, todo.items.at(-1)?.id]).toEqual([
    81,
    'open',
    'done89',
    'done10',
  ]);
  expect(shopping.cats).toEqual([
    { id: 'food', icon: '🛒' },
    { id: 'rest', icon: '🛒', hidden: ['a'] },
  ]);
  expect([shopping.items.length, shopping.items[0]?.id, shopping.items[1]?.id]).toEqual([400, 'hooks', 's2']);
  expect(notes.items.map(({ id }) => id)).toEqual(['newer', 'note']);
  expect(letters.folders).toEqual([{ id: 'open', name: 'Nana', parentId: null }]);
  expect(letters.items.map(({ id }) => id)).toEqual(['filed', 'loose']);
});

test('a letter whose picture has no room goes without, never with its file', async () => {
  const photos = ['/home/x 3000000', '/home/x 2500000', '/home/x 1000', '/home/broken'];
  photos.forEach((photo, i) => (state.lettersCards.items[i] = { id: `${i}`, photo, createdAt: -i }));
  const { letters } = (await buildPhoneSnapshot()).lists;
  expect(letters.items.map(({ photo }) => photo.length)).toEqual([3_000_000, 0, 0, 0]);
});

test('phones keep the pictures that a damaged disk has lost, and a whole one comes back from them', async () => {
  const [soup, cake, face, letter] = [3, 30, 30, 30].map(
    (bytes, i) => `/data/archive/carried/${`${i}`.repeat(40)}-${bytes}.jpg`,
  ) as [string, string, string, string];
  state.lists.recipes = {
    lists: [{ id: 'book' }],
    items: [
      { id: 'soup', listId: 'book', photo: soup },
      { id: 'cake', listId: 'book', photo: cake },
    ],
  };
  state.people = [{ id: 'nana', photo: face }];
  state.lettersCards.items = { dear: { id: 'dear', photo: letter } };
  const [whole, small, dear] = ['data:,abcd', 'data:,ab', 'data:,a'];
  const found: { [path: string]: string } = {};
  let snapshot = null as object | null;
  let reads = 0;
  fakeBridge({
    'photo:thumb': () => ({ ok: false, error: 'gone' }),
    'carried:read': (paths) => paths.map((path) => found[path] ?? null),
    'carried:keep': ([picture = '']) => {
      found[soup] = picture;
      return [soup];
    },
    'relay:snapshot-read': () => {
      reads++;
      return snapshot ? { ok: true, snapshot: snapshot as never } : { ok: false, error: 'offline' };
    },
  });
  // Written over the phones' copy, a blank would be all that is left.
  await expect(buildPhoneSnapshot()).rejects.toThrow('offline');
  snapshot = {
    lists: {
      recipes: {
        items: [
          { id: 'soup', photo: whole },
          { id: 'cake', photo: small },
        ],
      },
      letters: { items: [{ id: 'dear', photo: dear }] },
    },
    people: [{ id: 'nana', photo: '' }],
  };
  for (let i = 0; i < 2; i++) {
    const { lists, people } = await buildPhoneSnapshot();
    const rows = [...lists.recipes.items, ...people, ...lists.letters.items];
    expect(rows.map(({ photo }) => photo)).toEqual([whole, small, '', dear]);
  }
  expect([reads, found]).toEqual([2, { [soup]: whole }]);
});

test('the newest newsletters keep their pages, with small pictures', async () => {
  const page = (...sources: string[]) =>
    `<p>${sources.map((source) => `<img alt="a" SRC = "${source}">`).join('')}</p>`;
  const kept = (source: string) => `<img alt="a" SRC="${small(source, 420)}">`;
  const leftOut = '<img alt="a" data-phone-img="1">';
  const pages = {
    small: page('data:small 100'),
    tooLong: `${page('data:b 1000000')}${'x'.repeat(600_000)}`,
    new: page('data:new 700000', 'https://far.example/a.png', 'data:broken', 'data:new 1600000'),
  };
  state.newsletters = Object.entries(pages).map(([id, html]) => ({ id, html }));
  const { newsletter, newsletters } = await buildPhoneSnapshot();
  const far = '<img alt="a" SRC = "https://far.example/a.png">';
  expect(newsletters.map(({ html }) => html)).toEqual([
    `<p>${kept('data:new 700000')}${far}${leftOut}${leftOut}</p>`,
    undefined,
    `<p>${kept('data:small 100')}</p>`,
  ]);
  expect(newsletter).toBe(newsletters[0]);
});
