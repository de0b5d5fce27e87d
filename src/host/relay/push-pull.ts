// Everything by which the page sends to the family's other devices and gets from them.

import type { relayMailbox } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import { hubChannels } from './hub-snapshot';
import { pullChannels, type PullOptions } from './pull';
import { rosterChannels } from './pull-roster';
import { pushChannels, type PushOptions } from './push';
import { createPushLedger } from './push-ledger';
import { snapshotChannels, type SnapshotOptions } from './snapshot';

export function mailboxChannels(
  options: Omit<PushOptions & PullOptions & SnapshotOptions, 'ledger'>,
): Handlers<typeof relayMailbox> {
  const { binding } = options;
  const parts = { ...options, ledger: createPushLedger(binding) };
  return {
    ...pushChannels(parts),
    ...pullChannels(parts),
    ...rosterChannels(binding),
    ...snapshotChannels(parts),
    ...hubChannels(binding),
  };
}
