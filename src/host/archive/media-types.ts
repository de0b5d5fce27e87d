// Which files are photos, videos or documents, and what each file type is called.

import { extname } from 'node:path';

/** What the archive takes as photos. Rarer kinds, such as `.tif`, an import only counts (`OTHER_KINDS` in `imports/find-media`). */
export const IMAGE_EXTS: ReadonlySet<string> = new Set([
  '.jpg',
  '.jpeg',
  '.png',
  '.heic',
  '.heif',
  '.avif',
  '.gif',
  '.webp',
  '.tiff',
  '.bmp',
]);
export const VIDEO_EXTS: ReadonlySet<string> = new Set(['.mp4', '.mov', '.m4v', '.webm', '.avi', '.mkv']);
/** The documents that the inbox reads. */
export const DOCUMENT_EXTS: ReadonlySet<string> = new Set([
  '.pdf',
  '.doc',
  '.docx',
  '.txt',
  '.csv',
  '.rtf',
  '.ics',
  '.ical',
  '.ifb',
]);

/** For a type with several extensions, the first is the one that files get. */
export const _MIME: Readonly<Record<string, string>> = {
  '.jpg': 'image/jpeg',
  '.jpeg': 'image/jpeg',
  '.jfif': 'image/jpeg',
  '.png': 'image/png',
  '.gif': 'image/gif',
  '.webp': 'image/webp',
  '.heic': 'image/heic',
  '.heif': 'image/heif',
  '.avif': 'image/avif',
  '.tif': 'image/tiff',
  '.tiff': 'image/tiff',
  '.bmp': 'image/bmp',
  '.dng': 'image/x-adobe-dng',
  '.mp4': 'video/mp4',
  '.mov': 'video/quicktime',
  '.m4v': 'video/x-m4v',
  '.webm': 'video/webm',
  '.avi': 'video/x-msvideo',
  '.mkv': 'video/x-matroska',
};

export const _EXT_FOR_MIME: Readonly<Record<string, string>> = Object.fromEntries(
  Object.entries(_MIME)
    .map(([extension, type]) => [type, extension])
    .toReversed(),
);

/** With its dot, in lower case. */
export function extensionOf(path: string): string {
  return extname(path).toLowerCase();
}

export function _isMediaFile(path: string): boolean {
  return IMAGE_EXTS.has(extensionOf(path)) || VIDEO_EXTS.has(extensionOf(path));
}
