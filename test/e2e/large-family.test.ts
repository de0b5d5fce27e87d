// A family with many years of moments, whose timeline takes seconds to write.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import type { Moment } from '../../src/shared/document';
import { launch, type App } from './app';

const count = 40_000;
const data = {
  config: { setupComplete: true },
  family: [{ id: 'k1', name: 'Mia' }],
  events: Array.from({ length: count }, (_, i) => ({
    id: `m${i}`,
    type: 'moment',
    text: `Moment ${i} – “so high”, said Mia, and fell asleep`,
    ts: new Date(1.6e12 + i * 1e6).toISOString(),
    addedAt: 1.6e12 + i,
  })),
};

async function capture({ page }: App, text: string): Promise<void> {
  await page.click('#tlCapture');
  await page.fill('#compText', text);
  await page.click('[data-do=saveMoment]');
  await page.locator('.moment', { hasText: text }).waitFor();
}

function stored({ dataDir }: App): Moment[] {
  return JSON.parse(readFileSync(join(dataDir, 'events.json'), 'utf8')) as Moment[];
}

test('a new moment shows while it is saved, and is there after a reload, an end and a power cut', async () => {
  const app = await launch({ data });
  await capture(app, 'First steps');
  await expect.poll(() => app.page.locator('#toast').textContent()).toContain("Filed to Mia's archive ✓");
  expect(stored(app).at(-1)!.text).toBe('First steps');

  // Each of these comes while most of the timeline isn't written yet.
  await capture(app, 'First words');
  await app.page.reload();
  await app.page.locator('.moment', { hasText: 'First words' }).waitFor();
  await capture(app, 'First day at school');
  await app.restart();
  await app.page.locator('.moment', { hasText: 'First day at school' }).waitFor();
  expect(stored(app)).toHaveLength(count + 3);

  await capture(app, 'First tooth');
  await app.kill();
  const [length, last] = [stored(app).length, stored(app).at(-1)!.text];
  expect([
    [count + 3, 'First day at school'],
    [count + 4, 'First tooth'],
  ]).toContainEqual([length, last]);
  await app.restart();
  await app.page.locator('.moment', { hasText: 'First day at school' }).waitFor();
});
