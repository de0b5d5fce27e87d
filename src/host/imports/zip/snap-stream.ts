// Reads ZIPs in place, from a file through its directory or from a stream while it arrives: a family's computer has no room
// to unpack a whole export.

export type { DirectoryEntry, PartVerdict, ZipFile } from './directory';
export { findEocd as _findEocd, listEntries, sniffHead as _sniffHead, validatePart } from './directory';
export type { Extracted } from './entry-extract';
export { extractEntry, linkInto, sha256File } from './entry-extract';
export type { HeadSniff, ZipErrorCode } from './format';
export { crc32, u64, ZipError } from './format';
export type { StreamEntry } from './stream-reader';
export { readZipStream } from './stream-reader';
