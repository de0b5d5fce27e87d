import type { Failure, Result } from '../result';
import type { ImportedPhoto, ImportError } from './photos';
import { area, request } from './table';

/** A video that now lies in the archive. */
export interface ImportedVideo extends ImportedPhoto {
  /** A still of the video; null where the system can't make one. */
  poster: string | null;
  kind: 'video';
}

export interface StoredVideo {
  path: string;
  poster: string | null;
}

/** Parts of a phone's video are still on their way: `have` is the first one missing, of `n`. */
export interface ClipPending {
  ok: false;
  pending: true;
  have: number;
  n?: number;
  error?: undefined;
}

interface Clip {
  mediaId: string;
  n?: number;
  name?: string;
}

export interface VideosArea {
  pickAndImport(): Promise<Result<{ videos: ImportedVideo[]; errors: ImportError[] }>>;
  saveB64(b64: string, name?: string): Promise<Result<StoredVideo & { name: string }>>;
  /** Puts a phone's video together once all its parts are there. */
  tryAssemble(
    mediaId: string,
    n?: number,
    name?: string,
  ): Promise<({ ok: true } & StoredVideo) | ClipPending | (Failure & { pending?: undefined })>;
}

export const videos = area<VideosArea>()({
  pickAndImport: request('videos:pick-and-import'),
  saveB64: request('videos:save-b64', (b64: string, name?: string): [{ b64: string; name?: string }] => [
    { b64, name },
  ]),
  tryAssemble: request('videos:try-assemble', (mediaId: string, n?: number, name?: string): [Clip] => [
    { mediaId, n, name },
  ]),
});
