// The one place where pictures are decoded, shrunk and written as JPEGs.

import type { Host } from '../core/host';
import { heicToJpeg, type Run } from './mac-tools';
import { extensionOf } from './media-types';

export interface Picture {
  /** As it is looked at: a photo taken with the camera on its side stands upright. */
  readonly width: number;
  readonly height: number;
  /** Never larger than the picture itself. Rejects when its pixels are damaged. */
  toJpeg(options: { max?: number; maxWidth?: number; quality: number }): Promise<Buffer>;
}

export interface Pictures {
  /** A picture from a file or from its bytes; null when this computer can't decode it. */
  decodeImage(source: string | Uint8Array): Promise<Picture | null>;
  /** The JPEG of a HEIC photo; null where the system has no converter or it fails. */
  _heicToJpeg(path: string): Promise<Buffer | null>;
}

export function createPictures({ platform }: Pick<Host, 'platform'>, run: Run): Pictures {
  async function _heicToJpeg(path: string): Promise<Buffer | null> {
    const canConvert = platform === 'darwin' && ['.heic', '.heif'].includes(extensionOf(path));
    return canConvert ? heicToJpeg(path, run) : null;
  }

  return {
    _heicToJpeg,
    async decodeImage(source) {
      const jpeg = typeof source === 'string' ? await _heicToJpeg(source) : null;
      return open(jpeg ?? source);
    },
  };
}

async function open(source: string | Uint8Array): Promise<Picture | null> {
  // Loaded with the first picture: the app's window doesn't wait for it.
  const { default: sharp } = await import('sharp');
  // It would keep files open, which on Windows can't be deleted then.
  sharp.cache(false);
  // A photo that lacks its end is still worth a thumbnail.
  const image = sharp(source, { failOn: 'none' });
  const head = await image.metadata().catch(() => null);
  if (!head) return null;

  const { width, height } = head.autoOrient;
  return {
    width,
    height,
    toJpeg({ max = Infinity, maxWidth = Infinity, quality }) {
      const upright = image.clone().autoOrient();
      const scale = Math.min(max / (Math.max(width, height) || 1), maxWidth / (width || 1));
      if (scale < 1) {
        const scaled = (side: number) => Math.max(1, Math.round(side * scale));
        upright.resize(scaled(width), scaled(height), { fit: 'fill' });
      }
      // Drawings come with a clear ground, which a JPEG would show as black.
      if (head.hasAlpha) upright.flatten({ background: '#fff' });
      return upright.jpeg({ quality }).toBuffer();
    },
  };
}
