import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { dirname, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Config, LettersCards, Lists } from '../../src/shared/document';
import { createFamily, pairPhone } from '../../tools/phone';
import { startRelay } from '../../tools/relay/server';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, sure, type App } from './app';
import { act, isLive, localRelay, phoneOf, writeFamilyWithSecrets } from './family';

const DAY = 86_400_000;
const children = [{ id: 'k1', name: 'Ava', dob: '2019-03-02' }];

test('a joined computer starts completely fresh after a backup, and the backup brings everything back', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const phone = await createFamily(relay, { children });
  const drive = temporary('kh-drive-');
  const choose = folderPicker(drive);
  const app = await launch({ relay, env: { PATH: `${choose.programs}:${process.env['PATH']}` } });
  const { page } = app;
  await page.getByRole('button', { name: "I'm a co-parent" }).click();
  const { joinUrl, accessCode } = await phone.invite('coparent');
  await page.locator('#joinInviteId').fill(joinUrl);
  await page.locator('#joinAccessCode').fill(accessCode);
  await page.locator('#joinSubmitBtn').click();
  await page.getByText('Skip').click();
  await page.getByRole('button', { name: 'Later' }).click();

  const moments = [{ id: 'm1', ts: '2026-02-03T08:00:00.000Z', type: 'first', text: 'First day of school' }];
  await page.evaluate((events) => kinhaven.storage.set('events', events), moments);
  await app.restart();
  await phone.call('POST', '/v1/coparent/revoke', {});
  await app.page.evaluate(async () => {
    for (let i = 0; i < 3; i++) await kinhaven.relay.pull();
  });
  await app.page.getByText('Continue on my own — start my own Kinhaven').click({ timeout: 45_000 });
  await app.page.getByText('Start completely fresh').click();
  const create = async () => {
    await app.page.getByRole('button', { name: 'Create my Kinhaven' }).click();
    await app.page.getByPlaceholder('CREATE').fill('create');
    await app.page.keyboard.press('Enter');
  };
  choose.next(join(drive, 'unplugged'));
  await create();
  await app.page.getByText('Backup failed: The drive disappeared part-way through').waitFor();
  expect(stored(app, 'events')).toEqual(moments);

  choose.next(drive);
  await create();
  await app.page.getByText("✓ This is your own Kinhaven now — you're the admin").waitFor();
  expect(stored(app, 'events')).toEqual([]);
  expect(stored(app, 'family')).toMatchObject([{ name: 'Ava' }]);
  const [bundle] = readdirSync(drive);
  const manifest = JSON.parse(readFileSync(join(drive, bundle!, 'backup-manifest.json'), 'utf8')) as object;
  expect(manifest).toMatchObject({ complete: true, skipped: 0 });

  choose.next(join(drive, bundle!));
  // Another family's account now, so this computer must be linked up again.
  expect(await app.page.evaluate(() => kinhaven.backup.restore())).toMatchObject({
    ok: true,
    skipped: 0,
    credentials: 'different-account',
  });
  await app.reopened();
  await app.page.locator('#s-disconnected.active').waitFor();
  expect(stored(app, 'events')).toEqual(moments);
  expect(stored<Config>(app, 'config').accountId).toBe(phone.account);
});

