// What remembers something else shows it as it is now: renamed, moved or gone, on either computer or on a phone.

import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import { expect, onTestFinished, test } from 'vitest';
import { _calAddDaysStr, getTodayStr } from '../../src/shared/days';
import type { FamilyDocument, Moment } from '../../src/shared/document';
import { samplePhoto } from '../../tools/sample-photos';
import { launch, said, type App } from './app';
import { isLive, joinedBy, localRelay, phoneOf, stored } from './family';

const day = (days: number) => _calAddDaysStr(getTodayStr(), days);

async function familyOf(
  events: readonly Partial<Moment>[] = [],
  more: Partial<FamilyDocument> = {},
  userData?: string,
) {
  const relay = await localRelay();
  const config = {
    setupComplete: true,
    holidayRegion: 'none',
    parentNames: { admin: 'Hannah' },
    folders: [{ id: 'f_school', name: 'School', type: 'custom', icon: '🎓' }],
  };
  const family = [
    { id: 'ava', name: 'Ava', dob: '2018-03-02' },
    { id: 'theo', name: 'Theo', dob: '2021-05-09' },
  ];
  const hers = await launch({
    relay,
    data: { config, family, events, ...more },
    ...(userData && { userData }),
  });
  await isLive(hers);
  const his = await joinedBy(hers, relay);
  return { relay, hers, his, phone: await phoneOf(hers, relay) };
}

test('a to-do and its date in the calendar agree, whoever moves which of them where', async () => {
  const { hers, his, phone } = await familyOf();
  const [her, him] = [hers.page, his.page];
  await her.click('#nav-lists');
  await her.getByRole('button', { name: 'Important', exact: true }).click();
  await her.getByLabel('Due date').fill(day(-1));
  await her.getByPlaceholder('Add a to-do…').fill('Dentist');
  await her.keyboard.press('Enter');
  await her.click('#nav-timeline');
  const onToday = ({ page }: App) => page.locator('#view-timeline .today-row.todo');
  await onToday(hers).getByText('Overdue').waitFor();

  const says = async (app: App) => {
    const { lists, calendar } = await stored(app);
    const [todo] = lists.todo.items;
    return [`${todo?.text} ${todo?.due}`, ...calendar.events.map(({ title, date }) => `${title} ${date}`)];
  };
  const agree = async (words: string) => {
    for (const app of [hers, his]) await expect.poll(() => says(app)).toEqual([words, words]);
  };
  await agree(`Dentist ${day(-1)}`);

  // He moves it in the calendar, and gives it a name that says more.
  await openEntry(him, 'Dentist');
  await him.getByLabel('Title').fill('Dentist for Ava');
  await him.locator('#calDate').fill(day(0));
  await him.getByText('Save', { exact: true }).click();
  await agree(`Dentist for Ava ${day(0)}`);
  await onToday(hers).getByText('Today', { exact: true }).waitFor();

  // A phone knows the to-do alone.
  const sent = (await phone.pull()).items
    .filter(({ domain, op }) => domain === 'todo' && op === 'item')
    .at(-1);
  expect(sent?.['item']).toMatchObject({ text: 'Dentist for Ava', due: day(0) });
  const updatedAt = Date.now();
  const item = { ...(sent!['item'] as object), due: day(3), updatedAt };
  await phone.push([{ kind: 'list-op', id: 'later', ts: updatedAt, domain: 'todo', op: 'item', item }]);
  await agree(`Dentist for Ava ${day(3)}`);

  // Or moves the entry, and leaves the to-do as it is.
  const entry = (await stored(hers)).calendar.events[0]!;
  await phone.push([{ ...entry, kind: 'calendar', date: day(2), updatedAt: Date.now() }]);
  await agree(`Dentist for Ava ${day(2)}`);
  const onPhones = async () => JSON.stringify((await phone.readSnapshot())?.['lists']);
  await expect.poll(onPhones, { timeout: 30_000 }).toContain(`"due":"${day(2)}"`);

  // She deletes it in the calendar. New words don't bring it back there, a new date does.
  const deleteEntry = async (left: string) => {
    await openEntry(her, 'Dentist');
    await her.locator('.cal-form').getByText('Delete', { exact: true }).click();
    for (const app of [hers, his]) await expect.poll(() => says(app)).toEqual([left]);
  };
  await deleteEntry(`Dentist for Ava ${day(2)}`);
  const edit = async (label: string, value: string) => {
    await him.click('#nav-timeline');
    await onToday(his).hover();
    await onToday(his).getByLabel('Edit todo').click();
    await him.getByLabel(label).fill(value);
    await him.getByText('Save', { exact: true }).click();
  };
  await edit('On the list', 'Dentist for Theo');
  for (const app of [hers, his]) await expect.poll(() => says(app)).toEqual([`Dentist for Theo ${day(2)}`]);
  await edit('Due date', day(4));
  await agree(`Dentist for Theo ${day(4)}`);
  await deleteEntry(`Dentist for Theo ${day(4)}`);
  const ts = Date.now();
  const dated = { ...(await stored(hers)).lists.todo.items[0], due: day(5), updatedAt: ts };
  await phone.push([{ kind: 'list-op', id: 'dated', ts, domain: 'todo', op: 'item', item: dated }]);
  await agree(`Dentist for Theo ${day(5)}`);
  await hers.restart();
  await agree(`Dentist for Theo ${day(5)}`);
});

