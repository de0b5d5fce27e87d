// The computers that keep a family's archive: one that joined for that, and the one that handed the family over to its phones.

import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import type { InboxItem } from '../../src/shared/document';
import type { Item } from '../../tools/phone';
import { launch, sure, type App } from './app';
import { act, handOver, isLive, joinedBy, localRelay, phoneOf, stored } from './family';

const HERE = 'on this computer only';
const ON_PHONE = 'Who sees this is managed from your phone';
const timeout = 240_000;

const list = (domain: string, part: 'item' | 'container' | 'folder', record: Item): Item => ({
  kind: 'list-op',
  domain,
  op: part,
  [part]: { scope: 'shared', ...record },
});
const moment = (id: string, text: string): Item => ({ id, text, type: 'moment', scope: 'shared' });

const PHOTO =
  'data:image/png;base64,iVBORw0KGgoAAAANSUhEUgAAAAEAAAABCAYAAAAfFcSJAAAADUlEQVR4nGP4z8DwHwAFAAH/iZk9HQAAAABJRU5ErkJggg==';

/** What the phones have, in the changes that tell of it. */
const theirs: readonly Item[] = [
  moment('m-words', 'At the see'),
  moment('m-gone', 'Blurred'),
  moment('m-moved', 'Swimming'),
  { ...moment('m-beach', 'Found a shell'), photo: PHOTO },
  { kind: 'folder-op', folder: { id: 'f_trip', name: 'Trip', icon: '📁', visibility: 'family' } },
  { kind: 'folder-op', folder: { id: 'f_old', name: 'Old', icon: '📁', visibility: 'family' } },
  list('todo', 'container', { id: 'tl-home', name: 'Home' }),
  list('todo', 'item', { id: 'td-bin', listId: 'tl-home', text: 'Bins out', done: false }),
  list('shopping', 'container', { id: 'sc-food', name: 'Food' }),
  list('shopping', 'item', { id: 'sh-milk', catId: 'sc-food', text: 'Milk', done: false }),
  list('wishlist', 'container', { id: 'wl-mia', name: 'Mia' }),
  list('wishlist', 'item', { id: 'wi-kite', listId: 'wl-mia', text: 'A kite', done: false }),
  list('recipes', 'container', { id: 'rl-nana', name: 'Nana' }),
  list('recipes', 'item', { id: 'ri-cake', listId: 'rl-nana', text: 'Cake', method: 'Bake it' }),
  list('notes', 'item', { id: 'nt-wifi', text: 'The code' }),
  list('letters', 'item', {
    id: 'lc-nana',
    kind: 'letter',
    subject: 'Dear Mia',
    text: 'Come soon',
    occasion: '',
  }),
  list('letters', 'folder', { id: 'lf-box', name: 'Box', parentId: null }),
  list('letters', 'item', { id: 'lc-gone', kind: 'letter', subject: 'Old letter', text: 'Hello' }),
  { kind: 'calendar', id: 'c-evening', title: 'Parents’ evening', date: '2027-02-01', type: 'school' },
  { kind: 'calendar', id: 'c-gone', title: 'Cancelled evening', date: '2027-02-02', type: 'school' },
  {
    kind: 'health-op',
    id: 'h-check',
    title: 'Check-up',
    text: 'All well',
    hkind: 'appointment',
    scope: 'shared',
  },
];

type Do = (name: string, data?: Record<string, string>, fields?: Record<string, string>) => Promise<void>;

