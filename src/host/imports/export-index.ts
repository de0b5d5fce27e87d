// Finds the lists that the exports of Snapchat, Facebook and Instagram keep beside their photos, and answers for each photo
// what they say of it: these services strip the dates from the files themselves.

import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { ExportRow, MediaType } from './export-rows';
import { readRows } from './export-rows';
import { jsonPieces } from './json-pieces';

export { epochMs, fixMojibake, isoUtcMs, rowTimeMs, snapDateMs, snapMediaType } from './export-rows';

export type ExportSource = 'snapchat' | 'facebook' | 'instagram';

export interface ExportAnswer {
  takenMs: number | null;
  caption: string;
  mediaType?: MediaType;
}

export interface ExportIndex {
  /** What the lists say of a media file; asking marks the entry as found. */
  lookup: (path: string) => ExportAnswer | null;
  lookupSnapId: (id: string) => ExportAnswer | null;
  /** What couldn't be used, to be told when all files were asked for. */
  report: () => ExportReport;
  /** How many entries were read. */
  size: number;
}

export interface ExportReport {
  manifests: { rel: string; source: ExportSource; entries: number }[];
  entries: number;
  matched: number;
  unmatchedEntries: number;
  unmatchedSample: string[];
  unparseable: { rel: string; why: string }[];
  /** Services whose lists were downloaded as web pages, which can't be read. */
  htmlOnly: ExportSource[];
  any: boolean;
}

const MAX_BYTES = 256 * 1024 * 1024;
const MAX_LEVELS = 8;
/** Parsed at once up to here: nobody notices. */
const SHORT_BYTES = 1024 * 1024;

export async function buildExportIndex(
  roots: string | readonly string[],
  now: () => number = Date.now,
): Promise<ExportIndex> {
  const rows: ExportRow[] = [];
  const bySnapId = new Map<string, ExportRow[]>();
  const byUri = new Map<string, ExportRow[]>();
  /** The one listed path that ends in a name; null where several do. */
  const byName = new Map<string, string | null>();
  const used = new Set<ExportRow>();
  const manifests: ExportReport['manifests'] = [];
  const unparseable: ExportReport['unparseable'] = [];
  const asHtml = new Set<ExportSource>();

  function file(row: ExportRow): void {
    rows.push(row);
    if (row.snapId) addTo(bySnapId, row.snapId, row);
    if (!row.uri) return;
    const uri = plainPath(row.uri);
    if (!byUri.has(uri)) byName.set(nameOf(uri), byName.has(nameOf(uri)) ? null : uri);
    addTo(byUri, uri, row);
  }

  for (const root of typeof roots === 'string' ? [roots] : roots)
    for await (const { path, rel, source, isHtml } of findManifests(root)) {
      if (isHtml) {
        asHtml.add(source);
        continue;
      }
      const size = await stat(path).then(
        (found) => found.size,
        () => null,
      );
      if (size === null) continue;
      if (size > MAX_BYTES) {
        unparseable.push({ rel, why: `too large to read (${Math.round(size / 1e6)} MB)` });
        continue;
      }
      try {
        const batches = await readManifest(path, now);
        const entries = batches.reduce((sum, batch) => sum + batch.length, 0);
        manifests.push({ rel, source, entries });
        for (const batch of batches) {
          batch.forEach(file);
          await breathe();
        }
      } catch {
        unparseable.push({ rel, why: 'not readable as JSON' });
      }
    }

  function rowsOf(path: string): ExportRow[] | undefined {
    const full = plainPath(path);
    for (let slash = full.indexOf('/'); slash >= 0; slash = full.indexOf('/', slash + 1)) {
      const found = byUri.get(full.slice(slash + 1));
      if (found) return found;
    }
    // A part of the export that was moved: its name alone must do, when only one file bears it.
    return byUri.get(byName.get(nameOf(full)) ?? '');
  }

  /** What the lists say of a file. Once it's found, so are all its entries. */
  function claim(found: ExportRow[] | undefined): ExportRow | null {
    if (!found) return null;
    if (!used.has(found[0]!)) for (const row of found) used.add(row);
    return found[0]!;
  }

  function lookupSnapId(id: string): ExportAnswer | null {
    const row = claim(bySnapId.get(id.toLowerCase()));
    if (!row) return null;
    const { timeMs: takenMs, caption, mediaType } = row;
    return { takenMs, caption, ...(mediaType && { mediaType }) };
  }

  return {
    lookup(path) {
      const row = claim(rowsOf(path));
      if (row)
        return row.timeMs !== null || row.caption ? { takenMs: row.timeMs, caption: row.caption } : null;
      const id = /^\d{4}-\d\d-\d\d_([\da-f-]{16,})(?:-main)?\.[^.]+$/i.exec(basename(path))?.[1];
      return id ? lookupSnapId(id) : null;
    },
    lookupSnapId,
    report() {
      const unmatched = rows.filter((row) => !used.has(row) && (row.timeMs !== null || row.caption));
      const jsonSources = new Set(manifests.map(({ source }) => source));
      const htmlOnly = [...asHtml].filter((source) => !jsonSources.has(source));
      return {
        manifests,
        entries: rows.length,
        matched: used.size,
        unmatchedEntries: unmatched.length,
        unmatchedSample: unmatched.slice(0, 3).map(({ uri, raw }) => (uri ? nameOf(uri) : raw.slice(0, 60))),
        unparseable,
        htmlOnly,
        any: manifests.length + unparseable.length + htmlOnly.length > 0,
      };
    },
    size: rows.length,
  };
}

