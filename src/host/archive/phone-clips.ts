// Phones send a long video in parts. Each part waits in a folder of its clip until the last one is there; then they
// become one file.

import { existsSync, mkdirSync, readFileSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import type { StoredVideo, VideosArea } from '../../shared/bridge/videos';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { videoName, type Media } from './media';
import { storeWhole, writePieces, type Places } from './places';

/** One part as the phone sends it. */
export interface MediaChunk {
  mediaId?: unknown;
  /** Its place among the parts, from 0. */
  i?: unknown;
  n?: unknown;
  name?: unknown;
  mime?: unknown;
  b64?: unknown;
}

export interface PhoneClips {
  /** False when the part must come again. One that no delivery could mend counts as stored. */
  _writeMediaChunk(payload: MediaChunk): boolean;
  tryAssemble(clip: { mediaId: string; n?: number; name?: string }): ReturnType<VideosArea['tryAssemble']>;
}

interface ClipMeta {
  n?: unknown;
  name?: unknown;
  /** Where the clip lies, once it has been put together. */
  path?: unknown;
}

export function createPhoneClips(
  { log, now }: Pick<Host, 'log' | 'now'>,
  places: Places,
  media: Pick<Media, '_makeVideoPoster'>,
): PhoneClips {
  const atWork = new Map<string, ReturnType<VideosArea['tryAssemble']>>();

  function _writeMediaChunk({ mediaId, i, n, name, mime, b64 }: MediaChunk): boolean {
    const isPart = mediaId && typeof b64 === 'string' && b64 && Number.isInteger(i) && Number(i) >= 0;
    if (!isPart) return true;
    try {
      const folder = folderOf(mediaId);
      mkdirSync(folder, { recursive: true });
      _atomicWriteSync(partOf(folder, Number(i)), Buffer.from(b64, 'base64'));
      const { path } = readMeta(folder);
      writeMeta(folder, { n, name: name || 'phone.mp4', mime: mime || 'video/mp4', path });
      return true;
    } catch (error) {
      log('archive', error);
      return false;
    }
  }

  async function assemble(
    folder: string,
    clip: { n?: number; name?: string },
  ): ReturnType<VideosArea['tryAssemble']> {
    if (!existsSync(folder)) return { ok: false, pending: true, have: 0 };
    const meta = readMeta(folder);
    const n = [clip.n, meta.n].map(Number).find((count) => Number.isInteger(count) && count > 0);
    if (!n) return { ok: false, pending: true, have: 0 };
    for (let i = 0; i < n; i++)
      if (!existsSync(partOf(folder, i))) return { ok: false, pending: true, have: i, n };

    const isName = (each: unknown): each is string => typeof each === 'string' && each !== '';
    const name = [clip.name, meta.name].find(isName) ?? `phone-${now()}.mp4`;
    const path = await joined(folder, n, meta, () => places._uniqueVideoPath(videoName(name)));
    const stored: StoredVideo = { path, poster: await media._makeVideoPoster(path) };
    rmSync(folder, { recursive: true, force: true });
    return { ok: true, ...stored };
  }

  /** When the app ended between joining the parts and removing them, the clip is there and isn't made again. */
  async function joined(
    folder: string,
    n: number,
    meta: ClipMeta,
    choosePath: () => string,
  ): Promise<string> {
    if (places.insideData(meta.path) && existsSync(meta.path)) return meta.path;
    const path = await storeWhole(choosePath, (file) => writePieces(file, partsOf(folder, n)));
    writeMeta(folder, { ...meta, path });
    return path;
  }

  /** No id names a folder outside the one of waiting parts. */
  function folderOf(mediaId: unknown): string {
    return join(
      places.PENDING_MEDIA_DIR,
      String(mediaId)
        .replace(/[^A-Za-z0-9_-]/g, '_')
        .slice(0, 64),
    );
  }

  return {
    _writeMediaChunk,
    tryAssemble({ mediaId, n, name }) {
      if (!mediaId) return Promise.resolve({ ok: false, pending: true, have: 0 });
      const folder = folderOf(mediaId);
      const running =
        atWork.get(folder) ?? assemble(folder, { n, name }).finally(() => atWork.delete(folder));
      atWork.set(folder, running);
      return running;
    },
  };
}

/** One by one, so that a clip of gigabytes takes no memory. */
async function* partsOf(folder: string, n: number): AsyncGenerator<Buffer> {
  for (let i = 0; i < n; i++) yield readFile(partOf(folder, i));
}

function partOf(folder: string, i: number): string {
  return join(folder, `${i}.part`);
}

function writeMeta(folder: string, meta: ClipMeta & { mime?: unknown }): void {
  _atomicWriteSync(join(folder, 'meta.json'), JSON.stringify(meta));
}

function readMeta(folder: string): ClipMeta {
  try {
    return (JSON.parse(readFileSync(join(folder, 'meta.json'), 'utf8')) ?? {}) as ClipMeta;
  } catch {
    return {};
  }
}
