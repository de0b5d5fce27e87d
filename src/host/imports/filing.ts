// The way of a photo or video from an import to its place in the archive. It gets its name when all of its bytes are there,
// and is noted in the moment before, so that an import that is cut off loses nothing and brings nothing twice.

import { randomUUID } from 'node:crypto';
import { accessSync, constants, existsSync, renameSync } from 'node:fs';
import { copyFile, link, mkdir, rm } from 'node:fs/promises';
import { basename, dirname, extname, join } from 'node:path';
import { setImmediate as breathe } from 'node:timers/promises';
import type { FilledCaption, FilledDate, ImportedItem } from '../../shared/bridge/import-data';
import type { Archive } from '../archive/archive';
import { _importBaseName, freePath, isInside, overlayStem, writePieces } from '../archive/places';
import { takenMeta, type ListedMedia, type Taken } from '../archive/taken-date';
import { flushFile } from '../core/copying';
import type { Host } from '../core/host';
import type { ReadOverlay } from './captions';
import type { ExportIndex } from './export-index';
import { createDigest } from './digest';
import type { FoundMedia } from './find-media';
import { flushAll } from './flushing';
import type { ImportEntry, ImportIndex, ImportIndexFile } from './import-index';
import type { Origins } from './origins';
import { readTimeline, type Timeline } from './timeline';

export type FilingArchive = Pick<Archive, 'makeFolder' | '_heicToJpeg' | '_makeVideoPoster' | 'copyIn'>;

export interface FilingOptions extends Pick<Host, 'dataDir' | 'now'> {
  archive: FilingArchive;
  note: ImportIndexFile['note'];
  readOverlay: ReadOverlay;
  index: ImportIndex;
  lists: Pick<ExportIndex, 'lookup'>;
  origins: Pick<Origins, 'of' | 'placesOf'>;
  /** By the path of a photo, the picture that lay over it. */
  overlays: Readonly<Record<string, string>>;
  /** The folders of the archive for this import, a year's below them. */
  folders: readonly string[];
}

/** A file that was read, and copied when it's new. */
export interface Staged {
  media: FoundMedia;
  /** Null when the file can't be read. */
  hash: string | null;
  /** The whole copy, which waits for its name. */
  twin: string | null;
  /** The extension that the copy gets. */
  ext: string;
  error?: unknown;
}

export interface Filing {
  readonly items: ImportedItem[];
  readonly captionFilled: FilledCaption[];
  readonly dateFilled: FilledDate[];
  readonly counts: Record<'added' | 'skipped' | 'deleted' | 'captionsRead' | 'captionsUnread', number>;
  /** Photos of this import, and of earlier parts of its exports, that nothing gives a date but their files' age. */
  readonly undated: ReadonlySet<ImportEntry>;
  /** Files of earlier imports that this one holds too. */
  readonly earlier: ReadonlySet<ImportEntry>;
  /** May run for several files at once. Never fails. */
  readonly stage: (media: FoundMedia) => Promise<Staged>;
  /** One after the other. Throws when the file couldn't be copied. */
  file(staged: Staged): Promise<void>;
  /** Looks up anew what came in with earlier parts of the same exports. */
  askAgain(): Promise<void>;
  readonly discard: (staged: Staged) => Promise<void>;
  /** Settles once the disk has all files. Answers the code of its failure when it lost some, else nothing. */
  finish(): Promise<string>;
  readonly timeline: () => Promise<Timeline | null>;
}

/** How many photos are looked up before the app has a turn. */
const AT_ONCE = 100;

