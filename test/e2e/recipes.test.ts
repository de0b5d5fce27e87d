import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import type { Lists } from '../../src/shared/document';
import { findBrowser } from '../../src/shell/browser/find';
import { sentPage } from '../../tools/relay/sent-page';
import { startRelay } from '../../tools/relay/server';
import { launch, said, sure } from './app';

test('a recipe is written, printed on one sheet, mailed and published, and its link taken back', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const dir = mkdtempSync(join(tmpdir(), 'kh-recipes-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  const photoFile = await largePhoto(dir);
  const app = await launch({
    relay,
    data: {
      config: { setupComplete: true, familyName: 'The Marlows' },
      family: [{ id: 'ava', name: 'Ava' }],
      people: [{ id: 'nana', name: 'Nana Rosemary', email: 'nana@mail.example' }],
    },
  });
  const { page } = app;
  const elsewhere = await otherBrowser();
  const button = (name: string) => page.getByRole('button', { name, exact: true });
  await answerPicker(page, photoFile);
  await page.getByText('synced · relay · live').waitFor();

  await page.click('#nav-recipes');
  await page.getByLabel('Add a recipe').fill('Sunday lamb');
  await button('Add').click();
  await page.locator('.shelf', { hasText: 'Sunday lamb' }).getByRole('button').first().click();
  await page.getByLabel('Ingredients').fill(lines(20, 'ml of the good stock'));
  await page.getByLabel('Method').fill(lines(14, 'hours in the oven, then turn it and baste it well'));
  await button('📷 Add photo').click();
  await button('Save').click();
  await said(page, 'Recipe saved ✓');
  const photoOf = async (): Promise<string> => {
    const { recipes } = (await page.evaluate(() => kinhaven.storage.get('lists'))) as Lists;
    return String(recipes.items[0]!.photo);
  };
  await expect.poll(photoOf).not.toMatch(/^data:/);
  expect(await sharp(await photoOf()).metadata()).toMatchObject({ width: 1400, height: 933 });

  const printed = page.evaluate(printedPage);
  await button('🖨 Print').click();
  await elsewhere.setContent(await printed);
  const pdf = (await elsewhere.pdf({ preferCSSPageSize: true })).toString('latin1');
  expect(pdf.match(/\/Type\s*\/Page\b/g)).toHaveLength(1);

  await button('📤 Share').click();
  await page.getByLabel('Nana Rosemary').check();
  await button('📧 Email the recipe').click();
  await said(page, '📧 Emailed to 1 ✓');
  // Her answer gets in.
  await expect.poll(() => relay.account().allow).toEqual(['nana@mail.example']);
  await elsewhere.setContent(sentPage(relay.account().sent[0]!));
  const mail = elsewhere.frameLocator('iframe');
  await mail.getByText('20 ml of the good stock').waitFor();
  const sizes = await mail
    .locator('img')
    .evaluateAll((all) => all.map((each) => (each as HTMLImageElement).naturalWidth));
  expect(sizes).toEqual([933, expect.any(Number)]);
  expect(sizes).not.toContain(0);

  await page.locator('.shelf').getByRole('button').first().click();
  await button('📤 Share').click();
  await button('🔗 Share a link').click();
  const link = (await page.locator('#rcdLinkUrl').textContent()) ?? '';
  await elsewhere.goto(link);
  await elsewhere.getByText('A recipe from The Marlows').waitFor();
  const shown = () =>
    elsewhere
      .locator('img')
      .first()
      .evaluate((image: HTMLImageElement) => image.naturalWidth);
  await expect.poll(shown).toBe(1400);

  await page.keyboard.press('Escape');
  await button("🔗 Links you've published").click();
  await button('🚫 Take it down').click();
  await sure(page);
  await said(page, 'Link taken down ✓');
  for (const address of [link, `${link}.jpg`]) expect((await elsewhere.goto(address))?.status()).toBe(404);
});

function lines(count: number, words: string): string {
  return Array.from({ length: count }, (_, i) => `${i + 1} ${words}`).join('\n');
}

/** More than may travel inside a recipe. */
async function largePhoto(dir: string): Promise<string> {
  const noise = { type: 'gaussian' as const, mean: 128, sigma: 60 };
  const path = join(dir, 'lamb.jpg');
  await sharp({ create: { width: 3000, height: 2000, channels: 3, background: '#000', noise } })
    .jpeg({ quality: 95 })
    .toFile(path);
  return path;
}

/** Plays the parent before the system's file dialog. */
async function answerPicker(page: Page, file: string): Promise<void> {
  const person = await page.context().newCDPSession(page);
  await person.send('Page.enable');
  await person.send('Page.setInterceptFileChooserDialog', { enabled: true });
  person.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void person.send('DOM.setFileInputFiles', { files: [file], backendNodeId });
  });
}

async function otherBrowser(): Promise<Page> {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  onTestFinished(() => browser.close());
  return browser.newPage({ ignoreHTTPSErrors: true });
}

/** In the app's page: waits for the frame that is printed next, and takes what would go to the printer. */
function printedPage(): Promise<string> {
  return new Promise((resolve) => {
    new MutationObserver((_, watching) => {
      const frame = document.querySelector<HTMLIFrameElement>('iframe.printing');
      if (!frame) return;
      watching.disconnect();
      frame.addEventListener('load', () => {
        frame.contentWindow!.print = () =>
          resolve(`<!doctype html>${frame.contentDocument!.documentElement.outerHTML}`);
      });
    }).observe(document.documentElement, { childList: true });
  });
}
