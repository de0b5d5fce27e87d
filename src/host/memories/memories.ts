// What the page can ask of the runs that bring a family's Snapchat memories in, and of their window.

import type { snapRun } from '../../shared/bridge/snap-run';
import type { snapWindow } from '../../shared/bridge/snap-window';
import type { Handlers } from '../../shared/bridge/table';

/** No run can be sent yet, and every call says so. */
export function memoriesChannels(): Handlers<typeof snapRun> & Handlers<typeof snapWindow> {
  const refuse = () =>
    ({ ok: false, error: 'This version of Kinhaven can’t bring in Snapchat memories yet.' }) as const;
  return {
    'snap:run-create': refuse,
    'snap:run-start': refuse,
    'snap:run-pause': refuse,
    'snap:run-continue': refuse,
    'snap:run-resume': refuse,
    'snap:run-status': refuse,
    'snap:window-open': refuse,
    'snap:window-close': refuse,
    'snap:window-status': refuse,
    'snap:window-retry': refuse,
  };
}
