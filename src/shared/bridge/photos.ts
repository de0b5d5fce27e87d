import type { Result } from '../result';
import { area, request } from './table';
import type { ImportedVideo } from './videos';

/** A photo that now lies in the archive. */
export interface ImportedPhoto {
  path: string;
  /** The stored file's own name. */
  name: string;
  /** When it was taken, in milliseconds. */
  takenAt: number;
}

/** A file that couldn't be taken in; the others were. */
export interface ImportError {
  error: string;
  source: string;
}

export interface ThumbOptions {
  /** The longest side in pixels; a smaller picture keeps its size. */
  max?: number;
  /** Across, for a picture that stands in a column. */
  maxWidth?: number;
  /** JPEG quality, from 20 to 90. */
  quality?: number;
}

type Bytes = Uint8Array | readonly number[];

interface Saved {
  name: string;
  mimeType?: string;
  /** Folders of the archive, such as `documents/misc`; without it the file joins the photos. */
  category?: string;
}

export interface PhotosArea {
  pickAndImport(): Promise<Result<{ photos: ImportedPhoto[]; errors: ImportError[] }>>;
  /** Files that were dropped on the page; what is neither photo nor video is passed over. */
  importPaths(
    paths: string[],
  ): Promise<Result<{ photos: ImportedPhoto[]; videos: ImportedVideo[]; errors: ImportError[] }>>;
  saveDataUrl(dataUrl: string, name?: string): Promise<Result<{ path: string }>>;
  /** Whether it lies in the archive and can be read there. */
  isThere(path: string): Promise<boolean>;
  /** A small JPEG of a stored photo or of a data URL. */
  thumb(path: string, options?: ThumbOptions): Promise<Result<{ dataUrl: string }>>;
  saveAttachment(
    buffer: Bytes,
    name: string,
    mimeType?: string,
    category?: string,
  ): Promise<Result<{ path: string }>>;
  /** The same for a file that the mailbox check has fetched. */
  saveAttachmentPath(
    filePath: string,
    name: string,
    mimeType?: string,
    category?: string,
  ): Promise<Result<{ path: string }>>;
  /** Shows a document without keeping it. */
  openAttachmentTemp(buffer: Bytes, name: string): Promise<Result<{ path: string }>>;
}

export const photos = area<PhotosArea>()({
  pickAndImport: request('photos:pick-and-import'),
  importPaths: request('photos:import-paths', (paths: string[]) => [{ paths }]),
  saveDataUrl: request('photos:save-data-url', (dataUrl: string, name?: string) => [{ dataUrl, name }]),
  isThere: request('photos:is-there'),
  thumb: request('photo:thumb', (path: string, options?: ThumbOptions) => [{ path, ...options }]),
  saveAttachment: request(
    'attachment:save',
    (buffer: Bytes, name: string, mimeType?: string, category?: string) => [
      { buffer, name, mimeType, category },
    ],
  ),
  saveAttachmentPath: request(
    'attachment:save',
    (
      filePath: string,
      name: string,
      mimeType?: string,
      category?: string,
    ): [Saved & { filePath: string }] => [{ filePath, name, mimeType, category }],
  ),
  openAttachmentTemp: request('attachment:open-temp', (buffer: Bytes, name: string) => [{ buffer, name }]),
});
