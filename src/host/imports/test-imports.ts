// A host that can import, over a folder of its own.

import { testArchive, type TestArchive, type TestOptions } from '../archive/test-archive';
import type { OcrResult } from '../documents/ocr';
import { createImports, type Imports, type ImportsOptions } from './imports';

export interface TestImports extends TestArchive {
  /** Asks as the page does. */
  imports: Imports['channels'];
  offered: Set<string>;
  /** Brings in a file or a folder that was chosen. */
  bringIn: (
    srcPath: string,
    cloud?: Parameters<Imports['channels']['import:ingest']>[0]['cloud'],
  ) => ReturnType<Imports['channels']['import:ingest']>;
}

export interface ImportTestOptions
  extends TestOptions, Partial<Omit<ImportsOptions, 'archive' | 'documents'>> {
  /** What text recognition answers. */
  read?: (name: string) => OcrResult;
}

export function testImports(options: ImportTestOptions = {}): TestImports {
  const { read, ...given } = options;
  const computer = testArchive(options);
  const offered = new Set<string>();
  const { channels } = createImports(computer.host, {
    offered,
    isArchiveOnly: () => false,
    keepForCloud: () => Promise.reject(new Error('no run')),
    ...given,
    archive: computer.archive,
    documents: {
      _ocrImage: (_, name) =>
        Promise.resolve(
          read?.(name) ?? { ok: false, text: '', reason: 'text recognition runs on macOS only' },
        ),
    },
    unpacking: { tempDir: computer.outside, ...options.unpacking },
  });
  return {
    ...computer,
    imports: channels,
    offered,
    async bringIn(srcPath, cloud) {
      offered.add(srcPath);
      return channels['import:ingest']({ srcPath, folderName: 'Old photos', cloud });
    },
  };
}
