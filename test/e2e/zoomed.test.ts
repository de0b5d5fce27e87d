import { mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Child } from '../../src/shared/document';
import { writeSampleFamily } from '../../tools/sample-family';
import { launch } from './app';
import { act } from './family';

test('at twice the size every view fits its window, and a number stays behind a name that is written from the right', async () => {
  const userData = mkdtempSync(join(tmpdir(), 'kh-zoomed-'));
  onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
  const dataDir = join(userData, 'kinhaven-data');
  await writeSampleFamily(dataDir);
  const file = join(dataDir, 'family.json');
  const family = JSON.parse(readFileSync(file, 'utf8')) as Child[];
  family[0]!.name = 'נועה';
  writeFileSync(file, JSON.stringify(family));
  const { page } = await launch({ userData });
  await page.setViewportSize({ width: 600, height: 400 });

  const [name, age] = await page.locator('#sideKids .name', { hasText: 'נועה' }).evaluate((line) => {
    const leftOf = (letter: RegExp) => {
      const texts = document.createTreeWalker(line, NodeFilter.SHOW_TEXT);
      while (texts.nextNode()) {
        const range = document.createRange();
        const at = texts.currentNode.textContent!.search(letter);
        if (at < 0) continue;
        range.setStart(texts.currentNode, at);
        range.setEnd(texts.currentNode, at + 1);
        return range.getBoundingClientRect().left;
      }
      return NaN;
    };
    return [leftOf(/נ/), leftOf(/\d/)];
  });
  expect(age).toBeGreaterThan(name!);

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
