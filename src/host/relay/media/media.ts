// What this computer puts into the family's media store on the relay.

import type { relayMedia } from '../../../shared/bridge/relay-media';
import type { relayOutbox } from '../../../shared/bridge/relay-outbox';
import type { Handlers } from '../../../shared/bridge/table';
import type { Archive } from '../../archive/archive';
import type { Host } from '../../core/host';
import type { LostAccess } from '../lost-access';
import { createContexts, type ArchiveRelayCtx, type ContextOptions } from './context';
import { outboxChannels, type OutboxOptions } from './outbox';
import { createOutboxFile, type OutboxFile } from './outbox-file';
import { publishingChannels, type PublishingOptions } from './publish';
import { visibilityChannels } from './visibility';

export interface RelayMedia {
  /** For whoever uploads by itself, with the functions of `upload`. */
  readonly _archiveRelayCtx: ArchiveRelayCtx;
  /**
   * Keeps changes the disk refused in memory, so whoever touches the queue has to share this one:
   * a second object on the same file would miss them.
   */
  readonly outboxFile: OutboxFile;
  readonly channels: Handlers<typeof relayMedia> & Handlers<typeof relayOutbox>;
}

export interface RelayMediaOptions
  extends
    ContextOptions,
    Pick<Host, 'dataDir' | 'log'>,
    Pick<PublishingOptions, 'budget'>,
    Pick<OutboxOptions, 'imports'> {
  access: LostAccess;
  archive: Archive;
}

/**
 * Makes the contexts and the queue file first, because the publishing and outbox handlers are
 * built from them. The visibility handlers are given the binding alone.
 */
export function createRelayMedia(options: RelayMediaOptions): RelayMedia {
  const _archiveRelayCtx = createContexts(options);
  const outboxFile = createOutboxFile(options);
  // `_archiveRelayCtx` and `file` stand after the spread, so they win over whatever `options`
  // holds under these names. `budget` and `imports` travel along in the spread.
  const parts = { ...options, _archiveRelayCtx, file: outboxFile };
  return {
    _archiveRelayCtx,
    outboxFile,
    channels: {
      ...publishingChannels(parts),
      ...visibilityChannels(options.binding),
      ...outboxChannels(parts),
    },
  };
}
