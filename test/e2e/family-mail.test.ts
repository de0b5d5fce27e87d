// One mailbox and two parents: what one of them does with an e-mail, the other one finds.

import { isDeepStrictEqual as isEqual } from 'node:util';
import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { launch, said, type App } from './app';
import { act, isLive, joinedBy, localRelay, phoneOf, stored } from './family';

const records = {
  config: { setupComplete: true, folders: [{ id: 'f_school', name: 'School', type: 'custom', icon: '🎓' }] },
  family: [
    { id: 'ava', name: 'Ava', dob: '2018-03-02' },
    { id: 'theo', name: 'Theo', dob: '2021-05-09' },
  ],
};

async function twoParents() {
  const relay = await localRelay();
  const hers = await launch({ relay, data: records });
  await isLive(hers);
  const his = await joinedBy(hers, relay);
  return { relay, hers, his };
}

async function openInbox(page: Page, filter = 'Inbox'): Promise<void> {
  await page.click('#nav-inbox');
  await page.locator('.chip', { hasText: filter }).click();
}

/** Chooses both in the panel of suggestions. */
async function choose(page: Page, subject: string, child: string, folder: string): Promise<void> {
  await openInbox(page);
  await page.locator('.mail', { hasText: subject }).getByText('✨ Suggest').click();
  const mail = page.locator('#emailViewVeil');
  await mail.getByLabel('File under').selectOption(child);
  const picker = mail.locator('#fileFolderSelect');
  if (await picker.locator(`option[value="${folder}"]`).count()) await picker.selectOption(folder);
  else {
    await picker.selectOption('__newfolder__');
    await page.getByLabel('Folder name').fill(folder);
    await page.getByRole('button', { name: 'Create' }).click();
  }
}

async function press(page: Page): Promise<void> {
  await page.locator('#fileBtn').click();
  await said(page, 'Filed in');
  await page.locator('#emailViewVeil').waitFor({ state: 'hidden' });
}

async function fileUnder(page: Page, subject: string, child: string, folder: string): Promise<void> {
  await choose(page, subject, child, folder);
  await press(page);
}

async function takeBack(page: Page, subject: string): Promise<void> {
  await openInbox(page, 'Filed & done');
  await page.locator('.mail', { hasText: subject }).getByText('↩ Reopen').click();
}

const entries = async (app: App) =>
  (await stored(app)).calendar.events.map(({ title, kidId }) => `${title}: ${kidId}`).toSorted();

test('an e-mail that is taken back and filed elsewhere lies there on both parents’ computers, once', async () => {
  const { relay, hers, his } = await twoParents();
  const mail = { from: 'pool@club.example', trusted: true, text: 'The lesson is on 12 June 2099 at 4 pm.' };
  await relay.receive({ ...mail, subject: 'Swimming' });
  await openInbox(his.page);
  await his.page.locator('.mail', { hasText: 'Swimming' }).waitFor();
  await fileUnder(hers.page, 'Swimming', 'Ava', 'School');
  await expect.poll(() => entries(his)).toEqual(['The lesson: ava']);

  const liesIn = async ({ page }: App, folder: string) => {
    await openInbox(page, 'Filed & done');
    const card = page.locator('.mail', { hasText: 'Swimming' });
    await card.getByText(new RegExp(`Filed in .*${folder}`)).waitFor();
    await card.getByText('📂 Open folder').click();
    await page.locator('[id^="folder-content-"]:visible').getByText('The lesson is on 12 June').waitFor();
  };
  await liesIn(his, 'School');
  for (const [from, to, child, folder] of [
    [hers, his, 'Theo', 'Pool'],
    [his, hers, 'Ava', 'School'],
  ] as const) {
    await takeBack(from.page, 'Swimming');
    await fileUnder(from.page, 'Swimming', child, folder);
    await liesIn(from, folder);
    for (const app of [from, to])
      await expect.poll(() => entries(app)).toEqual([`The lesson: ${child.toLowerCase()}`]);
    await liesIn(to, folder);
    for (const app of [from, to]) expect((await stored(app)).events).toHaveLength(1);
  }

  // The same lesson for her brother, by an e-mail of his own.
  await relay.receive({ ...mail, subject: 'Theo’s swimming' });
  await fileUnder(his.page, 'Theo’s swimming', 'Theo', 'School');
  for (const app of [hers, his])
    await expect.poll(() => entries(app)).toEqual(['The lesson: ava', 'The lesson: theo']);

  // Both file one in the same minute.
  await relay.receive({ ...mail, subject: 'Carnival', text: 'Please read this.' });
  await choose(hers.page, 'Carnival', 'Ava', 'School');
  await choose(his.page, 'Carnival', 'Theo', 'Pool');
  await Promise.all([hers, his].map(({ page }) => press(page)));
  const places = async (app: App) =>
    (await stored(app)).events.map(({ id, folderId, kidId }) => `${id} ${folderId} ${kidId}`).toSorted();
  await expect.poll(async () => isEqual(await places(hers), await places(his))).toBe(true);
  expect(await places(hers)).toHaveLength(3);
});

