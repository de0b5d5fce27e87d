import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import sharp from 'sharp';
import { expect, onTestFinished, test } from 'vitest';
import { findBrowser } from '../../shell/browser/find';
import { testArchive } from '../archive/test-archive';
import { createPhonePage } from './phone-page';

/** The page as a phone shows it, served by the real server into a real archive. */
async function onPhone(family: object[], prepare: (page: Page) => Promise<unknown> = async () => undefined) {
  const { archive, host, events, remove } = testArchive();
  const { channels, stop } = createPhonePage(host, archive, { print: () => undefined });
  writeFileSync(join(host.dataDir, 'family.json'), JSON.stringify(family));
  const browser = await chromium.launch({
    executablePath: findBrowser() ?? '',
    args: ['--no-sandbox'],
  });
  onTestFinished(async () => {
    await browser.close();
    stop();
    remove();
  });
  const context = await browser.newContext({
    viewport: { width: 390, height: 844 },
    deviceScaleFactor: 2,
    isMobile: true,
    hasTouch: true,
  });
  const page = await context.newPage();
  page.setDefaultTimeout(10_000);
  await prepare(page);
  const started = await channels['mobile:start']();
  if (!started.ok) throw new Error(started.error);
  await page.goto(started.lanUrl.replace(/\/\/[\d.]+/, '//127.0.0.1'));
  return { page, events, stop, message: page.getByRole('status') };
}

/** A browser's start takes its time on a busy computer. */
const patience = { timeout: 60_000 };

test('a parent sends a photo with its words from the phone into the archive', patience, async () => {
  const { page, events, message, stop } = await onPhone([
    { id: 'k1', name: 'Mia' },
    { id: 'k2', name: '<b>Max</b>' },
  ]);
  const save = page.getByRole('button', { name: 'Save to the archive' });
  await save.tap();
  await expect.poll(() => message.textContent()).toBe('Add a photo or a few words first');

  const photo = await sharp({ create: { width: 800, height: 600, channels: 3, background: '#7a5' } })
    .jpeg()
    .toBuffer();
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'IMG_1.jpg', mimeType: 'image/jpeg', buffer: photo });
  await page.getByAltText('Your photo').waitFor();
  await page.getByRole('radio', { name: '<b>Max</b>' }).tap();
  await page.getByRole('radio', { name: 'A first' }).tap();
  await page.getByLabel('Add caption or context').fill(' He found a snail ');
  await save.tap();
  await expect.poll(() => message.textContent()).toBe('Saved ✓  on your laptop now');
  const [[channel, captured]] = events as [[string, { photo: string }]];
  expect([channel, captured]).toEqual([
    'mobile:capture',
    { kidId: 'k2', type: 'first', text: 'He found a snail', photo: captured.photo, source: 'mobile' },
  ]);
  expect(readFileSync(captured.photo).equals(photo)).toBe(true);

  // The form is empty again for the next one.
  await page.getByAltText('Your photo').waitFor({ state: 'detached' });
  expect(await page.getByLabel('Add caption or context').inputValue()).toBe('');

  // Saved in haste, while the phone still reads the next photo.
  await page.evaluate(() => {
    class SlowReader extends FileReader {
      override readAsDataURL(file: Blob) {
        setTimeout(() => super.readAsDataURL(file), 300);
      }
    }
    Object.assign(window, { FileReader: SlowReader });
  });
  await page
    .locator('input[type=file]')
    .setInputFiles({ name: 'IMG_2.jpg', mimeType: 'image/jpeg', buffer: photo });
  await page.getByLabel('Add caption or context').fill('And another');
  await save.tap();
  await expect
    .poll(() => events[1])
    .toMatchObject(['mobile:capture', { text: 'And another', photo: expect.stringMatching(/jpe?g$/) }]);
  await page.getByAltText('Your photo').waitFor({ state: 'detached' });

  // The other parent sends one too.
  await page.evaluate(() => fetch(`/capture${location.search}`, { method: 'POST', body: '{}' }));
  await expect.poll(() => message.textContent()).toBe('Filed to your laptop ✓');
  stop();
  await page.getByLabel('Add caption or context').fill('Bedtime');
  await save.tap();
  await expect.poll(() => message.textContent()).toBe('Connection lost — is Kinhaven open on your laptop?');
  expect(await save.isEnabled()).toBe(true);
});

test(
  'speech becomes the caption where the phone’s browser can hear, and a refusal is told',
  patience,
  async () => {
    const { page, message } = await onPhone([], (phone) =>
      phone.addInitScript(() => {
        const said = (isFinal: boolean, transcript: string) => Object.assign([{ transcript }], { isFinal });
        class Recognition {
          onresult!: (event: object) => void;
          onend!: () => void;
          start() {
            setTimeout(() => this.onresult({ results: [said(true, 'She said '), said(false, 'ball')] }));
          }
          stop() {
            this.onend();
          }
        }
        Object.assign(window, { SpeechRecognition: Recognition });
      }),
    );
    await page.getByText('Add a child on your laptop first').waitFor();
    const caption = page.getByLabel('Add caption or context');
    await caption.fill('old words');
    await page.getByLabel('Speak').tap();
    await expect.poll(() => caption.inputValue()).toBe('She said ball');
    await page.getByLabel('Speak').tap();
    expect(await caption.inputValue()).toBe('She said');

    await page.route('**/capture?*', (route) =>
      route.fulfill({ status: 400, json: { ok: false, error: `The disk is full. ${'x'.repeat(90)}` } }),
    );
    await page.getByText('Save to the archive').tap();
    await expect
      .poll(() => message.textContent())
      .toBe(`Save failed (400) The disk is full. ${'x'.repeat(52)}`);
    await page.evaluate(() => Object.defineProperty(window, 'isSecureContext', { value: false }));
    await page.getByLabel('Speak').tap();
    await expect
      .poll(() => message.textContent())
      .toBe('Voice needs the secure link — wait for the QR to turn green');
  },
);
