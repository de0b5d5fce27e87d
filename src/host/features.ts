// Everything that the page can ask of the host. A feature joins with one import and one line.

import type { AnyHandlers } from '../shared/bridge/table';
import { diagnosticsChannels, type ErrorLog } from './core/error-log';
import type { Host } from './core/host';
import { storageChannels } from './core/store';
import { createVault, secretsChannels } from './core/vault';

export function features(host: Host, errors: ErrorLog): AnyHandlers[] {
  const vault = createVault({ ...host, keystore: host.shell.keystore });
  return [
    storageChannels(host),
    secretsChannels(vault),
    diagnosticsChannels(host, errors, { deviceId: () => '', wsState: () => 'idle' }),
  ];
}
