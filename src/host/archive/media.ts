// How photos and videos come into the archive: copied from a file that the family chose, or written from bytes.

import { constants, existsSync, statSync } from 'node:fs';
import { copyFile } from 'node:fs/promises';
import { basename, join, parse } from 'node:path';
import type { ImportedPhoto } from '../../shared/bridge/photos';
import type { ImportedVideo } from '../../shared/bridge/videos';
import { flushFile, ignoreUnable } from '../core/copying';
import { _atomicWriteSync } from '../core/atomic-write';
import type { Host } from '../core/host';
import { videoStill, type Run } from './mac-tools';
import { _MIME, DOCUMENT_EXTS, extensionOf, VIDEO_EXTS } from './media-types';
import type { Pictures } from './pictures';
import { photoStem, storeWhole, videoStem, type Places } from './places';
import { takenMs } from './taken-date';
import { findTwin } from './twins';

export interface Media {
  /** Copies a photo in, as a JPEG where the system can convert it. Rejects when it can't be read or stored. */
  _importImage(source: string): Promise<ImportedPhoto>;
  _importVideo(source: string): Promise<ImportedVideo>;
  /** Copies any file to the path that is chosen once its bytes are there. */
  copyIn(source: string, choosePath: () => string): Promise<string>;
  /** Stores bytes from elsewhere and answers their path. No name gives a file the extension of a program. */
  savePhoto(bytes: Uint8Array, name: string): string;
  saveVideo(bytes: Uint8Array, name: string): string;
  /** A stored file of that name with exactly these bytes; the empty text when there is none. */
  findTwin(kind: 'photo' | 'video', bytes: Uint8Array, name: string): string;
  /** Whether this system can make stills at all. */
  readonly canMakePosters: boolean;
  /** Makes a still beside the video, or at `posterOut`; null where the system can't. */
  _makeVideoPoster(video: string, posterOut?: string): Promise<string | null>;
}

export function createMedia(
  { platform, now }: Pick<Host, 'platform' | 'now'>,
  places: Places,
  pictures: Pictures,
  run: Run,
): Media {
  /** A video may be gigabytes long: the app goes on meanwhile, and a drive that can lends its bytes instead. */
  function copyIn(source: string, choosePath: () => string): Promise<string> {
    return storeWhole(choosePath, async (path) => {
      await copyFile(source, path, constants.COPYFILE_FICLONE);
      // A parent empties the camera's card once its photos are here, and a power cut may follow.
      await flushFile(path).catch(ignoreUnable);
    });
  }

  function savePhoto(bytes: Uint8Array, name: string): string {
    const path = places._uniqueArchivePath(pictureName(name));
    _atomicWriteSync(path, bytes);
    return path;
  }

  async function makePoster(video: string, posterOut?: string): Promise<string | null> {
    const poster = posterOut ?? posterPath(video);
    // Synced videos ask for their still again on every pass.
    if (!posterOut && isMadeAfter(poster, video)) return poster;
    const still = await videoStill(video, run);
    if (!still) return null;
    const picture = await pictures.decodeImage(still);
    const jpeg = await picture?.toJpeg({ quality: 72 }).catch(() => null);
    _atomicWriteSync(poster, jpeg ?? still);
    return poster;
  }

  const media: Media = {
    canMakePosters: platform === 'darwin',
    async _importImage(source) {
      const takenAt = takenMs(source, now);
      const jpeg = await pictures._heicToJpeg(source);
      const path = jpeg
        ? savePhoto(jpeg, `${parse(source).name}.jpg`)
        : await copyIn(source, () => places._uniqueArchivePath(basename(source)));
      return { path, name: basename(path), takenAt };
    },
    async _importVideo(source) {
      const takenAt = takenMs(source, now);
      const path = await copyIn(source, () => places._uniqueVideoPath(basename(source)));
      const poster = await media._makeVideoPoster(path);
      return { path, name: basename(path), takenAt, poster, kind: 'video' };
    },
    copyIn,
    savePhoto,
    saveVideo(bytes, name) {
      const path = places._uniqueVideoPath(videoName(name));
      _atomicWriteSync(path, bytes);
      return path;
    },
    findTwin: (kind, bytes, name) =>
      kind === 'video'
        ? findTwin(places.VIDEO_DIR, videoStem(videoName(name)), bytes)
        : findTwin(places.ARCHIVE_DIR, photoStem(pictureName(name)), bytes),
    async _makeVideoPoster(video, posterOut) {
      if (!media.canMakePosters) return null;
      return makePoster(video, posterOut).catch(() => null);
    },
  };
  return media;
}

export function videoName(name: string): string {
  return VIDEO_EXTS.has(extensionOf(name)) ? name : `${name}.mp4`;
}

/** Moments carry letters and other documents in the same field as photos. */
function pictureName(name: string): string {
  const extension = extensionOf(name);
  const isKnown = extension in _MIME || DOCUMENT_EXTS.has(extension) || extension === '.pages';
  return isKnown ? name : `${name}.jpg`;
}

/** `clip.poster.jpg` for the first clip of that name; clip.mov beside clip.mp4 gets `clip.mov.poster.jpg`. */
export function posterPath(video: string): string {
  const { dir, name, base } = parse(video);
  const ownPoster = (file: string) => join(dir, `${file}.poster.jpg`);
  const isTaken = [...VIDEO_EXTS]
    .map((extension) => name + extension)
    .some((other) => other !== base && existsSync(join(dir, other)) && !existsSync(ownPoster(other)));
  return ownPoster(isTaken ? base : name);
}

function isMadeAfter(poster: string, video: string): boolean {
  const made = statSync(poster, { throwIfNoEntry: false });
  return made !== undefined && made.ctimeMs >= statSync(video).ctimeMs;
}
