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
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { expect, onTestFinished, test, vi } from 'vitest';
import type { LibraryRow } from '../../src/host/archive/library-index';
import type { Config, Moment } from '../../src/shared/document';
import { SERVICES, writeSampleExport } from '../../tools/sample-exports';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said, type App } from './app';
import { isLive, joinedBy, localRelay, phoneOf, stored as kept } from './family';

const records = { config: { setupComplete: true }, family: [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }] };

test.each(SERVICES)(
  'an export of %s is found, comes in with its dates and words, and never twice',
  async (service) => {
    const home = someHome();
    const isFolder = service === 'folder';
    const { found, paths } = await writeSampleExport(join(home, 'Downloads'), service, {
      photos: 20,
      parts: isFolder ? 0 : 1,
    });
    // Plays the parent before the system's own dialog.
    writeFileSync(join(home, 'zenity'), `#!/bin/sh\necho '${paths[0]}'\n`, { mode: 0o755 });
    const app = await launch({
      data: records,
      env: { HOME: home, PATH: `${home}:${process.env['PATH']}` },
    });
    const { page } = app;
    await page.click('#nav-settings');
    await page.locator('#view-settings [data-view=data]').click();
    await page.locator(`#view-data .way[data-id=${service}]`).click();
    const choose = async () => {
      if (!isFolder) return page.getByText('Use this').click();
      await page.getByText('📁 Choose the file manually…').click();
      await page.getByRole('dialog').getByText('A folder', { exact: true }).click();
    };
    if (!isFolder) await page.click('#importScanBtn');
    await choose();
    await page.click('#importGoBtn');
    await page.locator('#importProg').getByText('20 brought in').waitFor();

    const folder = stored<Config>(app, 'config').folders!.at(-1)!;
    expect(stored<Config>(app, 'config').folderReach).toEqual({ [folder.id]: 'local' });
    const known = (ms: number | null, words = '') => `${new Date(ms!).toISOString()} ${words}`;
    const moments = stored<Moment[]>(app, 'events').filter(({ folderId }) => folderId === folder.id);
    const photos = Object.values(found).filter(({ role }) => role === 'photo');
    expect(moments.map(({ ts, text }) => known(Date.parse(ts!), text)).toSorted()).toEqual(
      photos.map(({ ms, caption }) => known(ms, caption)).toSorted(),
    );

    await choose();
    await page.click('#importGoBtn');
    await page.getByText('20 of these are already in your archive').waitFor();
    expect(stored<Moment[]>(app, 'events')).toHaveLength(20);
  },
);

test(
  'an export in four parts goes from the family’s archive computer to both parents, and nothing of it unasked',
  { timeout: 180_000 },
  async () => {
    const home = someHome();
    const { found } = await writeSampleExport(join(home, 'Downloads'), 'google', { photos: 105, parts: 4 });
    const photos = Object.keys(found).filter((name) => !name.endsWith('.mp4')).length;
    vi.stubEnv('HOME', home);
    onTestFinished(() => void vi.unstubAllEnvs());
    const relay = await localRelay();
    const hers = await launch({ relay, data: records });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const his = await joinedBy(hers, relay);
    const archive = await joinedBy(hers, relay, await phone.invite('archive'), { archiveMachine: true });
    const news = new Map<string, Record<string, unknown>>();
    const arrived = async () => {
      for (const item of (await phone.pull()).items)
        if (item['_role'] === 'archive') news.set(String(item['id']), item);
      return news.size;
    };

    const bringIn = async ({ page }: App, part: number) => {
      await page.click('#nav-settings');
      await page.locator('#view-settings [data-view=data]').click();
      await page.locator('#view-data .way[data-id=google]').click();
      await page.click('#importScanBtn');
      await page
        .locator('#importFound .way', { hasText: `00${part}.zip` })
        .getByRole('button')
        .click();
      await page.getByText('unless, afterwards, you choose ☁️ Send to your family').waitFor();
      await page.click('#importGoBtn');
    };
    await bringIn(archive, 1);
    await archive.page.getByText('nothing has been uploaded yet').waitFor();
    await archive.page.getByText('👪 both parents will see it').waitFor();
    await archive.page.getByText('📥 Bring in the next part').click();
    await archive.page.getByText('2 parts of this export are still to come').waitFor();

    // What came in on another day goes along.
    await archive.restart();
    const { page } = archive;
    await bringIn(archive, 3);
    await page.getByText('The other parts of this export that are here go with it').waitFor();
    const send = page.locator('#importPickResult').getByRole('button', { name: '☁️ Send to your family' });
    await send.click();
    await page.getByText(/^Both parents will see 📁 Google Photos with \d+ photos\. Send them\?/).waitFor();
    expect(await arrived()).toBe(0);
    // The answer counts once somebody can have read the question.
    await wait(600);
    await page.getByRole('button', { name: 'Send', exact: true }).click();
    await page.getByText('✅ Sent to your family').waitFor();
    await page.getByText('👪 both parents will see it').waitFor();
    for (const denial of ['nothing has been uploaded', 'won’t appear on your phones', 'only you (the admin)'])
      expect(await page.getByText(denial).filter({ visible: true }).count()).toBe(0);

    // Her answer holds on after a restart.
    await archive.restart();
    const again = archive.page;
    const denials = async () => {
      await again.click('#nav-settings');
      return again.getByText('On this computer only').filter({ visible: true }).count();
    };
    await expect.poll(denials).toBe(0);
    await bringIn(archive, 4);
    await again.locator('#importPickResult').getByRole('button', { name: '☁️ Send to your family' }).click();
    await expect.poll(arrived, { timeout: 60_000 }).toBe(photos + 1);
    await again.locator('#importPickResult').getByText('✅ Sent to your family').waitFor();
    expect([...news.values()][0]).toMatchObject({ folder: { visibility: 'family' } });
    // The files went up closed. Her computer opens them as soon as it has their moments.
    const closed = () => [...relay.account().media.values()].filter(({ vis }) => vis === 'private').length;
    await expect.poll(closed, { timeout: 30_000 }).toBe(0);
    await his.page.locator('nav', { hasText: 'Google Photos' }).first().waitFor();
    const seen = async () => (await kept(his)).events.filter(({ source }) => source === 'import').length;
    await expect.poll(seen, { timeout: 30_000 }).toBe(photos);
  },
);