test('on a new computer everything comes back with its pictures, and the family goes on as if nothing had happened', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const drive = temporary('kh-drive-');
  const choose = folderPicker(drive);
  const old = await launch({ relay, data: { config: { setupComplete: true }, family: children } });
  const photo = join(old.dataDir, 'archive', 'photos', '2026', 'first day.jpg');
  mkdirSync(dirname(photo), { recursive: true });
  writeFileSync(photo, await samplePhoto('sea', 1, { width: 400, height: 300 }));
  const moment = { id: 'm1', ts: '2026-02-03T08:00:00.000Z', addedAt: 1, text: 'First day of school', photo };
  const mistake = { id: 'm2', ts: '2026-02-04T08:00:00.000Z', addedAt: 2, text: 'Written twice' };
  await old.page.evaluate((events) => kinhaven.storage.set('events', events), [moment, mistake]);
  await old.restart();
  await expect.poll(() => old.page.evaluate(async () => (await kinhaven.relay.status()).paired)).toBe(true);
  const pairing = await old.page.evaluate(() => kinhaven.relay.pairGenerate());
  const phone = await pairPhone((pairing as { code: string }).code, relay.certificate);
  // As the app's first versions kept it: all of an e-mail stands in the list.
  const html = `<table><tr><td>${'Dear families, '.repeat(200)}</td></tr></table><p>See you at the fair</p>`;
  const mail = { id: 'e1', kind: 'email', subject: 'Fair', date: new Date().toISOString(), html };
  const made = await old.page.evaluate(
    async ({ dest, inbox }) => {
      await kinhaven.storage.set('inbox', inbox);
      return kinhaven.backup.run({ dest });
    },
    { dest: drive, inbox: [mail] },
  );
  expect(made).toMatchObject({ ok: true, verified: true });
  const { deviceId } = await old.page.evaluate(() => kinhaven.relay.status());
  await act(old.page, 'deleteEventConfirm', { id: 'm2' });
  await sure(old.page);
  await act(old.page, 'openComposer');
  await act(old.page, 'saveMoment', {}, { '.composer textarea': 'Since the backup' });
  const shown = async () => JSON.stringify((await phone.readSnapshot())?.timeline);
  await expect.poll(shown, { timeout: 30_000 }).toContain('Since the backup');
  expect(await shown()).not.toContain('Written twice');
  await old.close();
  rmSync(old.dataDir, { recursive: true });
  await phone.addMoment({ text: 'While it was broken' });

  const app = await launch({ relay, env: { PATH: `${choose.programs}:${process.env['PATH']}` } });
  choose.next((made as { dest: string }).dest);
  await app.page.getByText('Restore from a backup…').click();
  await app.page.getByText('This computer needs linking up again').waitFor();
  await app.reopened();
  const { page } = app;
  // There was nothing here before that anybody would want back.
  expect(await page.evaluate(() => kinhaven.backup.setAside())).toEqual([]);
  const image = page.locator('.moment', { hasText: 'First day of school' }).locator('img');
  await expect.poll(() => image.evaluate(({ naturalWidth }: HTMLImageElement) => naturalWidth)).toBe(400);

  await page.getByRole('dialog').getByRole('button', { name: 'Enter a code' }).click();
  await page.getByLabel('Paste the pairing code', { exact: true }).fill(phone.pairingCode());
  await page.getByText('Join this family').click();
  const status = () => page.evaluate(() => kinhaven.relay.status());
  await expect.poll(status).toMatchObject({ paired: true, coParent: false });
  expect((await status()).deviceId).not.toBe(deviceId);
  await page.locator('.moment').getByText('Since the backup').waitFor();
  await page.locator('.moment').getByText('While it was broken').waitFor();
  await expect.poll(() => page.getByText('Written twice').count()).toBe(0);
  await phone.addMoment({ text: 'Home again' });
  await page.locator('.moment').getByText('Home again').waitFor();
  // It speaks for the family, as the old one did.
  await expect.poll(shown).toContain('Home again');
  expect(await shown()).not.toContain('Written twice');

  await act(page, 'checkMail');
  await expect.poll(() => stored<object[]>(app, 'inbox')[0]).not.toHaveProperty('html');
  await page.reload();
  await page.click('#nav-inbox');
  await page.getByText('👁 View').click();
  await page.frameLocator('#emailViewHtml iframe').getByText('See you at the fair').waitFor();
});

