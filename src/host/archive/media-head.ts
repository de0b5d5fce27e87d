// What a file is by its first bytes, and how pieces of it are read: services hand out photos and clips whose names end in
// no extension at all.

import { closeSync, fstatSync, openSync, readSync } from 'node:fs';
import { extensionOf } from './media-types';

export interface OpenFile {
  size: number;
  /** At most `length` bytes; fewer at the file's end. */
  bytes(from: number, length: number): Buffer;
}

/** What `read` finds in pieces of a file, or `nothing`, also when any of them can't be read or is damaged. */
export function readPieces<T>(path: string, nothing: T, read: (file: OpenFile) => T): T {
  let open: number | null = null;
  try {
    const file = (open = openSync(path, 'r'));
    const { size } = fstatSync(file);
    return read({
      size,
      bytes(from, length) {
        const room = Buffer.allocUnsafe(Math.max(0, Math.min(length, size - from)));
        return room.subarray(0, readSync(file, room, 0, room.length, from));
      },
    });
  } catch {
    return nothing;
  } finally {
    if (open !== null) closeSync(open);
  }
}

/**
 * The extension of a photo or video, with its dot and in lower case. One without any gets the extension that its first
 * bytes deserve; empty when they tell of no photo or video.
 */
export function mediaExtension(path: string): string {
  return extensionOf(path) || readPieces(path, '', (file) => extensionByHead(file.bytes(0, HEAD_BYTES)));
}

const HEAD_BYTES = 64;

const HEADS: [start: string, extension: string][] = [
  ['\xff\xd8\xff', '.jpg'],
  ['\x89PNG\r\n\x1a\n', '.png'],
  ['GIF8', '.gif'],
  ['II*\0', '.tiff'],
  ['MM\0*', '.tiff'],
];

/** What the files of one family of formats call themselves. Those that name none of these are MP4 to every player. */
const BRANDS: [brand: RegExp, extension: string][] = [
  [/^(?:hei|hev|mif|msf)/, '.heic'],
  [/^avi[fs]/, '.avif'],
  [/^qt/, '.mov'],
  [/^M4V/, '.m4v'],
  // Sound, and the raw pictures of some cameras.
  [/^(?:M4[ABP]|crx)/, ''],
];

function extensionByHead(head: Buffer): string {
  const text = head.toString('latin1');
  const known = HEADS.find(([start]) => text.startsWith(start));
  if (known) return known[1];
  const inside = text.slice(8, 12);
  if (text.startsWith('RIFF')) return inside === 'WEBP' ? '.webp' : inside === 'AVI ' ? '.avi' : '';
  if (text.startsWith('\x1a\x45\xdf\xa3')) return text.includes('webm') ? '.webm' : '.mkv';
  const box = text.slice(4, 8);
  if (box === 'ftyp') return BRANDS.find(([brand]) => brand.test(inside))?.[1] ?? '.mp4';
  return ['moov', 'mdat', 'wide'].includes(box) ? '.mov' : '';
}