test('mail that wants something is filed, not deleted, and its words are found where they went', async () => {
  const { relay, hers, his } = await twoParents();
  await relay.receive({
    from: 'office@hillview.example',
    trusted: true,
    subject: 'Theo',
    text: 'Theo has a temperature of 38.5. Please collect him.',
  });
  await relay.receive({ from: 'shop@toys.example', trusted: true, subject: 'Thanks', text: 'Thank you.' });
  for (const { page } of [hers, his]) {
    await openInbox(page);
    await page.locator('.mail', { hasText: 'temperature' }).waitFor();
    await page.click('#nav-today');
    const card = (words: string) => page.locator('.needs-you article', { hasText: words });
    await card('temperature').getByText('📥 File').waitFor();
    await card('Thank you').getByText('🗑️ Delete').waitFor();
  }
  await his.page.getByText('🗑️ Delete').click();
  await his.page.getByText('Delete this email?').waitFor();
  await his.page.getByRole('button', { name: 'Cancel' }).click();

  await fileUnder(his.page, 'temperature', 'Theo', 'Gallery');
  for (const { page } of [his, hers]) {
    await openInbox(page, 'Filed & done');
    await page.getByText('📂 Open folder').click();
    await page.locator('#view-timeline .moment', { hasText: 'Please collect him' }).waitFor();
  }

  await relay.receive({
    from: 'reception@dental.example',
    trusted: true,
    subject: 'Reminder',
    text: 'Theo’s check-up is on 12 June 2099 15:15.',
  });
  await openInbox(his.page);
  await his.page.locator('.mail', { hasText: 'check-up' }).getByText('Add to calendar').click();
  for (const app of [his, hers]) await expect.poll(() => entries(app)).toEqual(['Theo’s check-up: theo']);
});

test('a folder keeps the name that a phone has given it when the next e-mail of its sender is filed', async () => {
  const { relay, hers, his } = await twoParents();
  const phone = await phoneOf(hers, relay);
  const mail = { from: 'office@hillview.example', trusted: true, text: 'Please read this.' };
  await relay.receive({ ...mail, subject: 'Monday' });
  await fileUnder(hers.page, 'Monday', 'Ava', 'School');
  await expect.poll(async () => Object.keys((await stored(his)).memory.senderRules)).toEqual([mail.from]);
  // It is read before the folder gets its new name.
  await relay.receive({ ...mail, subject: 'Tuesday' });
  await openInbox(his.page);
  await his.page.locator('.mail', { hasText: 'Tuesday' }).getByText('✨ Suggest').click();
  await his.page.getByText('✓ Suggested because').waitFor();
  await his.page.locator('#emailViewVeil').getByRole('button', { name: 'Close' }).click();
  const folder = { id: 'f_school', name: 'Hillview', icon: '🎓', visibility: 'family' };
  await phone.push([{ id: 'renamed', kind: 'folder-op', ts: Date.now(), folder }]);
  for (const { page } of [hers, his])
    await page.locator('#folderNav, nav').getByText('Hillview').first().waitFor();

  await his.page.locator('#nav-today').click();
  await his.page.getByRole('button', { name: '📥 File' }).click();
  await said(his.page, 'Filed in 🎓 Hillview');
  // Her inbox moves when it hears of that.
  await expect.poll(async () => (await stored(hers)).events.length).toBe(2);
  await relay.receive({ ...mail, subject: 'Wednesday' });
  await fileUnder(hers.page, 'Wednesday', 'Ava', 'Hillview');
  for (const app of [hers, his]) {
    await expect
      .poll(async () => (await stored(app)).events.map(({ folderId }) => folderId))
      .toEqual(Array(3).fill('f_school'));
    const names = (await stored(app)).config.folders!.map(({ name }) => name);
    expect(names).not.toContain('School');
  }
});

