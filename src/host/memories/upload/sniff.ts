// Whether a file's first bytes are the media that its name says: what goes to the phones must open there.

import type { MediaType } from '../../imports/export-rows';

/** How many bytes of a file `sniffMedia` is given. */
export const SNIFF_BYTES = 16;

const HEIF = ['heic', 'heix', 'mif1', 'msf1', 'hevc', 'avif'];
const MOVIE = ['ftyp', 'moov', 'mdat', 'wide', 'free', 'skip'];

export function sniffMedia(head: Uint8Array, type: MediaType): boolean {
  if (head.length < 12) return false;
  const text = (from: number, to: number) => Buffer.from(head.subarray(from, to)).toString('latin1');
  const box = text(4, 8);
  if (type === 'video') return MOVIE.includes(box);
  if (type !== 'image') return false;
  const isJpeg = text(0, 3) === '\xff\xd8\xff';
  const isPng = text(0, 4) === '\x89PNG';
  const isWebp = text(0, 4) === 'RIFF' && text(8, 12) === 'WEBP';
  return isJpeg || isPng || isWebp || (box === 'ftyp' && HEIF.includes(text(8, 12)));
}
