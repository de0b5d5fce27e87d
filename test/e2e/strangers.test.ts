import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { request } from 'playwright-core';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { Lists } from '../../src/shared/document';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said, saveDialog } from './app';
import { act, localRelay } from './family';

/** Stands in each photo, where the camera writes what it knows. */
const CAMERA = 'Camera of the Marlows';

test('by no way do strangers learn where a photo was taken', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-strangers-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const files = await photos(join(userData, 'kinhaven-data', 'archive', 'photos', '2026'));
  const [beach, drawing, within] = files.map((file, i) => {
    return `data:image/${['jpeg', 'png', 'jpeg'][i]};base64,${readFileSync(file).toString('base64')}`;
  });
  const relay = await localRelay();
  const pdf = join(userData, 'newsletter.pdf');
  const { page, dataDir } = await launch({
    relay,
    userData,
    env: saveDialog(userData, pdf),
    data: {
      config: { setupComplete: true, recipesSeeded: true, recipesIntroSeen: true },
      family: [{ id: 'ava', name: 'Ava' }],
      people: [{ id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true }],
      events: files.map((photo, i) => ({
        id: `m${i}`,
        ts: new Date().toISOString(),
        text: `Day ${i}`,
        // One that came from a phone stands in its moment.
        photo: i === 2 ? within : photo,
      })),
      lists: {
        recipes: {
          lists: [{ id: 'sweets', name: 'Sweets' }],
          items: [
            { id: 'cake', listId: 'sweets', text: 'Beach cake', photo: beach },
            { id: 'jelly', listId: 'sweets', text: 'Jelly', photo: drawing },
          ],
        },
      },
    },
  });
  await page.getByText('synced · relay · live').waitFor();
  const web = await request.newContext({ ignoreHTTPSErrors: true });
  onTestFinished(() => web.dispose());
  const published = async () => {
    const link = (await page.locator('#rcdLinkUrl').textContent()) ?? '';
    await page.keyboard.press('Escape');
    const answers = await Promise.all([link, `${link}.jpg`].map((address) => web.get(address)));
    return Promise.all(answers.filter((answer) => answer.ok()).map((answer) => answer.body()));
  };
  const mailed = () =>
    relay
      .account()
      .sent.at(-1)!
      .attachments.map(({ content }) => Buffer.from(content, 'base64'));
  const [upright, across] = [
    { width: 600, height: 800 },
    { width: 400, height: 300 },
  ];

  await page.click('#nav-recipes');
  await page.locator('.shelf', { hasText: 'Beach cake' }).getByRole('button').first().click();
  await page.getByRole('button', { name: '📤 Share', exact: true }).click();
  await page.getByRole('button', { name: '🔗 Share a link' }).click();
  const [, photo] = await published();
  expect(await seen([photo!])).toEqual([upright]);

  await act(page, 'shareRecipeFolder', { id: 'sweets' });
  await page.getByRole('button', { name: '🔗 Share a link' }).click();
  const [folder] = await published();
  expect(await seen(picturesIn(folder!))).toEqual([upright, across]);

  await act(page, 'shareRecipeFolder', { id: 'sweets' });
  await page.getByLabel('Nana').check();
  await page.getByRole('button', { name: '📧 Email the folder' }).click();
  await said(page, '📧 Emailed to 1 ✓');
  expect(await seen(mailed().slice(0, 2))).toEqual([upright, across]);

  await page.click('#nav-newsletter');
  await page.click('#nlGo');
  await page.getByRole('button', { name: 'PDF', exact: true }).click();
  await said(page, 'PDF ready to share');
  const printed = readFileSync(pdf, 'latin1');
  expect([printed.match(/DCTDecode/g)?.length, printed.includes(CAMERA)]).toEqual([3, false]);

  await page.getByRole('button', { name: '📤 Publish', exact: true }).last().click();
  await page.getByRole('button', { name: '📤 Publish now', exact: true }).click();
  await said(page, '✓ Sent to 1 recipient');
  expect(await seen(mailed().slice(0, 2))).toEqual([upright, across]);

  // The family's own files are as the camera left them.
  const { recipes } = JSON.parse(readFileSync(join(dataDir, 'lists.json'), 'utf8')) as Lists;
  for (const file of [...files, ...recipes.items.map(({ photo }) => String(photo))])
    expect(readFileSync(file, 'latin1')).toContain(CAMERA);
});

/** A photo that was taken on its side, a drawing with a clear ground, and a photo that drawing anew makes no smaller. */
async function photos(folder: string): Promise<string[]> {
  mkdirSync(folder, { recursive: true });
  const exif = {
    IFD0: { ImageDescription: CAMERA },
    IFD3: { GPSLatitude: '33/1 51/1 24/1', GPSLatitudeRef: 'S' },
  };
  const [beach, drawing, upright] = ['beach.jpg', 'drawing.png', 'upright.jpg'].map((name) =>
    join(folder, name),
  ) as [string, string, string];
  const taken = await samplePhoto('sea', 1, { width: 800, height: 600 });
  writeFileSync(beach, await sharp(taken).withExif(exif).withMetadata({ orientation: 6 }).jpeg().toBuffer());
  const clear = { width: 400, height: 300, channels: 4 as const, background: '#0000' };
  writeFileSync(drawing, await sharp({ create: clear }).withExif(exif).png().toBuffer());
  writeFileSync(upright, await sharp(taken).withExif(exif).jpeg({ quality: 30 }).toBuffer());
  return [beach, drawing, upright];
}

function picturesIn(page: Buffer): Buffer[] {
  return Array.from(page.toString().matchAll(/src="data:image\/jpeg;base64,([^"]*)/g), ([, content]) =>
    Buffer.from(content!, 'base64'),
  );
}

/** As whoever gets them sees them. */
function seen(pictures: readonly Buffer[]): Promise<object[]> {
  return Promise.all(
    pictures.map(async (picture) => {
      const { width, height, exif, orientation, xmp } = await sharp(picture).metadata();
      expect([exif, xmp, orientation]).toEqual([undefined, undefined, undefined]);
      const { channels } = await sharp(picture).stats();
      expect(Math.max(...channels.map(({ mean }) => mean))).toBeGreaterThan(50);
      return { width, height };
    }),
  );
}
