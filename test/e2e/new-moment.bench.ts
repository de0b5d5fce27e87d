// How soon a new moment is seen, and how long the page stands still while it is saved, in a young family and in one that
// has brought its whole past in; and while the sync pass that follows goes through the family.

import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { startRelay } from '../../tools/relay/server';
import { inApp, isQuiet, openWithRelay, writeFamily } from './bench-page';

const ROUNDS = 7;
/** The messages of the morning are over by then. */
const SETTLES = 30_000;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const [few, many] = [await timesWith(200), await timesWith(100_000)];
  const pass = await passWith(100_000);
  return [
    { name: 'click to sight of a new moment, 200 moments', value: `${few.sight} ms` },
    {
      name: 'click to sight of a new moment, 100,000 moments',
      value: `${many.sight} ms (at most ${few.sight + 100})`,
    },
    { name: 'until it is saved, 100,000 moments', value: `${many.saved} ms` },
    { name: 'longest standstill of the page during a save, 200 moments', value: `${few.still} ms` },
    {
      name: 'longest standstill of the page during a save, 100,000 moments',
      value: `${many.still} ms (at most 50)`,
    },
    {
      name: 'the same during the pass that follows, 100,000 moments',
      value: `${pass} ms (at most 50)`,
    },
  ];
}

type Times = Record<'sight' | 'saved' | 'still', number>;

async function timesWith(moments: number): Promise<Times> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  writeFamily(dir, moments);
  try {
    return await inApp(dir, async (page) => {
      await wait(SETTLES);
      const rounds: Times[] = [];
      for (let round = 0; round < ROUNDS; round++) rounds.push(await capture(page, `Round ${round}`));
      const median = (name: keyof Times): number =>
        Math.round(rounds.map((each) => each[name]).toSorted((a, b) => a - b)[ROUNDS >> 1]!);
      return { sight: median('sight'), saved: median('saved'), still: median('still') };
    });
  } finally {
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

/** How long the page stands still from a save on until the phones have their new copy. */
async function passWith(moments: number): Promise<number> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
  writeFamily(dir, moments);
  const { host, page } = await openWithRelay(dir, relay);
  const copies = (): number => relay.calls.filter(({ path }) => path === '/v1/snapshot').length;
  try {
    await wait(SETTLES);
    await isQuiet(relay);
    const stills: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      const before = copies();
      await capture(page, `Round ${round}`);
      await page.evaluate(() => {
        const pass = { last: performance.now(), still: 0, isOver: false };
        const beat = (): void => {
          const now = performance.now();
          pass.still = Math.max(pass.still, now - pass.last);
          pass.last = now;
          if (!pass.isOver) setTimeout(beat);
        };
        beat();
        Object.assign(globalThis, { pass });
      });
      while (copies() === before) await wait(100);
      await isQuiet(relay);
      stills.push(
        await page.evaluate(() => {
          const { pass } = globalThis as unknown as { pass: { still: number; isOver: boolean } };
          pass.isOver = true;
          return pass.still;
        }),
      );
    }
    return Math.round(stills.toSorted((a, b) => a - b)[ROUNDS >> 1]!);
  } finally {
    host.kill();
    await wait(500);
    await relay.close();
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

async function capture(page: Page, words: string): Promise<Times> {
  await page.click('#tlCapture');
  await page.fill('#compText', words);
  return page.evaluate(async (text) => {
    const start = performance.now();
    const since = (): number => performance.now() - start;
    let [last, still, isOver] = [start, 0, false];
    const beat = (): void => {
      still = Math.max(still, performance.now() - last);
      last = performance.now();
      if (!isOver) setTimeout(beat);
    };
    beat();
    /** Measured once the frame is on screen. */
    const until = (holds: () => boolean): Promise<number> =>
      new Promise((resolve) => {
        const look = (): void =>
          void requestAnimationFrame(() => (holds() ? setTimeout(() => resolve(since())) : look()));
        look();
      });
    const toast = document.getElementById('toast')!;
    toast.textContent = '';
    const captions = document.getElementsByClassName('caption');
    const sight = until(() => [...captions].some((each) => each.textContent === text));
    const saved = until(() => !!toast.textContent);
    document.querySelector<HTMLElement>('[data-do=saveMoment]')!.click();
    const times = { sight: await sight, saved: await saved };
    isOver = true;
    return { ...times, still };
  }, words);
}
