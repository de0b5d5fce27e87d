// Puts `kinhaven`, the page's one way to the host, and the build's settings on the page before its scripts run.

import { createKinhaven } from './shared/bridge/index';
import type { Settings } from './shared/settings';
import type { PageStart } from './shell/page-start';
import { askAhead, type Question } from './shell/page/ahead';
import { connectToHost, refuseOpenedWindows } from './shell/page/port';

/** Written into the window's start script by the host. */
export interface PageValues {
  platform: string;
  version: string;
  settings: Settings;
}

/** The family's records, which the page can't begin without. Before them the host ends what was begun with them. */
const FIRST: readonly Question[] = [
  ['relay:arrival'],
  ['storage:first-moments'],
  ['storage:moments-file'],
  ...'config family people inbox dismissedEmails newsletters lists listOps lettersCards memory'
    .split(' ')
    .map((key): Question => ['storage:get', key]),
  ['calendar:get'],
];

declare const pageStart: PageStart<PageValues>;

const transport = connectToHost(pageStart);
if (transport) {
  const { settings, ...values } = pageStart.values;
  refuseOpenedWindows();
  for (const [name, value] of Object.entries({
    kinhaven: createKinhaven(askAhead(transport, FIRST), values),
    kinhavenSettings: Object.freeze(settings),
  }))
    Object.defineProperty(globalThis, name, { value, enumerable: true });
}
