import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { writeSampleFamily } from '../../tools/sample-family';
import { launch } from './app';
import { act } from './family';

test('at twice the size every view fits its window', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-zoomed-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  await writeSampleFamily(join(userData, 'kinhaven-data'));
  const { page } = await launch({ userData });
  await page.setViewportSize({ width: 600, height: 400 });

  const views = await page
    .locator('nav [data-do=switchView]')
    .evaluateAll((all) => all.map((each) => each.getAttribute('data-view')!));
  const wide: string[] = [];
  for (const view of new Set([...views, 'data'])) {
    await act(page, 'switchView', { view });
    await page.locator(`#view-${view}.on`).waitFor();
    const found = await page.locator('#mainview').evaluate((main) =>
      [main, ...main.querySelectorAll('*:not(.folder-strip)')]
        .filter((each) => each.scrollWidth > each.clientWidth + 1 && each.clientWidth > 0)
        .filter((each) => /auto|scroll/.test(getComputedStyle(each).overflowX))
        .map((each) => each.id || each.className),
    );
    wide.push(...found.map((each) => `${view}: ${each}`));
  }
  expect(wide).toEqual([]);
});
