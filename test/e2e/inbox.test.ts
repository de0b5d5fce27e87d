import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { InboxItem, MailPage } from '../../src/shared/document';
import { _ymdLocal } from '../../src/shared/days';
import { startRelay } from '../../tools/relay/server';
import { usualMail } from '../../tools/usual-mail';
import { launch } from './app';

test('a school’s e-mail shows by itself, its date goes onto the calendar with one click, and then it is done', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const app = await launch({
    relay,
    data: { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }] },
  });
  const { page } = app;
  await page.getByText('synced · relay · live').waitFor();
  await page.click('#nav-inbox');
  await page.getByText('Nothing to review').waitFor();

  const soon = new Date(Date.now() + 14 * 86_400_000);
  const day = soon.toLocaleDateString('en-AU', { day: 'numeric', month: 'long', year: 'numeric' });
  const script = '<img src=x onerror="window.wasRun=1">';
  const id = await relay.receive({
    from: 'office@school.example',
    subject: `Sports day ${script}`,
    text: `Sports day is on ${day} at 9:30 am. Venue: Hillview Oval. ${script}`,
    trusted: true,
  });
  const card = page.locator('.mail');
  await card.waitFor();
  await expect.poll(() => card.innerText()).toContain(script);
  await expect.poll(() => page.locator('#inboxBadge').innerText()).toBe('1');
  await card.getByText('Add to calendar').click();
  await card.getByText('✓ On calendar').waitFor();
  const { events } = await page.evaluate(() => kinhaven.calendar.get());
  expect(events).toMatchObject([
    { date: _ymdLocal(soon), time: '09:30', type: 'appointment', kidId: 'ava', notes: '📍 Hillview Oval' },
  ]);

  await page.getByPlaceholder('Search emails…').pressSequentially('oval x');
  await page.getByText('No matches').waitFor();
  await page.keyboard.press('Control+A');
  await page.keyboard.type('OVAL');
  await card.getByText('Done', { exact: true }).click();
  await expect.poll(() => relay.account().mail.get(id!)?.deleted).toBe(true);

  await app.restart();
  await app.page.click('#nav-inbox');
  await app.page.getByText('Filed & done').click();
  await app.page.getByText('Marked done — no longer in your active inbox').waitFor();
  expect(await app.page.evaluate(() => 'wasRun' in window)).toBe(false);
});

test('mail of the app’s first versions is taken over whole, although the power goes in the middle of it', async () => {
  const mail = usualMail(600);
  const app = await launch({
    data: { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }], inbox: mail },
  });
  const folder = join(app.dataDir, 'inbox');
  const pages = () => (existsSync(folder) ? readdirSync(folder) : []);
  const read = <T>(file: string) => JSON.parse(readFileSync(file, 'utf8')) as T;
  const list = () => read<InboxItem[]>(join(app.dataDir, 'inbox.json'));
  const look = async () => {
    await app.page.click('#nav-inbox');
    await app.page.getByRole('button', { name: 'Check mail' }).click();
  };
  await look();
  await expect.poll(() => pages().length, { interval: 1 }).toBeGreaterThan(50);
  await app.kill();
  expect([pages().length < 600, list()[599]!.html]).toEqual([true, mail[599]!.html]);

  await app.restart();
  await look();
  await expect.poll(() => list().some(({ html }) => html), { timeout: 30_000 }).toBe(false);
  for (const item of list()) {
    const { html, attText } = mail.find(({ id }) => id === item.id)!;
    const page = read<MailPage>(join(folder, `${item.id}.json`));
    expect({ attText: item.attText, ...page }).toEqual({ html, attText });
  }

  await app.restart();
  const { page } = app;
  await page.click('#nav-search');
  await page.getByPlaceholder('Search everything').fill('week 599');
  await page.getByText('News of week 599').first().click();
  const layout = page.frameLocator('#emailViewHtml iframe');
  await layout.getByText('what happens in week 599').first().waitFor();
  await page.locator('[data-do=closeEmailModal]').click();
  await page.click('#nav-inbox');
  await page.getByRole('button', { name: 'Delete' }).first().click();
  await page.getByRole('dialog').getByRole('button', { name: 'Delete' }).click();
  await expect.poll(() => pages().length).toBe(599);
});
