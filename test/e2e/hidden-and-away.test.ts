import { expect, test } from 'vitest';
import type { Config } from '../../src/shared/document';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, type App } from './app';
import { act, isLive, joinedBy, localRelay, phoneOf, sorted, stored } from './family';

const DAY = 86_400_000;
const timeout = 240_000;
const ava = { id: 'ava', name: 'Ava', dob: '2019-03-02' };
const folders = [{ id: 'f_diary', name: 'Diary', type: 'custom', icon: '📁' }];
const config: Config = {
  setupComplete: true,
  folders,
  folderVisibility: { f_diary: { visibility: 'custom', parentIds: [] } },
};
const texts = async (app: App) => (await stored(app)).events.map(({ text }) => text);

test(
  'what she hides is out of the other parent’s reach, and reaches him whole once she shows it',
  { timeout },
  async () => {
    const relay = await localRelay();
    const diary = { id: 'diary', type: 'moment', scope: 'shared', text: 'My own words', folderId: 'f_diary' };
    const hers = await launch({ relay, data: { config, family: [ava], events: [diary] } });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const his = await joinedBy(hers, relay);
    await phone.push([{ id: 'night', text: 'Written at night', folderId: 'f_diary' }], { private: true });
    await expect.poll(() => texts(hers)).toContain('Written at night');

    // Whatever his computer says of it, it stays as it is and where it is.
    await his.page.evaluate(async () => {
      const ops = ['diary', 'night'].flatMap((eventId, i) => [
        { kind: 'event-folder', id: `filed ${i}`, ts: Date.now(), eventId, folderId: 'gallery' },
        { kind: 'event-cap', id: `blanked ${i}`, ts: Date.now(), eventId, text: '' },
        { kind: 'event-del', id: `deleted ${i}`, ts: Date.now(), eventId },
      ]);
      await kinhaven.relay.push([...ops, { id: 'his', text: 'And a word of his' }] as never);
    });
    await expect.poll(() => texts(hers)).toContain('And a word of his');
    expect((await stored(hers)).events).toMatchObject([
      { text: 'My own words', folderId: 'f_diary' },
      { text: 'Written at night', folderId: 'f_diary' },
      {},
    ]);
    expect(await texts(his)).not.toContain('My own words');

    await act(hers.page, 'editFolderVisibility', { folder: 'f_diary' });
    await act(hers.page, 'setFolderVisModal', { id: 'family' });
    await act(hers.page, 'saveFolderVisModal');
    await expect.poll(() => texts(his)).toEqual(expect.arrayContaining(['My own words', 'Written at night']));
  },
);

