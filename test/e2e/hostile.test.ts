// What somebody who got hold of the family's key can send from a device of their own: anything in any field, markup, ids
// that name other things, paths of this computer. None of it runs, and no screen lacks what the family itself has.

import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { press } from '../../tools/demo-computer';
import { pairPhone, type Item } from '../../tools/phone';
import { startRelay } from '../../tools/relay/server';
import { launch } from './app';

const markup = `"'><img src=x onerror="window.wasRun=1"><script>window.wasRun=1</script>\u202E`;
const wrong: unknown[] = [
  null,
  7,
  1e300,
  [],
  ['/etc/passwd'],
  { toString: 1, length: 3 },
  markup,
  '/etc/passwd',
  '0001-01-01',
  '275761-99-99',
  'x'.repeat(20_000),
  'https://stranger.example/seen.png',
];
const ids = ['__proto__', 'constructor', markup, '../../x', "a'b c"];

const now = Date.now();
const ts = new Date(now).toISOString();
const day = new Date(now - new Date(now).getTimezoneOffset() * 60_000).toISOString().slice(0, 10);
const photo = 'data:image/gif;base64,R0lGODlhAQABAAAAACw=';
const moment = { ts, addedAt: now, type: 'moment', text: 'Sound', kidId: 'ava', scope: 'shared', photo };

/** A whole record of each kind, and the op that brings it when it doesn't travel as itself. */
const kinds: [record: Item, part?: string, op?: Item][] = [
  [
    {
      ...moment,
      title: '',
      tags: ['p'],
      folderId: null,
      folderOnly: false,
      video: '',
      poster: '',
      origPhoto: '',
    },
  ],
  [{ ...moment, _photoRef: null, _videoRef: null, created_ts: ts, source: '', photoEdited: true }],
  [{ ...moment, type: 'drawing', dest: 'gallery', from: '' }],
  [{ ...moment, type: 'medicine', med: { name: 'Sound', dose: '5' } }],
  [{ ...moment, folderId: 'beach', folderOnly: true }],
  [
    {
      kind: 'health-op',
      updatedAt: now,
      ts,
      title: 'Sound',
      text: '',
      kidId: 'ava',
      hkind: 'growth',
      scope: 'shared',
      growth: { weight: '9', vaccine: '', nextDue: day, severity: 'mild', photo },
    },
  ],
  [
    {
      kind: 'calendar',
      title: 'Sound',
      date: day,
      time: '09:00',
      timeEnd: '10:00',
      type: '',
      notes: '',
      who: 'kid:ava',
      kidId: 'ava',
      recurring: 'weekdays',
      byWeekday: [0, 1, 2, 3, 4, 5, 6],
      recEvery: 1,
      recUntil: null,
      recSkip: [],
      doneDates: [],
      scope: 'shared',
      updatedAt: now,
    },
  ],
  [{ name: 'Sound', dob: '2019-03-02', notes: '', photoData: '' }, 'child', { kind: 'family-op' }],
  [
    {
      name: 'Sound',
      relationship: 'partner',
      email: '',
      mobile: '',
      phone: '',
      address: '',
      dob: day,
      birthday: day,
      kids: [],
      updatedAt: now,
    },
    'person',
    { kind: 'people-op' },
  ],
  [{ name: 'Sound', icon: '📁', visibility: 'family' }, 'folder', { kind: 'folder-op' }],
  [
    { listId: 'l', text: 'Sound', due: day, time: '09:00', color: 'red', done: false, updatedAt: now },
    'item',
    { kind: 'list-op', domain: 'todo', op: 'item' },
  ],
  ...(['notes', 'recipes', 'wishlist'] as const).map((domain): (typeof kinds)[number] => [
    { listId: '', text: 'Sound', note: '', ingredients: '', method: '', photo, updatedAt: now },
    'item',
    { kind: 'list-op', domain, op: 'item' },
  ]),
  [
    { name: 'Sound', icon: '🛒', purpose: '', updatedAt: now },
    'container',
    { kind: 'list-op', domain: 'shopping', op: 'container' },
  ],
  [
    {
      kind: 'letter',
      folderId: '',
      from: '',
      kidId: 'ava',
      subject: '',
      text: 'Sound',
      photo,
      updatedAt: now,
    },
    'item',
    { kind: 'list-op', domain: 'letters', op: 'item' },
  ],
  [{ admin: 'Sound', coparent: 'Sound', familyName: 'Sound', kind: 'names-op' }],
  [{ eventId: 'own', text: 'Our own', kind: 'event-cap' }],
  [{ eventId: 'x1', folderId: 'beach', meta: { type: 'drawing', kidId: 'ava' }, kind: 'event-folder' }],
  [{ eventId: 'x2', photo, editedAt: now, kind: 'photo-edit' }],
];

