// A parent in front of the window of a running app (started with KINHAVEN_TEST_PORT=1), for tests of whole imports.

import { existsSync, readdirSync, readFileSync } from 'node:fs';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import { chromium } from 'playwright-core';

const PATIENCE_MS = 30_000;

/** Signs in as soon as a window in one of these folders (`Partitions` of the user data) asks for it. */
export async function signInAsParent(partitionsDir: string): Promise<void> {
  const browser = await chromium.connectOverCDP(`http://127.0.0.1:${await portIn(partitionsDir)}`);
  try {
    const page = browser.contexts()[0]!.pages()[0]!;
    await page.getByLabel('Username').fill('mia', { timeout: PATIENCE_MS });
    await page.getByLabel('Password').fill('correct horse');
    await page.getByRole('button', { name: 'Log in' }).click();
    await page.waitForURL('**/v2/download-my-data', { timeout: PATIENCE_MS });
  } finally {
    await browser.close();
  }
}

async function portIn(partitionsDir: string): Promise<string> {
  for (let waited = 0; waited < PATIENCE_MS; waited += 50) {
    const windows = existsSync(partitionsDir) ? readdirSync(partitionsDir) : [];
    const files = windows.map((name) => join(partitionsDir, name, 'DevToolsActivePort'));
    const file = files.find((each) => existsSync(each));
    const port = file && readFileSync(file, 'utf8').split('\n')[0];
    if (port) return port;
    await wait(50);
  }
  throw new Error(`No window for the memories opened in ${partitionsDir}.`);
}
