// A host that can import, over a folder of its own, and the page that makes moments from what comes in.

import { readFileSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { ImportedItem, ImportProgress, IngestResult } from '../../shared/bridge/import-data';
import type { Archive } from '../archive/archive';
import { testArchive, type TestArchive, type TestOptions } from '../archive/test-archive';
import type { OcrResult } from '../documents/ocr';
import { createImports, type Imports, type ImportsOptions } from './imports';

export interface TestImports extends TestArchive {
  /** Asks as the page does. */
  imports: Imports['channels'];
  readonly removeStale: () => Promise<void>;
  /** Brings in a file or a folder that was chosen. */
  readonly bringIn: (
    srcPath: string,
    cloud?: Parameters<Imports['channels']['import:ingest']>[0]['cloud'],
  ) => Promise<IngestResult>;
  /** Saves a moment for each item. */
  readonly saveMoments: (items: readonly ImportedItem[]) => void;
}

export interface ImportTestOptions
  extends TestOptions, Partial<Omit<ImportsOptions, 'archive' | 'documents'>> {
  /** Takes the archive's place in part. */
  archive?: (archive: Archive) => Partial<Archive>;
  /** What text recognition answers. */
  read?: (name: string) => OcrResult;
  onProgress?: (progress: ImportProgress) => void;
}

export function testImports(options: ImportTestOptions = {}): TestImports {
  const { read, onProgress, ...given } = options;
  const computer = testArchive(options);
  const offered = new Set<string>();
  const host: typeof computer.host = {
    ...computer.host,
    emit(channel, payload) {
      onProgress?.(payload as ImportProgress);
      return computer.host.emit(channel, payload);
    },
  };
  const unreadable = { ok: false, text: '', reason: 'text recognition runs on macOS only' } as const;
  const { channels, removeStale } = createImports(host, {
    offered,
    isArchiveOnly: () => false,
    keepForCloud: () => Promise.reject(new Error('This test keeps none.')),
    ...given,
    archive: { ...computer.archive, ...options.archive?.(computer.archive) },
    documents: { _ocrImage: (_, name) => Promise.resolve(read?.(name) ?? unreadable) },
    unpacking: { tempDir: computer.outside, ...options.unpacking },
  });
  const eventsFile = join(host.dataDir, 'events.json');
  return {
    ...computer,
    imports: channels,
    removeStale,
    bringIn: async (srcPath, cloud) => {
      offered.add(srcPath);
      return channels['import:ingest']({ srcPath, folderName: 'Old photos', cloud });
    },
    saveMoments(items) {
      const saved = JSON.parse(
        readFileSync(eventsFile, { encoding: 'utf8', flag: 'a+' }) || '[]',
      ) as object[];
      const moments = items.map(({ eventId: id, kind, path, caption: text, takenAt }) => ({
        id,
        ts: new Date(takenAt).toISOString(),
        text,
        [kind]: path,
      }));
      writeFileSync(eventsFile, JSON.stringify([...saved, ...moments]));
    },
  };
}