test('a child who is removed leaves her records to nobody else, and no new one is written down for her', async () => {
  const record = { type: 'health-record', hkind: 'illness', scope: 'shared', folderId: 'health' } as const;
  const at = (days: number) => `${day(days)}T02:00:00.000Z`;
  const { hers, his, phone } = await familyOf([
    { ...record, id: 'fever', kidId: 'ava', title: 'Fever', ts: at(-2) },
    { ...record, id: 'flu', kidId: '', title: 'Flu', ts: at(-3) },
  ]);
  for (const { page } of [hers, his]) {
    await page.click('#nav-health');
    // Her name pushes the children's aside when it arrives.
    const person = (name: string) => page.locator('#view-health .chip', { hasText: name });
    await person('Hannah').waitFor();
    await person('Ava').click();
    await page.locator('.health-row', { hasText: 'Fever' }).waitFor();
  }
  const ts = Date.now();
  await phone.push([{ kind: 'family-op', id: 'gone', ts, child: { id: 'ava', _deleted: true } }]);
  for (const { page } of [hers, his]) {
    const row = (title: string) => page.locator('.health-row', { hasText: title });
    await row('Fever').getByText('Somebody else').waitFor();
    await row('Flu').getByText('Family').waitFor();
    await page.locator('#view-health .chip.on', { hasText: 'Family' }).waitFor();
    await page.getByText('Add a health record').click();
    expect(await page.getByLabel('For').locator('option').allInnerTexts()).not.toContain('Ava');
    await page.getByRole('button', { name: 'Cancel' }).click();
  }
});

