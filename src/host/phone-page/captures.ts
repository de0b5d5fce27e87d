// Puts what a phone has captured into the archive.

import { rmSync } from 'node:fs';
import { join } from 'node:path';
import type { PhoneCapture } from '../../shared/bridge/mobile';
import type { Archive } from '../archive/archive';
import { _MIME } from '../archive/media-types';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import type { SentCapture } from './companion';

export type PhotoStore = Pick<Archive, 'savePhoto' | '_heicToJpeg'>;

/** Answers what the page is to file as a moment; the photo then lies in the archive. */
export function createCaptures(
  { dataDir, platform, now }: Pick<Host, 'dataDir' | 'platform' | 'now'>,
  archive: PhotoStore,
): (sent: SentCapture) => Promise<PhoneCapture> {
  let last = 0;

  async function storePhoto(dataUrl: string): Promise<string | null> {
    const [head, type] = /^data:image\/([\w.+-]+);base64,/.exec(dataUrl) ?? [];
    if (!head || !type) return null;
    const bytes = Buffer.from(dataUrl.slice(head.length), 'base64');
    if (!bytes.length) return null;
    // Two phones may send in one moment.
    const at = (last = Math.max(now(), last + 1));
    const extension = pictureExtension(type);
    const jpeg =
      platform === 'darwin' && /^hei[cf]$/.test(extension) ? await converted(bytes, at, extension) : null;
    return jpeg
      ? archive.savePhoto(jpeg, `phone-${at}.jpg`)
      : archive.savePhoto(bytes, `phone-${at}.${extension}`);
  }

  async function converted(bytes: Uint8Array, at: number, extension: string): Promise<Uint8Array | null> {
    const waiting = join(dataDir, `tmp-${at}.${extension}`);
    try {
      _atomicWriteSync(waiting, bytes);
      return await archive._heicToJpeg(waiting);
    } finally {
      rmSync(waiting, { force: true });
    }
  }

  return async ({ kidId, type, text, photoDataUrl }) => ({
    kidId: typeof kidId === 'string' ? kidId : null,
    type: typeof type === 'string' && type ? type : 'moment',
    text: typeof text === 'string' ? text.trim() : '',
    photo: typeof photoDataUrl === 'string' ? await storePhoto(photoDataUrl) : null,
    source: 'mobile',
  });
}

/** The phone says what kind of picture it sends. Only kinds that are pictures count: no name may end like a program's. */
function pictureExtension(type: string): string {
  const extension = type.toLowerCase().replace('jpeg', 'jpg');
  return _MIME[`.${extension}`]?.startsWith('image/') ? extension : 'jpg';
}
