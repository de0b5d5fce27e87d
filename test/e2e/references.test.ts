// What remembers something else shows it as it is now: renamed, moved or gone, on either computer or on a phone.

import { expect, test } from 'vitest';
import type { Page } from 'playwright-core';
import { _calAddDaysStr, getTodayStr } from '../../src/shared/days';
import type { Moment } from '../../src/shared/document';
import { launch, type App } from './app';
import { isLive, joinedBy, localRelay, phoneOf, stored } from './family';

const day = (days: number) => _calAddDaysStr(getTodayStr(), days);

async function familyOf(events: readonly Partial<Moment>[] = []) {
  const relay = await localRelay();
  const config = { setupComplete: true, holidayRegion: 'none', parentNames: { admin: 'Hannah' } };
  const family = [
    { id: 'ava', name: 'Ava', dob: '2018-03-02' },
    { id: 'theo', name: 'Theo', dob: '2021-05-09' },
  ];
  const hers = await launch({ relay, data: { config, family, events } });
  await isLive(hers);
  const his = await joinedBy(hers, relay);
  return { hers, his, phone: await phoneOf(hers, relay) };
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

  // She deletes it in the calendar. New words don't bring it back there, a new date does.
  await openEntry(her, 'Dentist');
  await her.locator('.cal-form').getByText('Delete', { exact: true }).click();
  for (const app of [hers, his]) await expect.poll(() => says(app)).toEqual([`Dentist for Ava ${day(3)}`]);
  const edit = async (label: string, value: string) => {
    await him.click('#nav-timeline');
    await onToday(his).hover();
    await onToday(his).getByLabel('Edit todo').click();
    await him.getByLabel(label).fill(value);
    await him.getByText('Save', { exact: true }).click();
  };
  await edit('On the list', 'Dentist for Theo');
  for (const app of [hers, his]) await expect.poll(() => says(app)).toEqual([`Dentist for Theo ${day(3)}`]);
  await edit('Due date', day(4));
  await agree(`Dentist for Theo ${day(4)}`);
  await hers.restart();
  await agree(`Dentist for Theo ${day(4)}`);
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
    await page.locator('#view-health .chip', { hasText: 'Ava' }).click();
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

async function openEntry(page: Page, title: string): Promise<void> {
  await page.addStyleTag({ content: '.banners { display: none !important }' });
  await page.click('#nav-calendar');
  await page.locator('#calViews').getByText('Month').click();
  await page.locator('.cal-chip', { hasText: title }).first().click();
}
