import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import type { Config, Lists } from '../../src/shared/document';
import { pairPhone } from '../../tools/phone';
import { startRelay } from '../../tools/relay/server';
import { launch, sure, type App } from './app';
import { act } from './family';

/** Stands in what must stay on her computer. */
const SECRET = 'SECRET';

test('two parents and a phone keep one set of lists, and what is private stays where it is', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const config = { setupComplete: true, parentNames: { admin: 'Hannah', coparent: 'Ben' } };
  const hers = await launch({ relay, data: { config, family: [{ id: 'ava', name: 'Ava' }] } });
  await isLive(hers);
  const code = await hers.page.evaluate(() => kinhaven.relay.pairGenerate());
  const phone = await pairPhone(code.ok ? code.code : '', relay.certificate);
  const his = await joinedBy(hers, await launch({ relay }));
  const [her, him] = [hers.page, his.page];
  const rows = (page: Page, part: string) => page.locator(`.view.on [data-key=${part}] .list-row label`);
  const add = async (page: Page, field: string, text: string) => {
    await page.getByPlaceholder(field).fill(text);
    await page.keyboard.press('Enter');
  };

  const openChip = (page: Page, name: string) => page.locator('.view.on .chip', { hasText: name }).click();

  for (const page of [her, him]) await page.click('#nav-lists');
  await her.click('#ltab-shopping');
  await her.locator('.empty').getByText('New list').click();
  await her.getByLabel('List name').fill('Groceries');
  await her.keyboard.press('Enter');
  for (const text of ['Milk', 'Eggs', 'Pasta']) await add(her, 'Add to Groceries…', text);
  await him.click('#ltab-shopping');
  await expect.poll(() => rows(him, 'open').allInnerTexts()).toEqual(['Milk', 'Eggs', 'Pasta']);
  await him.getByLabel('Eggs', { exact: true }).check();
  const milk = (await listsOf(hers)).shopping.items.find(({ text }) => text === 'Milk');
  const [op, ts] = ['item', Date.now()];
  const item = { ...milk, done: true, doneAt: ts, updatedAt: ts };
  await phone.push([{ kind: 'list-op', id: 'ticked', ts, domain: 'shopping', op, item }]);
  for (const page of [her, him])
    await expect
      .poll(async () => (await rows(page, 'done').allInnerTexts()).toSorted())
      .toEqual(['Eggs', 'Milk']);

  await her.getByText('👪 Shared').click();
  await him.getByText('No shopping lists yet.').waitFor();
  await add(her, 'Add to Groceries…', SECRET);

  // A date stands in both calendars until either of them has done it.
  await her.click('#ltab-todo');
  await her.getByLabel('Due date').fill('2031-02-03');
  await add(her, 'Add a to-do…', 'Book the hall');
  await him.click('#ltab-todo');
  await him.getByText('📅 Mon, 3 Feb').waitFor();
  await expect.poll(() => datesOf(his)).toEqual(['Book the hall']);
  await him.getByLabel('Book the hall', { exact: true }).check();
  await her.getByText('All done here 🎉').waitFor();
  await expect.poll(async () => [await datesOf(hers), await datesOf(his)]).toEqual([[], []]);

  // He deletes what she is writing in: her words go on in a new note and a new to-do.
  await add(her, 'Add a to-do…', 'Call the school');
  await him.getByText('Call the school').waitFor();
  const { id, listId = '' } = (await listsOf(hers)).todo.items.find(({ done }) => !done)!;
  await act(her, 'editFocusTodo', { id, list: listId });
  await her.getByLabel('On the list').fill('Call the school about Friday');
  await him.getByLabel('Delete Call the school').click();
  await her.locator('.view.on').getByText('Call the school').waitFor({ state: 'detached' });
  await her.getByText('Save', { exact: true }).click();
  await him.getByText('Call the school about Friday').waitFor();
  for (const page of [her, him]) await page.click('#ltab-notes');
  await her.getByPlaceholder('Jot something down…').fill('Plans');
  await her.getByText('Add note').click();
  await him.locator('.note-card').getByLabel('Note').waitFor();
  await her.locator('.note-card').getByLabel('Note').click();
  await her.keyboard.press('End');
  await her.keyboard.type(' for the summer');
  const notes = () =>
    him
      .locator('.note-card textarea')
      .evaluateAll((all) => all.map((each) => (each as HTMLTextAreaElement).value));
  // What she writes is kept once she pauses. If his deletion came before that, she would have written in it last, and it stayed.
  await expect.poll(notes).toEqual(['Plans for the summer']);
  const noteIds = async () => (await listsOf(hers)).notes.items.map(({ id }) => id);
  const [gone] = await noteIds();
  await him.locator('.note-card').getByLabel('Delete').click();
  await expect.poll(noteIds).not.toContain(gone);
  await her.keyboard.type(': the sea');
  await expect.poll(notes).toEqual(['Plans for the summer: the sea']);

  // She deletes a wishlist while he gives it another name: it stays, with all that is on it.
  await her.click('#nav-wishlist');
  await openChip(her, 'Ava');
  await add(her, 'Add a gift idea to Ava…', 'Bodyboard https://www.surf.example/boards');
  await expect.poll(async () => (await listsOf(his)).wishlist.items.length).toBe(1);
  await him.click('#nav-wishlist');
  await openChip(him, 'Ava');
  await him.getByText('surf.example').waitFor();
  await him.getByText('✏️ Rename').click();
  await him.getByLabel('Whose list?').fill('Ava Marie');
  await her.getByText('🗑 Delete list').click();
  await sure(her);
  await him.keyboard.press('Enter');
  await openChip(her, 'Ava Marie');
  for (const page of [her, him])
    await expect.poll(() => rows(page, 'open').allInnerTexts()).toEqual(['Bodyboard']);

  const elsewhere = [await listsOf(his), (await phone.pull()).items, await phone.readSnapshot()];
  expect(JSON.stringify(elsewhere)).not.toContain(SECRET);
  await hers.restart();
  expect((await listsOf(hers)).shopping.items.map(({ text }) => text)).toContain(SECRET);
});

