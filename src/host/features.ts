// Everything that the page can ask of the host. A feature joins with one import and one line.

import type { AnyHandlers } from '../shared/bridge/table';
import { diagnosticsChannels, type ErrorLog } from './core/error-log';
import type { Host } from './core/host';
import { storageChannels } from './core/store';

export function features(host: Host, errors: ErrorLog): AnyHandlers[] {
  return [
    storageChannels(host),
    diagnosticsChannels(host, errors, { deviceId: () => '', wsState: () => 'idle' }),
  ];
}
