import type { Page } from 'playwright-core';
import { expect, test } from 'vitest';
import { sampleFamily } from '../../tools/sample-family';
import { launch } from './app';

test('one box finds what the family has saved and leads to it, and answers what a parent asks', async () => {
  const family = sampleFamily(new Date(), 300);
  // As an import leaves them: in a folder that opens on its years, and nowhere else.
  family.config.folders!.push({ id: 'f_old', name: 'Old phone', icon: '📸' });
  for (let i = 0; i < 400; i++)
    family.events.push({
      id: `old-${i}`,
      ts: new Date(2015 + (i % 8), i % 12, 1 + (i % 28), 12).toISOString(),
      type: 'photo',
      text: i === 7 ? 'The yellow tent' : '',
      folderId: 'f_old',
      folderOnly: true,
    });
  const { page } = await launch({ data: { ...family } });

  await page.click('#nav-search');
  // The box has the keyboard.
  await expect.poll(() => page.evaluate(() => document.activeElement?.id)).toBe('searchInput');
  await page.keyboard.type('nana');
  await expect.poll(() => page.locator('.hit mark').first().textContent()).toBe('Nana');
  await page.keyboard.press('Escape');
  await page.getByText('Search your whole family archive').waitFor();

  const finds: [query: string, hit: string, view: string, there: string][] = [
    ['first morning kindy', 'School', 'timeline', 'First morning at kindy'],
    ['yellow tent', 'Photo', 'folder-f_old', 'The yellow tent'],
    ['cashews', 'Health record', 'health', 'Cashews'],
    ['biscuit', 'Biscuit', 'gallery', 'Biscuit'],
    ['netball', 'Next:', 'calendar', 'Netball'],
    ['tyres', 'To-Do', 'lists', 'tyres'],
    ['banana bread', 'Recipe', 'recipes', 'Banana bread'],
    ['priya', 'Classmate', 'family', 'Priya'],
  ];
  for (const [query, hit, view, there] of finds) {
    await find(page, query, hit);
    const shown = page.locator(`#view-${view}.on .flash-hit`, { hasText: there });
    const element = (await shown.elementHandle())!;
    const isInSight = () =>
      element.evaluate((each) => {
        const { top } = each.getBoundingClientRect();
        // The window scrolls by whole pixels.
        return top > -1 && top < innerHeight;
      });
    await expect.poll(isInSight, { message: query }).toBe(true);
  }

  await find(page, 'year 3 excursion', 'from');
  await page.getByRole('dialog').getByText('Children need a packed lunch').waitFor();
  await page.keyboard.press('Escape');
  await find(page, 'rainbow get well', 'from June');
  await page.getByRole('dialog').getByText('The original is on her fridge').waitFor();
  await page.keyboard.press('Escape');

  await find(page, 'How do I get a deleted photo back?', 'by mistake');
  await page.getByRole('dialog').getByText('This computer has no undo').waitFor();
  await page.getByText('Open Help & FAQ →').click();
  const answer = page.getByText('press Invite co-parent.');
  expect(await answer.isVisible()).toBe(false);
  await page.getByText('How do I share with a co-parent?').click();
  await answer.waitFor();
  await page.getByText('What Kinhaven can do').click();
  await page.getByText('Learn more →').first().click();
  await page.getByText('Show them the QR code').waitFor();
});

/** What was found before stays typed until the next search. */
async function find(page: Page, query: string, hit: string): Promise<void> {
  await page.click('#nav-search');
  await page.fill('#searchInput', query);
  await page.locator('.hit', { hasText: hit }).first().click();
}
