// What the family's records tell of the files in the archive, and the words that came without any. The records are read as they
// stand on disk: nothing of their shape is taken for granted.

import type { Moment } from '../../shared/document';
import { pathIn } from '../../shared/document/files';
import { healthFacts } from '../../shared/health-facts';
import { asId, asText, isRecord, type Fields } from '../../shared/ops-reducer/foreign';
import { wellFormed } from '../../shared/well-formed';
import { relKey } from '../core/rel-key';
import { stampParts } from './readable-names';

export interface Records {
  events?: unknown;
  folders?: unknown;
  people?: unknown;
  /** The names of the two parents, by their roles. */
  parents?: unknown;
  archiveIndex?: unknown;
  letters?: unknown;
}

type Kind = 'photo' | 'drawing' | 'video' | 'poster';

/** What is told of one file. */
export interface Told {
  /** Of the record that names it; blank for a row of the library. */
  id: string;
  takenMs: number;
  caption: string;
  person: string;
  folder: string;
  kind: Kind;
}

export interface PlanNote {
  ts: number;
  title: string;
  text: string;
  person: string;
  folder: string;
  /** The document that it is about, by its path below the data folder. */
  document?: string;
}

/** Photos and videos; what a record names beside them is a document. */
export const MEDIA_EXT =
  /\.(?:jpe?g|jfif|png|gif|webp|avif|hei[cf]|tiff?|dng|bmp|mp4|mov|m4v|webm|avi|mkv)$/i;

/** Beyond it no calendar goes. */
const LAST_MS = 8.64e15;

/** By the files' paths below the data folder. */
export function readRecords(input: Records): { told: Map<string, Told>; notes: PlanNote[] } {
  const folders = byId(input.folders, ({ icon, name }) =>
    `${asText(icon)} ${asText(name) || 'Folder'}`.trim(),
  );
  const people = byId(input.people, ({ name }) => asText(name));
  for (const [role, name] of Object.entries(input.parents ?? {})) people.set(`adult:${role}`, asText(name));
  const told = new Map<string, Told>();
  const notes: PlanNote[] = [];
  const add = (path: string, words: Told) => path && !told.has(relKey(path)) && told.set(relKey(path), words);

  const moments = records(input.events).map((moment) => {
    const [title, written, facts] = [asText(moment['title']), asText(moment['text']), factsOf(moment)];
    const words = {
      id: asId(moment['id']),
      takenMs: msOf(moment['ts']),
      caption: lines(written || title, facts),
      person: people.get(moment['kidId']) ?? '',
      folder: folders.get(moment['folderId']) ?? '',
    };
    return { moment, title, text: lines(written, facts), words };
  });
  for (const { moment, title, text, words } of moments) {
    const media = mediaOf(moment);
    const { takenMs: ts, caption, person, folder } = words;
    const document = documentOf(moment);
    if (document || (!media.length && caption))
      notes.push({ ts, title, text, person, folder, ...(document && { document }) });
    for (const { field, kind } of media) {
      const key = relKey(pathIn(field) || String(field));
      const first = told.get(key);
      if (!first) told.set(key, { ...words, kind });
      else {
        // The same photo once on the timeline and once in a folder: together they know more.
        first.takenMs ||= ts;
        first.caption ||= caption;
        first.person ||= person;
        first.folder ||= folder;
      }
    }
  }
  // Of an edited photo the family has the untouched one too.
  for (const { moment, words } of moments)
    add(pathIn(moment['origPhoto']), {
      ...words,
      caption: `${words.caption} (original)`.trim(),
      kind: 'photo',
    });

  const letters = isRecord(input.letters) ? input.letters : {};
  const letterFolders = byId(letters['folders'], ({ name }) => asText(name));
  // The words of one that was filed from the timeline stand there too.
  const filed = new Set(moments.map(({ moment, text }) => text && moment['lcItemId']));
  for (const letter of records(letters['items'])) {
    const { id, photo, createdAt, subject, from, kind, kidId, folderId } = letter;
    const what = kind === 'card' ? 'Card' : 'Letter';
    const within = letterFolders.get(folderId);
    const caption = asText(subject) || (asText(from) ? `${what} from ${asText(from)}` : what);
    const person = people.get(kidId) ?? '';
    const folder = `Letters & cards${within ? ` · ${within}` : ''}`;
    const [path, ts, text] = [pathIn(photo), msOf(createdAt), asText(letter['text'])];
    add(path, { id: asId(id), takenMs: ts, caption, person, folder, kind: 'photo' });
    if ((text || (!path && subject)) && !filed.has(id))
      notes.push({ ts, title: caption, text, person, folder });
  }

  for (const { dest, ts } of records(input.archiveIndex))
    if (ts)
      add(asText(dest), { id: '', takenMs: msOf(ts), caption: '', person: '', folder: '', kind: 'photo' });
  return { told, notes: notes.sort((a, b) => a.ts - b.ts) };
}

/** What was measured, given and found stands beside the words of a health record. */
function factsOf(moment: Fields): string {
  return healthFacts(wellFormed(moment) as Partial<Moment>, (day) => stampParts(msOf(day)).date);
}

function lines(...parts: string[]): string {
  return parts.filter(Boolean).join('\n');
}

function mediaOf(moment: Fields): { field: unknown; kind: Kind }[] {
  const { photo, video, poster, type } = moment;
  const media: { field: unknown; kind: Kind }[] = [
    { field: photo, kind: type === 'drawing' ? 'drawing' : 'photo' },
    { field: video, kind: 'video' },
    { field: poster, kind: 'poster' },
  ];
  return media.filter(({ field }) => field);
}

function documentOf({ photo, attachment }: Fields): string {
  const paths = [photo, isRecord(attachment) && attachment['path']].map(pathIn);
  return relKey(paths.find((path) => path && !MEDIA_EXT.test(path)) ?? '');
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

function records(value: unknown): Fields[] {
  return Object.values(value ?? {}).filter(isRecord);
}

/** What is told of each record that has an id. One without belongs to nothing. */
function byId(value: unknown, tell: (record: Fields) => string): Map<unknown, string> {
  return new Map(
    records(value)
      .filter(({ id }) => id)
      .map((record) => [record['id'], tell(record)]),
  );
}
