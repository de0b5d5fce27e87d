// How long a newsletter of forty full-size photos takes from the click until it is laid out, beside reading the same files
// and writing them in base64.

import { mkdirSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import type { Page } from 'playwright-core';
import sharp from 'sharp';
import { inApp } from './bench-page';

const PHOTOS = 40;
const ROUNDS = 7;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const files = await fillFamily(join(dir, 'kinhaven-data'));
  try {
    // In turn, so that whatever else the computer does slows both down.
    const times: [built: number, copied: number][] = [];
    await inApp(dir, async (page) => {
      await page.locator('#nav-newsletter').click();
      for (let round = 0; round <= ROUNDS; round++) {
        const both: [number, number] = [await timeToDraft(page), timeToCopy(files, join(dir, 'copy'))];
        if (round > 0) times.push(both);
      }
    });
    const median = (of: (both: [number, number]) => number) =>
      times.map(of).toSorted((a, b) => a - b)[ROUNDS >> 1]!;
    return [
      { name: `${PHOTOS} photos laid out`, value: `${median(([built]) => built).toFixed()} ms` },
      {
        name: 'the same files read and written in base64',
        value: `${median(([, copied]) => copied).toFixed()} ms`,
      },
      { name: 'times as long (at most 2)', value: median(([built, copied]) => built / copied).toFixed(2) },
    ];
  } finally {
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}

function timeToDraft(page: Page): Promise<number> {
  return page.evaluate(async (count) => {
    const start = performance.now();
    document.getElementById('nlGo')!.click();
    // The old draft has to go first.
    for (const wanted of [0, count])
      while (document.querySelectorAll('.nl-sheet article').length !== wanted)
        await new Promise((resolve) => setTimeout(resolve));
    return performance.now() - start;
  }, PHOTOS);
}

function timeToCopy(files: string[], copy: string): number {
  const start = performance.now();
  for (const file of files) writeFileSync(copy, readFileSync(file).toString('base64'));
  return performance.now() - start;
}

async function fillFamily(dataDir: string): Promise<string[]> {
  const folder = join(dataDir, 'archive', 'photos');
  mkdirSync(folder, { recursive: true });
  const noise = { type: 'gaussian' as const, mean: 128, sigma: 30 };
  const photo = await sharp({ create: { width: 4032, height: 3024, channels: 3, background: '#888', noise } })
    .blur(1)
    .jpeg({ quality: 90 })
    .toBuffer();
  const files = Array.from({ length: PHOTOS }, (_, i) => join(folder, `${i}.jpg`));
  for (const file of files) writeFileSync(file, photo);
  const ts = new Date().toISOString();
  const records = {
    config: { setupComplete: true },
    family: [{ id: 'ava', name: 'Ava' }],
    events: files.map((file, i) => ({ id: `m${i}`, ts, text: `Photo ${i}`, photo: file })),
  };
  for (const [key, value] of Object.entries(records))
    writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(value));
  return files;
}