test('a double click ticks one to-do, and the page goes on', async () => {
  const listId = 'tl-1';
  const items = ['green', 'white', 'white'].map((color, i) => ({
    id: `td-${i}`,
    listId,
    text: `To do ${i}`,
    color,
  }));
  const app = await launch({
    data: {
      config: { setupComplete: true },
      family: [{ id: 'ava', name: 'Ava' }],
      lists: { todo: { lists: [{ id: listId, name: 'To-Do', scope: 'shared' }], items } },
    },
  });
  const { page } = app;
  await page.click('#nav-lists');
  // The next one comes to lie under the pointer.
  for (const { text } of items) {
    await page.getByText(text, { exact: true }).dblclick();
    await page.locator('.list-row.done', { hasText: text }).waitFor();
  }
});

async function isLive({ page }: App): Promise<void> {
  await page.getByText('synced · relay · live').waitFor();
}

/** The second parent's computer, let in by the first. */
async function joinedBy(first: App, second: App): Promise<App> {
  const invite = await first.page.evaluate(() => kinhaven.relay.inviteGenerate(null));
  if (!invite.ok) throw new Error(invite.error);
  await second.page.evaluate(
    async ([id, accessCode]) => {
      const joined = await kinhaven.relay.inviteAccept(id, accessCode);
      if (!joined.ok) throw new Error(joined.error);
      await kinhaven.storage.set('family', joined.kids);
      const config: Config = { setupComplete: true, isCoParent: true };
      await kinhaven.storage.set('config', config);
    },
    [invite.inviteId, invite.accessCode] as const,
  );
  await second.restart();
  await isLive(second);
  return second;
}

async function listsOf({ page }: App): Promise<Lists> {
  return (await page.evaluate(() => kinhaven.storage.get('lists'))) as Lists;
}

async function datesOf({ page }: App): Promise<(string | undefined)[]> {
  return (await page.evaluate(() => kinhaven.calendar.get())).events.map(({ title }) => title);
}