test('a recipe and a letter that are saved from their e-mails once more keep their words, and there is one of each', async () => {
  const { relay, hers, his } = await twoParents();
  const nana = { from: 'nana@mail.example', trusted: true };
  await relay.receive({
    ...nana,
    subject: 'Scones',
    text: 'Ingredients:\n2 cups flour\n3 eggs\n\nMethod:\nStir.',
  });
  await relay.receive({ ...nana, subject: 'Re: Our summer', text: 'How lovely!', isReply: true });
  for (const { page } of [hers, his]) {
    await openInbox(page);
    await page.locator('.mail', { hasText: 'Re: Our summer' }).waitFor();
    await page.locator('.mail', { hasText: 'Scones' }).waitFor();
  }
  const save = async (page: Page, child: string, folder: string) => {
    await openInbox(page);
    const recipe = page.locator('.mail', { hasText: 'Scones' });
    await recipe.getByLabel('Which recipe folder?').selectOption({ label: folder });
    await recipe.getByText('🍳 Save to my recipes').click();
    await said(page, folder.slice(3));
    const letter = page.locator('.mail', { hasText: 'Re: Our summer' });
    await letter.getByLabel('Whose letter is it?').selectOption(child);
    await letter.getByText('💌 Save to Letters & Cards').click();
    await said(page, 'Letters & Cards');
  };
  const made = async (app: App) => {
    const { lists, lettersCards, family } = await stored(app);
    return [
      ...lists.recipes.items.map(({ text, listId }) => `${text}: ${listId}`),
      ...Object.values(lettersCards.items).map(
        ({ text, kidId }) => `${text}: ${family.find(({ id }) => id === kidId)?.name}`,
      ),
    ];
  };
  // The folders that a family begins with are made by its recipes.
  await hers.page.click('#nav-recipes');
  await hers.page.getByText('Baking recipes').first().waitFor();
  await save(hers.page, 'Ava', '🍳 Your recipes');
  for (const app of [hers, his])
    await expect.poll(() => made(app)).toEqual(['Scones: rl-seed-your', 'How lovely!: Ava']);

  await his.page.click('#nav-recipes');
  for (const subject of ['Scones', 'Re: Our summer']) await takeBack(his.page, subject);
  await save(his.page, 'Theo', '🧁 Baking recipes');
  for (const app of [hers, his])
    await expect.poll(() => made(app)).toEqual(['Scones: rl-seed-baking', 'How lovely!: Theo']);

  // What she has deleted since is made anew, for both.
  const { lists, lettersCards } = await stored(hers);
  await act(hers.page, 'deleteRecipeItem', { id: lists.recipes.items[0]!.id });
  await act(hers.page, 'lcDeleteItem', { id: Object.keys(lettersCards.items)[0]! });
  await hers.page.getByRole('button', { name: 'Delete', exact: true }).click();
  for (const app of [hers, his]) await expect.poll(() => made(app)).toEqual([]);
  for (const subject of ['Scones', 'Re: Our summer']) await takeBack(his.page, subject);
  await save(his.page, 'Ava', '🍳 Your recipes');
  for (const app of [hers, his])
    await expect.poll(() => made(app)).toEqual(['Scones: rl-seed-your', 'How lovely!: Ava']);
});