test('the archive is backed up twice side by side, from the settings', async () => {
  const home = someHome();
  const app = await launch({ data: records, env: { HOME: home } });
  const { page } = app;
  const documents = page.locator('#bkDests .way', { hasText: 'Documents on this' });
  for (const times of [1, 2]) {
    await page.click('#nav-settings');
    await page.getByText('Back up now').click();
    await documents.click();
    await said(page, 'Backup complete ✓');
    await page.locator('#bkProg', { hasText: '✅ Backed up' }).waitFor();
    await page.locator('#bkLast', { hasText: 'Last backed up today' }).waitFor();
    expect(readdirSync(join(home, 'Documents'))).toHaveLength(times);
    // A backup is named by its second.
    await wait(1000);
  }
});

test('an imported photo folder can be tidied away, also where an earlier version had only linked it', async () => {
  const home = someHome();
  const pictures = join(home, 'Pictures');
  mkdirSync(pictures);
  const photos = await Promise.all(
    [1, 2, 3].map((seed) => samplePhoto('sea', seed, { width: 300, height: 200 })),
  );
  for (const [at, photo] of photos.entries()) writeFileSync(join(pictures, `${at}.jpg`), photo);
  writeFileSync(join(home, 'zenity'), `#!/bin/sh\necho '${pictures}'\n`, { mode: 0o755 });
  const app = await launch({ data: records, env: { HOME: home, PATH: `${home}:${process.env['PATH']}` } });
  await app.page.click('#nav-settings');
  await app.page.getByText('Choose folder…').click();
  const safe = () =>
    app.page.locator('#archiveStatus', { hasText: '3 photos safe in your archive' }).waitFor();
  await safe();

  const index = stored<Record<string, LibraryRow>>(app, 'archive-index');
  const [linked] = Object.values(index);
  rmSync(linked!.dest);
  symlinkSync(linked!.src, linked!.dest);
  linked!.linked = true;
  writeFileSync(join(app.dataDir, 'archive-index.json'), JSON.stringify(index));
  await app.restart();
  await safe();
  rmSync(pictures, { recursive: true });

  await app.restart();
  await safe();
  const { page } = app;
  await page.getByText('Add context').click();
  for (const at of [1, 2, 3]) {
    await page.getByText(`${at} of 3`).waitFor();
    const width = () =>
      page.locator('#pcPhoto img').evaluate((img) => (img as HTMLImageElement).naturalWidth);
    await expect.poll(width).toBeGreaterThan(0);
    await page.locator('[data-do=pcSkip]').click();
  }
  await page.click('#nav-settings');
  await page.getByText('Back up now').click();
  await page.locator('#bkDests .way', { hasText: 'Documents on this' }).click();
  await page.locator('#bkProg', { hasText: '✅ Backed up' }).waitFor();
  const backup = join(home, 'Documents');
  const files = readdirSync(backup, { recursive: true, encoding: 'utf8' }).filter((name) =>
    name.endsWith('.jpg'),
  );
  const kept = files.map((name) => readFileSync(join(backup, name)));
  expect(photos.every((photo) => kept.some((each) => each.equals(photo)))).toBe(true);
});

function someHome(): string {
  const home = mkdtempSync(join(tmpdir(), 'kh-home-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  for (const name of ['Downloads', 'Documents', 'Desktop']) mkdirSync(join(home, name));
  return home;
}

function stored<Kept>({ dataDir }: App, key: string): Kept {
  return JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8')) as Kept;
}
