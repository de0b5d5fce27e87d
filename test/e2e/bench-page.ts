// The running app for benchmarks: its own data folder, no display, and its page in hand.

import { spawn, type ChildProcess } from 'node:child_process';
import { once } from 'node:events';
import { mkdirSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { FamilyDocument } from '../../src/shared/document';
import { driveComputer, portFile } from '../../tools/demo-computer';
import type { LocalRelay } from '../../tools/relay/server';
import { sampleFamily } from '../../tools/sample-family';

/** Writes a family with so many moments, and what `grow` adds, in the form in which the app keeps it. */
export function writeFamily(
  userData: string,
  moments: number,
  grow?: (family: FamilyDocument) => void,
): void {
  const dataDir = join(userData, 'kinhaven-data');
  mkdirSync(dataDir, { recursive: true });
  const family = sampleFamily(new Date(), moments, dataDir);
  grow?.(family);
  for (const [key, value] of Object.entries(family))
    writeFileSync(join(dataDir, `${key}.json`), JSON.stringify(value, null, 2));
}

/** Opens the app on that folder, and ends it after `run`, which hears how long its main screen took to come. */
export async function inApp<T>(userData: string, run: (page: Page, start: number) => Promise<T>): Promise<T> {
  const begun = Date.now();
  const { host, page } = await openPage(userData);
  try {
    // Asked at each frame: a locator looks but every half second.
    await page.waitForFunction(() => document.querySelector('#s-main.active'));
    return await run(page, Date.now() - begun);
  } finally {
    const ended = once(host, 'exit');
    host.kill();
    await ended;
  }
}

/** With a family's account on this relay. Whoever calls it ends the host. */
export async function openWithRelay(
  userData: string,
  relay: LocalRelay,
): Promise<{ host: ChildProcess; page: Page }> {
  const opened = await openPage(userData, {
    KINHAVEN_SETTINGS: JSON.stringify({ defaultRelay: relay.url }),
    NODE_EXTRA_CA_CERTS: relay.certificateFile,
    KINHAVEN_BROWSER_FLAGS: `--ignore-certificate-errors-spki-list=${relay.spki}`,
  });
  try {
    await opened.page.getByText('synced · relay · live').waitFor();
  } catch (error) {
    opened.host.kill();
    throw error;
  }
  return opened;
}

/** The first passes send the family's moments, and each later one is followed by another that looks for more. */
export async function isQuiet(relay: LocalRelay): Promise<void> {
  for (let seen = -1; seen !== relay.calls.length; await wait(4000)) seen = relay.calls.length;
}

async function openPage(
  userData: string,
  env: Record<string, string> = {},
): Promise<{ host: ChildProcess; page: Page }> {
  rmSync(portFile(userData), { force: true });
  const host = spawn(process.execPath, [join('dist', 'main.js')], {
    stdio: 'ignore',
    env: {
      ...process.env,
      KINHAVEN_USER_DATA: userData,
      KINHAVEN_HEADLESS: '1',
      KINHAVEN_TEST_PORT: '1',
      ...env,
    },
  });
  try {
    const { page } = await driveComputer(host, { userData });
    return { host, page };
  } catch (error) {
    host.kill();
    throw error;
  }
}
