// A page that has crashed is loaded anew.

import { setTimeout as wait } from 'node:timers/promises';
import type { MainWindowOptions } from '../index';
import type { Browser } from './launch';

/** A page that crashes again this soon is loaded after a pause, which grows each time: it may do so whenever it loads. */
const STEADY = 60_000;
const CRASH_PAUSE = 2_000;

/** `isLost`: the page hasn't come back by another way. */
export function comeBackAfterCrashes(
  { page }: Browser,
  options: Pick<MainWindowOptions, 'onFailure' | 'page'>,
  { onCrash, isLost }: { onCrash: () => void; isLost: () => boolean },
): void {
  // Sync and imports run in the page: out of sight, nobody would see that they stopped.
  let crashedAt = -Infinity;
  let pause = 0;
  page.on('Inspector.targetCrashed', () => {
    options.onFailure('The page crashed, and is loaded anew.');
    const isSteady = performance.now() - crashedAt > STEADY + pause;
    crashedAt = performance.now();
    pause = isSteady ? 0 : Math.min(pause * 2 || CRASH_PAUSE, STEADY);
    onCrash();
    void comeBack();
  });

  async function comeBack(): Promise<void> {
    if (pause) await wait(pause, null, { ref: false });
    // A parent may have pressed the browser's own button meanwhile.
    if (isLost()) await page.send('Page.navigate', { url: options.page }).catch(() => undefined);
  }
}