test('whoever has restored the wrong backup takes everything back, and is still in the family’s account', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const drive = temporary('kh-drive-');
  const choose = folderPicker(drive);
  const app = await launch({
    relay,
    data: { config: { setupComplete: true }, family: children, events: [{ id: 'm1', text: 'Forst steps' }] },
    env: { PATH: `${choose.programs}:${process.env['PATH']}` },
  });
  await isLive(app);
  const phone = await phoneOf(app, relay);
  const made = await app.page.evaluate((dest) => kinhaven.backup.run({ dest }), drive);
  await act(app.page, 'openComposer');
  await act(app.page, 'saveMoment', {}, { '.composer textarea': 'Since the backup' });
  await act(app.page, 'editEvent', { id: 'm1' });
  await act(app.page, 'saveEventEdit', {}, { '.dialog textarea': 'First steps' });
  const shown = async () => JSON.stringify((await phone.readSnapshot())?.timeline);
  await expect.poll(shown, { timeout: 30_000 }).toContain('First steps');
  choose.next((made as { dest: string }).dest);
  await app.page.evaluate(() => kinhaven.backup.restore());
  await app.reopened();
  const { page } = app;
  await page.locator('#s-main.active').waitFor();
  expect(await page.getByText('Since the backup').count()).toBe(0);
  await phone.addMoment({ text: 'In the meantime' });
  await page.locator('.moment').getByText('In the meantime').waitFor();
  await expect.poll(shown, { timeout: 30_000 }).toContain('In the meantime');

  await act(page, 'switchView', { view: 'data' });
  await page.getByText('Take it back…').click();
  // Too soon a second press counts as half of a double click.
  await page.waitForTimeout(600);
  await page.getByText('Replace everything on this computer with it').click();
  await app.reopened();
  // The phones have the old words by now.
  for (const words of ['In the meantime', 'Since the backup', 'First steps'])
    await app.page.locator('.moment').getByText(words).waitFor();
  await app.page.getByText('synced · relay · live').waitFor();
});

test(
  'her desktop’s backup, put back on the laptop that she uses beside it, costs nothing of what came since',
  { timeout: 120_000 },
  async () => {
    const relay = await localRelay();
    const drive = temporary('kh-drive-');
    const choose = folderPicker(drive);
    const config = { setupComplete: true };
    const events = ['Deleted since', 'From before'].map((text) => ({ id: text.slice(0, 4), text }));
    const desktop = await launch({ relay, data: { config, family: children, events } });
    await isLive(desktop);
    const phone = await phoneOf(desktop, relay);
    const made = await desktop.page.evaluate((dest) => kinhaven.backup.run({ dest }), drive);
    await act(desktop.page, 'openComposer');
    await act(desktop.page, 'saveMoment', {}, { '.composer textarea': 'Came since' });
    await act(desktop.page, 'deleteEventConfirm', { id: 'Dele' });
    await sure(desktop.page);

    const env = { PATH: `${choose.programs}:${process.env['PATH']}` };
    const laptop = await launch({ relay, env, data: { config, family: children } });
    await laptop.page.evaluate((code) => kinhaven.relay.pairAccept(code, false), phone.pairingCode());
    for (const each of [laptop, desktop]) {
      await each.restart();
      await isLive(each);
    }
    const texts = () => stored<{ text: string }[]>(laptop, 'events').map(({ text }) => text);
    await expect.poll(texts, { timeout: 30_000 }).toContain('Came since');
    choose.next((made as { dest: string }).dest);
    await laptop.page.evaluate(() => kinhaven.backup.restore());
    await laptop.reopened();
    await isLive(laptop);
    await expect.poll(texts, { timeout: 30_000 }).toEqual(['From before', 'Came since']);
  },
);

test('a computer whose settings are damaged gets its family back from a backup, and stays connected', async () => {
  const relay = await localRelay();
  const drive = temporary('kh-drive-');
  const choose = folderPicker(drive);
  const env = { PATH: `${choose.programs}:${process.env['PATH']}` };
  const app = await launch({ relay, env, data: { config: { setupComplete: true }, family: children } });
  await isLive(app);
  const made = await app.page.evaluate((dest) => kinhaven.backup.run({ dest }), drive);
  choose.next((made as { dest: string }).dest);
  await app.close();
  writeFileSync(join(app.dataDir, 'config.json'), '{"setupComp');
  await app.restart();
  await app.page.getByText('Restore from a backup…').click();
  await app.reopened();
  await isLive(app);
  await app.page.locator('nav', { hasText: 'Ava' }).first().waitFor();
});

