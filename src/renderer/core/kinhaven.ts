// What the window has put on the page before its first script runs: the way to the host and the build's settings.

// oxlint-disable-next-line typescript/triple-slash-reference -- lets tests import screens with their styles
/// <reference path="./styles.d.ts" />

import type { Kinhaven } from '../../shared/bridge/index';
import type { Settings } from '../../shared/settings';

declare global {
  const kinhaven: Kinhaven;
  const kinhavenSettings: Settings;
}
