// Whether a backup is whole. It says so itself, and what lies there must agree: it may have been copied on by hand since.

import { existsSync } from 'node:fs';
import { basename, join } from 'node:path';
import { grouped } from '../../shared/counts';
import { INCOMPLETE_MARKER, MANIFEST, UNFINISHED } from './bundle-parts';
import { bytesOf, readJson, type FileRow } from './preflight';
import { isSidecar, isSystems } from './sidecars';

interface Manifest {
  complete?: boolean;
  filesCopied?: number;
  filesExpected?: number;
  verified?: {
    expectedFiles?: number;
    expectedBytes?: number;
    /** The family's records by their files' names. Backups that list them count no files that a system put there. */
    records?: readonly string[];
  };
}

/** Null when there is none, or none that can be read. */
function _readBackupManifest(dir: string): Manifest | null {
  return readJson(join(dir, MANIFEST), null) as Manifest | null;
}

/** What a parent must know before restoring part of an archive; null for a backup that is whole. */
export function whyUnfinished(picked: string, isBundle: boolean, found: readonly FileRow[]): string | null {
  const manifest = _readBackupManifest(picked);
  // A bare data folder never had a manifest.
  if (!isBundle && manifest?.complete !== false) return null;
  if (isBundle && !manifest)
    return 'This backup can’t be confirmed as finished — its record file (backup-manifest.json) is missing or unreadable. If you have another backup, use that one instead.';
  const { complete, filesCopied, filesExpected, verified } = manifest!;
  const isMarked =
    isBundle && (basename(picked).includes(UNFINISHED.trim()) || existsSync(join(picked, INCOMPLETE_MARKER)));
  if (isMarked || complete === false) return unfinishedWith(filesCopied, filesExpected);
  // It was finished once. Whoever copied it to another drive since may have been cut off.
  const names = new Set(found.map(({ rel }) => rel));
  const { expectedFiles = 0, expectedBytes = 0, records } = verified ?? {};
  const isForeign = records ? isSystems : isSidecar;
  const held = found.filter(({ rel }) => !isForeign(rel, names));
  if (held.length < expectedFiles) return unfinishedWith(held.length, expectedFiles);
  const lost = isBundle && (records?.find((name) => !names.has(name)) ?? held.find(isDamagedRecord)?.rel);
  if (lost)
    return `That backup is damaged: the family’s records in its file ${lost} can’t be read. If you have another backup, use that one instead. Restoring this one brings back everything but them.`;
  return bytesOf(held) < expectedBytes
    ? 'That backup is damaged: some of its photos or other files are cut short. If you have another backup, use that one instead. Restoring this one brings back everything else.'
    : null;
}

/** The records lie beside each other; below them are photos and films. */
export function isRecordFile(rel: string): boolean {
  return /^[^/]+\.json$/.test(rel);
}

function isDamagedRecord({ abs, rel }: FileRow): boolean {
  return isRecordFile(rel) && readJson(abs, undefined) === undefined;
}

function unfinishedWith(copied?: number, expected?: number): string {
  const held = copied && expected ? ` — it holds ${grouped(copied)} of ${grouped(expected)} files` : '';
  return `That backup didn’t finish${held}. Restoring it would replace what’s on this computer with the part that copied. If you have a complete backup, use that instead.`;
}