test(
  'a family that has moved to a new computer goes on there, however often the old one is opened again',
  { timeout: 180_000 },
  async () => {
    let days = 0;
    const relay = await localRelay({ now: () => Date.now() + days * DAY });
    const drive = temporary('kh-drive-');
    const choose = folderPicker(drive);
    const people = [{ id: 'nana', name: 'Nana', email: 'nana@family.example', canReceive: true }];
    const old = await launch({ relay, data: { config: { setupComplete: true }, family: children, people } });
    await isLive(old);
    const phone = await phoneOf(old, relay);
    const made = await old.page.evaluate((dest) => kinhaven.backup.run({ dest }), drive);
    await old.close();

    const app = await launch({ relay, env: { PATH: `${choose.programs}:${process.env['PATH']}` } });
    choose.next((made as { dest: string }).dest);
    await app.page.getByText('Restore from a backup…').click();
    await app.page.getByText('This computer needs linking up again').waitFor();
    await app.reopened();
    const { page } = app;
    await page.getByRole('dialog').getByRole('button', { name: 'Enter a code' }).click();
    await page.getByLabel('Paste the pairing code', { exact: true }).fill(phone.pairingCode());
    await page.getByText('Join this family').click();
    const shown = async () => JSON.stringify((await phone.readSnapshot())?.timeline);
    const write = async (words: string) => {
      await act(page, 'openComposer');
      await act(page, 'saveMoment', {}, { '.composer textarea': words });
    };
    const useOldOne = async () => {
      await old.restart();
      await isLive(old);
      await act(old.page, 'syncNow');
      await expect.poll(async () => JSON.stringify(stored(old, 'events'))).toContain('Moving day');
      await old.close();
    };
    await write('Moving day');
    await expect.poll(shown, { timeout: 30_000 }).toContain('Moving day');

    days = 3;
    await useOldOne();
    // Within a day of that nobody can know that it is off for good.
    const newsletter = { id: 'nl-1', title: 'Our news', items: [{ text: 'We have moved' }] };
    const asked = { kind: 'newsletter-op', op: 'save', id: 'nl-1', ts: Date.now(), newsletter, send: true };
    await phone.push([asked]);
    await write('The first week');
    await expect.poll(() => JSON.stringify(stored(app, 'newsletters'))).toContain('Our news');
    expect(relay.account().sent).toEqual([]);

    days = 4.1;
    await act(page, 'syncNow');
    await expect.poll(shown, { timeout: 30_000 }).toContain('The first week');
    await expect.poll(() => relay.account().sent.length).toBe(1);
    for (const week of [2, 3, 4]) {
      days = 7 * week;
      await useOldOne();
      days++;
      await write(`Week ${week}`);
      await expect.poll(shown, { timeout: 30_000 }).toContain(`Week ${week}`);
      expect(await shown()).toContain('Moving day');
    }
    expect(relay.account().sent).toHaveLength(1);
  },
);

