// Puts `kinhaven`, the page's one way to the host, and the build's settings on the page before its scripts run.

import { createKinhaven } from './shared/bridge/index';
import type { Settings } from './shared/settings';
import type { PageStart } from './shell/page-start';
import { connectToHost, refuseOpenedWindows } from './shell/page/port';

/** Written into the window's start script by the host. */
export interface PageValues {
  platform: string;
  version: string;
  settings: Settings;
}

declare const pageStart: PageStart<PageValues>;

const transport = connectToHost(pageStart);
if (transport) {
  const { settings, ...values } = pageStart.values;
  refuseOpenedWindows();
  for (const [name, value] of Object.entries({
    kinhaven: createKinhaven(transport, values),
    kinhavenSettings: Object.freeze(settings),
  }))
    Object.defineProperty(globalThis, name, { value, enumerable: true });
}
