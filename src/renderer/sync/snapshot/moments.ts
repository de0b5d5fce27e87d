// The family's moments as its phones get them: the recent ones and whatever is filed in a folder in full, and all of them
// in a short form to browse by.

import type { Moment } from '../../../shared/document';
import { asText } from '../../../shared/ops-reducer/foreign';
import { kidById } from '../../core/basics';
import { breathe, inSlices } from '../../core/breath';
import { timeOf } from '../../core/dates';
import { isFilmElsewhere } from '../../moments/missing-media';
import { _addedAt } from '../../moments/moment';
import { bytesOf } from './pictures';

const DAY = 86_400_000;
const RECENT = 35 * DAY;
/** How many moments phones get in full: at least `SHOWN`, and of the recent ones at most `SHOWN_RECENT`. */
const SHOWN = 150;
const SHOWN_RECENT = 450;
const BROWSED = 25_000;
export const BROWSED_TEXT = 80;
/** Phones ask only whether a moment is younger than a day. Twice that covers the time between two snapshots. */
const ADDED_LATELY = 2 * DAY;

type TimelineRow = ReturnType<typeof timelineRow>;
interface FiledRows {
  timeline: TimelineRow[];
  index: ReturnType<typeof indexRow>[];
}

/** Some phones write the words of a moment under another name. */
export type Captioned = Moment & { caption?: string };

export async function newestFirst(moments: readonly Moment[]): Promise<Moment[]> {
  const dated = await inSlices(moments, (moment) => ({ moment, at: capturedAt(moment) }));
  await breathe();
  return dated.toSorted((a, b) => b.at - a.at).map(({ moment }) => moment);
}

/** Both take the moments newest first. */
export function timelineRows(moments: readonly Moment[], now: number) {
  const older = moments.findIndex((moment) => capturedAt(moment) < now - RECENT);
  const recent = older < 0 ? moments.length : older;
  const shown = recent > SHOWN ? Math.min(recent, SHOWN_RECENT) : SHOWN;
  // A folder that is opened on a phone shows all that it holds here.
  const filed = moments.slice(shown).filter(({ folderId }) => folderId);
  return inSlices([...moments.slice(0, shown), ...filed], (moment) => timelineRow(moment, now));
}

/**
 * Takes as many of the filed ones out of the phones' copy as are too many for it, and answers its size then. First those that the
 * short form tells whole: phones put both together. Of the others the oldest go first.
 */
export async function shedFiled(copy: FiledRows, size: number, room: number): Promise<number> {
  if (size <= room) return size;
  const told = new Map(copy.index.map((row) => [row.id, row.t]));
  const isTold = ({ id, title, caption }: TimelineRow) =>
    !(title && caption) && told.get(id) === (title || caption);
  const filed = copy.timeline.slice(SHOWN_RECENT).toReversed();
  await breathe();
  const gone = new Set<TimelineRow>();
  for (const row of [...filed.filter(isTold), ...filed.filter((each) => !isTold(each))]) {
    if (size <= room) break;
    size -= bytesOf(JSON.stringify(row)) + 1;
    gone.add(row);
    await breathe();
  }
  copy.timeline = copy.timeline.filter((row) => !gone.has(row));
  if (gone.size) console.warn(`[snapshot] ${gone.size} filed moments are too many for the phones’ copy`);
  return size;
}

export function indexRows(moments: readonly Moment[], now: number) {
  return inSlices(moments.slice(0, BROWSED), (moment) => indexRow(moment, now));
}

/** A child's or a parent's name; blank when nobody here has that id. */
export function nameOf(id: string | null | undefined): string {
  return kidById(id)?.name ?? '';
}

export function timelineRow(moment: Captioned, now: number) {
  const { id, ts, type, title, caption, text, kidId, folderId, photo, photoEditedAt } = moment;
  return {
    id,
    ts: ts || 0,
    type: type || 'note',
    title: title || '',
    caption: caption || text || '',
    kidId: kidId || null,
    kidName: nameOf(kidId),
    folderId: folderId || null,
    hasPhoto: !!photo,
    hasVideo: hasFilm(moment),
    nl: newsletterState(moment),
    addedAt: addedLately(moment, now),
    ...(moment.folderOnly && { folderOnly: 1 }),
    ...(moment.photoEdited && { pe: 1 }),
    ...(photoEditedAt && { peAt: photoEditedAt }),
    ...(isTimelineDrawing(moment) && { dt: 1 }),
    ...(moment.source === 'import' && { imported: 1 }),
  };
}

export function indexRow(moment: Captioned, now: number) {
  const { id, ts, type, title, caption, text, kidId, folderId, photo, photoEditedAt } = moment;
  const addedAt = addedLately(moment, now);
  return {
    id,
    ts: ts || 0,
    ty: type || 'note',
    t: beginning(asText(title || caption || text)),
    k: kidId || null,
    f: folderId || null,
    p: photo ? 1 : 0,
    vi: hasFilm(moment) ? 1 : 0,
    nl: newsletterState(moment),
    ...(photoEditedAt && { pa: photoEditedAt }),
    ...(addedAt && { a: addedAt }),
    ...(moment.folderOnly && { fo: 1 }),
    ...(isTimelineDrawing(moment) && { dt: 1 }),
    ...(moment.source === 'import' && { im: 1 }),
  };
}

/** Whether a photo went into a newsletter, or why it won't; the first reason counts. */
function newsletterState(moment: Captioned): '' | 'sent' | 'folder' | 'nocap' | 'out' | 'in' {
  if (!moment.photo) return '';
  if (moment.newsletterPublished) return 'sent';
  if (moment.folderOnly) return 'folder';
  if (!asText(moment.text || moment.caption).trim()) return 'nocap';
  return moment.newsletterExclude ? 'out' : 'in';
}

/** Of a film on another computer of hers the relay has the original; from the other parent's none is sent. */
function hasFilm(moment: Captioned): boolean {
  return !!moment.video || (isFilmElsewhere(moment) && moment._role !== 'coparent');
}

function addedLately(moment: Moment, now: number): number {
  const at = _addedAt(moment);
  return now - at <= ADDED_LATELY ? at : 0;
}

function isTimelineDrawing({ type, dest }: Moment): boolean {
  return type === 'drawing' && dest === 'timeline';
}

/** Never ends in half an emoji. */
function beginning(text: string): string {
  return text
    .trim()
    .slice(0, BROWSED_TEXT)
    .replace(/[\uD800-\uDBFF]$/, '');
}

export function capturedAt({ ts }: Moment): number {
  return timeOf(ts);
}
