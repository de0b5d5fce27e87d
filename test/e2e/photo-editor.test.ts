import { existsSync, mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { build } from 'esbuild';
import { chromium } from 'playwright-core';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { findBrowser } from '../../src/shell/browser/find';
import { root } from '../../tools/build.mjs';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, sure } from './app';

test('an edited photo is saved exactly as it was shown, and the original comes back', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-app-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const archive = join(userData, 'kinhaven-data', 'archive', 'photos', '2026');
  mkdirSync(archive, { recursive: true });
  // Taken with the phone on its side, and with odd sizes: there rounding shows.
  const photo = join(archive, 'sea.jpg');
  const pixels = await samplePhoto('sea', 1, { width: 803, height: 601 });
  writeFileSync(photo, await sharp(pixels).withMetadata({ orientation: 6 }).toBuffer());

  const { page } = await launch({
    userData,
    data: {
      config: { setupComplete: true },
      family: [{ id: 'ava', name: 'Ava' }],
      events: [{ id: 'm1', photo }],
    },
  });
  const stored = async () => ((await page.evaluate(() => kinhaven.storage.get('events'))) as Moment[])[0]!;
  const tool = (name: string) => page.locator('#peTools').getByText(name).click();
  const slide = (value: number) => page.locator('#peSlider').fill(String(value));
  const shown = async (): Promise<Buffer> => {
    await page.evaluate(() => new Promise((resolve) => requestAnimationFrame(resolve)));
    const dataUrl = await page
      .locator('#peCanvas')
      .evaluate((canvas) => (canvas as HTMLCanvasElement).toDataURL('image/jpeg', 0.92));
    return Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
  };
  const sizeOf = async (jpeg: Buffer) => {
    const { width, height } = await sharp(jpeg).metadata();
    return [width, height];
  };

  await page.getByText('🎨 photo').click();
  await page.locator('#peCanvas').waitFor();
  expect(await sizeOf(await shown())).toEqual([601, 803]);
  await tool('Rotate');
  expect(await sizeOf(await shown())).toEqual([803, 601]);

  await tool('Crop');
  const stage = (await page.locator('#peStage').boundingBox())!;
  await page.mouse.move(stage.x + 3, stage.y + 3);
  await page.mouse.down();
  await page.mouse.move(stage.x + 3 + stage.width / 4, stage.y + 3 + stage.height / 2, { steps: 4 });
  await page.mouse.up();
  for (const [name, value] of [
    ['Auto', null],
    ['Colour', 40],
    ['Vignette', 70],
    ['Sharpen', 60],
    ['Brightness', 15],
  ] as const) {
    await tool(name);
    if (value) await slide(value);
  }
  const seen = await shown();
  expect(await sizeOf(seen)).toEqual([602, 300]);
  // A smaller window still shows the whole picture, also where nothing moves.
  await page.emulateMedia({ reducedMotion: 'reduce' });
  await page.setViewportSize({ width: 900, height: 600 });
  const isWhole = () => page.locator('#peMiddle').evaluate((box) => box.scrollHeight <= box.clientHeight);
  await expect.poll(isWhole).toBe(true);
  await page.getByText('✓ Done').click();
  await page.getByText('Photo updated ✓').waitFor();
  const edited = await stored();
  expect(edited).toMatchObject({ photoEdited: true, origPhoto: photo });
  expect(readFileSync(String(edited.photo)).equals(seen)).toBe(true);

  await page.locator('.moment').getByText('↩ original').click();
  await sure(page);
  await page.getByText('Original restored ✓').waitFor();
  expect(await stored()).toMatchObject({ photo, photoEdited: false });

  // Nothing changed, nothing written.
  await page.getByText('🎨 photo').click();
  await tool('Crop');
  await page.getByText('✓ Done').click();
  await page.locator('#peOverlay').waitFor({ state: 'hidden' });
  expect((await stored()).photo).toBe(photo);

  // No record names the edit any more; it goes with its moment all the same.
  await page.locator('.moment').getByText('delete').click();
  await sure(page);
  await expect.poll(() => [photo, String(edited.photo)].filter(existsSync)).toEqual([]);
});

test('pictures are saved no larger than they may be, and a drawing without a ground lies on paper', async () => {
  const bundle = await build({
    stdin: {
      contents: `export * from './canvas'; export { _peDefaults } from './params';`,
      resolveDir: join(root, 'src/renderer/photo-editor'),
    },
    bundle: true,
    write: false,
    format: 'iife',
    globalName: 'editor',
  });
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.addScriptTag({ content: bundle.outputFiles[0]!.text });
  const run = async (script: string) => {
    const dataUrl = await page.evaluate<string>(script);
    const picture = sharp(Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64'));
    const { width, height, format } = await picture.metadata();
    return {
      dataUrl,
      size: [width, height, format],
      corner: [...(await picture.raw().toBuffer()).subarray(0, 3)],
    };
  };
  const empty = { width: 5000, height: 1250, channels: 4 as const, background: '#0000' };
  const png = await sharp({ create: empty }).png().toBuffer();
  const drawing = `data:image/png;base64,${png.toString('base64')}`;

  const paper = [255, 255, 255];
  const edit = `{ ...editor._peDefaults(), rot: 90, crop: { x: 0.5, y: 0, w: 0.5, h: 0.5 } }`;
  const bake = `editor.readPicture('${drawing}').then((picture) => editor._peBakeFromImg(picture, ${edit}))`;
  expect(await run(bake)).toMatchObject({ size: [500, 2000, 'jpeg'], corner: paper });
  const shrink = (max: number) => run(`editor._shrinkDataUrl('${drawing}', ${max})`);
  expect(await shrink(1400)).toMatchObject({ size: [1400, 350, 'jpeg'], corner: paper });
  expect((await shrink(5000)).dataUrl).toBe(drawing);
  expect(await page.evaluate(`editor._shrinkDataUrl('data:image/heic;base64,AAAA', 9)`)).toBe(
    'data:image/heic;base64,AAAA',
  );
});
