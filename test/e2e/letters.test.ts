import { mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { sampleDrawing } from '../../tools/sample-photos';
import { launch, said, sure } from './app';
import { isLive, joinedBy, localRelay, phoneOf } from './family';

test('a child’s letter is photographed, written down, shared with the other parent and read again', async () => {
  const relay = await localRelay();
  const ava = { id: 'ava', name: 'Ava', dob: '2019-03-02' };
  const config = { setupComplete: true, parentNames: { admin: 'Hannah', coparent: 'Ben' } };
  const hers = await launch({ relay, data: { config, family: [ava] } });
  await isLive(hers);
  const phone = await phoneOf(hers, relay);
  const him = (await joinedBy(hers, relay, await phone.invite('coparent'))).page;
  let her = hers.page;
  for (const page of [her, him]) await page.click('#nav-letters');

  // A letter in a folder of its own, with its photo.
  const drawing = await sampleDrawing('rainbow', 1, { width: 800, height: 600 });
  await choosesFile(her, drawing);
  await her.getByText('New folder').click();
  await her.getByPlaceholder('e.g. Nan, Birthdays').fill('From Ava');
  await her.keyboard.press('Enter');
  await her.locator('#view-letters').getByText('From Ava').click();
  await her.getByText('Write a letter').click();
  await her.getByText('Add a photo of the letter').click();
  await her.getByLabel('Subject').fill('Sorry');
  await her.getByLabel('Letter text').fill('Dear Mum,\nI am sorry that I bit Theo.');
  await her.getByLabel('From (who)').fill('Ava');
  await her.getByRole('button', { name: 'Save' }).click();
  await said(her, '✉ Letter saved');

  // The phone shows it, and he has its words and hears where the photo is. What he corrects leaves her photo as it is, and so
  // does a photo that he takes for himself.
  const letters = async () => ((await phone.readSnapshot()) as { lists: { letters: object } }).lists.letters;
  const photo = expect.stringMatching(/^data:image/) as string;
  await expect.poll(letters, { timeout: 20_000 }).toMatchObject({ items: [{ subject: 'Sorry', photo }] });
  await him.locator('#view-letters').getByText('From Ava').click();
  await card(him, 'Sorry').getByText('’s computer').waitFor();
  await card(him, 'Sorry').getByText('Edit').click();
  await him.getByLabel('Subject').fill('Sorry, Mum');
  await choosesFile(him, await sampleDrawing('rainbow', 2, { width: 400, height: 300 }));
  await him.getByTitle('Choose a photo').click();
  await him.getByAltText('Photo of the letter').waitFor();
  await him.getByRole('button', { name: 'Save' }).click();
  await card(her, 'Sorry, Mum').waitFor();

  // Meanwhile a phone photographs a card.
  const at = Date.now();
  const item = { kind: 'card', folderId: null, subject: 'For Nana', text: '', createdAt: at, updatedAt: at };
  await phone.putMedia('lc-nana', drawing, { private: false });
  await phone.push([
    {
      kind: 'list-op',
      domain: 'letters',
      op: 'item',
      id: 'op-nana',
      ts: at,
      item: { ...item, id: 'lc-nana', photo: 1, _photoRef: { mediaId: 'lc-nana' }, scope: 'shared' },
    },
  ]);

  // Years later both are read again.
  await hers.restart();
  her = hers.page;
  await her.click('#nav-letters');
  await her.locator('#view-letters').getByText('From Ava').click();
  await card(her, 'Sorry, Mum').getByText('View', { exact: true }).click();
  await her.getByRole('dialog').getByText('I am sorry that I bit Theo.').waitFor();
  await expect.poll(() => widthOf(her, '.dialog.letter img')).toBe(800);
  await her.keyboard.press('Escape');
  await her.getByText('🏠 All').click();
  await expect.poll(() => widthOf(her, '[aria-label="For Nana"] img')).toBe(800);

  await card(her, 'For Nana').getByText('Move').click();
  await her.getByRole('dialog').getByText('From Ava').click();
  await said(her, 'Moved to 📁 From Ava ✓');
  await card(him, 'For Nana').waitFor();

  // Hers alone from now on: he keeps his copy, and what he does with it is his affair.
  await her.locator('.shelf').getByText('From Ava').click();
  await card(her, 'Sorry, Mum').getByText('Shared').click();
  await said(her, 'Private from now on. Ben keeps what was shared before.');
  await card(him, 'Sorry, Mum').getByText('Delete').click();
  await sure(him);
  await card(him, 'For Nana').getByText('Delete').click();
  await sure(him);
  await card(her, 'For Nana').waitFor({ state: 'detached' });
  await card(her, 'Sorry, Mum').getByText('Private').waitFor();

  await her.getByText('Delete folder').click();
  await sure(her);
  await her.getByText('Keep the letters and cards your children are given').waitFor();
  await him.locator('.crumbs', { hasText: 'From Ava' }).waitFor({ state: 'detached' });
  await expect.poll(letters, { timeout: 20_000 }).toEqual({ folders: [], items: [] });
});

function card(page: Page, title: string) {
  return page.getByRole('article', { name: title, exact: true });
}

function widthOf(page: Page, image: string): Promise<number | undefined> {
  return page.evaluate((at) => document.querySelector<HTMLImageElement>(at)?.naturalWidth, image);
}

/** The system's own dialog: a person chooses this picture. */
async function choosesFile(page: Page, picture: Uint8Array): Promise<void> {
  const desk = mkdtempSync(join(tmpdir(), 'kh-desk-'));
  onTestFinished(() => rmSync(desk, { recursive: true, force: true }));
  const file = join(desk, 'letter.jpg');
  writeFileSync(file, picture);
  const person = await page.context().newCDPSession(page);
  await person.send('Page.enable');
  await person.send('Page.setInterceptFileChooserDialog', { enabled: true });
  person.on('Page.fileChooserOpened', ({ backendNodeId }) => {
    void person.send('DOM.setFileInputFiles', { files: [file], backendNodeId });
  });
}
