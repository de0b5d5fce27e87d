// A photo that a parent took into a form and didn't keep leaves the computer, and the next backup with it.

import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { LettersCards, Moment } from '../../src/shared/document';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, sure } from './app';
import { isLive, localRelay, phoneOf } from './family';

test('what is cancelled, replaced or deleted in a form leaves the archive', async () => {
  const desk = mkdtempSync(join(tmpdir(), 'kh-desk-'));
  onTestFinished(() => rmSync(desk, { recursive: true, force: true }));
  const photo = join(desk, 'IMG_20140506_070809.jpg');
  writeFileSync(photo, await samplePhoto('sea', 1, { width: 400, height: 300 }));
  const app = await launch({
    data: {
      config: { setupComplete: true },
      family: [{ id: 'ava', name: 'Ava' }],
      events: [{ id: 'old', text: 'First words', ts: '2020-01-02T10:00:00.000Z' }],
    },
  });
  const { page } = app;
  const archive = () =>
    readdirSync(join(app.dataDir, 'archive'), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => name);
  const stored = async (key: string) =>
    JSON.parse(
      await page.evaluate(async (name) => JSON.stringify(await kinhaven.storage.get(name)), key),
    ) as object;
  const drop = (place: string) =>
    page.locator(place).evaluate((target, path) => {
      const files = [{ path }];
      target.dispatchEvent(Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { files } }));
    }, photo);
  const person = await page.context().newCDPSession(page);
  await person.send('Page.enable');
  await person.send('Page.setInterceptFileChooserDialog', { enabled: true });
  person.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void person.send('DOM.setFileInputFiles', { files: [photo], backendNodeId });
  });
  const capture = async () => {
    await page.getByText('+ Capture a moment').click();
    await drop('.composer');
    await page.locator('.composer img').waitFor();
    expect(archive()).toHaveLength(1);
  };

  await capture();
  await page.keyboard.press('Escape');
  await sure(page);
  await expect.poll(archive).toEqual([]);

  // Edited before its first save: the untouched one stays with it, and goes with it.
  await capture();
  await page.locator('.composer').getByText('✏️ Edit').click();
  await page.locator('#peTools').getByText('Rotate').click();
  await page.getByText('✓ Done').click();
  await page.getByText('Photo updated ✓').waitFor();
  await page.getByText('Save to the archive').click();
  const card = page.locator('.moment').first();
  await card.getByText('delete').waitFor();
  const moment = ((await stored('events')) as Moment[]).at(-1);
  expect([moment!.photo, moment!.origPhoto].map((path) => basename(String(path)))).toEqual([
    expect.stringContaining(`edited-${moment!.id.slice(0, 8)}-`),
    basename(photo),
  ]);
  await card.getByText('delete').click();
  await sure(page);
  await expect.poll(archive).toEqual([]);

  await page.click('#nav-letters');
  await page.getByText('✉ Add letter').first().click();
  await page.getByText('📷 Add a photo of the letter').click();
  await page.locator('#lcPhoto img').waitFor();
  await page.getByLabel('Subject / Title').fill('From Nana');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await page.getByRole('article', { name: 'From Nana' }).getByText('Delete').click();
  expect(archive()).toEqual([basename(photo)]);
  await sure(page);
  await expect.poll(archive).toEqual([]);
  expect(((await stored('lettersCards')) as LettersCards).items).toEqual({});

  // A drawing hangs under the day on which it was photographed.
  await page.click('#nav-gallery');
  await drop('[data-on-drop="galDrop"]');
  await page.getByRole('dialog').getByText('6 May 2014').waitFor();
  await page.keyboard.press('Escape');

  // The window is closed over an open form.
  await page.click('#nav-timeline');
  await page.getByText('+ Capture a moment').click();
  await drop('.composer');
  await page.locator('.composer img').waitFor();
  expect(archive()).toHaveLength(2);
  await app.restart();
  await expect.poll(archive, { timeout: 30_000 }).toEqual([basename(photo)]);
});

test('of hundreds of photos that were deleted on a phone none comes home', async () => {
  const relay = await localRelay();
  const app = await launch({
    relay,
    data: { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }] },
  });
  await isLive(app);
  const phone = await phoneOf(app, relay);
  const photo = await samplePhoto('sea', 2, { width: 300, height: 200 });
  const gone = Array.from({ length: 450 }, (_, i) => `gone-${i}`);
  await phone.push(
    gone.map((eventId, i) => ({ kind: 'event-del', id: `d-${i}`, ts: Date.now() + i, eventId })),
  );
  const marks = async () => {
    const config = (await app.page.evaluate(() => kinhaven.storage.get('config'))) as { _gone?: object };
    return Object.keys(config._gone ?? {}).length;
  };
  await expect.poll(marks, { timeout: 30_000 }).toBe(450);
  for (const id of [gone[0]!, `${gone[1]!}-ed`, gone[449]!]) await phone.putMedia(id, photo);
  const id = await phone.addMoment({ text: 'At the sea' }, { photo });
  await app.restart();

  const archive = () =>
    readdirSync(join(app.dataDir, 'archive'), { recursive: true, withFileTypes: true })
      .filter((entry) => entry.isFile())
      .map(({ name }) => name);
  await expect.poll(archive, { timeout: 60_000 }).toContain(`phone-${id}.jpg`);
  expect(archive()).toEqual([`phone-${id}.jpg`]);
});