test(
  'what he writes before he hears that she keeps it to herself stands once she shares it',
  { timeout },
  async () => {
    const relay = await localRelay();
    const trip = { id: 'f_trip', name: 'Trip', type: 'custom', icon: '🧭' };
    const photo = { id: 'm', type: 'moment', scope: 'shared', text: 'Day at the see', folderId: trip.id };
    const lists = {
      shopping: {
        cats: [{ id: 'sc-1', name: 'Groceries' }],
        items: [{ id: 'sh-1', catId: 'sc-1', text: 'Milk', createdAt: 1, updatedAt: 1 }],
      },
      notes: { items: [{ id: 'nt-1', text: 'Party', createdAt: 1, updatedAt: 1 }] },
    };
    const family = { visibility: 'family' } as const;
    const shown: Config = { setupComplete: true, folders: [trip], folderVisibility: { [trip.id]: family } };
    const hers = await launch({ relay, data: { config: shown, family: [ava], events: [photo], lists } });
    await isLive(hers);
    const his = await joinedBy(hers, relay);
    const words = async (app: App) => {
      const { events, lists: held } = await stored(app);
      const { shopping, notes } = held;
      return sorted([...events, ...shopping.items, ...notes.items].map(({ text = '' }) => text));
    };
    await expect.poll(() => words(his), { timeout: 30_000 }).toEqual(['Day at the see', 'Milk', 'Party']);
    const share = async (visibility: 'custom' | 'family') => {
      await act(hers.page, 'editFolderVisibility', { folder: trip.id });
      await act(hers.page, 'setFolderVisModal', { id: visibility });
      await act(hers.page, 'saveFolderVisModal');
      await act(hers.page, 'toggleShopCatScope', { id: 'sc-1' });
      await act(hers.page, 'toggleNoteScope', { id: 'nt-1' });
    };

    // Nothing reaches either of them for a minute.
    relay.next('GET /v1/pull*', { status: 503 }, Infinity);
    const him = his.page;
    await him.locator('#nav-lists').click();
    await act(him, 'setListsTab', { id: 'notes' });
    await him.getByText('Party').fill('Party on Sunday');
    await him.keyboard.press('Tab');
    await share('custom');
    await act(him, 'setListsTab', { id: 'shopping' });
    await him.getByLabel('Add to Groceries').fill('Nappies');
    await him.keyboard.press('Enter');
    await act(him, 'editEvent', { id: 'm' });
    await him.getByRole('textbox', { name: 'Description' }).fill('Day at the sea');
    await him.getByRole('button', { name: 'Save' }).click();
    await him.getByText('Context added ✓').waitFor();
    await expect.poll(() => words(his)).toEqual(['Day at the sea', 'Milk', 'Nappies', 'Party on Sunday']);
    await act(him, 'syncNow');
    relay.behave();
    for (const { page } of [hers, his, hers]) await act(page, 'syncNow');
    await expect.poll(() => words(his), { timeout: 20_000 }).not.toContain('Milk');
    await expect.poll(() => words(hers), { timeout: 20_000 }).toContain('Party on Sunday');
    expect(await words(hers)).toContain('Day at the see');
    // Also where a small window leaves out what is said below a title.
    await him.setViewportSize({ width: 900, height: 600 });
    await him.locator(`#nav-folder-${trip.id}`).click();
    await him.getByText('no longer shares this folder').waitFor();

    await share('family');
    const all = ['Day at the sea', 'Milk', 'Nappies', 'Party on Sunday'];
    for (const app of [hers, his]) await expect.poll(() => words(app), { timeout: 30_000 }).toEqual(all);
  },
);

test(
  'what the other parent did while the family’s own computer was off for a month arrives when it is back',
  { timeout },
  async () => {
    let days = 0;
    const relay = await localRelay({ now: () => Date.now() + days * DAY });
    const hers = await launch({ relay, data: { config, family: [ava] } });
    await isLive(hers);
    const add = async ({ page }: App, words: string) => {
      await act(page, 'openComposer');
      await act(page, 'saveMoment', {}, { '.composer textarea': words });
    };
    const his = await joinedBy(hers, relay);
    await add(hers, 'Before the holiday');
    await expect.poll(() => texts(his)).toContain('Before the holiday');
    const { userData } = hers;
    await hers.close();

    days = 31;
    await add(his, 'Her first word');
    relay.calls.length = 0;
    await act(his.page, 'syncNow');
    await expect.poll(() => relay.calls.some(({ path }) => path === '/v1/push')).toBe(true);
    const back = await launch({ relay, userData });
    await isLive(back);
    // He looks for computers that are back when his starts, and then every few minutes.
    await his.restart();
    await isLive(his);
    await expect.poll(() => texts(back), { timeout: 30_000 }).toContain('Her first word');
  },
);

test(
  'a month without the family’s only computer is told until she closes it, and the photos of that time show',
  { timeout },
  async () => {
    let days = 0;
    const relay = await localRelay({ now: () => Date.now() + days * DAY });
    const hers = await launch({ relay, data: { config, family: [ava] } });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    await hers.close();
    days = 40;
    const photo = await samplePhoto('sea', 1, { width: 400, height: 300 });
    await phone.addMoment({ id: 'beach', text: 'First swim' }, { photo });

    days = 45;
    await hers.restart();
    const line = () => hers.page.locator('#lostNotice');
    await line().getByText('nothing from your phone arrived here').waitFor();
    await expect.poll(async () => (await stored(hers)).events).toMatchObject([{ id: 'beach', text: '' }]);
    await hers.restart();
    await line().getByLabel('Close').click();
    await expect.poll(async () => (await stored(hers)).config._lostSeen).toBeGreaterThan(0);
    await hers.restart();
    const sheet = hers.page.locator('#syncMachine');
    await expect.poll(() => sheet.textContent()).toContain('nothing from your phone arrived here');
    expect(await line().isVisible()).toBe(false);
  },
);
