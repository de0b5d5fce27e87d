import { existsSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, sure } from './app';

test('a parent captures a photo, sees it at once, corrects its words and deletes it', async () => {
  const desk = mkdtempSync(join(tmpdir(), 'kh-desk-'));
  onTestFinished(() => rmSync(desk, { recursive: true, force: true }));
  const photo = join(desk, 'IMG_20190506_070809.jpg');
  writeFileSync(photo, await samplePhoto('sea', 1, { width: 400, height: 300 }));
  const old = Array.from({ length: 60 }, (_, i) => ({ id: `old-${i}`, text: `Moment ${i}`, addedAt: i + 1 }));
  const app = await launch({
    data: { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }], events: old },
  });
  const { page } = app;
  const stored = () => page.evaluate(() => kinhaven.storage.get('events')) as Promise<Moment[]>;

  await page.getByText('+ Capture a moment').click();
  await page.locator('.composer').evaluate((dialog, path) => {
    const drop = Object.assign(new Event('drop', { bubbles: true }), { dataTransfer: { files: [{ path }] } });
    dialog.dispatchEvent(drop);
  }, photo);
  await page.locator('.composer img').waitFor();
  await page.getByLabel('Add caption or context').fill('Forst day at the sea');
  await page.getByText('Save to the archive').click();

  const card = page.locator('.moment').first();
  await card.getByText('Forst day at the sea').waitFor();
  expect(await card.locator('time').textContent()).toContain('6 May 2019');
  await expect
    .poll(() => card.locator('img').evaluate((image: HTMLImageElement) => image.naturalWidth))
    .toBe(400);

  await card.getByText('edit', { exact: true }).click();
  await page.getByLabel('Description', { exact: true }).fill('First day at the sea');
  await page.getByText('Save', { exact: true }).click();
  await card.getByText('First day at the sea').waitFor();
  const moment = (await stored()).at(-1);
  expect(moment).toMatchObject({ text: 'First day at the sea', kidId: 'ava', scope: 'shared' });
  expect(existsSync(String(moment?.photo))).toBe(true);

  await card.getByText('delete').click();
  await sure(page);
  await page.getByText('Deleted ✓').waitFor();
  expect([await card.textContent(), await stored()]).toEqual([expect.stringContaining('Moment 59'), old]);
  await expect.poll(() => existsSync(String(moment?.photo))).toBe(false);

  // Older moments come as they are scrolled to.
  expect(await page.locator('.moment').count()).toBeLessThan(60);
  await page.locator('#mainview').hover();
  for (let i = 0; i < 20 && !(await page.locator('#ev-old-0').count()); i++) await page.mouse.wheel(0, 3000);
  await page.locator('#ev-old-0').waitFor();
});
