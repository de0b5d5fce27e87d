// What this computer puts into the family's media store on the relay.

import type { relayMedia } from '../../../shared/bridge/relay-media';
import type { Handlers } from '../../../shared/bridge/table';
import type { Archive } from '../../archive/archive';
import { createContexts, type ArchiveRelayCtx, type ContextOptions } from './context';
import { publishingChannels, type PublishingOptions } from './publish';
import { visibilityChannels } from './visibility';

export interface RelayMedia {
  /** For whoever uploads by itself, with the functions of `upload`. */
  readonly _archiveRelayCtx: ArchiveRelayCtx;
  readonly channels: Handlers<typeof relayMedia>;
}

export interface RelayMediaOptions extends ContextOptions, Pick<PublishingOptions, 'budget'> {
  archive: Archive;
}

export function createRelayMedia(options: RelayMediaOptions): RelayMedia {
  const { binding } = options;
  const _archiveRelayCtx = createContexts(options);
  return {
    _archiveRelayCtx,
    channels: { ...publishingChannels({ ...options, _archiveRelayCtx }), ...visibilityChannels(binding) },
  };
}
