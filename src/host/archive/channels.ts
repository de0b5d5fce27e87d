// What the page asks about photos and videos: take them in, keep an edited one, show a small one.

import { realpathSync, existsSync } from 'node:fs';
import { access, constants, readFile, stat } from 'node:fs/promises';
import { basename } from 'node:path';
import type { media } from '../../shared/bridge/media';
import type { ImportError, photos } from '../../shared/bridge/photos';
import type { Handlers } from '../../shared/bridge/table';
import type { top } from '../../shared/bridge/top';
import type { videos } from '../../shared/bridge/videos';
import type { Result } from '../../shared/result';
import { Written } from '../../shell/index';
import type { Host } from '../core/host';
import { attempt, inWords } from '../core/failures';
import type { Media } from './media';
import { _MIME, extensionOf, IMAGE_EXTS, VIDEO_EXTS } from './media-types';
import type { PhoneClips } from './phone-clips';
import type { Pictures } from './pictures';
import type { Places } from './places';

export type MediaChannels = Omit<Handlers<typeof photos>, 'attachment:open-temp' | 'attachment:save'> &
  Handlers<typeof videos> &
  Omit<Handlers<typeof media>, 'media:former-files'> &
  Handlers<typeof top>;

const PHOTO_FILES = ['.jpg', '.jpeg', '.png', '.heic', '.heif', '.gif', '.webp'];
const STAT_MAX = 100_000;
const AT_ONCE = 256;
const LARGE = 64 * 1024;

