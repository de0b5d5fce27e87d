// What the name and the time of a file in a Snapchat export tell. The day stands in the name, the second only in the time
// that the file was packed with, on the clock of Greenwich. The lists of today have no other link to the files.

import { statSync } from 'node:fs';
import { basename, sep } from 'node:path';
import { extensionOf, VIDEO_EXTS } from '../archive/media-types';
import type { ExportRow, MediaType } from './export-rows';

export interface SnapFile {
  /** As `2024-07-07`. */
  day: string;
  /** Of a memory, in lower case. What came in a chat is in no list. */
  id: string | null;
  /** Of a file that came in a chat: `media`, `overlay` or `thumbnail`, whose ids don't tell that they belong together. */
  chatRole: string | null;
  mediaType: MediaType;
}

export interface SnapTimes {
  add(row: ExportRow): void;
  /** Finds out by some of its memories how a folder was unpacked. */
  learn(folder: string, memories: readonly string[]): void;
  /** When a file was packed, and the entry in the list that tells of the same second. */
  find(path: string): { row: ExportRow | null; packedMs: number } | null;
}

/**
 * Most programs that unpack take the packed time for one on this computer's clock; some know that it's the time of the
 * world.
 */
type Clock = 'local' | 'world';

const NAME = /^(\d{4}-\d\d-\d\d)_(?:([\da-f-]{16,})(?:-main)?|([a-z]+)~.+)\.[^.]+$/i;

export function snapFile(path: string): SnapFile | null {
  const match = NAME.exec(basename(path));
  if (!match) return null;
  const [, day, id, chatRole] = match;
  return {
    day: day!,
    id: id?.toLowerCase() ?? null,
    chatRole: chatRole?.toLowerCase() ?? null,
    mediaType: VIDEO_EXTS.has(extensionOf(path)) ? 'video' : 'image',
  };
}

/** The id of the memory that a picture lay over, by its name; null for every other file. */
export function overlaidId(path: string): string | null {
  const id = /^\d{4}-\d\d-\d\d_([\da-f-]{16,})-overlay\.[^.]+$/i.exec(basename(path))?.[1];
  return id?.toLowerCase() ?? null;
}

export function createSnapTimes(): SnapTimes {
  const bySecond = new Map<number, ExportRow[]>();
  const owners = new Map<ExportRow, string>();
  const clocks: [folder: string, clock: Clock][] = [];

  /** ZIPs keep every other second only. */
  function rowsAt(packedMs: number | null, { mediaType }: SnapFile): ExportRow[] {
    if (packedMs === null) return [];
    const rows = [packedMs, packedMs + 1000].flatMap((ms) => bySecond.get(ms) ?? []);
    return rows.filter((row) => (row.mediaType ?? mediaType) === mediaType);
  }

  return {
    add(row) {
      if (row.timeMs === null) return;
      const there = bySecond.get(row.timeMs);
      if (there) there.push(row);
      else bySecond.set(row.timeMs, [row]);
    },
    learn(folder, memories) {
      const hits = (clock: Clock) =>
        memories.filter((path) => {
          const file = snapFile(path);
          return file && rowsAt(timeOfPacking(path, file, clock), file).length > 0;
        }).length;
      clocks.push([folder + sep, hits('world') > hits('local') ? 'world' : 'local']);
    },
    find(path) {
      const file = snapFile(path);
      const clock = clocks.find(([folder]) => path.startsWith(folder))?.[1] ?? 'local';
      const packedMs = file && timeOfPacking(path, file, clock);
      if (packedMs === null) return null;
      const rows = file!.id ? rowsAt(packedMs, file!) : [];
      // Several memories may be of one second; each has an entry of its own.
      const row = rows.find((each) => (owners.get(each) ?? path) === path) ?? rows[0] ?? null;
      if (row && !owners.has(row)) owners.set(row, path);
      return { row, packedMs };
    },
  };
}

/** To the second; null when the file's time is of another day than its name: somebody has changed it since. */
function timeOfPacking(path: string, { day }: SnapFile, clock: Clock): number | null {
  const changed = statSync(path, { throwIfNoEntry: false })?.mtime;
  if (!changed) return null;
  const offset = clock === 'local' ? changed.getTimezoneOffset() * 60_000 : 0;
  const ms = Math.floor((changed.getTime() - offset) / 1000) * 1000;
  return new Date(ms).toISOString().startsWith(day) ? ms : null;
}
