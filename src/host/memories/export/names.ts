// What the names in a Snapchat export say: which memory a file is, which picture lies over which, and which part of the
// export a ZIP is.

import type { MediaType } from '../../imports/export-rows';

export interface MemoryName {
  /** `YYYY-MM-DD`, in UTC. */
  day: string;
  /** The memory's own id, in lower case: the same in every part and every run. */
  snapId: string;
  /** An overlay holds the stickers and words that were put on the main. */
  role: 'main' | 'overlay';
  /** In lower case, without the dot. */
  ext: string;
  type: MediaType;
  /** What an overlay shares with its main. */
  id: string;
}

const UUID = '[\\dA-Fa-f]{8}(?:-[\\dA-Fa-f]{4}){3}-[\\dA-Fa-f]{12}';
const MEMORY = new RegExp(`^((\\d{4}-\\d\\d-\\d\\d)_(${UUID}))(?:-(main|overlay))?\\.([\\dA-Za-z]{2,5})$`);

const TYPES = new Map<string, MediaType>([
  ...['jpg', 'jpeg', 'png', 'heic', 'webp'].map((ext) => [ext, 'image'] as const),
  ...['mp4', 'mov', 'm4v'].map((ext) => [ext, 'video'] as const),
]);

/** Null for whatever isn't a memory's own file, such as a camera's photo in the same folder. */
export function snapName(fileName: string): MemoryName | null {
  const found = MEMORY.exec(fileName);
  if (!found) return null;
  const [, id, day, uuid, suffix, written] = found as unknown as string[];
  const ext = written!.toLowerCase();
  const role = suffix === 'overlay' ? 'overlay' : 'main';
  const type = TYPES.get(ext);
  if (!type || (role === 'overlay' && ext !== 'png')) return null;
  return { day: day!, snapId: uuid!.toLowerCase(), role, ext, type, id: id! };
}

/** What is asked of an entry of a ZIP. */
export interface Listed {
  name: string;
  isDir: boolean;
  unsafe: boolean;
}

export interface MemoryPair<Entry extends Listed> {
  id: string;
  snapId: string | null;
  fileDate: string | null;
  main: Entry;
  overlay: Entry | null;
}

const IN_MEMORIES = /(?:^|\/)memories\//;
const STEM = /^(.+?)(?:-(main|overlay))?\.([\dA-Za-z]{1,5})$/;

/** The memories of one listing. An overlay whose main isn't among them may have it in another part. */
export function pairMemories<Entry extends Listed>(
  entries: readonly Entry[],
): { pairs: MemoryPair<Entry>[]; orphanOverlays: { id: string; entry: Entry }[] } {
  const mains = new Map<string, Entry>();
  const overlays = new Map<string, Entry>();
  for (const entry of entries) {
    const { name, isDir, unsafe } = entry;
    if (isDir || unsafe || isAppleDouble(name) || !IN_MEMORIES.test(name)) continue;
    const [, id, role, ext] = STEM.exec(baseName(name)) ?? [];
    if (!id) continue;
    if (role !== 'overlay') mains.set(id, mains.get(id) ?? entry);
    else if (ext!.toLowerCase() === 'png') overlays.set(id, entry);
  }
  const pairs = [...mains].map(([id, main]) => ({
    id,
    snapId: new RegExp(UUID).exec(id)?.[0].toLowerCase() ?? null,
    fileDate: /^(\d{4}-\d\d-\d\d)_/.exec(id)?.[1] ?? null,
    main,
    overlay: overlays.get(id) ?? null,
  }));
  const orphanOverlays = [...overlays].filter(([id]) => !mains.has(id)).map(([id, entry]) => ({ id, entry }));
  return { pairs, orphanOverlays };
}

/** What macOS puts beside the files of a ZIP that it packs. */
export function isAppleDouble(entryName: string): boolean {
  return entryName.startsWith('__MACOSX/') || baseName(entryName).startsWith('._');
}

/** The last component of an entry's name. */
export function baseName(entryName: string): string {
  return entryName.slice(entryName.lastIndexOf('/') + 1);
}

/** A browser that saves a part a second time puts " (1)" into its name; it is the same part. */
export function partLabel(fileName: string): string {
  return fileName.replace(/ \(\d+\)(?=\.zip$)/i, '').slice(-160);
}

/** The first part has no number in its name; it holds the list with the dates. */
export function partNumberOf(fileName: string): number | null {
  const label = partLabel(fileName);
  const number = /-(\d{1,3})\.zip$/i.exec(label)?.[1];
  if (number) return Number(number);
  return /\.zip$/i.test(label) ? 1 : null;
}
