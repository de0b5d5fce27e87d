// Where each photo and video stands in the part of a backup that people read, and which of them it leaves out. Pure: whoever
// walks the disk hands the rows and the records in.

import { groupBy } from '../../shared/date-engine/layout';
import { editOwner, mediaBaseId } from '../../shared/media-objects';
import { CARRIED } from '../archive/carried';
import { batches } from '../core/copying';
import { datedDir, extOf, humanName, sanitize, stampParts } from './readable-names';
import { MEDIA_EXT, msOf, readRecords, type PlanNote, type Records, type Told } from './records';

export interface PlanInput extends Records {
  files?: readonly PlanFile[];
  /** Files that are left of deleted moments. They lie in the copy of the data folder only, unless a record names one. */
  leftovers?: ReadonlySet<string>;
  /** The shutter time that a file itself holds; asked only where no record tells it. */
  embeddedDate?: (rel: string) => unknown;
  /** A digest of the content; asked only where two files may be the same photo. */
  hashOf?: (rel: string) => Promise<string>;
}

export interface PlanFile {
  /** Below the data folder, with "/" between the names. */
  rel: string;
  size: number;
  mtimeMs: number;
}

export interface PlanEntry {
  rel: string;
  /** Its place in the readable tree. */
  dated: string;
  name: string;
  takenMs: number;
  caption: string;
  person: string;
  folder: string;
}

export interface Duplicate {
  rel: string;
  takenMs: number;
  dupOf: string;
}

export interface PlanStats {
  media: number;
  withCaption: number;
  /** Dated by the day on which the file arrived. */
  undated: number;
  duplicates: number;
  missing: number;
  notes: number;
  years: number;
}

export interface Plan {
  entries: PlanEntry[];
  notes: PlanNote[];
  missing: { rel: string; takenMs: number; caption: string }[];
  dropped: Duplicate[];
  stats: PlanStats;
}

interface Candidate {
  rel: string;
  size: number;
  takenMs: number;
  told: Told | undefined;
  isDated: boolean;
}

/** The app's own files, with the cards that a parent has drawn to share, and what macOS writes beside each file on some drives. */
const HUMAN_TREE_SKIP =
  /^shares\/|(?:^|\/)(?:(?:\.pending|logs)\/|\._|(?:_secrets\.enc|_machine\.key)$)|[._]poster\.jpg$/i;

/** Soups and faces are no photos of the timeline, nor are the transparent pictures that lay over imported ones. */
function isOfRecord(rel: string): boolean {
  return rel.startsWith(`${CARRIED}/`) || /^archive\/imports\/.+-overlay\.\w+$/.test(rel);
}

export async function buildPlan(input: PlanInput): Promise<Plan> {
  const { compare } = new Intl.Collator();
  const { told, notes: written } = readRecords(input);
  const rows = (input.files ?? []).toSorted((a, b) => compare(a.rel, b.rel));
  const here = new Set(rows.map(({ rel }) => rel));
  const notes = written
    .map((note) => (here.has(note.document ?? '') ? note : { ...note, document: undefined }))
    .filter(({ title, text, document }) => title || text || document);
  const media = rows.filter(({ rel }) => rel && MEDIA_EXT.test(rel) && !HUMAN_TREE_SKIP.test(rel));
  const ids = media.flatMap(({ rel }) => told.get(rel)?.id || []);
  const shown = new Set([...ids, ...ids.map(editOwner)]);

  const candidates: Candidate[] = [];
  for (const { rel, size, mtimeMs } of media) {
    const words = told.get(rel);
    if (!words && (input.leftovers?.has(rel) || shown.has(replacedIn(rel)) || isOfRecord(rel))) continue;
    const known = words?.takenMs || msOf(await input.embeddedDate?.(rel));
    const takenMs = known || mtimeMs;
    if (takenMs) candidates.push({ rel, size, takenMs, told: words, isDated: !!known });
  }

  const dupOf = await findDuplicates(candidates, input.hashOf);
  const staying = candidates.filter((each) => !dupOf.has(each));
  const entries = nameAll(staying).sort((a, b) => a.takenMs - b.takenMs || compare(a.name, b.name));
  const seen = new Set(rows.map(({ rel }) => rel));
  const missing = [...told]
    .filter(([rel, { kind }]) => kind !== 'poster' && !seen.has(rel))
    .map(([rel, { takenMs, caption }]) => ({ rel, takenMs, caption }));
  return {
    entries,
    notes,
    missing,
    dropped: [...dupOf].map(([{ rel, takenMs }, of]) => ({ rel, takenMs, dupOf: of })),
    stats: {
      media: entries.length,
      withCaption: entries.filter(({ caption }) => caption).length,
      undated: staying.filter(({ isDated }) => !isDated).length,
      duplicates: dupOf.size,
      missing: missing.length,
      notes: notes.length,
      years: new Set(entries.map(({ dated }) => dated.split('/', 1)[0])).size,
    },
  };
}

/**
 * Of a moment's earlier edit, or of the small preview that came before its photo, what the file's name tells of the moment:
 * its id or the beginning of it. Blank for any other file.
 */
function replacedIn(rel: string): string {
  const [, edited, key = ''] = /(?:^|\/)(?:edited-(.+)-\d{13}|phone-(.+?))(?:-\d+)?\.\w+$/.exec(rel) ?? [];
  const id = mediaBaseId(key);
  return edited ?? (id === key ? '' : id);
}

/** Copies that nobody has described, each with the file that stands for it. What a record names always stays. */
async function findDuplicates(
  candidates: readonly Candidate[],
  hashOf: PlanInput['hashOf'],
): Promise<Map<Candidate, string>> {
  const dupOf = new Map<Candidate, string>();
  if (!hashOf) return dupOf;
  const sized = candidates.filter(({ size }) => size > 0 && Number.isFinite(size));
  const alike = [...groupBy(sized, ({ size }) => size).values()]
    .filter((group) => group.length > 1 && group.some(({ told }) => !told))
    .flat();
  const digests = new Map<Candidate, string>();
  for (const batch of batches(alike))
    await Promise.all(batch.map(async (each) => digests.set(each, await hashOf(each.rel).catch(() => ''))));
  for (const [digest, same] of groupBy(alike, (each) => digests.get(each))) {
    if (!digest) continue;
    const earliest = same.reduce((first, each) => (each.takenMs < first.takenMs ? each : first));
    const stays = same.find(({ told }) => told) ?? earliest;
    for (const each of same) if (!each.told && each !== stays) dupOf.set(each, stays.rel);
  }
  return dupOf;
}

function nameAll(candidates: readonly Candidate[]): PlanEntry[] {
  const taken = new Set<string>();
  return candidates.map(({ rel, takenMs, told }) => {
    const { caption = '', person = '', folder = '' } = told ?? {};
    const at = stampParts(takenMs);
    const [dir, words, ext] = [datedDir(at), sanitize(caption), extOf(rel)];
    const take = (name: string) => {
      const key = `${dir}/${name}`.toLowerCase();
      return !taken.has(key) && !!taken.add(key);
    };
    let name = humanName(at, words, ext);
    if (!take(name)) {
      name = humanName(at, words, ext, { secs: true });
      for (let n = 2; !take(name); n++) name = humanName(at, words, ext, { secs: true, more: ` (${n})` });
    }
    return { rel, dated: `${dir}/${name}`, name, takenMs, caption, person, folder };
  });
}
