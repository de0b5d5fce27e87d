// Reads the text of PDFs and prints pages of markup to them.

import { mkdirSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { createRequire } from 'node:module';
import { dirname } from 'node:path';
import type { pdf, PdfText } from '../../shared/bridge/pdf';
import type { Handlers } from '../../shared/bridge/table';
import { attempt } from '../core/failures';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { startProcess, type Limits, type Work } from './own-process';

const PDF_LIMITS: Limits = {
  time: 30_000,
  broken: 'This PDF can’t be read: it takes too long or more memory than there is.',
};

/** A PDF can be made to keep its reader busy for ever, or to fill the memory. */
export async function readPdf(bytes: Uint8Array, limits = PDF_LIMITS): Promise<PdfText> {
  const reader = startProcess(readText, createRequire(import.meta.url).resolve('unpdf'), limits);
  try {
    return await reader.ask(bytes);
  } finally {
    reader.end();
  }
}

const readText: Work<string, Uint8Array, PdfText> = (load, unpdf) => async (bytes) => {
  const { getDocumentProxy, extractText, getMeta } = load(unpdf) as typeof import('unpdf');
  const document = await getDocumentProxy(new Uint8Array(bytes));
  const { totalPages, text } = await extractText(document, { mergePages: true });
  const { info } = await getMeta(document);
  return { text, pages: totalPages, info };
};

export function pdfChannels({ shell }: Pick<Host, 'shell'>): Handlers<typeof pdf> {
  return {
    'pdf:generate': ({ html, outputPath, options = {} }) =>
      attempt(async () => {
        const printed = await shell.htmlToPdf(html, options);
        if (!outputPath)
          return { dataUrl: `data:application/pdf;base64,${Buffer.from(printed).toString('base64')}` };
        mkdirSync(dirname(outputPath), { recursive: true });
        _atomicWriteSync(outputPath, printed);
        return { filePath: outputPath };
      }),
    'pdf:read': ({ filePath }) => attempt(async () => readPdf(await readFile(filePath))),
    'pdf:read-buffer': ({ buffer }) =>
      attempt(() => {
        if (!buffer?.length) throw new Error('Missing buffer');
        return readPdf(new Uint8Array(buffer));
      }),
  };
}
