// The running app for benchmarks: its own data folder, no display, and its page in hand.

import { spawn, type ChildProcess } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { pathToFileURL } from 'node:url';
import { chromium, type Page } from 'playwright-core';
import type { FamilyDocument } from '../../src/shared/document';
import { showsApp } from '../../tools/demo-computer';
import type { LocalRelay } from '../../tools/relay/server';
import { sampleFamily } from '../../tools/sample-family';

export async function buildApp(): Promise<void> {
  const tools = pathToFileURL(join(process.cwd(), 'tools', 'build.mjs')).href;
  await ((await import(tools)) as { build: () => Promise<void> }).build();
}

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

/** The same with a family's account on this relay. */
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

/** Whoever calls it ends the host. */
export async function openPage(
  userData: string,
  env: Record<string, string> = {},
): Promise<{ host: ChildProcess; page: Page }> {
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
  const portFile = join(userData, 'window', 'DevToolsActivePort');
  for (let left = 600; left > 0 && host.exitCode === null; left--) {
    // The browser makes the file before it writes into it.
    const port = existsSync(portFile) && readFileSync(portFile, 'utf8').split('\n')[0];
    if (port && (await showsApp(port))) {
      const browser = await chromium.connectOverCDP(`http://127.0.0.1:${port}`);
      const pages = browser.contexts()[0]?.pages() ?? [];
      const page = pages.find((each) => each.url().includes('/renderer/index.html'));
      if (page) return { host, page };
    }
    await wait(50);
  }
  host.kill();
  throw new Error('The app showed no page.');
}