export function mediaChannels(
  { shell, now }: Pick<Host, 'shell' | 'now'>,
  archive: Places & Pictures & Media & PhoneClips,
): MediaChannels {
  /** One bad file never stops the rest. */
  async function takeIn<T>(paths: readonly string[], take: (path: string) => Promise<T>) {
    const [taken, errors]: [T[], ImportError[]] = [[], []];
    for (const source of paths) {
      try {
        // As a broken copy from a phone leaves it. Whoever takes it for kept deletes the good one.
        if (!(await stat(source)).size) throw new Error(`“${basename(source)}” is empty and wasn’t added.`);
        taken.push(await take(source));
      } catch (error) {
        errors.push({ error: inWords(error), source });
      }
    }
    return { taken, errors };
  }

  /** Lets a parent choose files and takes them in. The picker can be told to offer files of every kind. */
  async function pick<T>(
    accept: string[],
    isRightKind: (path: string) => boolean,
    take: (path: string) => Promise<T>,
  ): Promise<Result<{ taken: T[]; errors: ImportError[] }>> {
    const picked = await attempt(async () => ({ paths: await shell.pickFiles({ accept, multiple: true }) }));
    if (!picked.ok) return picked;
    if (!picked.paths.length) return { ok: false, canceled: true };
    return attempt(() =>
      takeIn(picked.paths, (path) => {
        if (!isRightKind(path)) throw new Error(`This can’t be added here: ${basename(path)}`);
        return take(path);
      }),
    );
  }

  return {
    'photos:pick-and-import': async () => {
      const answer = await pick(PHOTO_FILES, isPhoto, (path) => archive._importImage(path));
      return answer.ok ? { ok: true, photos: answer.taken, errors: answer.errors } : answer;
    },

    'videos:pick-and-import': async () => {
      const answer = await pick([...VIDEO_EXTS], isVideo, (path) => archive._importVideo(path));
      return answer.ok ? { ok: true, videos: answer.taken, errors: answer.errors } : answer;
    },

    'photos:import-paths': ({ paths }) =>
      attempt(async () => {
        const photo = await takeIn(paths.filter(isPhoto), (path) => archive._importImage(path));
        const video = await takeIn(paths.filter(isVideo), (path) => archive._importVideo(path));
        return { photos: photo.taken, videos: video.taken, errors: [...photo.errors, ...video.errors] };
      }),

    'photos:save-data-url': ({ dataUrl, name }) =>
      attempt(() => {
        const type = /^data:image\/(\w+);base64,./.exec(dataUrl)?.[1];
        const extension = type === 'jpeg' ? 'jpg' : type;
        if (!_MIME[`.${extension}`]?.startsWith('image/')) throw new Error('Not a valid image data URL');
        return { path: archive.savePhoto(bytesOf(dataUrl), `${name || 'photo'}.${extension}`) };
      }),

    'photos:is-there': async (path) =>
      archive.insideData(path) &&
      access(path, constants.R_OK).then(
        () => true,
        () => false,
      ),

    'photo:thumb': ({ path, max, maxWidth, quality }) =>
      attempt(async () => {
        const source = /^data:/i.test(path) ? bytesOf(path) : path;
        const isThere = typeof source !== 'string' || (archive.insideData(source) && existsSync(source));
        if (!path || !isThere) throw new Error('missing');
        const picture = await archive.decodeImage(source);
        const jpeg = await picture
          ?.toJpeg({
            max: max && max > 0 ? max : 240,
            maxWidth,
            quality: Math.round(Math.min(90, Math.max(20, quality ?? 55))),
          })
          .catch(() => null);
        if (!jpeg) throw new Error('empty');
        return { dataUrl: dataUrlOf('image/jpeg', jpeg) };
      }),

    async 'image:data-url'({ filePath }) {
      const found = await attempt(async () => {
        if (!archive.insideData(filePath)) throw new Error('This picture isn’t in your archive.');
        const file = realpathSync(filePath);
        return { file, type: _MIME[extensionOf(file)] ?? 'image/jpeg', size: (await stat(file)).size };
      });
      if (!found.ok) return found;
      const { file, type, size } = found;
      const read = () => attempt(async () => ({ dataUrl: dataUrlOf(type, await readFile(file)) }));
      // The page comes to the same text by itself, in half the time.
      return size > LARGE ? (new Written(file, read, type) as never) : read();
    },

    'videos:save-b64': ({ b64, name }) =>
      attempt(async () => {
        if (!b64) throw new Error('no data');
        const path = archive.saveVideo(Buffer.from(b64, 'base64'), name || `video-${now()}.mp4`);
        return { path, name: basename(path), poster: await archive._makeVideoPoster(path) };
      }),

    'videos:try-assemble': async (clip) => {
      try {
        return await archive.tryAssemble(clip);
      } catch (error) {
        return { ok: false, error: inWords(error) };
      }
    },

    'media:stat-paths': ({ paths }) => attempt(() => statPaths(paths)),
  };
}

/** In groups: the folder's originals may be many thousands, on a slow drive. */
async function statPaths(paths: readonly unknown[]) {
  const asked = paths
    .slice(0, STAT_MAX)
    .filter((path) => typeof path === 'string' && path !== '') as string[];
  const found = { totalBytes: 0, present: 0, missingCount: 0, missingSample: [] as string[] };
  for (let at = 0; at < asked.length; at += AT_ONCE) {
    const group = asked.slice(at, at + AT_ONCE);
    const sizes = await Promise.all(
      group.map((path) =>
        stat(path).then(
          ({ size }) => size,
          () => null,
        ),
      ),
    );
    for (const [index, size] of sizes.entries()) {
      if (size !== null) {
        found.totalBytes += size;
        found.present++;
      } else if (++found.missingCount <= 5) found.missingSample.push(basename(group[index]!));
    }
  }
  return found;
}

function isPhoto(path: string): boolean {
  return IMAGE_EXTS.has(extensionOf(path));
}

function isVideo(path: string): boolean {
  return VIDEO_EXTS.has(extensionOf(path));
}

function bytesOf(dataUrl: string): Buffer {
  return Buffer.from(dataUrl.slice(dataUrl.indexOf(',') + 1), 'base64');
}

function dataUrlOf(type: string, bytes: Buffer): string {
  return `data:${type};base64,${bytes.toString('base64')}`;
}
