// What a parent writes into a form arrives as it was meant, and nothing of it goes unasked.

import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { launch, said, sure } from './app';

test('a year of two digits is completed in every form that takes a day', async () => {
  const year = new Date().getFullYear() + 1;
  const family = [{ id: 'ava', name: 'Ava', dob: '2019-03-02' }];
  const people = [{ id: 'nan', name: 'Nana' }];
  const { page } = await launch({ data: { config: { setupComplete: true }, family, people } });
  const stored = (key: string) =>
    page.evaluate(async (name) => JSON.stringify(await kinhaven.storage.get(name)), key);
  /** As it is typed: the field goes on to the next part by itself, and the year is left unfinished. */
  const write = async (field: string, day: string) => {
    await page.locator(field).focus();
    await page.keyboard.type(day);
  };
  const short = String(year).slice(2);

  await page.click('#nav-calendar');
  await page.getByText('+ Add event').click();
  await page.locator('#calTitle').fill('Dentist');
  await write('#calDate', `0501${short}`);
  await page.getByText('Save', { exact: true }).click();
  await expect
    .poll(async () => JSON.stringify(await page.evaluate(() => kinhaven.calendar.get())))
    .toContain(`"${year}-01-05"`);

  await page.click('#nav-health');
  await page.locator('[data-do="openHealthRecord"]').first().click();
  await page.locator('#hrTitle').fill('MMR');
  await write('#hrNext', `0601${short}`);
  await page.getByText('Save record').click();
  await expect.poll(() => stored('events')).toMatch(new RegExp(`"nextDue":"${year}-01-0[56]T`));

  await page.click('#nav-lists');
  await page.locator('#todoText').fill('Book the ferry');
  await write('#todoDue', `0701${short}`);
  await page.keyboard.press('Enter');
  await expect.poll(() => stored('lists')).toContain(`"due":"${year}-01-07"`);

  await page.locator('#sideKids').getByText('Ava').click();
  await write('#childDob', '020300');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => stored('family')).toContain('"2000-03-02"');

  await page.click('#nav-family');
  await page.locator('.fam-card', { hasText: 'Nana' }).getByText('View').click();
  await write('#ppDob', '0203');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await said(page, 'Write the whole date');
  await write('#ppDob', '020351');
  await page.getByRole('button', { name: 'Save', exact: true }).click();
  await expect.poll(() => stored('people')).toContain('"1951-03-02"');
});

test('neither a reload nor the closing of the window takes along what a parent is writing', async () => {
  const events = [{ id: 'm', text: 'At the sea', ts: '2026-01-02T10:00:00.000Z' }];
  const app = await launch({
    data: { config: { setupComplete: true }, family: [{ id: 'ava', name: 'Ava' }], events },
  });
  const { page } = app;
  const window = await page.context().newCDPSession(page);
  const question = page.getByText('Close without saving?');
  const leaves = (how: 'Page.reload' | 'Page.close') => window.send(how).catch(() => undefined);

  // Another view or list brings it back as it was.
  await page.click('#nav-lists');
  await page.locator('#todoText').fill('Book the ferry');
  await page.click('#nav-calendar');
  await page.click('#nav-lists');
  await page.click('#ltab-notes');
  await page.click('#ltab-todo');
  expect(await page.locator('#todoText').inputValue()).toBe('Book the ferry');
  await page.locator('#todoText').press('Enter');

  await page.click('#nav-timeline');
  await page.getByText('+ Capture a moment').click();
  await page.locator('#compText').fill('She rode to the end of the jetty and back.');
  for (const how of ['Page.reload', 'Page.close'] as const) {
    void leaves(how);
    await question.waitFor();
    await page.locator('.question ~ .end [data-no]').click();
    expect(await page.locator('#compText').inputValue()).toContain('jetty');
  }
  const loaded = page.waitForEvent('load');
  void leaves('Page.reload');
  await sure(page);
  await loaded;
  expect(await page.locator('#compText').count()).toBe(0);

  await page.getByText('+ Capture a moment').click();
  await page.locator('#compText').fill('Once more');
  void leaves('Page.close');
  const closed = page.waitForEvent('close');
  await sure(page);
  await closed;
  expect(app.logs.join()).not.toContain('Uncaught');
});

test('what needs no saving isn’t lost either when the window closes and the disk takes nothing', async () => {
  const app = await launch({
    data: {
      config: { setupComplete: true },
      family: [{ id: 'ava', name: 'Ava' }],
      lists: { notes: { items: [{ id: 'n', text: 'Ferry', createdAt: 1 }] } },
      newsletterDrafts: {
        'kh-nl-draft-2025-4-all': {
          items: [
            { kid: 'Family', text: 'At the sea', when: '2025-05-02T00:00:00.000Z', imgs: [], files: [] },
          ],
          meta: { title: 'May' },
          savedAt: 1,
        },
      },
    },
  });
  const { page } = app;
  const window = await page.context().newCDPSession(page);
  const close = () => void window.send('Page.close').catch(() => undefined);
  await page.click('#nav-newsletter');
  await page.locator('#nlMonth').selectOption('2025-4');
  await page.click('#nlGo');
  await sure(page);
  const caption = page.locator('.nl-sheet textarea');
  await caption.waitFor();

  for (const [record, write] of [
    ['newsletterDrafts', () => caption.fill('At the sea with Nana')],
    [
      'lists',
      async () => {
        await page.click('#nav-lists');
        await page.click('#ltab-notes');
        await page.locator('.note-card textarea').fill('The ferry goes at nine');
      },
    ],
  ] as const) {
    const file = join(app.dataDir, `${record}.json`);
    rmSync(file);
    mkdirSync(file);
    await write();
    close();
    await page.getByText('This computer’s disk takes nothing').waitFor();
    await page.locator('.question ~ .end [data-no]').click();
    rmSync(file, { recursive: true });
  }
  const closed = page.waitForEvent('close');
  close();
  await closed;
  await app.restart();
  const stored = await app.page.evaluate(async () =>
    JSON.stringify([await kinhaven.storage.get('lists'), await kinhaven.storage.get('newsletterDrafts')]),
  );
  expect(stored).toContain('The ferry goes at nine');
  expect(stored).toContain('At the sea with Nana');
});