test('a child, a folder and a moment have their present names wherever something refers to them, and none once they are gone', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-references-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const archive = join(userData, 'kinhaven-data', 'archive');
  mkdirSync(archive, { recursive: true });
  const ts = new Date().toISOString();
  const photos = ['sea', 'hills'] as const;
  for (const [i, scene] of photos.entries())
    writeFileSync(join(archive, `${scene}.jpg`), await samplePhoto(scene, i, { width: 400, height: 300 }));
  const moments = photos.map((id) => ({ id, ts, kidId: 'ava', text: id, photo: join(archive, `${id}.jpg`) }));
  const todo = { id: 'td-1', listId: 'tl-1', text: 'Book the hall', who: 'kid:ava' };
  const lists = { todo: { lists: [{ id: 'tl-1', name: 'To-Do' }], items: [todo] } };
  const { relay, hers, his, phone } = await familyOf(moments, { lists: lists as never }, userData);

  // An e-mail teaches where its sender's go, the next one waits, and a newsletter is begun.
  const mail = { from: 'office@hillview.example', trusted: true, text: 'Please read this.' };
  const openMail = async (page: Page, subject: string) => {
    await page.click('#nav-inbox');
    await page.locator('.chip', { hasText: 'Inbox' }).click();
    await page.locator('.mail', { hasText: subject }).getByText('✨ Suggest').click();
    return page.locator('#emailViewVeil');
  };
  await relay.receive({ ...mail, subject: 'Monday' });
  const first = await openMail(hers.page, 'Monday');
  await first.getByLabel('File under').selectOption('Ava');
  await first.locator('#fileFolderSelect').selectOption('School');
  await first.locator('#fileBtn').click();
  await said(hers.page, 'Filed in');
  await relay.receive({ ...mail, subject: 'Tuesday' });
  const suggested = async ({ page }: App) => {
    const waiting = await openMail(page, 'Tuesday');
    const chosen = await Promise.all(
      [waiting.getByLabel('File under'), waiting.locator('#fileFolderSelect')].map((list) =>
        list.evaluate((each) => (each as HTMLSelectElement).selectedOptions[0]?.text),
      ),
    );
    await waiting.getByRole('button', { name: 'Close' }).click();
    return chosen;
  };
  for (const app of [hers, his]) expect(await suggested(app)).toEqual(['Ava', '🎓 School']);
  await hers.page.click('#nav-newsletter');
  await hers.page.click('#nlGo');
  await hers.page.getByText('2 moments · ').waitFor();

  const at = Date.now();
  const ava = { id: 'ava', name: 'Ava Marie', dob: '2018-03-02' };
  const school = { id: 'f_school', name: 'Hillview', icon: '🎓', visibility: 'family' };
  await phone.push([
    { kind: 'family-op', id: 'named', ts: at, child: ava },
    { kind: 'folder-op', id: 'called', ts: at, folder: school },
    { kind: 'event-del', id: 'deleted', ts: at, eventId: 'hills' },
  ]);
  const whose = ({ page }: App) => page.locator('.list-row', { hasText: 'Book the hall' });
  for (const app of [hers, his]) {
    await app.page.locator('.sidebar, nav').getByText('Hillview').first().waitFor();
    await expect.poll(async () => (await stored(app)).events.map(({ id }) => id)).not.toContain('hills');
    expect(await suggested(app)).toEqual(['Ava Marie', '🎓 Hillview']);
    await app.page.click('#nav-lists');
    await whose(app).getByText('👤 Ava Marie').waitFor();
  }
  await hers.page.click('#nav-newsletter');
  await hers.page.getByText('1 moment left out').waitFor();
  const labels = hers.page.locator('.nl-sheet article .label');
  expect(await labels.allInnerTexts()).toEqual([expect.stringContaining('Ava Marie\u200e · ')]);

  await phone.push([
    { kind: 'family-op', id: 'left', ts: Date.now(), child: { id: 'ava', _deleted: true } },
    { kind: 'folder-op', id: 'closed', ts: Date.now(), folder: { id: 'f_school', _deleted: true } },
  ]);
  for (const app of [hers, his]) {
    await app.page.locator('.sidebar, nav').getByText('Hillview').waitFor({ state: 'detached' });
    await expect.poll(async () => (await stored(app)).family.length).toBe(1);
    const [child, folder] = await suggested(app);
    expect([child, folder]).toEqual(['👪 Everyone / family', expect.not.stringMatching(/School|Hillview/)]);
    await app.page.click('#nav-lists');
    await whose(app).waitFor();
    expect(await whose(app).innerText()).not.toContain('👤');
  }
});

async function openEntry(page: Page, title: string): Promise<void> {
  await page.addStyleTag({ content: '.banners { display: none !important }' });
  await page.click('#nav-calendar');
  await page.locator('#calViews').getByText('Month').click();
  await page.locator('.cal-chip', { hasText: title }).first().click();
}
