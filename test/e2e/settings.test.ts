import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { launch, said, type App } from './app';
import { isLive, joinedBy, localRelay, phoneOf, stored } from './family';

const school = { id: 'f-school', name: 'School', icon: '🎓', type: 'custom' };
const rule = { email: 'office@school.example', folderId: school.id, folderName: 'School', hitCount: 3 };
const at = '[2026-10-20T08:15:30.123Z]';
const errorLog = String.raw`${at} ocr: Ava's vaccination card.pdf could not be read — exit code 1
${at} archive: Error: ENOENT: no such file or directory, open '/Users/hannah/Library/Application Support/Ava & Theo.jpg'
    at keep (file:///Users/hannah/Applications/Kinhaven/dist/main.js:1203:7)
${at} start: Error: EPERM, rename 'C:\Users\Ben Marlow\AppData\Kinhaven\config.json' -> 'D:\Marlow\config.json'
    at write (C:\Users\Ben Marlow\AppData\Kinhaven\dist\main.js:88:3)
${at} renderer: Could not write to rosemary@mail.example about Theo @ file:///home/hannah/kinhaven/dist/renderer/index.js:42
`;

test(
  'what a parent settles reaches the family’s other computers, which say what they may not change',
  { timeout: 180_000 },
  async () => {
    const relay = await localRelay();
    const userData = mkdtempSync(join(tmpdir(), 'kh-settings-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    const dataDir = join(userData, 'kinhaven-data');
    mkdirSync(join(dataDir, 'logs'), { recursive: true });
    writeFileSync(join(dataDir, 'logs', 'main-errors.log'), errorLog);
    const hers = await launch({
      relay,
      userData,
      data: {
        config: { setupComplete: true, parentNames: { admin: 'Hannah' }, folders: [school] },
        family: [
          { id: 'k1', name: 'Ava', dob: '2019-03-02' },
          { id: 'k2', name: 'Theo', dob: '2021-05-06' },
        ],
        memory: { senderRules: { [rule.email]: rule } },
      },
    });
    await isLive(hers);
    const phone = await phoneOf(hers, relay);
    const archive = await joinedBy(hers, relay, await phone.invite('archive'), { archiveMachine: true });
    const his = await joinedBy(hers, relay);
    for (const { page } of [hers, archive, his]) await page.locator('#nav-settings').click();
    const { page: her } = hers;

    await her.getByLabel("Your co-parent's first name").fill('Ben Marlow');
    await her.getByLabel('Family name').fill('The Marlows');
    await her.keyboard.press('Enter');
    await said(her, 'Names saved ✓');
    await expect.poll(() => his.page.getByLabel('Your first name').inputValue()).toBe('Ben');
    await expect.poll(() => archive.page.getByLabel('Family name').inputValue()).toBe('The Marlows');

    await changeEmail(her, 'Hannah@Mail.example');
    await card(her, 'Account email').getByText('hannah@mail.example').waitFor();
    for (const [{ page }, refusal] of [
      [his, 'Only the parent who set up this family can change'],
      [archive, 'Change your account email from your phone.'],
    ] as const) {
      await reopen(page);
      await card(page, 'Account email').getByText('Set by the family admin.').waitFor();
      await changeEmail(page, 'ben@mail.example');
      await page.getByRole('dialog').getByText(refusal).waitFor();
      await page.keyboard.press('Escape');
    }

    await her.getByLabel('Your region').selectOption('New Zealand');
    await said(her, '🎉 New Zealand holidays are on the calendar');
    for (const { page } of [his, archive])
      await card(page, 'Public holidays').getByText('Showing New Zealand').waitFor();
    expect(await archive.page.getByLabel('Your region').count()).toBe(0);

    await her.getByLabel('Who can see School').click();
    await her.getByRole('button', { name: 'Admin only' }).click();
    await her.getByRole('dialog').getByRole('button', { name: 'Save' }).click();
    await card(her, 'Folder sharing').getByText('🔒 Just you').waitFor();
    await card(his.page, 'Folder sharing').getByText('🔒 Just Hannah').waitFor();

    await her.getByLabel(`Forget ${rule.email}`).click();
    await her.getByText('Nothing learned yet').waitFor();

    await her.getByRole('button', { name: 'Send report to support' }).click();
    await her.waitForTimeout(600);
    await her.getByRole('button', { name: /^Send \d+ error lines/ }).click();
    await said(her, '✓ Report sent');
    const [report] = relay.account().reports;
    expect(report!.log).toMatch(/Family devices:(\n.+){4}\n\n(.+\n)+ +at keep \(main\.js:1203:7\)/);
    expect(JSON.stringify(report)).not.toMatch(
      /ava|theo|hannah|ben|marlow|rosemary|users|home|appdata|card|d:/i,
    );
  },
);

test('what the disk refused isn’t called saved, and what stays on this computer is there after a restart', async () => {
  const app = await launch({
    data: { config: { setupComplete: true }, family: [{ id: 'k1', name: 'Ava' }] },
  });
  const { page } = app;
  await page.locator('#nav-settings').click();
  await page.getByRole('switch', { name: 'Calendar changes' }).click();
  await page.getByRole('switch', { name: 'Quiet hours' }).click();
  await page.getByLabel('Quiet hours begin').fill('20:30');
  await expect.poll(() => notifyOf(app)).toMatchObject({ calendar: false, quiet: true, quietStart: '20:30' });
  await page.getByRole('button', { name: 'Send test notification' }).click();
  await page.getByRole('button', { name: 'Sent ✓' }).waitFor();
  await page.getByRole('button', { name: 'Check for updates now' }).click();
  await card(page, 'Updates').getByText('only run in the installed app').waitFor();

  // Nothing can take the place of a folder.
  const record = join(app.dataDir, 'config.json');
  rmSync(record);
  mkdirSync(join(record, 'in the way'), { recursive: true });
  const name = page.getByLabel('Your first name');
  await name.fill('Hannah');
  await name.press('Enter');
  await said(page, 'Couldn’t write to this computer’s disk');
  rmSync(record, { recursive: true });
  await name.press('Enter');
  await said(page, 'Names saved ✓');

  await app.restart();
  await app.page.locator('#nav-settings').click();
  expect(await app.page.getByLabel('Your first name').inputValue()).toBe('Hannah');
  expect(await app.page.getByRole('switch', { name: 'Calendar changes' }).isChecked()).toBe(false);
});

const card = (page: Page, title: string) => page.getByLabel(title, { exact: true });
const notifyOf = async (app: App) => (await stored(app)).config.notify;

async function reopen(page: Page): Promise<void> {
  await page.locator('#nav-timeline').click();
  await page.locator('#nav-settings').click();
}

async function changeEmail(page: Page, address: string): Promise<void> {
  await card(page, 'Account email').getByRole('button', { name: 'Change' }).click();
  await page.getByRole('dialog').getByRole('textbox').fill(address);
  await page.getByRole('dialog').getByRole('button', { name: 'OK' }).click();
}