export function createFiling(options: FilingOptions): Filing {
  const { dataDir, now, archive, note, readOverlay, index, lists, origins, overlays, folders } = options;
  const items: ImportedItem[] = [];
  const captionFilled: FilledCaption[] = [];
  const dateFilled: FilledDate[] = [];
  const counts = { added: 0, skipped: 0, deleted: 0, captionsRead: 0, captionsUnread: 0 };
  const earlier = new Set<ImportEntry>();
  const undated = new Set<ImportEntry>();
  const digest = createDigest();
  /** What this import itself has added. */
  const own = new Map<ImportEntry, ImportedItem>();
  /** Where earlier imports put theirs. In the place of one that was deleted, another would get its day and its words. */
  const given = new Set([...index.values()].map((entry) => entry?.dest));
  /** Where copies wait for their names. */
  let waitingRoom = '';
  /** What was unpacked needn't be copied where it lies on the archive's disk. */
  let canLink = true;
  let saved: Promise<Timeline | null> | null = null;
  const timeline = () => (saved ??= readTimeline(dataDir));

  async function stage(media: FoundMedia): Promise<Staged> {
    const { full, ext, size, isUnpacked } = media;
    // A download that broke off before it began would be a moment without a picture.
    if (size === 0)
      return { media, hash: null, twin: null, ext, error: new Error('There is nothing in it.') };
    const hash = await digest(media);
    const staged: Staged = { media, hash, twin: null, ext };
    if (hash !== null && index.has(hash) && !(await isMissed(index.get(hash)))) return staged;
    try {
      waitingRoom ||= archive.makeFolder(...folders);
      staged.twin = join(waitingRoom, `${randomUUID()}.tmp-${process.pid}`);
      const jpeg = await archive._heicToJpeg(full);
      if (jpeg) {
        staged.ext = '.jpg';
        await writePieces(staged.twin, [jpeg]);
      } else if (!isUnpacked || !(await lend(full, staged.twin))) {
        await copyFile(full, staged.twin, constants.COPYFILE_FICLONE);
      }
    } catch (error) {
      await discard(staged);
      return { ...staged, twin: null, error };
    }
    return staged;
  }

  /** Whether a moment shows a file of an earlier import that the disk has lost, or that somebody tidied away. */
  async function isMissed(entry: ImportEntry | null | undefined): Promise<boolean> {
    if (!entry?.dest || !isInside(dataDir, entry.dest) || existsSync(entry.dest)) return false;
    return !!(await timeline())?.momentOf(entry.dest);
  }

  async function lend(source: string, twin: string): Promise<boolean> {
    canLink &&= await link(source, twin).then(
      () => true,
      () => false,
    );
    return canLink;
  }

  async function discard({ twin }: Staged): Promise<void> {
    if (twin) await rm(twin, { force: true }).catch(() => undefined);
  }

  /** What is known today of a photo's day and words, whichever part tells it. `places`: where it lies in its export. */
  const known = (photo: string, places: readonly string[] = [photo]): Taken =>
    takenMeta(photo, { manifest: () => listed(places), now });

  function listed(places: readonly string[]): ListedMedia | null {
    const answers = places.flatMap((place) => lists.lookup(place) ?? []);
    const takenMs = answers.map((answer) => answer.takenMs).find((ms) => ms !== null) ?? null;
    const caption = answers.map((answer) => answer.caption).find(Boolean) ?? '';
    return answers.length ? { ...answers[0], takenMs, caption } : null;
  }

  async function file(staged: Staged): Promise<void> {
    const { media, hash, twin } = staged;
    const entry = hash === null ? undefined : index.get(hash);
    if (entry !== undefined && !staged.error) {
      if (twin && (await isMissed(entry))) await bringBack(twin, entry!.dest);
      else await discard(staged);
      return addAgain(media, entry);
    }
    if (!twin) throw staged.error;
    const taken = known(media.full);
    try {
      // With its drive the record beside it would have gone, and with that the date.
      accessSync(media.full);
      const folder = archive.makeFolder(...folders, String(new Date(taken.takenMs).getFullYear()));
      const origName = basename(media.full);
      const dest = freePlace(folder, _importBaseName(media.full), staged.ext, overlays[media.full], given);
      const fresh = {
        dest,
        origName,
        caption: taken.caption || null,
        eventId: randomUUID(),
        ...guessIn(taken),
        ...origins.of(media.full),
      };
      if (hash !== null) note(hash, fresh);
      renameSync(twin, dest);
      if (hash !== null) index.set(hash, fresh);
      await add(media, taken, fresh);
    } catch (error) {
      await discard(staged);
      throw error;
    }
  }

  async function bringBack(twin: string, dest: string): Promise<void> {
    await mkdir(dirname(dest), { recursive: true });
    renameSync(twin, dest);
    await flushFile(dest);
  }

  /** A file that the archive has. One that no moment shows, because its import was cut off, gets its moment now. */
  async function addAgain(media: FoundMedia, entry: ImportEntry | null): Promise<void> {
    // The export's list tells of it, and mustn't be said to name a file that isn't there.
    lists.lookup(media.full);
    const isKept = entry?.dest && isInside(dataDir, entry.dest) && existsSync(entry.dest);
    const before = isKept && !own.has(entry) ? await timeline() : null;
    if (isKept && before && !earlier.has(entry) && !before.knows(entry)) {
      entry.eventId ??= randomUUID();
      return add(media, known(media.full), entry as ImportEntry & { eventId: string });
    }
    counts.skipped++;
    // Whoever reads that it's here may delete it elsewhere.
    if (entry?.dest && !isKept && (await timeline())) counts.deleted++;
    if (!isKept) return;
    if (!own.has(entry)) earlier.add(entry);
    const overlay = overlays[media.full];
    if (overlay) await keepOverlay(overlay, entry.dest);
    Object.assign(entry, origins.of(media.full, entry));
    const { day, words } = lacks(entry, before);
    if (!day && !words) return;
    const taken = known(media.full, [media.full, ...origins.placesOf(entry)]);
    if (day) fillDate(taken, entry);
    if (words) await fillCaption(taken, entry, overlay);
  }

  function lacks(entry: ImportEntry, before: Timeline | null): { day: boolean; words: boolean } {
    return {
      day: before ? before.lacksDay(entry) : entry.guessedMs !== undefined,
      words: before ? before.lacksWords(entry) : !entry.caption,
    };
  }

  async function askAgain(): Promise<void> {
    let seen = 0;
    for (const entry of index.values()) {
      if (++seen % AT_ONCE === 0) await breathe();
      if (!entry || own.has(entry) || earlier.has(entry)) continue;
      const places = origins.placesOf(entry);
      if (!places.length) continue;
      // Looked up for each: what a parent has deleted or written about since isn't missing from the export.
      const told = listed(places);
      const { day, words } = lacks(entry, await timeline());
      // Most have no words anywhere, and their files needn't be read again for that.
      if (!day && !(words && told?.caption)) continue;
      const taken = known(entry.dest, places);
      if (day) fillDate(taken, entry);
      if (words) await fillCaption(taken, entry);
    }
  }

  async function add(
    media: FoundMedia,
    taken: Taken,
    entry: ImportEntry & { eventId: string },
  ): Promise<void> {
    const { dest: path, eventId, origName } = entry;
    const source = overlays[media.full];
    const overlay = source ? await keepOverlay(source, path) : null;
    const { caption, captionFrom } = await wordsOf(taken, entry, source);
    entry.caption = caption || null;
    Object.assign(entry, guessIn(taken));
    if (taken.from === 'stat') undated.add(entry);
    const item: ImportedItem = {
      eventId,
      path,
      name: basename(path),
      takenAt: taken.takenMs,
      kind: media.isVideo ? 'video' : 'photo',
      poster: media.isVideo ? await archive._makeVideoPoster(path) : null,
      caption,
      captionFrom,
      origName,
      datePrecision: taken.precision,
      dateFrom: taken.from,
      overlay,
    };
    items.push(item);
    own.set(entry, item);
    counts.added++;
  }

  /** What the entry remembers stays: should the page not come to save the date, the next import answers it again. */
  function fillDate(taken: Taken, entry: ImportEntry): void {
    const { dest: path, guessedMs: guess } = entry;
    if (taken.from === 'stat') undated.add(entry);
    if (guess === undefined || !isTold(taken)) return;
    undated.delete(entry);
    const { takenMs: takenAt, precision: datePrecision, from: dateFrom } = taken;
    const item = own.get(entry);
    if (item) Object.assign(item, { takenAt, datePrecision, dateFrom });
    else dateFilled.push({ path, takenAt, guess });
  }

  async function fillCaption(taken: Taken, entry: ImportEntry, overlay?: string): Promise<void> {
    const { caption, captionFrom } = await wordsOf(taken, entry, overlay);
    if (!captionFrom) return;
    entry.caption = caption;
    const item = own.get(entry);
    if (item) Object.assign(item, { caption, captionFrom });
    else captionFilled.push({ path: entry.dest, caption, captionFrom });
  }

  async function wordsOf(
    { caption, captionFrom }: Taken,
    entry: ImportEntry,
    overlay: string | undefined,
  ): Promise<Pick<ImportedItem, 'caption' | 'captionFrom'>> {
    // An earlier import may have read what this computer can't read today.
    if (!caption && entry.caption) return { caption: entry.caption, captionFrom: 'ocr' };
    if (caption || !overlay || entry.wordless) return { caption, captionFrom: caption ? captionFrom : null };
    const words = await readOverlay(overlay);
    if (!words.ok) counts.captionsUnread++;
    if (words.caption) counts.captionsRead++;
    if (words.wordless) entry.wordless = true;
    return { caption: words.caption, captionFrom: words.caption ? 'ocr' : null };
  }

  /** Copies an overlay beside its photo, unless an earlier import did. */
  async function keepOverlay(source: string, photo: string): Promise<string | null> {
    const path = overlayPlace(photo, source);
    if (existsSync(path)) return path;
    return archive.copyIn(source, () => path).catch(() => null);
  }

  /** What the disk lost is no part of the import, and comes with the next one. */
  async function finish(): Promise<string> {
    const lost = await flushAll(items.map(({ path }) => path));
    for (const [hash, entry] of lost.size ? index : []) if (entry && lost.has(entry.dest)) index.delete(hash);
    for (let at = items.length - 1; lost.size && at >= 0; at--)
      if (lost.has(items[at]!.path)) items.splice(at, 1);
    counts.added = items.length;
    return [...lost.values()][0] ?? '';
  }

  return {
    items,
    captionFilled,
    dateFilled,
    counts,
    earlier,
    undated,
    stage,
    file,
    askAgain,
    discard,
    finish,
    timeline,
  };
}

function guessIn(taken: Taken): Pick<ImportEntry, 'guessedMs'> {
  return isTold(taken) ? {} : { guessedMs: taken.takenMs };
}

/** Whether the camera or the service said when it was taken. A file's name and age are no more than hints. */
function isTold({ from }: Taken): boolean {
  return from === 'embedded' || from === 'sidecar' || from === 'manifest';
}

function overlayPlace(photo: string, overlay: string): string {
  return join(dirname(photo), overlayStem(photo) + extname(overlay).toLowerCase());
}

/** A name that no photo has or was `given`, and under which no overlay stands where one belongs to this photo. */
function freePlace(
  folder: string,
  stem: string,
  ext: string,
  overlay: string | undefined,
  given: ReadonlySet<string | undefined>,
): string {
  const isTaken = (place: string) =>
    given.has(place) || (overlay && existsSync(overlayPlace(place, overlay)));
  let path = freePath(folder, stem, ext);
  for (let more = 1; isTaken(path); more++) path = freePath(folder, `${stem}_${more}`, ext);
  return path;
}
