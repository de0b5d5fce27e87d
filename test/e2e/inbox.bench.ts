// What a click on an e-mail costs, and the start of the app, when the family keeps the mail of twenty years.

import { mkdtempSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { usualMail } from '../../tools/usual-mail';
import { inApp, writeFamily } from './bench-page';

const ROUNDS = 7;
const STARTS = 5;
const [FEW, MANY] = [50, 5000];

type Figures = Record<'start' | 'opening' | 'standstill' | 'onDisk', number>;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  try {
    const families = [FEW, MANY].map((count) => new Family(join(dir, String(count)), count));
    for (const family of families) await family.takeOver();
    // By turns: the first starts of all make the window's profile, and wait for the disk.
    for (let start = 0; start < STARTS; start++) for (const family of families) await family.start();
    for (const family of families) await family.click();
    const row = (name: string, what: keyof Figures, limit: string) => ({
      name: `${name}, ${FEW} and ${MANY} emails`,
      value: `${families.map(({ best }) => best[what].toFixed(0)).join(' and ')} ms (${limit})`,
    });
    return [
      row('start to main screen', 'start', 'about the same'),
      row('opening one', 'opening', 'at most twice'),
      row('longest standstill after “Mark read”', 'standstill', 'at most 50'),
      row('“Mark read” until it is on disk', 'onDisk', 'at most 2,000'),
    ];
  } finally {
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

class Family {
  /** Of several rounds: whatever else the computer does only adds to them. */
  readonly best: Figures = { start: Infinity, opening: Infinity, standstill: Infinity, onDisk: Infinity };
  private readonly file: string;

  constructor(
    private readonly userData: string,
    count: number,
  ) {
    writeFamily(userData, 200);
    this.file = join(userData, 'kinhaven-data', 'inbox.json');
    writeFileSync(this.file, JSON.stringify(usualMail(count), null, 2));
  }

  /** The inbox comes in the form of earlier versions. */
  async takeOver(): Promise<void> {
    await inApp(this.userData, async () => {
      const whole = statSync(this.file).size;
      while (statSync(this.file).size > whole / 2) await wait(200);
      await isStill(this.file);
    });
  }

  async start(): Promise<void> {
    await inApp(this.userData, async (_, time) => this.note('start', time));
  }

  async click(): Promise<void> {
    await inApp(this.userData, async (page) => {
      await page.locator('#nav-inbox').click();
      await wait(8000);
      for (let round = 0; round < ROUNDS; round++) {
        await isStill(this.file);
        const { standstill, time } = await markRead(page, this.file);
        this.note('standstill', standstill);
        this.note('onDisk', time);
      }
      for (let round = 0; round < ROUNDS; round++) this.note('opening', await open(page, round));
    });
  }

  private note(what: keyof Figures, time: number): void {
    this.best[what] = Math.min(this.best[what], time);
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
