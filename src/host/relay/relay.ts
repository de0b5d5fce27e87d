// The relay client: everything by which this computer takes part in its family's account.

import type { relayAccount } from '../../shared/bridge/relay-account';
import type { relayRail } from '../../shared/bridge/relay-rail';
import type { relaySenders } from '../../shared/bridge/relay-senders';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import type { Shell } from '../../shell/index';
import type { Vault } from '../core/vault';
import { createFamilies } from '../sync/families';
import type { SyncMetaFile } from '../sync/sync-meta';
import { accountChannels, createAccount } from './account';
import { createAccountControl } from './account-control';
import { accountInfoChannels } from './account-info';
import { bindingChannels, createBinding, type Binding } from './binding';
import { joiningChannels } from './joining';
import { accessChannels, createLostAccess, type LostAccess } from './lost-access';
import { createMediaFormat, type MediaFormat } from './media/chunk-format';
import { createRelayFetch, railChannels, type RelayFetch } from './rail';
import type { Connecting } from './request';
import { senderChannels } from './trusted-senders';
import { createWakeSocket, type WakeSocket } from './wake-socket';

export interface RelayOptions
  extends Pick<Host, 'dataDir' | 'version' | 'settings' | 'now' | 'emit' | 'log'>, Connecting {
  vault: Vault;
  meta: SyncMetaFile;
  keystore: Shell['keystore'];
  /** Ends the app as a parent would, and starts it again. */
  restart?: () => void;
  print?: (text: string) => void;
}

export interface Relay {
  readonly binding: Binding;
  readonly access: LostAccess;
  readonly socket: WakeSocket;
  readonly format: MediaFormat;
  readonly _relayFetch: RelayFetch;
  readonly channels: Handlers<typeof relayAccount> &
    Handlers<typeof relayRail> &
    Handlers<typeof relaySenders>;
  /** Opens the wake socket once the vault can be read. */
  readonly open: () => Promise<void>;
}

export function createRelay(options: RelayOptions): Relay {
  const { print = console.warn, restart = () => undefined } = options;
  const access = createLostAccess({ ...options, reconnect: () => socket._restartRelaySocket() });
  const binding = createBinding({ ...options, heard: access._noteRelayAuth });
  const socket = createWakeSocket({ ...options, binding, access, print });
  const format = createMediaFormat();
  const families = createFamilies(options, options.meta);
  const account = createAccount({ ...options, binding, access, families });
  const _relayFetch = createRelayFetch(binding, access);
  const parts = { ...options, binding, access, socket, format, account, families, print, restart };
  const control = createAccountControl(parts);
  return {
    binding,
    access,
    socket,
    format,
    _relayFetch,
    channels: {
      ...bindingChannels(parts),
      ...accessChannels(binding),
      ...accountChannels(parts, account),
      ...accountInfoChannels(parts),
      ...joiningChannels(parts),
      ...railChannels(_relayFetch),
      ...senderChannels(binding),
      ...control.channels,
    },
    async open() {
      await binding.ready();
      if (binding.isDeleted()) return;
      socket._openRelaySocket();
      await account.announce();
      await control.finish();
    },
  };
}