/** What a parent does there, and what the app says to it; blank where a line above the list says it all the time. */
const deeds: readonly [deed: string, run: (press: Do, page: Page) => Promise<unknown>, says: string][] = [
  [
    'write a moment',
    (press) =>
      press('openComposer').then(() => press('saveMoment', {}, { '.composer textarea': 'Only here' })),
    HERE,
  ],
  [
    'correct a caption',
    (press) =>
      press('editEvent', { id: 'm-words' }).then(() =>
        press('saveEventEdit', {}, { '#eventText': 'At the sea' }),
      ),
    '',
  ],
  [
    'delete a moment',
    (press, page) => press('deleteEventConfirm', { id: 'm-gone' }).then(() => sure(page)),
    'Deleted here ✓ — your phones keep it',
  ],
  [
    'file a moment',
    (press) =>
      press('openSaveToFolder', { id: 'm-moved' }).then(() =>
        press('saveEventToFolder', { folder: 'f_trip' }),
      ),
    HERE,
  ],
  [
    'delete a folder',
    (press, page) => press('deleteFolderDirect', { folder: 'f_old' }).then(() => sure(page)),
    `Folder deleted ✓ — ${HERE}`,
  ],
  ['tick a to-do', (press) => press('toggleTodo', { id: 'td-bin' }), ''],
  ['tick what was bought', (press) => press('toggleShop', { id: 'sh-milk' }), ''],
  ['cross off a gift', (press) => press('toggleWishlistItem', { id: 'wi-kite' }), ''],
  ['hide a wishlist', (press) => press('toggleWishlistScope', { id: 'wl-mia' }), ON_PHONE],
  ['hide a note', (press) => press('toggleNoteScope', { id: 'nt-wifi' }), ON_PHONE],
  ['delete a note', (press) => press('deleteNote', { id: 'nt-wifi' }), ''],
  [
    'write into a recipe',
    (press) =>
      press('editRecipe', { id: 'ri-cake' }).then(() =>
        press('saveRecipe', { id: 'ri-cake' }, { '#rcdMethod': 'Bake it slowly' }),
      ),
    HERE,
  ],
  [
    'write into a letter',
    (press) =>
      press('lcEditItem', { id: 'lc-nana' }).then(() =>
        press('lcSaveItem', {}, { '#lcText': 'Come soon. P.S. Love' }),
      ),
    `Letter saved — ${HERE}`,
  ],
  [
    'move a letter',
    (press) => press('lcMoveItem', { id: 'lc-nana' }).then(() => press('moveLetterTo', { id: 'lf-box' })),
    `Moved to 📁 Box ✓ — ${HERE}`,
  ],
  ['hide a letter', (press) => press('lcToggleItemScope', { id: 'lc-nana' }), ON_PHONE],
  [
    'delete a letter',
    (press, page) => press('lcDeleteItem', { id: 'lc-gone' }).then(() => sure(page)),
    `Deleted — ${HERE}`,
  ],
  [
    'rename a date',
    (press) =>
      press('openCalEvent', { eventId: 'c-evening' }).then(() =>
        press('saveCalendarEvent', {}, { '#calNotes': 'Room 4' }),
      ),
    `updated — ${HERE}`,
  ],
  [
    'delete a date',
    (press) => press('openCalEvent', { eventId: 'c-gone' }).then(() => press('deleteCalFromModal')),
    `Event deleted — ${HERE}`,
  ],
  [
    'write into a health record',
    (press) =>
      press('openHealthRecord', { id: 'h-check' }).then(() =>
        press('saveHealthRecord', {}, { '#hrNotes': 'All well. Back in June' }),
      ),
    HERE,
  ],
  ['hide a health record', (press) => press('toggleHealthRecordScope', { id: 'h-check' }), ON_PHONE],
  [
    'write a newsletter',
    async (press, page) => {
      // The recipe is shown once it is saved.
      await page.keyboard.press('Escape');
      await page.click('#nav-newsletter');
      await page.getByText('can’t email a newsletter').waitFor();
      await page.click('#nlGo');
      await page.getByLabel('Caption').first().fill('Found a shell. It has the sea in it.');
      await press('saveNLDraft');
    },
    'Draft saved',
  ],
  [
    'mail a newsletter',
    async (press) => {
      await press('publishNow');
      await press('pubAddContact', {}, { '#pubName': 'Nana', '#pubEmail': 'nana@mail.example' });
      await press('doPublish');
    },
    'Manage your family account from your phone',
  ],
  [
    'leave a moment out of the newsletter',
    async (press, page) => {
      await page.keyboard.press('Escape');
      await press('toggleNewsletterReady', { id: 'm-beach' });
    },
    `Left out of the newsletter — ${HERE}`,
  ],
];

/** A small change of another part, as somebody's phone makes it afterwards. */
const laterOnPhone: readonly Item[] = [
  list('wishlist', 'item', { id: 'wi-kite', listId: 'wl-mia', text: 'A red kite', done: false }),
  list('recipes', 'item', { id: 'ri-cake', listId: 'rl-nana', text: 'Nana’s cake', method: 'Bake it' }),
  list('letters', 'item', {
    id: 'lc-nana',
    kind: 'letter',
    subject: 'Dear Mia',
    text: 'Come soon',
    occasion: 'Birthday',
  }),
  { kind: 'calendar', id: 'c-evening', title: 'Parents’ evening, 7 pm', date: '2027-02-01', type: 'school' },
  {
    kind: 'health-op',
    id: 'h-check',
    title: 'Check-up at four',
    text: 'All well',
    hkind: 'appointment',
    scope: 'shared',
  },
];

/** What each of those says in the end on an archive computer: what was written there, and what the phone has changed. */
const bothWords: readonly [id: string, own: string, phones: string][] = [
  ['wi-kite', 'true', 'A red kite'],
  ['ri-cake', 'Bake it slowly', 'Nana’s cake'],
  ['lc-nana', 'P.S. Love', 'Birthday'],
  ['lc-nana', 'lf-box', 'Birthday'],
  ['c-evening', 'Room 4', '7 pm'],
  ['h-check', 'Back in June', 'at four'],
];

