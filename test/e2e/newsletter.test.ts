import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { chromium, type Page } from 'playwright-core';
import { extractText, getDocumentProxy } from 'unpdf';
import { expect, onTestFinished, test } from 'vitest';
import { _ymdLocal } from '../../src/shared/days';
import { findBrowser } from '../../src/shell/browser/find';
import { sentPage } from '../../tools/relay/sent-page';
import { startRelay } from '../../tools/relay/server';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said, saveDialog, sure } from './app';
import { phoneOf } from './family';

test('a month becomes a newsletter that is reworded, kept over a restart, printed, and mailed once', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const userData = mkdtempSync(join(tmpdir(), 'kh-newsletter-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const pdf = join(userData, 'newsletter.pdf');
  const app = await launch({
    relay,
    userData,
    env: saveDialog(userData, pdf),
    data: {
      config: { setupComplete: true, familyName: 'The Marlows' },
      family: [{ id: 'ava', name: 'Ava' }],
      people: [
        { id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true },
        { id: 'coach', name: 'Coach', email: 'coach@mail.example', canReceive: false },
        { id: 'teacher', name: 'Teacher', email: 'teacher@mail.example' },
      ],
      events: await moments(join(userData, 'kinhaven-data', 'archive')),
    },
  });
  const button = (name: string) => app.page.getByRole('button', { name, exact: true });
  const generate = async () => {
    await app.page.getByText('synced · relay · live').waitFor();
    await app.page.click('#nav-newsletter');
    await app.page.click('#nlGo');
  };

  await generate();
  await app.page.getByLabel('Caption, Ava').first().fill('Found a shell.\nIt has the sea in it.');
  await app.page.getByLabel('Title').fill('Sandy News');
  await button('👁 Preview').first().click();
  const preview = app.page.frameLocator('.nl-preview iframe');
  await preview.getByText('It has the sea in it.').waitFor();
  await expect.poll(() => widths(preview.locator('article img'))).toEqual([1600, 1600]);
  await button('💾 Save').last().click();
  await said(app.page, 'Draft saved');

  await app.restart();
  await generate();
  await sure(app.page);
  await app.page.getByRole('textbox', { name: 'Title' }).getByText('Sandy News').waitFor();
  await button('PDF').click();
  await said(app.page, 'PDF ready to share');
  const { text } = await extractText(await getDocumentProxy(new Uint8Array(readFileSync(pdf))), {
    mergePages: true,
  });
  expect(text).toMatch(/Sandy News.*Found a shell\.\s+It has the sea in it\./s);

  await button('📤 Publish').last().click();
  await button('📤 Publish now').dblclick();
  await said(app.page, '✓ Sent to 1 recipient');
  const { sent } = relay.account();
  expect(sent.map(({ to }) => to)).toEqual([['nana@mail.example']]);
  // Her answer gets in.
  await expect.poll(() => relay.account().allow).toEqual(['nana@mail.example']);
  const mail = await opened(sentPage(sent[0]!));
  await mail.frameLocator('iframe').getByRole('heading', { name: 'Sandy News' }).waitFor();
  expect(await widths(mail.frameLocator('iframe').locator('article img'))).toEqual([1600, 1600]);
  expect(await widths(mail.frameLocator('iframe').locator('.qr'))).toEqual([
    expect.toSatisfy((wide) => wide > 0),
  ]);

  await app.restart();
  await generate();
  await said(app.page, 'What was ready that month is in a newsletter already');
});

test('a child’s newsletter is called off since a phone deletes one of its photos, and taken up again; a missed mail and a card find their people', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const userData = mkdtempSync(join(tmpdir(), 'kh-newsletter-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const opened = join(userData, 'opened');
  const app = await launch({
    relay,
    userData,
    env: saveDialog(userData, '', opened),
    data: {
      config: { setupComplete: true, familyName: 'The Marlows' },
      family: [{ id: 'ava', name: 'Ava' }],
      people: [
        {
          id: 'nana',
          name: 'Nana',
          email: 'nana@mail.example',
          canReceive: true,
          dob: `1960${daysAhead(1).slice(4)}`,
        },
        { id: 'pete', name: 'Pete', email: 'pete @mail.example', canReceive: true },
        { id: 'coach', name: 'Coach', email: 'coach@mail.example' },
      ],
      events: await moments(join(userData, 'kinhaven-data', 'archive')),
    },
  });
  const button = (name: string) => app.page.getByRole('button', { name, exact: true });
  const hint = (words: string) => app.page.locator('.nl-hint b', { hasText: words }).waitFor();
  const generate = async (child = 'Ava') => {
    await app.page.getByText('synced · relay · live').waitFor();
    await app.page.click('#nav-newsletter');
    await app.page.getByLabel('Child').selectOption(child);
    await app.page.click('#nlGo');
  };
  await generate();
  await button('⏳ Publish later').last().click();
  await app.page.getByLabel('Send at').fill(`${daysAhead(1)}T09:00`);
  await button('⏳ Schedule').click();
  await hint('SCHEDULED');
  // Until then the sheet would ask whether to close without saving.
  await said(app.page, '✓ Scheduled for');

  await app.page.keyboard.press('Escape');
  const phone = await phoneOf(app, relay);
  await phone.push([{ kind: 'event-del', id: 'd1', eventId: 'hills', ts: Date.now() }]);
  await app.page.getByText('“At the hills” was deleted or made private on another device').waitFor();
  // Nobody has answered yet.
  await app.restart();
  await button('Show it').click();
  await app.page.locator('#nlJobs').getByRole('button', { name: 'Cancel' }).click();
  await button('Cancel newsletter').click();
  await app.page.locator('#nlJobs').waitFor({ state: 'hidden' });
  expect(relay.account().scheduled.size).toBe(0);
  await generate('Whole family');
  await said(app.page, 'in a newsletter that you called off — choose who it was for');
  await generate();
  await sure(app.page);
  await hint('CALLED OFF');

  // No question whether to send it "again": nobody has it.
  await button('📤 Publish').last().click();
  await button('📤 Publish now').click();
  await said(app.page, '✓ Sent to 1 recipient · 1 failed');
  await hint('SENT');
  await button('📤 Publish').last().click();
  await button('📤 Publish now').click();
  await app.page.getByText('This newsletter didn’t reach 1 of the 2 it was sent to').waitFor();
  await button('Send to all again').click();
  await expect.poll(() => relay.account().sent.length).toBe(2);

  await app.page.click('#nav-family');
  await button('Send a memory').click();
  await app.page.getByRole('tab', { name: '✉ Email list' }).click();
  await button('Send to selected').click();
  await expect
    .poll(() => readFileSync(opened, 'utf8'))
    .toMatch(/^mailto:nana%40mail.example\?subject=Happy%20birthday%20Nana!/);
});

function daysAhead(days: number): string {
  return _ymdLocal(new Date(Date.now() + days * 86_400_000));
}

async function moments(archive: string): Promise<object[]> {
  mkdirSync(archive, { recursive: true });
  const size = { width: 1600, height: 1200 };
  return Promise.all(
    (['sea', 'hills'] as const).map(async (scene, i) => {
      const photo = join(archive, `${scene}.jpg`);
      writeFileSync(photo, await samplePhoto(scene, i, size));
      return { id: scene, ts: new Date().toISOString(), kidId: 'ava', text: `At the ${scene}`, photo };
    }),
  );
}

function widths(images: ReturnType<Page['locator']>): Promise<number[]> {
  return images.evaluateAll((all) => all.map((each) => (each as HTMLImageElement).naturalWidth));
}

/** In a browser that fetches nothing from the web. */
async function opened(html: string): Promise<Page> {
  const browser = await chromium.launch({ executablePath: findBrowser() ?? '', args: ['--no-sandbox'] });
  onTestFinished(() => browser.close());
  const page = await browser.newPage();
  await page.route(/^https?:/, (request) => request.abort());
  await page.setContent(html);
  return page;
}
