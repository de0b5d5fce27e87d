// Photos and videos that the family has elsewhere come into the archive: found or chosen, read, and filed by the day on
// which they were taken.

import type { dialogs } from '../../shared/bridge/dialogs';
import type { importData } from '../../shared/bridge/import-data';
import type { Handlers } from '../../shared/bridge/table';
import type { Archive } from '../archive/archive';
import type { Host } from '../core/host';
import type { Ocr } from '../documents/ocr';
import { overlayReader, rereadChannel } from './captions';
import { createImportIndex } from './import-index';
import { ingestChannel, type IngestOptions } from './ingest';
import { sourceChannels } from './sources';
import { createToldBefore } from './told-before';
import { createUnpacker, type UnpackOptions } from './unpacking';

export interface ImportsOptions extends Pick<IngestOptions, 'isArchiveOnly' | 'keepForCloud' | 'free'> {
  archive: Archive;
  documents: Pick<Ocr, '_ocrImage'>;
  /** The files and folders that the page may have read, as a parent's choice or a look at the downloads named them. */
  offered: Set<string>;
  unpacking?: UnpackOptions;
}

export interface Imports {
  /** Removes what an import left that was cut off. */
  readonly removeStale: () => Promise<void>;
  readonly channels: Handlers<typeof importData> & Handlers<typeof dialogs>;
}

export function createImports(host: Host, options: ImportsOptions): Imports {
  const { archive, documents, offered } = options;
  const indexFile = createImportIndex(host);
  const toldBefore = createToldBefore(host);
  const readOverlay = overlayReader(documents);
  const unpacker = createUnpacker(host, options.unpacking);
  return {
    removeStale: unpacker.removeStale,
    channels: {
      ...sourceChannels(host, archive, offered),
      ...ingestChannel({ ...host, ...options, indexFile, toldBefore, readOverlay, unpacker }),
      ...rereadChannel(indexFile, readOverlay),
    },
  };
}
