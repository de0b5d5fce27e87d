// The page's last door. Reloading, closing the window, quitting and an update all ask here first, by the name `pageMayClose`.

import { ask } from './dialogs';
import { isRefused, saveRefused } from '../state';
import { isWriting } from './writing';

const NOT_ON_DISK =
  'This computer’s disk takes nothing, so what you changed last is only on this screen. Make some room first: it is lost when Kinhaven closes.';

/** Answers once it is kept; null when there was nothing to keep. */
type Keep = () => Promise<unknown> | null;

/** What a parent is asked before work is cut off; false while none is under way. */
type CutOff = () => string | false;

const works: CutOff[] = [];
const keepers: Keep[] = [];
const keeping = new Set<Promise<unknown>>();

/** For what a parent writes and needn't save, as in a note: `keep` does it before the page goes. */
export function keepAtClose(keep: Keep): void {
  keepers.push(keep);
  // The host lets the page go once it has this, and at the end of a log-on without asking.
  addEventListener('beforeunload', (event) => begin(keep) && event.preventDefault());
}

/** For long work that ends with the page, and that nobody would know to be unfinished. */
export function askAtClose(cutOff: CutOff): void {
  works.push(cutOff);
}

function underWay(): string | undefined {
  return works.map((cutOff) => cutOff()).find((question) => question !== false);
}

function begin(keep: Keep): boolean {
  const kept = keep()?.finally(() => keeping.delete(kept!));
  if (kept) keeping.add(kept);
  return !!kept;
}

/** Whether the page may go. Asks a parent where something would be lost. */
export async function pageMayClose(): Promise<boolean> {
  keepers.forEach(begin);
  await Promise.allSettled(keeping);
  const cutOff = underWay();
  const isSure =
    (!cutOff || (await ask(cutOff, 'Close anyway'))) &&
    (!isWriting() ||
      (await ask('Close without saving? What you changed here would be lost.', 'Don’t save'))) &&
    // There may be room by now.
    ((await saveRefused()) || (await ask(NOT_ON_DISK, 'Close anyway')));
  return !!isSure;
}

/** Begins to hold the page while something would be lost; called once, when the page starts. */
export function watchClosing(): void {
  Object.assign(globalThis, { pageMayClose });
  // The host stops whatever would end the page then, and calls `pageMayClose`.
  addEventListener('beforeunload', (event) => {
    if (isWriting() || isRefused() || underWay()) event.preventDefault();
  });
}
