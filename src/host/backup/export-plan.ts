// What each photo and video is called in the part of a backup that people read: by the day on which it was taken, with the
// family's own words. Pure: whoever walks the disk hands the rows and the records in.

import { groupBy } from '../../shared/date-engine/layout';
import { pathIn } from '../../shared/document/files';
import { safeStem } from '../core/win-names';

export interface PlanInput {
  files?: readonly PlanFile[];
  /** The family's records as they stand on disk: nothing of their shape is taken for granted. */
  events?: unknown;
  folders?: unknown;
  people?: unknown;
  archiveIndex?: unknown;
  letters?: unknown;
  /** The shutter time that a file itself holds; asked only where no record tells it. */
  embeddedDate?: (rel: string) => number | null | undefined;
  /** A digest of the content; asked only where two files may be the same photo. */
  hashOf?: (rel: string) => string | null | undefined;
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

export interface PlanNote {
  ts: number;
  title: string;
  text: string;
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

type Kind = 'photo' | 'drawing' | 'video' | 'poster';
type Fields = Record<string, unknown>;

/** What the records tell of one file. */
interface Told {
  takenMs: number;
  caption: string;
  person: string;
  folder: string;
  kind: Kind;
}

interface Candidate {
  rel: string;
  size: number;
  takenMs: number;
  told: Told | undefined;
  isDated: boolean;
}

export const MONTHS = [
  'January',
  'February',
  'March',
  'April',
  'May',
  'June',
  'July',
  'August',
  'September',
  'October',
  'November',
  'December',
] as const;
export const MEDIA_EXT =
  /\.(?:jpe?g|jfif|png|gif|webp|avif|hei[cf]|tiff?|dng|bmp|mp4|mov|m4v|webm|avi|mkv)$/i;
/** The app's own files, and what macOS writes beside each file on some drives. */
export const HUMAN_TREE_SKIP =
  /(?:^|\/)(?:(?:\.pending|logs)\/|\._|(?:_secrets\.enc|_machine\.key)$)|[._]poster\.jpg$/i;
/** Beyond it no calendar goes. */
const LAST_MS = 8.64e15;

/** What the plan must know of some files before it goes on: their own shutter time, or a digest of their content. */
export interface Question {
  ask: 'date' | 'digest';
  rels: readonly string[];
}

/** By path; a file without an answer is left out. */
export type Answers = ReadonlyMap<string, unknown>;

export function buildPlan(input: PlanInput): Plan {
  const steps = planSteps(input);
  const answer = ({ ask, rels }: Question): Answers => {
    if (ask === 'date') return new Map(rels.map((rel) => [rel, input.embeddedDate?.(rel)]));
    const { hashOf } = input;
    return new Map(hashOf && rels.map((rel) => [rel, digestOf(rel, hashOf)]));
  };
  for (let step = steps.next(new Map()); ; step = steps.next(answer(step.value)))
    if (step.done) return step.value;
}

/** The same for who needs time to answer: gigabytes may have to be read. */
export function* planSteps(input: PlanInput): Generator<Question, Plan, Answers> {
  const { compare } = new Intl.Collator();
  const { told, notes } = readRecords(input);
  const rows = (input.files ?? [])
    .map((row) => ({ ...row, rel: row.rel.replaceAll('\\', '/') }))
    .sort((a, b) => compare(a.rel, b.rel));
  const media = rows.filter(({ rel }) => rel && MEDIA_EXT.test(rel) && !HUMAN_TREE_SKIP.test(rel));
  const undated = media.filter(({ rel }) => !told.get(rel)?.takenMs).map(({ rel }) => rel);
  const dates = undated.length ? yield { ask: 'date', rels: undated } : new Map<string, unknown>();
  const candidates = media.flatMap(({ rel, size, mtimeMs }): Candidate | [] => {
    const known = told.get(rel)?.takenMs || msOf(dates.get(rel));
    const takenMs = known || mtimeMs;
    return takenMs ? { rel, size, takenMs, told: told.get(rel), isDated: !!known } : [];
  });

  const alike = sameSize(candidates);
  const rels = alike.flat().map(({ rel }) => rel);
  const dupOf = findDuplicates(alike, rels.length ? yield { ask: 'digest', rels } : new Map());
  const staying = candidates.filter((each) => !dupOf.has(each));
  const entries = nameAll(staying).sort((a, b) => a.takenMs - b.takenMs || compare(a.name, b.name));
  const seen = new Set(rows.map(({ rel }) => rel));
  const missing = [...told]
    .filter(([rel, { kind }]) => kind !== 'poster' && !seen.has(rel))
    .map(([rel, { takenMs, caption }]) => ({ rel, takenMs, caption }));
  return {
    entries,
    notes: notes.sort((a, b) => a.ts - b.ts),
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

/** A time in any of the forms that the records hold, in milliseconds; 0 when there is none. */
export function msOf(value: unknown): number {
  const time =
    typeof value === 'number'
      ? value
      : typeof value !== 'string'
        ? 0
        : /^-?\d+$/.test(value)
          ? Number(value)
          : /^(?:\d{4}|[+-]\d{6})-\d\d/.test(value)
            ? Date.parse(value)
            : 0;
  return Math.abs(time) <= LAST_MS ? time : 0;
}

export interface Stamp {
  y: number;
  /** From 0. */
  m: number;
  day: string;
  date: string;
  time: string;
  secs: string;
  monthName: string;
}

/** An instant in the time of this computer. */
export function stampParts(ms: number): Stamp {
  const at = new Date(ms);
  const two = (part: number) => String(part).padStart(2, '0');
  const [y, m, day] = [at.getFullYear(), at.getMonth(), two(at.getDate())];
  return {
    y,
    m,
    day,
    date: `${y}-${two(m + 1)}-${day}`,
    time: two(at.getHours()) + two(at.getMinutes()),
    secs: two(at.getSeconds()),
    monthName: MONTHS[m]!,
  };
}

/** A caption as part of a file's name. */
export function sanitize(text: string, max = 48): string {
  let name = text
    // oxlint-disable-next-line no-control-regex
    .replace(/[\u0000-\u001f\u007f]/g, ' ')
    .replace(/[\\/:*?"<>|]/g, '-')
    .replace(/\s+/g, ' ')
    .trim()
    .replace(/^\.+/, '');
  if (name.length > max) {
    // Never through the middle of a sign.
    const start = name.slice(0, max).replace(/[\ud800-\udbff]$/, '');
    const space = start.lastIndexOf(' ');
    name = `${(space > max * 0.6 ? start.slice(0, space) : start).trim()}…`;
  }
  return safeStem(name.replace(/[.\s]+$/, ''));
}

/** "2019-06-14 0855 — First swim.jpg" */
export function humanName(takenMs: number, text: string, ext: string, secs = false): string {
  return nameOf(stampParts(takenMs), sanitize(text), ext, secs);
}

/** "2019/2019-06 June": file managers sort it by time. */
export function datedDir(ms: number): string {
  return dirOf(stampParts(ms));
}

export function mediaOf(moment: Fields): { field: unknown; kind: Kind }[] {
  const { photo, video, poster, type } = moment;
  const media: { field: unknown; kind: Kind }[] = [
    { field: photo, kind: type === 'drawing' ? 'drawing' : 'photo' },
    { field: video, kind: 'video' },
    { field: poster, kind: 'poster' },
  ];
  return media.filter(({ field }) => field);
}

/**
 * A stored path as one below the data folder. Records restored from another computer still name its folders: only what
 * follows the data folder counts.
 */
export function relKey(path: string): string {
  return path.replaceAll('\\', '/').split('kinhaven-data/').at(-1)!.replace(/^\/+/, '');
}

export function extOf(path: string): string {
  return /\.[A-Za-z0-9]+$/.exec(path)?.[0] ?? '';
}

function readRecords(input: PlanInput): { told: Map<string, Told>; notes: PlanNote[] } {
  const folders = byId(input.folders, ({ icon, name }) => `${text(icon)} ${text(name) || 'Folder'}`.trim());
  const people = byId(input.people, ({ name }) => text(name));
  const told = new Map<string, Told>();
  const notes: PlanNote[] = [];

  for (const moment of records(input.events)) {
    const takenMs = msOf(moment['ts']);
    const caption = text(moment['text']);
    const person = people.get(moment['kidId']) ?? '';
    const folder = folders.get(moment['folderId']) ?? '';
    const media = mediaOf(moment);
    const title = text(moment['title']);
    if (!media.length && (caption || title))
      notes.push({ ts: takenMs, title, text: caption, person, folder });
    for (const { field, kind } of media) {
      const key = relKey(pathIn(field) || String(field));
      const first = told.get(key);
      if (!first) told.set(key, { takenMs, caption, person, folder, kind });
      else {
        // The same photo once on the timeline and once in a folder: together they know more.
        first.takenMs ||= takenMs;
        first.caption ||= caption;
        first.person ||= person;
        first.folder ||= folder;
      }
    }
  }

  const letters = (input.letters ?? {}) as Fields;
  const letterFolders = byId(letters['folders'], ({ name }) => text(name));
  for (const { photo, createdAt, subject, from, kind, kidId, folderId } of records(letters['items'])) {
    const key = relKey(pathIn(photo));
    if (!key || told.has(key)) continue;
    const what = kind === 'card' ? 'Card' : 'Letter';
    const within = letterFolders.get(folderId);
    told.set(key, {
      takenMs: msOf(createdAt),
      caption: text(subject) || (text(from) ? `${what} from ${text(from)}` : what),
      person: people.get(kidId) ?? '',
      folder: `Letters & cards${within ? ` · ${within}` : ''}`,
      kind: 'photo',
    });
  }

  for (const { dest, ts } of records(input.archiveIndex)) {
    if (typeof dest !== 'string' || !dest || !ts || told.has(relKey(dest))) continue;
    told.set(relKey(dest), { takenMs: msOf(ts), caption: '', person: '', folder: '', kind: 'photo' });
  }
  return { told, notes };
}

/** The groups in which there may be a copy that nobody has described. */
function sameSize(candidates: readonly Candidate[]): Candidate[][] {
  const sized = candidates.filter(({ size }) => size > 0 && Number.isFinite(size));
  return [...groupBy(sized, ({ size }) => size).values()].filter(
    (alike) => alike.length > 1 && alike.some(({ told }) => !told),
  );
}

/** Those copies, each with the one that stands for it. What a record names always stays. */
function findDuplicates(groups: readonly Candidate[][], digests: Answers): Map<Candidate, string> {
  const dupOf = new Map<Candidate, string>();
  for (const alike of groups)
    for (const [digest, same] of groupBy(alike, ({ rel }) => digests.get(rel))) {
      if (!digest || same.length < 2) continue;
      const earliest = same.reduce((first, each) => (each.takenMs < first.takenMs ? each : first));
      const stays = same.find(({ told }) => told) ?? earliest;
      for (const each of same) if (!each.told && each !== stays) dupOf.set(each, stays.rel);
    }
  return dupOf;
}

function digestOf(rel: string, hashOf: NonNullable<PlanInput['hashOf']>): string {
  try {
    return hashOf(rel) ?? '';
  } catch {
    return '';
  }
}

function nameAll(candidates: readonly Candidate[]): PlanEntry[] {
  const taken = new Set<string>();
  return candidates.map(({ rel, takenMs, told }) => {
    const { caption = '', person = '', folder = '' } = told ?? {};
    // Once for each file: asking the system for a local time costs more than all the rest.
    const at = stampParts(takenMs);
    const [dir, words, ext] = [dirOf(at), sanitize(caption), extOf(rel)];
    const take = (name: string) => {
      const key = `${dir}/${name}`.toLowerCase();
      return !taken.has(key) && !!taken.add(key);
    };
    let name = nameOf(at, words, ext, false);
    if (!take(name)) {
      name = nameOf(at, words, ext, true);
      for (let more = 2; !take(name); more++) name = nameOf(at, words, ext, true, ` (${more})`);
    }
    return { rel, dated: `${dir}/${name}`, name, takenMs, caption, person, folder };
  });
}

function nameOf(at: Stamp, words: string, ext: string, secs: boolean, more = ''): string {
  const extension = ext && `.${ext.replace(/^\./, '').toLowerCase()}`;
  return `${at.date} ${at.time}${secs ? at.secs : ''}${words && ` — ${words}`}${more}${extension}`;
}

function dirOf({ y, date, monthName }: Stamp): string {
  return `${y}/${date.slice(0, -3)} ${monthName}`;
}

function records(value: unknown): Fields[] {
  return Object.values((value ?? {}) as Fields).filter(
    (each): each is Fields => typeof each === 'object' && each !== null,
  );
}

/** What is told of each record that has an id. One without belongs to nothing. */
function byId(value: unknown, tell: (record: Fields) => string): Map<unknown, string> {
  return new Map(
    records(value)
      .filter(({ id }) => id)
      .map((record) => [record['id'], tell(record)]),
  );
}

function text(value: unknown): string {
  return typeof value === 'string' ? value : '';
}
