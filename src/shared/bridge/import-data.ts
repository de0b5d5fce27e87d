import type { Failure, Result } from '../result';
import type { ImportedPhoto } from './photos';
import { area, event, request } from './table';

/** The services whose exports are told by their names. */
export type ImportService = 'google' | 'snapchat' | 'instagram' | 'facebook' | 'icloud';

/** What a parent can bring in: an export, a folder of photos that may hold the parts of one, or a single file. */
export type ImportSource =
  | {
      kind: 'folder';
      path: string;
      name: string;
      /** Photos and videos, at every level. */
      imageCount: number;
      /** The ZIPs directly in it. */
      zipCount: number;
      zipBytes: number;
    }
  | { kind: 'zip'; path: string; name: string; sizeBytes: number }
  | { kind: 'file'; path: string; name: string; sizeBytes: number; isVideo: boolean };

export interface FoundImport {
  kind: 'zip' | 'folder';
  path: string;
  name: string;
  guess: ImportService | null;
  mtimeMs: number;
  /** 0 for a folder. */
  sizeBytes: number;
}

/** The folder that the import goes to, when a parent may send it to the family afterwards. */
export interface ImportCloudChoice {
  folderId: string;
  folderName: string;
  /** The folder was made for this import. */
  minted: boolean;
}

export type CaptionSource = 'sidecar' | 'manifest' | 'ocr';

/** A photo or video that now lies in the archive and waits for its moment. */
export interface ImportedItem extends ImportedPhoto {
  /**
   * The id of its moment. A photo whose moment was never saved is answered again, under the same id: a page that holds
   * that moment already must not add another.
   */
  eventId: string;
  kind: 'photo' | 'video';
  /** A still of the video; null where the system can't make one. */
  poster: string | null;
  caption: string;
  captionFrom: CaptionSource | null;
  /** What the file was called where it came from. */
  origName: string;
  datePrecision: 'second' | 'minute' | 'day' | 'unknown';
  dateFrom: 'embedded' | 'sidecar' | 'manifest' | 'exif-modify' | 'filename' | 'stat';
  /** The picture that holds only the caption or the stickers which lay over this one. */
  overlay: string | null;
}

/** Words that were found for a photo of an earlier import. */
export interface FilledCaption {
  path: string;
  caption: string;
  captionFrom: CaptionSource;
}

/** When a photo of an earlier import was really taken. */
export interface FilledDate {
  path: string;
  takenAt: number;
  /** The date that its moment was given then. */
  guess: number;
}

/** What an export's own lists told, and what of them couldn't be used. */
export interface UnreadLists {
  manifests: { rel: string; source: ImportService; entries: number }[];
  entries: number;
  matched: number;
  unmatchedEntries: number;
  unmatchedSample: string[];
  unparseable: { rel: string; why: string }[];
  /** There may be more ZIPs of the same export. */
  isPart?: boolean;
  /** Services whose lists were downloaded as web pages. */
  htmlOnly: ImportService[];
  any: boolean;
}

interface Counted {
  added: number;
  /** Came in before. */
  skipped: number;
  /** Those of them that were deleted from the archive since, and stay deleted. */
  deleted?: number;
  failed: number;
  /** All photos and videos that were found. */
  scanned: number;
  items: ImportedItem[];
  /** The run that can send this import to the family, or why there is none. */
  cloud?: { runId: string } | { skipped: 'not-archive' | 'no-folder' } | { error: string };
  captionFilled?: FilledCaption[];
  dateFilled?: FilledDate[];
  /** Photos that stand under the day of their file. `mayCome`: another part of their export may tell when they were taken. */
  undated?: { count: number; mayCome: boolean };
  /** The list of earlier imports couldn't be read, so nothing was recognised as being there already. */
  indexLost?: true;
  captionsRead: number;
  captionsUnread: number;
}

export type IngestResult =
  | ({
      ok: true;
      /** There is more than one import takes; the next one goes on from here. */
      capped: boolean;
      /** Pictures that lay over others and are kept beside them. */
      accessories: number;
      unread?: UnreadLists;
      /** Photos and videos of kinds that no import takes, by their extensions. */
      leftOut?: { count: number; kinds: string[] };
      /** The ZIPs beside this one that belong to the same export, or that reached the folder since, and haven't come in. */
      partsLeft?: string[];
      /** The numbers of parts that lie nowhere beside the others. */
      partsMissing?: number[];
    } & Counted)
  /** A disk stopped the import. What came in before stays, and `items` want their moments. */
  | ({ ok: false; partial: true; error: string } & Counted)
  | (Failure & { partial?: undefined });

export type ImportProgress =
  /** `part` of `parts` when there are several ZIPs. */
  | { phase: 'unzip'; part?: number; parts?: number }
  | { phase: 'scan' }
  | { phase: 'copy' | 'done'; done: number; total: number; added: number; skipped: number };

export type RereadResult = Result<
  | { running: true }
  | {
      running?: undefined;
      tried: number;
      captionsRead: number;
      captionsUnread: number;
      stoppedEarly: boolean;
      captionFilled?: FilledCaption[];
    }
>;

/** Photos and videos that the family has elsewhere. Only a path that one of the first two answered is acted on. */
export interface ImportDataArea {
  pickSource(): Promise<Result<ImportSource>>;
  /** What in the downloads and on the desktop looks like an export or like photos, newest first. */
  scanDownloads(): Promise<Result<{ items: FoundImport[] }>>;
  inspect(srcPath: string): Promise<Result<ImportSource>>;
  ingest(srcPath: string, folderName: string, cloud?: ImportCloudChoice): Promise<IngestResult>;
  /** Tries again to read the captions that an import couldn't. */
  rereadCaptions(): Promise<RereadResult>;
  onProgress(callback: (progress: ImportProgress) => void): void;
}

interface Ingest {
  srcPath: string;
  folderName: string;
  cloud?: ImportCloudChoice;
}

export const importData = area<ImportDataArea>()({
  pickSource: request('import:pick-source'),
  scanDownloads: request('import:scan-downloads'),
  inspect: request('import:inspect', (srcPath: string) => [{ srcPath }]),
  ingest: request(
    'import:ingest',
    (srcPath: string, folderName: string, cloud?: ImportCloudChoice): [Ingest] => [
      { srcPath, folderName, cloud },
    ],
  ),
  rereadCaptions: request('import:reread-captions'),
  onProgress: event('import:progress'),
});