test('what a hostile device sends runs nothing and hides nothing', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const own = { ...moment, text: 'Our own', title: 'Our own', addedAt: now + 9e6 };
  const app = await launch({
    relay,
    data: {
      config: {
        setupComplete: true,
        folders: [{ id: 'beach', name: 'Beach', type: 'custom' }],
        folderVisibility: { beach: { visibility: 'family' } },
      },
      family: [{ id: 'ava', name: 'Ava', dob: '2019-03-02' }],
      events: [
        { ...own, id: 'own' },
        { ...own, id: 'drawn', type: 'drawing' },
        { ...own, id: 'record', type: 'health-record', folderId: 'health' },
        { ...own, id: 'filed', folderId: 'beach', folderOnly: true },
      ],
      calendar: {
        events: [{ id: 'e', title: 'Our own', date: day, time: '00:01', updatedAt: now }],
        deleted: [],
      },
    },
  });
  const failures: string[] = [];
  const watch = (page: Page) => {
    page.on('pageerror', ({ stack = '' }) => failures.push(stack.slice(0, 400)));
    page.on('console', (line) => line.type() === 'error' && failures.push(line.text().slice(0, 400)));
    page.on(
      'request',
      (request) => request.url().includes('stranger.example') && failures.push(request.url()),
    );
  };
  watch(app.page);
  await app.page.getByText('synced · relay · live').waitFor();
  const pairing = await app.page.evaluate(() => kinhaven.relay.pairGenerate());
  if (!pairing.ok) throw new Error(pairing.error);
  const phone = await pairPhone(pairing.code, relay.certificate);
  const items = kinds.flatMap(([record, part, op]) => spoilt(record, part, op));
  for (let at = 0; at < items.length; at += 200) await phone.push(items.slice(at, at + 200));
  await phone.addMoment({ text: 'The last one', addedAt: now + 9e6 });
  await app.page.locator('#tlFeed').getByText('The last one').waitFor({ timeout: 60_000 });

  for (const view of ['timeline', 'today', 'health', 'gallery', 'calendar', 'folder-beach']) {
    await press(app.page, { do: 'switchView', view });
    await app.page.locator(`#view-${view}`).getByText('Our own').first().waitFor({ state: 'attached' });
    const opened = await openAll(app.page, `#view-${view}`);
    if (view !== 'today') expect(opened, view).toBeGreaterThan(5);
  }
  for (const view of ['family', 'lists', 'recipes', 'wishlist', 'letters', 'newsletter', 'search']) {
    await press(app.page, { do: 'switchView', view });
    await app.page.locator(`#view-${view}`).waitFor();
    if (view === 'search') {
      await app.page.locator('#searchInput').fill('sound');
      await app.page.locator('#searchResults').getByText('Family & contacts').waitFor();
    }
    await openAll(app.page, `#view-${view}`);
  }
  expect(await app.page.evaluate(() => 'wasRun' in window)).toBe(false);
  expect([...new Set(failures)]).toEqual([]);

  await app.restart();
  watch(app.page);
  await app.page.locator('#tlFeed').getByText('Our own').first().waitFor();
  await phone.addMoment({ text: 'After the restart', addedAt: now + 10e6 });
  await app.page.locator('#tlFeed').getByText('After the restart').waitFor({ timeout: 30_000 });
  const onPhone = async () => JSON.stringify(await phone.readSnapshot());
  await expect.poll(onPhone).toContain('After the restart');
  expect([...new Set(failures)]).toEqual([]);
});

let made = 0;

/** The record once with each wrong value in each of its fields, and under each id. */
function spoilt(record: Item, part?: string, op?: Item): Item[] {
  const records = [
    ...Object.keys(record)
      .filter((field) => field !== 'kind' || part)
      .flatMap((field) => wrong.map((value) => ({ id: `x${made++}`, ...record, [field]: value }))),
    ...ids.map((id) => ({ ...record, id })),
  ];
  return part ? records.map((each) => ({ id: `x${made++}`, ts: now, ...op, [part]: each })) : records;
}

/** Presses what opens a dialog, up to forty controls of each kind; answers how many dialogs came up. */
function openAll(page: Page, view: string): Promise<number> {
  return page.evaluate(async (selector) => {
    const openers = /^(open(?!FolderFile|HealthDocument)|edit|add(Context|CalOnDay))/;
    const pressed: Record<string, number> = {};
    let opened = 0;
    for (const control of document.querySelectorAll<HTMLElement>(`${selector} [data-do]`)) {
      const action = control.dataset['do']!;
      pressed[action] = (pressed[action] ?? 0) + 1;
      if (!openers.test(action) || pressed[action] > 40) continue;
      control.click();
      await new Promise((resolve) => setTimeout(resolve, 5));
      const veils = [...document.querySelectorAll<HTMLElement>('.modal-veil.show, .veil.show')];
      opened += veils.length;
      for (const veil of veils) veil.click();
    }
    return opened;
  }, view);
}
