import type { SnapWindowStatus } from '../../../shared/bridge/snap-window';
import { statusOf } from './auto-state';
import { createClickLog } from './click-log';

/** How the window stands before it was first asked for. */
export const NO_WINDOW: SnapWindowStatus = {
  open: false,
  runId: null,
  partition: null,
  persistent: false,
  ...createClickLog(Date.now).status(),
  auto: statusOf(null, false),
};
