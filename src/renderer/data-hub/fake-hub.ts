// The data hub in a test's page.

import { listenForActions } from '../core/actions';
import { dataHub } from '.';

/** It asks the host as soon as it joins the page, before any test can say what that answers. */
export function joinHub(): void {
  const importCloud = { status: async () => ({ ok: false }) };
  const backup = { setAside: async () => [] };
  Object.assign(globalThis, { kinhaven: { importCloud, backup } });
  listenForActions();
  dataHub();
}
