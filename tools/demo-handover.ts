// Hands the sample family over to its phones, as its computer does when it is asked to, and imports what lies among that
// computer's downloads. Nobody watches.

import type { ChildProcess } from 'node:child_process';
import { setTimeout as wait } from 'node:timers/promises';
import type { Page } from 'playwright-core';
import type { Config } from '../src/shared/document';
import { outOfSight, press, type Computer } from './demo-computer';

const LOOK_MS = 500;

export async function handOver(app: ChildProcess, computer: Computer): Promise<void> {
  await outOfSight(app, computer, async (page) => {
    await giveToPhones(page);
    await page.reload();
    await bringIn(page);
  });
}

/** No screen shows the button, and it does nothing before this computer knows that it speaks for the family. */
async function giveToPhones(page: Page): Promise<void> {
  const config = (await page.evaluate(() => kinhaven.storage.get('config'))) as Partial<Config> | null;
  if (config?.archiveMachine) return;
  const sure = page.getByRole('button', { name: 'Hand over' });
  for (let tries = 0; tries < 60 && !(await sure.isVisible()); tries++) {
    await press(page, { do: 'runFlip' });
    await wait(LOOK_MS);
  }
  await sure.first().click();
  await page.getByText('the handover is published').waitFor();
}

async function bringIn(page: Page): Promise<void> {
  await page.locator('#nav-settings').click();
  await page.locator('#view-settings [data-view=data]').click();
  await page.locator('#view-data .way[data-id=google]').click();
  await page.locator('#importScanBtn').click();
  await page.getByText('Use this').click();
  await page.locator('#importGoBtn').click();
  // An earlier set-up may have ended right after it.
  await page
    .locator('#importProg')
    .getByText(/brought in|already in your archive/)
    .waitFor();
}
