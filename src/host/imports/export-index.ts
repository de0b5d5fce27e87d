// Finds the lists that the exports of Snapchat, Facebook and Instagram keep beside their photos, and answers for each photo
// what they say of it: these services strip the dates from the files themselves.

import { readdirSync } from 'node:fs';
import { readdir, readFile, stat } from 'node:fs/promises';
import { basename, join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { UnreadLists } from '../../shared/bridge/import-data';
import type { ListedMedia } from '../archive/taken-date';
import type { SidecarRecord } from '../archive/taken-date-sidecar';
import { isNamedAsRecord, plainName, readRecord, whatItTells } from '../archive/taken-date-sidecar';
import type { ExportRow, ExportSource } from './export-rows';
import { readRows } from './export-rows';
import { createFarRecords } from './far-records';
import { jsonPieces } from './json-pieces';
import { createSnapTimes, snapFile } from './snap-files';
import type { Told } from './told-before';

export type { ExportSource } from './export-rows';
export { epochMs } from '../archive/taken-date';
export { fixMojibake, isoUtcMs, rowTimeMs, snapDateMs, snapMediaType } from './export-rows';

export type ExportAnswer = ListedMedia;

export interface ExportIndex {
  /** What the lists say of a media file; asking marks the entry as found. */
  lookup: (path: string) => ExportAnswer | null;
  lookupSnapId: (id: string) => ExportAnswer | null;
  /** Adds what earlier parts of an export have told. Its files would lie in `folder`. */
  learn: (folder: string, told: AsyncIterable<Told>) => Promise<void>;
  /** All that the lists and records tell for which `isWanted` answers true, asked with a path in the folder of each. */
  known: (isWanted: (path: string) => boolean) => AsyncGenerator<Told>;
  /** What couldn't be used, to be told when all files were asked for. */
  report: () => UnreadLists;
  /** How many entries were read. */
  size: number;
}

const MAX_BYTES = 256 * 1024 * 1024;
const MAX_LEVELS = 8;
/** Parsed at once up to here: nobody notices. */
const SHORT_BYTES = 1024 * 1024;
/** How many records are read before the app has a turn. */
const AT_ONCE = 100;
/** Exports hold thousands of conversations, and most are longer than what tells of a photo. */
const FEW_LINES = 8 * 1024;
/** How many memories of a folder are looked at to tell how it was unpacked. */
const MEMORIES = 200;

export async function buildExportIndex(
  roots: string | readonly string[],
  now: () => number = Date.now,
  /** The export whose lists tell of a file. */
  shelfOf: (path: string) => string = () => '',
): Promise<ExportIndex> {
  const rows: ExportRow[] = [];
  /** By the likeliest of an entry's ids, and by the others. */
  const bySnapId = [new Map<string, ExportRow[]>(), new Map<string, ExportRow[]>()] as const;
  const snapTimes = createSnapTimes();
  const farRecords = createFarRecords(shelfOf, now);
  const byUri = new Map<string, ExportRow[]>();
  /** Where the list of an entry lies. */
  const listOf = new Map<ExportRow, string>();
  /** The one listed path that ends in a name; null where several do. */
  const byName = new Map<string, string | null>();
  const used = new Set<ExportRow>();
  const manifests: UnreadLists['manifests'] = [];
  const unparseable: UnreadLists['unparseable'] = [];
  const asHtml = new Set<ExportSource>();

  function file(row: ExportRow, list: string): void {
    const shelf = `${shelfOf(list)}:`;
    listOf.set(row, list);
    row.snapIds.forEach((id, at) => addTo(bySnapId[at === 0 ? 0 : 1], id, row));
    if (!row.uri) return snapTimes.add(row);
    const path = plainPath(row.uri);
    const [uri, name] = [shelf + path, shelf + nameOf(path)];
    if (!byUri.has(uri)) byName.set(name, byName.has(name) ? null : uri);
    addTo(byUri, uri, row);
  }

  async function read({ path, rel, source }: Manifest): Promise<void> {
    const size = await stat(path).then(
      (found) => found.size,
      () => null,
    );
    if (size === null) return;
    if (size > MAX_BYTES) {
      unparseable.push({ rel, why: `too large to read (${Math.round(size / 1e6)} MB)` });
      return;
    }
    try {
      const batches = await readManifest(path, source, now);
      const entries = batches.reduce((sum, batch) => sum + batch.length, 0);
      manifests.push({ rel, source, entries });
      for (const batch of batches) {
        for (const row of batch) {
          rows.push(row);
          file(row, path);
        }
        await breathe();
      }
    } catch {
      unparseable.push({ rel, why: 'not readable as JSON' });
    }
  }

  const memories = new Map<string, string[]>();
  for (const root of typeof roots === 'string' ? [roots] : roots) {
    const found: string[] = [];
    memories.set(root, found);
    for await (const { folder, rel, names } of foldersBelow(root)) {
      for (const name of names) {
        const manifest = manifestKind(name, folder);
        if (manifest?.isHtml) asHtml.add(manifest.source);
        else if (manifest) await read({ path: join(folder, name), rel: rel + name, source: manifest.source });
        else if (found.length < MEMORIES && snapFile(name)?.id) found.push(join(folder, name));
      }
      if (names.some((name) => isRecord(name, folder)))
        farRecords.add({
          folder,
          names: () => recordsIn(folder),
          read: (name, maxBytes) => readRecord(join(folder, name), maxBytes),
        });
    }
  }
  for (const [root, found] of memories) snapTimes.learn(root, found);

  function rowsOf(path: string): ExportRow[] | undefined {
    const full = plainPath(path);
    const shelf = `${shelfOf(path)}:`;
    for (let slash = full.indexOf('/'); slash >= 0; slash = full.indexOf('/', slash + 1)) {
      const found = byUri.get(shelf + full.slice(slash + 1));
      if (found) return found;
    }
    // A part of the export that was moved: its name alone must do, when only one file bears it.
    return byUri.get(byName.get(shelf + nameOf(full)) ?? '');
  }

  /** What the lists say of a file. Once it's found, so are all its entries. */
  function claim(found: ExportRow[] | undefined): ExportRow | null {
    if (!found) return null;
    if (!used.has(found[0]!)) for (const row of found) used.add(row);
    return found[0]!;
  }

  function lookupSnapId(id: string): ExportAnswer | null {
    return snapAnswer(bySnapId.map((ids) => ids.get(id.toLowerCase())).find(Boolean));
  }

  function snapAnswer(found: ExportRow[] | undefined): ExportAnswer | null {
    const row = claim(found);
    if (!row) return null;
    const { timeMs: takenMs, caption, mediaType } = row;
    return { takenMs, caption, ...(mediaType && { mediaType }) };
  }

  /** A memory has its entry by its id or, in lists without ids, by its second. Its own time is better than its day. */
  function lookupSnap(path: string): ExportAnswer | null {
    const file = snapFile(path);
    const byId = file?.id ? lookupSnapId(file.id) : null;
    if (byId) return byId;
    const found = snapTimes.find(path);
    const listed = found?.row && snapAnswer([found.row]);
    // The list may have come with another part: a memory was packed with the same time.
    const mediaType = file?.id ? file.mediaType : undefined;
    return listed ?? (found && { takenMs: found.packedMs, caption: '', ...(mediaType && { mediaType }) });
  }

  return {
    lookup(path) {
      const row = claim(rowsOf(path));
      if (row)
        return row.timeMs !== null || row.caption ? { takenMs: row.timeMs, caption: row.caption } : null;
      return lookupSnap(path) ?? farRecords.lookup(path);
    },
    lookupSnapId,
    async learn(folder, told) {
      const albums = new Map<string, Map<string, object>>();
      for await (const each of told)
        if ('uri' in each) {
          const { uri, ms: timeMs, caption } = each;
          file({ uri, timeMs, caption, snapIds: [], mediaType: null, raw: uri }, join(folder, 'list'));
        } else if ('snapIds' in each) {
          const { snapIds, ms: timeMs, mediaType } = each;
          file({ uri: null, timeMs, caption: '', snapIds, mediaType, raw: '' }, join(folder, 'list'));
        } else {
          const records = albums.get(each.album) ?? new Map<string, object>();
          albums.set(each.album, records.set(each.name, each.record));
        }
      for (const [album, records] of albums)
        farRecords.add({
          folder: join(folder, album),
          names: () => [...records.keys()],
          read: (name) => (records.get(name) as SidecarRecord | undefined) ?? null,
        });
    },
    async *known(isWanted) {
      for (const group of byUri.values()) {
        const [{ uri, timeMs: ms, caption }] = group as [ExportRow];
        if (group.some((row) => isWanted(listOf.get(row)!))) yield { uri: uri!, ms, caption };
      }
      // Part after part brings the same list again.
      const memories = new Set<string>();
      for (const [{ uri, snapIds, timeMs: ms, mediaType }, list] of listOf) {
        const memory = [...snapIds, ms, mediaType].join();
        if (uri || memories.has(memory) || !isWanted(list)) continue;
        memories.add(memory);
        yield { snapIds, ms, mediaType };
      }
      for (const { album, folders } of farRecords.folders()) {
        const seen = new Set<string>();
        for (const { folder: from, names, read: readOne } of folders) {
          if (!isWanted(join(from, 'record'))) continue;
          for (const name of names()) {
            const isNamed = isNamedAsRecord(name);
            const found = seen.has(name) ? null : readOne(name, isNamed ? undefined : FEW_LINES);
            const record = found && whatItTells(found);
            seen.add(name);
            if (record && (isNamed || record.photoTakenTime || record.creationTime || record.date))
              yield { album, name, record };
            if (seen.size % AT_ONCE === 0) await breathe();
          }
        }
      }
    },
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
}

/** All folders with the names of their files, and what is to be shown before these. */
async function* foldersBelow(
  folder: string,
  rel = '',
  level = 0,
): AsyncGenerator<{ folder: string; rel: string; names: string[] }> {
  const entries = await readdir(folder, { withFileTypes: true }).catch(() => []);
  const seen = entries.filter(({ name }) => !name.startsWith('.'));
  yield { folder, rel, names: seen.filter((entry) => entry.isFile()).map(({ name }) => name) };
  if (level < MAX_LEVELS)
    for (const entry of seen)
      if (entry.isDirectory())
        yield* foldersBelow(join(folder, entry.name), `${rel}${entry.name}/`, level + 1);
}

/** The names of the files in a folder that may each tell of one photo. */
function recordsIn(folder: string): string[] {
  try {
    return readdirSync(folder).filter((name) => isRecord(name, folder));
  } catch {
    return [];
  }
}

function isRecord(name: string, folder: string): boolean {
  return name.endsWith('.json') && !name.startsWith('.') && !manifestKind(name, folder);
}

interface ManifestKind {
  source: ExportSource;
  isHtml: boolean;
}

const MANIFESTS: [pattern: RegExp, source: ExportSource][] = [
  [/^memories_history\.(?:json|html)$/, 'snapchat'],
  [/^your_posts.*\.(?:json|html)$/, 'facebook'],
  [/^(?:your_(?:uncategorized_photos|photos|videos)|archived_stories)\.json$/, 'facebook'],
  [/^posts(?:_\d+)?\.(?:json|html)$|^media\.(?:json|html)$/, 'instagram'],
  [
    /^(?:stories|reels|igtv_videos|profile_photos|other_content|archived_posts|recently_deleted_content)(?:_\d+)?\.json$/,
    'instagram',
  ],
];

function manifestKind(name: string, folder: string): ManifestKind | null {
  const plain = name.toLowerCase();
  const isAlbum = /^\d+\.json$/.test(plain) && basename(folder).toLowerCase() === 'album';
  const source = isAlbum ? 'facebook' : MANIFESTS.find(([pattern]) => pattern.test(plain))?.[1];
  return source ? { source, isHtml: plain.endsWith('.html') } : null;
}

/** All or nothing: what follows a damaged place may be anything. */
async function readManifest(path: string, source: ExportSource, now: () => number): Promise<ExportRow[][]> {
  const batches: ExportRow[][] = [];
  const bytes = await readFile(path);
  for (const piece of bytes.length > SHORT_BYTES ? jsonPieces(bytes) : [bytes.toString('utf8')]) {
    batches.push(readRows(JSON.parse(piece), source, now));
    await breathe();
  }
  return batches;
}

/**
 * Keeps the rows that tell of the same file together, the first of them with what the others know besides: the words of a
 * post stand in one list, its album in another. Where one knows when the photo was taken and another only when it was
 * posted, the earlier time is the photo's.
 */
function addTo(groups: Map<string, ExportRow[]>, key: string, row: ExportRow): void {
  const group = groups.get(key);
  if (!group) return void groups.set(key, [row]);
  group.push(row);
  const [first] = group as [ExportRow];
  first.caption ||= row.caption;
  if (first.timeMs === null || (row.uri && row.timeMs !== null && row.timeMs < first.timeMs))
    first.timeMs = row.timeMs;
}

function plainPath(path: string): string {
  return plainName(path.replaceAll('\\', '/'));
}

function nameOf(path: string): string {
  return path.slice(path.lastIndexOf('/') + 1);
}
