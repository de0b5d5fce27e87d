// Reads the text of a Word document: a ZIP archive in which the words stand as XML. The sizes come from the archive's
// directory, because an entry's own head may lack them.

import { setImmediate as nextTurn } from 'node:timers/promises';
import { promisify } from 'node:util';
import { inflateRaw } from 'node:zlib';
import { LETTER_MAX, tidy } from './tidy';

/** A letter's words take a few hundred kilobytes; a small hostile file can grow a thousandfold. */
const XML_MAX = 64 * 1024 * 1024;
const COMMENT_MAX = 65_536;
const STRETCH = 256 * 1024;

/** Words that were struck out while changes were tracked, and what tells the program to put a date or a page number there. */
const UNSEEN = /<w:(?:delText|instrText|delInstrText)\b[^<]*/g;

const inflate = promisify(inflateRaw);

const ENTITIES = [
  ['&lt;', '<'],
  ['&gt;', '>'],
  ['&quot;', '"'],
  ['&apos;', "'"],
  ['&amp;', '&'],
] as const;

/** The empty text for anything that isn't such a document. */
export async function _docxText(
  bytes: Uint8Array,
  onFailure: (error: unknown) => void = () => undefined,
): Promise<string> {
  try {
    const xml = await entryOf(Buffer.from(bytes.buffer, bytes.byteOffset, bytes.length), 'word/document.xml');
    return xml ? await flatten(xml.toString('utf8')) : '';
  } catch (error) {
    onFailure(error);
    return '';
  }
}

async function entryOf(zip: Buffer, wanted: string): Promise<Buffer | null> {
  const end = endOfDirectory(zip);
  if (end < 0) return null;
  let at = zip.readUInt32LE(end + 16);
  for (let left = zip.readUInt16LE(end + 10); left > 0 && at + 46 <= zip.length; left--) {
    if (zip.readUInt32LE(at) !== 0x02014b50) return null;
    const nameLength = zip.readUInt16LE(at + 28);
    if (zip.toString('utf8', at + 46, at + 46 + nameLength) === wanted) {
      const local = zip.readUInt32LE(at + 42);
      const data = local + 30 + zip.readUInt16LE(local + 26) + zip.readUInt16LE(local + 28);
      const packed = zip.subarray(data, data + zip.readUInt32LE(at + 20));
      const isStored = zip.readUInt16LE(at + 10) === 0;
      return isStored ? packed : inflate(packed, { maxOutputLength: XML_MAX });
    }
    at += 46 + nameLength + zip.readUInt16LE(at + 30) + zip.readUInt16LE(at + 32);
  }
  return null;
}

/** Where the record stands that closes the archive; a comment may follow it. */
function endOfDirectory(zip: Buffer): number {
  for (let at = zip.length - 22; at >= Math.max(0, zip.length - 22 - COMMENT_MAX); at--)
    if (zip.readUInt32LE(at) === 0x06054b50) return at;
  return -1;
}

/** A stretch at a time, so that the app answers in between. */
async function flatten(xml: string): Promise<string> {
  let text = '';
  const meaningOf = createReader();
  for (let at = 0; at >= 0 && text.length < LETTER_MAX; await nextTurn()) {
    const next = xml.indexOf('<', at + STRETCH);
    const stretch = xml.slice(at, next < 0 ? undefined : next);
    text += stretch.replace(UNSEEN, '').replace(/<[^<>]*>/g, meaningOf);
    at = next;
  }
  // The ampersand comes last, so that nothing is decoded twice.
  text = text.slice(0, LETTER_MAX);
  for (const [entity, sign] of ENTITIES) text = text.replaceAll(entity, sign);
  return tidy(text);
}

/** A row of a table stays one line: what stands beside a day says what happens then. Longer cells are columns of text. */
function createReader(): (tag: string) => string {
  let beginsCell = false;
  let isRow = false;
  return (tag) => {
    if (/^<w:tr[\s>]/.test(tag)) isRow = false;
    if (/^<w:tc[\s>]/.test(tag)) beginsCell = true;
    if (/^<w:p[\s/>]/.test(tag)) {
      const sign = beginsCell && isRow ? ' | ' : '\n';
      isRow = beginsCell;
      beginsCell = false;
      return sign;
    }
    if (/^<w:tab\b.*\/>$/s.test(tag)) return '\t';
    if (!/^<w:br\b.*\/>$/s.test(tag)) return '';
    isRow = false;
    return '\n';
  };
}
