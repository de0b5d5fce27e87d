// What a click on an e-mail costs, and the start of the app, when the family keeps the mail of twenty years.

import { once } from 'node:events';
import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { usualMail } from '../../tools/usual-mail';
import { buildApp, openPage, writeFamily } from './bench-page';

const ROUNDS = 7;
const [FEW, MANY] = [50, 5000];

type Figures = Record<'start' | 'opening' | 'standstill' | 'onDisk', number>;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  await buildApp();
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const rows: { name: string; value: string }[] = [];
  try {
    const [few, many] = [await measure(join(dir, 'few'), FEW), await measure(join(dir, 'many'), MANY)];
    const row = (name: string, what: keyof Figures, limit: string) =>
      rows.push({
        name: `${name}, ${FEW} and ${MANY} emails`,
        value: `${few[what].toFixed(0)} and ${many[what].toFixed(0)} ms (${limit})`,
      });
    row('start to main screen', 'start', 'about the same');
    row('opening one', 'opening', 'at most twice');
    row('longest standstill after “Mark read”', 'standstill', 'at most 50');
    row('“Mark read” until it is on disk', 'onDisk', 'at most 2,000');
  } finally {
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
  return rows;
}

/** The best of several rounds: whatever else the computer does only adds to them. */
async function measure(userData: string, count: number): Promise<Figures> {
  writeFamily(userData, 200);
  const file = join(userData, 'kinhaven-data', 'inbox.json');
  writeFileSync(file, JSON.stringify(usualMail(count), null, 2));
  const best: Figures = { start: Infinity, opening: Infinity, standstill: Infinity, onDisk: Infinity };
  const note = (what: keyof Figures, time: number) => void (best[what] = Math.min(best[what], time));
  await inApp(userData, async () => {
    const whole = statSync(file).size;
    // It comes in the form of earlier versions.
    while (statSync(file).size > whole / 2) await wait(200);
    await isStill(file);
  });
  for (let start = 0; start < 3; start++) await inApp(userData, async (_, time) => note('start', time));
  await inApp(userData, async (page) => {
    await page.locator('#nav-inbox').click();
    await wait(8000);
    for (let round = 0; round < ROUNDS; round++) {
      await isStill(file);
      const { standstill, time } = await markRead(page, file);
      note('standstill', standstill);
      note('onDisk', time);
    }
    for (let round = 0; round < ROUNDS; round++) note('opening', await open(page, round));
  });
  return best;
}

async function inApp(userData: string, run: (page: Page, start: number) => Promise<void>): Promise<void> {
  const begun = Date.now();
  const { host, page } = await openPage(userData);
  try {
    await page.locator('#s-main.active').waitFor();
    await run(page, Date.now() - begun);
  } finally {
    const ended = once(host, 'exit');
    host.kill();
    await ended;
    rmSync(join(userData, 'window', 'DevToolsActivePort'), { force: true });
  }
}

/** Runs in the page: how long it stood still at most, from a click until the host has what changed. */
async function markRead(page: Page, file: string): Promise<{ standstill: number; time: number }> {
  const before = statSync(file).mtimeMs;
  const label = page.getByRole('button', { name: /^Mark (un)?read$/ }).first();
  const begun = Date.now();
  const watched = label.evaluate(async (button) => {
    let [last, still] = [performance.now(), 0];
    const end = last + 3000;
    (button as HTMLElement).click();
    while (last < end) {
      await new Promise((done) => setTimeout(done));
      const now = performance.now();
      still = Math.max(still, now - last);
      last = now;
    }
    return still;
  });
  while (statSync(file).mtimeMs === before) await wait(5);
  return { time: Date.now() - begun, standstill: await watched };
}

/** From the click until its layout is there. */
async function open(page: Page, round: number): Promise<number> {
  const time = await page
    .getByRole('button', { name: '👁 View' })
    .nth(round)
    .evaluate(async (button) => {
      const begun = performance.now();
      (button as HTMLElement).click();
      while (!document.querySelector('#emailViewHtml iframe')) await new Promise((done) => setTimeout(done));
      return performance.now() - begun;
    });
  await page.locator('[data-do=closeEmailModal]').click();
  return time;
}

async function isStill(file: string): Promise<void> {
  for (let seen = 0; seen !== statSync(file).mtimeMs; await wait(1500)) seen = statSync(file).mtimeMs;
}