interface Manifest {
  path: string;
  /** Its path below the root, to be shown. */
  rel: string;
  source: ExportSource;
  isHtml: boolean;
}

async function* findManifests(folder: string, above = '', level = 0): AsyncGenerator<Manifest> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  for (const entry of entries) {
    if (entry.name.startsWith('.')) continue;
    const path = join(folder, entry.name);
    const rel = above + entry.name;
    if (entry.isDirectory() && level < MAX_LEVELS) yield* findManifests(path, `${rel}/`, level + 1);
    const kind = entry.isFile() && manifestKind(entry.name.toLowerCase(), basename(folder).toLowerCase());
    if (kind) yield { path, rel, ...kind };
  }
}

const MANIFESTS: [pattern: RegExp, source: ExportSource][] = [
  [/^memories_history\.(?:json|html)$/, 'snapchat'],
  [/^your_posts.*\.(?:json|html)$/, 'facebook'],
  [/^your_(?:uncategorized_photos|videos)\.json$/, 'facebook'],
  [/^posts_\d+\.(?:json|html)$/, 'instagram'],
  [/^(?:stories|archived_posts)\.json$|^media\.(?:json|html)$/, 'instagram'],
];

function manifestKind(name: string, folder: string): Pick<Manifest, 'source' | 'isHtml'> | null {
  const isAlbum = folder === 'album' && /^\d+\.json$/.test(name);
  const source = isAlbum ? 'facebook' : MANIFESTS.find(([pattern]) => pattern.test(name))?.[1];
  return source ? { source, isHtml: name.endsWith('.html') } : null;
}

/** All or nothing: what follows a damaged place may be anything. */
async function readManifest(path: string, now: () => number): Promise<ExportRow[][]> {
  const batches: ExportRow[][] = [];
  const bytes = await readFile(path);
  for (const piece of bytes.length > SHORT_BYTES ? jsonPieces(bytes) : [bytes.toString('utf8')]) {
    batches.push(readRows(JSON.parse(piece), now));
    await breathe();
  }
  return batches;
}

/**
 * Keeps the rows that tell of the same file together, the first of them with what the others know besides: the words of a
 * post stand in one list, its album in another.
 */
function addTo(groups: Map<string, ExportRow[]>, key: string, row: ExportRow): void {
  const group = groups.get(key);
  if (!group) return void groups.set(key, [row]);
  group.push(row);
  group[0]!.timeMs ??= row.timeMs;
  group[0]!.caption ||= row.caption;
}

function plainPath(path: string): string {
  return path.replaceAll('\\', '/').toLowerCase();
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