function stamped(items: readonly Item[], at = Date.now()): Item[] {
  return items.map((item) => {
    const record = (item.item ?? item.container) as Item | undefined;
    if (record) Object.assign(record, { updatedAt: at });
    return {
      id: crypto.randomUUID(),
      ...item,
      ...(item.kind ? { ts: at, updatedAt: at } : { ts: new Date(at).toISOString(), addedAt: at }),
    };
  });
}

/** What stands in the family's records, whatever is noted beside them. */
async function familyOn(app: App) {
  const { config, events, people, lists, lettersCards, calendar } = await stored(app);
  const { todo, shopping, wishlist, recipes, notes } = lists;
  const words = (records: readonly object[]) =>
    (records as Item[])
      .map(({ id, text, title, notes: more, done, method, occasion, scope, folderId, newsletterExclude }) =>
        JSON.stringify([id, text, title, more, !!done, method, occasion, scope, folderId, newsletterExclude]),
      )
      .toSorted();
  return {
    folders: (config.folders ?? []).map(({ id }) => id).toSorted(),
    records: words([
      ...events,
      ...(people ?? []),
      ...[todo, shopping, wishlist, recipes, notes].flatMap(({ items }) => items as object[]),
      ...Object.values(lettersCards.items),
      ...calendar.events,
    ]),
  };
}

test(
  'what is done on an archive computer stays there, the app says so, and no word of it is lost',
  { timeout },
  async () => {
    const relay = await localRelay();
    const family = [{ id: 'ava', name: 'Ava', dob: '' }];
    const hers = await launch({ relay, data: { config: { setupComplete: true }, family } });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const joined = await joinedBy(hers, relay, await phone.invite('archive'), { archiveMachine: true });
    const his = await joinedBy(hers, relay);
    await handOver(hers);
    await phone.push(stamped(theirs));
    const ids = async (app: App) => JSON.stringify(await familyOn(app));
    for (const app of [hers, joined, his]) await expect.poll(() => ids(app)).toContain('h-check');
    const mails = [];
    for (const subject of ['Excursion', 'Lunch menu', 'Recital'])
      mails.push(
        await relay.receive({ from: 'office@school.example', subject, text: subject, trusted: true }),
      );
    const before = await familyOn(his);
    await phone.acknowledge((await phone.pull()).ids);

    for (const { page } of [hers, joined]) {
      const press: Do = (name, data, fields) => act(page, name, data, fields);
      const toast = page.locator('#toast');
      for (const [deed, run, says] of deeds) {
        await toast.evaluate((line) => void (line.textContent = ''));
        await run(press, page);
        if (says) await expect.poll(() => toast.textContent(), { message: deed }).toContain(says);
      }
      for (const view of ['lists', 'wishlist', 'recipes']) {
        await page.click(`#nav-${view}`);
        await page.locator(`#view-${view}`).getByText('stays on this computer only').waitFor();
      }
      await press('checkMail');
      await page.click('#nav-inbox');
      await page.getByText('Recital').first().waitFor();
      const inbox = (await page.evaluate(() => kinhaven.storage.get('inbox'))) as InboxItem[];
      const idOf = (subject: string) => ({ id: inbox.find((item) => item.subject === subject)!.id });
      await press('dismissInbox', idOf('Excursion'));
      await press('deleteInboxItem', idOf('Lunch menu'));
      await sure(page);
      await expect.poll(() => toast.textContent()).toContain(`Email deleted — ${HERE}`);
      await press('leadToMail', { deed: 'quickFile', ...idOf('Recital'), folder: 'f_trip' });
      await expect.poll(() => toast.textContent()).toContain('Filed in 📁 Trip');
    }

    await phone.push(stamped([...laterOnPhone, moment('m-last', 'After all that')]));
    for (const app of [hers, joined, his]) await expect.poll(() => ids(app)).toContain('After all that');
    // He has what he had, and what the phone has told since.
    const now = await familyOn(his);
    expect(now.folders).toEqual(before.folders);
    const told = ['m-last', ...bothWords.map(([id]) => id)];
    const untold = ({ records }: typeof now) =>
      records.filter((line) => !told.some((id) => line.includes(id)));
    expect(untold(now)).toEqual(untold(before));
    for (const app of [hers, joined]) {
      const { records } = await familyOn(app);
      for (const [id, own, phones] of bothWords) {
        const [here, there] = [records, now.records].map((all) => all.find((line) => line.includes(id)));
        expect([here, there]).toEqual([expect.stringContaining(own), expect.not.stringContaining(own)]);
        expect([here, there]).toEqual(Array(2).fill(expect.stringContaining(phones)));
      }
    }
    expect(mails.map((id) => relay.account().mail.get(id!)?.deleted)).toEqual([false, false, false]);
    expect((await phone.pull()).items).toEqual([]);
  },
);
