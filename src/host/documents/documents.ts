// Turns the letters that reach a family as attachments into plain text, on this computer alone, so that dates, filing and
// search see what they say.

import { readFile } from 'node:fs/promises';
import type { documents } from '../../shared/bridge/documents';
import type { pdf } from '../../shared/bridge/pdf';
import type { Handlers } from '../../shared/bridge/table';
import { parseICS, summarise } from '../../shared/ics-parse';
import { attempt } from '../core/failures';
import { isInside, type Places } from '../archive/places';
import type { Host } from '../core/host';
import { createOcr, type Ocr, type OcrProgram } from './ocr';
import type { Limits } from './own-process';
import { pdfChannels, readPdf } from './pdf';
import { foldLines, LETTER_MAX, tidy } from './tidy';
import { _docxText } from './word';

export interface Documents extends Ocr {
  /** The text of an attachment; empty when there is none or it can't be read. Never fails. */
  readonly _extractDocText: (bytes: Uint8Array, contentType: string, filename: string) => Promise<string>;
  readonly channels: Handlers<typeof documents> & Handlers<typeof pdf>;
}

const TEXT_MAX = 100_000;
const CALENDAR_MAX = 4000;
const CALENDAR_TITLES = 12;

const DOCUMENT_TYPE = /pdf|msword|officedocument|text\/plain|text\/csv|rtf|calendar/;
const DOCUMENT_NAME = /\.(?:pdf|docx?|txt|csv|rtf|ics|ical|ifb)$/;
const IMAGE_NAME = /\.(?:jpe?g|png|hei[cf]|gif|webp|bmp|tiff?)$/;

/** Whether the mailbox check keeps an attachment beside the pictures. */
export function _isDocAttachment(contentType: string, filename: string): boolean {
  return DOCUMENT_TYPE.test(lower(contentType)) || DOCUMENT_NAME.test(lower(filename));
}

export interface DocumentOptions {
  ocrProgram?: OcrProgram;
  pdfLimits?: Limits;
  warn?: (words: string) => void;
}

export function createDocuments(
  host: Pick<Host, 'platform' | 'now' | 'log' | 'shell'>,
  { attachmentsDir }: Pick<Places, 'attachmentsDir'>,
  { ocrProgram, pdfLimits, warn = console.warn }: DocumentOptions = {},
): Documents {
  const ocr = createOcr(host, ocrProgram);

  async function _extractDocText(bytes: Uint8Array, contentType: string, filename: string): Promise<string> {
    const [type, name] = [lower(contentType), lower(filename)];
    const onFailure = (error: unknown) =>
      warn(`${filename || 'An attachment'} could not be read: ${(error as Error).message}`);
    try {
      if (type.startsWith('image/') || IMAGE_NAME.test(name)) return await ocr._ocrImageText(bytes, filename);
      if (type.includes('pdf') || name.endsWith('.pdf')) return tidy((await readPdf(bytes, pdfLimits)).text);
      if (type.includes('officedocument.wordprocessingml') || name.endsWith('.docx'))
        return await _docxText(bytes, onFailure);
      if (type.includes('calendar') || /\.(?:ics|ical|ifb)$/.test(name)) return calendarText(bytes);
      if (/text\/(?:plain|csv)/.test(type) || /\.(?:txt|csv)$/.test(name))
        return textOf(bytes).slice(0, TEXT_MAX);
      if (type.includes('rtf') || name.endsWith('.rtf')) return rtfText(bytes);
    } catch (error) {
      onFailure(error);
    }
    return '';
  }

  return {
    ...ocr,
    _extractDocText,
    channels: {
      ...pdfChannels(host),

      'doc:extract-text': ({ buffer, path, name = '', mimeType = '' }) =>
        attempt(async () => {
          if (!buffer && !path) throw new Error('missing buffer or path');
          const bytes = buffer ? new Uint8Array(buffer) : await readFile(pending(path!));
          return { text: await _extractDocText(bytes, mimeType, name) };
        }),

      'attachment:open-path': ({ path }) =>
        attempt(async () => {
          const file = pending(path);
          if (!DOCUMENT_NAME.test(lower(file)) && !IMAGE_NAME.test(lower(file)))
            throw new Error('Kinhaven opens documents and pictures only. This file is of another kind.');
          const problem = await host.shell.openPath(file);
          if (problem) throw new Error(problem);
          return {};
        }),
    },
  };

  function pending(path: string): string {
    if (!isInside(attachmentsDir, path)) throw new Error('path outside pending dir');
    return path;
  }
}

/** Its titles and counts only: the many dates of a calendar file would drown those of the letter around it. */
function calendarText(bytes: Uint8Array): string {
  try {
    const calendar = parseICS(textOf(bytes));
    const titles = calendar.events.slice(0, CALENDAR_TITLES).flatMap(({ title }) => title || []);
    const summary = `[Calendar file] ${summarise(calendar) || 'nothing we could read'}`;
    return [summary, ...titles].join('\n').slice(0, CALENDAR_MAX);
  } catch {
    return '[Calendar file]';
  }
}

/** With all that stands before the next cell's words. Some programs begin a line of the file there, which ends no line. */
const CELL_END = /\\cell\b(?:[\s{}]|\\(?!(?:cell|line|par|row)\b)[a-z]+-?\d*){0,200}/g;

function rtfText(bytes: Uint8Array): string {
  const text = textOf(bytes)
    // Written together with the next line or cell, a day would be read as another one.
    .replace(CELL_END, ' | ')
    .replace(/\\(?:par|line|row)\b ?(?:\r?\n)?/g, '\n')
    .replace(/\\tab\b ?/g, '\t')
    .replace(/\\(?:endash|emdash)\b ?|\\'9[67]/g, '–')
    .replace(/\\'[0-9a-f]{2}/g, ' ')
    .replace(/\\[a-z]+-?\d* ?/g, '')
    .replace(/[{}]/g, '');
  // A picture in it stands as millions of digits.
  return foldLines(text.slice(0, LETTER_MAX));
}

function textOf(bytes: Uint8Array): string {
  return new TextDecoder().decode(bytes);
}

function lower(text: string): string {
  return String(text ?? '').toLowerCase();
}