test(
  'a backup that others had in their hands brings back all that is the family’s, and nothing that they put there',
  { timeout: 120_000 },
  async () => {
    const relay = await localRelay();
    const userData = temporary('kh-user-');
    await writeFamilyWithSecrets(join(userData, 'kinhaven-data'));
    const choose = folderPicker(userData);
    const env = { PATH: `${choose.programs}:${process.env['PATH']}` };
    const app = await launch({ relay, userData, env });
    await isLive(app);
    const made = await app.page.evaluate((dest) => kinhaven.backup.run({ dest }), temporary('kh-drive-'));
    const { dest } = made as { dest: string };
    const inner = join(dest, 'kinhaven-data');
    const change = <Kept>(key: string, act: (record: Kept) => void): Kept => {
      const file = join(inner, `${key}.json`);
      const record = JSON.parse(readFileSync(file, 'utf8')) as Kept;
      const before = structuredClone(record);
      act(record);
      writeFileSync(file, JSON.stringify(record));
      return before;
    };
    const spoil = (list: object[]) => void list.push(...spoilt(list));
    const own = {
      events: change('events', spoil),
      people: change('people', spoil),
      lists: change<Lists>('lists', ({ todo, shopping, notes, recipes, wishlist }) =>
        [todo, shopping, notes, recipes, wishlist].flatMap(Object.values<object[]>).forEach(spoil),
      ),
      lettersCards: change<LettersCards>('lettersCards', ({ items }) => {
        for (const [at, letter] of spoilt(Object.values(items)).entries())
          items[`bad-${at}`] = letter as never;
      }),
    };
    for (const key of ['family', 'newsletters', 'inbox']) change(key, spoil);
    change<Config>('config', (config) => {
      Object.assign(config, { parentNames: null, deletedMoments: null });
      spoil(config.folders!);
    });
    symlinkSync(join(userData, 'instance.sock'), join(inner, 'archive', 'no-file.jpg'));
    symlinkSync(join(userData, 'kinhaven-data', '_secrets.enc'), join(inner, 'archive', 'keys.jpg'));

    choose.next(dest);
    expect(await app.page.evaluate(() => kinhaven.backup.restore())).toMatchObject({
      needsConfirm: 'incomplete',
      error: expect.stringContaining('only a link to a file in') as string,
    });
    const restored = await app.page.evaluate(() => kinhaven.backup.restore({ acceptIncomplete: true }));
    // The link, and the path that records name.
    expect(restored).toMatchObject({ ok: true, leftOut: 2 });
    await app.reopened();
    const { page } = app;
    const failures: string[] = [];
    page.on('pageerror', ({ stack = '' }) => failures.push(stack));
    page.on('console', (line) => line.type() === 'error' && failures.push(line.text()));
    await page.reload();
    await page.locator('.moment').first().waitFor();
    await page.getByText('synced · relay · live').waitFor();
    const views =
      'health today calendar gallery lists recipes wishlist letters inbox newsletter family settings search';
    for (const view of views.split(' ')) {
      await act(page, 'switchView', { view });
      await page.locator(`#view-${view}`).waitFor();
      if (view === 'search') await page.locator('#searchInput').fill('a');
      if (view === 'search') await page.locator('#searchResults').getByText('Lists').first().waitFor();
    }
    expect([...new Set(failures)]).toEqual([]);

    const now = await page.evaluate(async (keys) => {
      const records = await Promise.all(keys.map(async (key) => [key, await kinhaven.storage.get(key)]));
      return Object.fromEntries(records) as Record<string, unknown>;
    }, Object.keys(own));
    expect(now).toMatchObject({ lettersCards: own.lettersCards });
    const listed = (lists: Lists) =>
      Object.values(lists)
        .flatMap((store: object) => Object.values(store).flat() as { photo?: unknown }[])
        .map((item) => ({ ...item, ...(item.photo !== undefined && { photo: pictureIn(item.photo) }) }));
    expect(listed(now['lists'] as Lists)).toEqual(expect.arrayContaining(listed(own.lists)));
    expect(JSON.stringify(now)).not.toContain(`"photo":"${OUTSIDE}`);
  },
);

const OUTSIDE = '/etc/passwd';

/** The first record of a list once with each wrong value in each of its fields. */
function spoilt(list: readonly object[]): object[] {
  const wrong = [null, 7, [], { a: null }, OUTSIDE];
  const [record = {}] = list;
  return Object.keys(record).flatMap((field, at) =>
    wrong.map((value, i) => ({ ...record, id: `bad-${at}-${i}`, relayId: `bad-${at}-${i}`, [field]: value })),
  );
}

/** Plays the parent before the system's folder dialog. */
function folderPicker(at: string) {
  const programs = temporary('kh-picker-');
  const answer = join(programs, 'answer');
  writeFileSync(join(programs, 'zenity'), `#!/bin/sh\ncat '${answer}'\n`, { mode: 0o755 });
  const next = (folder: string) => writeFileSync(answer, `${folder}\n`);
  next(at);
  return { programs, next };
}

function temporary(name: string): string {
  const folder = mkdtempSync(join(tmpdir(), name));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

/** A photo that lies beside its record, as it stood there before. */
function pictureIn(photo: unknown): unknown {
  if (typeof photo !== 'string' || !photo.includes('carried')) return photo;
  return `data:image/jpeg;base64,${readFileSync(photo, 'base64')}`;
}

function stored<Kept>({ dataDir }: App, key: string): Kept {
  return JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8')) as Kept;
}
