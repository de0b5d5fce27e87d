// How long a change takes from a parent's click on one computer until it is seen on the other.

import type { ChildProcess } from 'node:child_process';
import { mkdtempSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import { startRelay } from '../../tools/relay/server';
import { isQuiet, openWithRelay, writeFamily } from './bench-page';

const ROUNDS = 5;

export default async function bench(): Promise<{ name: string; value: string }[]> {
  const results: { name: string; value: string }[] = [];
  for (const moments of [200, 20_000]) {
    const times = await timesWith(moments);
    const median = times.toSorted((a, b) => a - b)[ROUNDS >> 1]!;
    const name = `click to sight on the other computer, ${moments.toLocaleString('en-AU')} moments`;
    results.push({ name, value: `${median} ms (at most 3,000)` });
  }
  return results;
}

async function timesWith(moments: number): Promise<number[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelay();
  const hosts: ChildProcess[] = [];
  const open = async (name: string): Promise<Page> => {
    writeFamily(join(dir, name), moments);
    const { host, page } = await openWithRelay(join(dir, name), relay);
    hosts.push(host);
    return page;
  };
  try {
    const [hers, his] = [await open('hers'), await open('his')];
    const pairing = await hers.evaluate(() => kinhaven.relay.pairGenerate());
    if (!pairing.ok) throw new Error(pairing.error);
    await his.evaluate((code) => kinhaven.relay.pairAccept(code, false), pairing.code);
    await isQuiet(relay);
    const times: number[] = [];
    for (let round = 0; round < ROUNDS; round++) {
      await hers.getByText('+ Capture a moment').click();
      await hers.getByLabel('Add caption or context').fill(`Round ${round}`);
      const began = Date.now();
      await hers.getByText('Save to the archive').click();
      await his.locator('.moment').getByText(`Round ${round}`).waitFor();
      times.push(Date.now() - began);
      await isQuiet(relay);
    }
    return times;
  } finally {
    for (const host of hosts) host.kill();
    await wait(500);
    await relay.close();
    rmSync(dir, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  }
}
