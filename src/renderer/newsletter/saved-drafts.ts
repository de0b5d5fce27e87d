// Drafts that a parent keeps to finish later, on this computer only. Their photos lie in the archive already and are only
// named there: forty of a phone would be some two hundred megabytes.

import { MONTHS } from '../../shared/days';
import type { Newsletter, NewsletterItem } from '../../shared/document';
import { FILES, filesIn } from '../../shared/document/files';
import { wellFormedMap } from '../../shared/well-formed';
import { toast } from '../core/basics';
import { fewAtOnce } from '../core/few-at-once';
import { letGo } from '../core/records/loose-files';
import { writeLater } from '../core/state';
import { _nlItems, _nlMeta, type DraftItem, type DraftMeta } from './draft';
import { keptItem, readBack } from './kept-item';

interface SavedDraft {
  items: NewsletterItem[];
  meta: Pick<DraftMeta, 'title'>;
  savedAt: number;
}

export type Place = Pick<DraftMeta, 'y' | 'm' | 'child'>;

const STORED = 'newsletterDrafts';
const NOT_KEPT =
  '⚠️ Couldn’t write this draft to your disk. Make some room, then save it again before you close Kinhaven.';

let drafts: Record<string, SavedDraft> = {};
/** The files that the drafts on disk show. */
let named: readonly string[] = [];
/** What the draft said when it was made, kept or sent last. */
let settled = '';

/** Reads them from disk, once. Answers false while that can't be done: nothing may be written over them then. */
export function readDrafts(): Promise<boolean> {
  return (reading ??= kinhaven.storage.get(STORED).then(
    (stored) => {
      // They may come out of a backup that others had in their hands.
      const found = Object.entries(wellFormedMap(stored as typeof drafts | null));
      const kept = Object.fromEntries(found.filter(([, draft]) => 'items' in draft && 'meta' in draft));
      named = filesOf(kept);
      drafts = { ...kept, ...drafts };
      return true;
    },
    () => {
      reading = null;
      return false;
    },
  ));
}

let reading: Promise<boolean> | null = null;

/** The years and months that drafts wait for, as far as they have been read. */
export function monthsOfDrafts(): [y: number, m: number][] {
  return Object.keys(drafts).flatMap((key) => {
    const [, y, m] = /^kh-nl-draft-(\d+)-(\d+)-/.exec(key) ?? [];
    return y && m ? [[Number(y), Number(m)]] : [];
  });
}

/** Answers whether it is on disk. */
export async function saveNLDraft(silent = false): Promise<boolean> {
  if (!_nlItems || !_nlMeta) return true;
  const { title } = _nlMeta;
  const words = written();
  drafts[keyOf(_nlMeta)] = { items: _nlItems.map(keptItem), meta: { title }, savedAt: Date.now() };
  const isKept = await write();
  if (isKept) settled = words;
  if (!isKept) toast(NOT_KEPT);
  else if (!silent) toast('💾 Draft saved — you can come back and finish it later');
  return isKept;
}

/** Keeps what a parent has written, before another draft takes its place or the app closes. Answers whether nothing is lost. */
export async function keepWhatIsWritten(): Promise<boolean> {
  return isDraftKept() || saveNLDraft(true);
}

let keeping: ReturnType<typeof setTimeout> | undefined;

/** Forty captions take an evening, and a flat battery would take them all. To call after each change. */
export function keepSoon(): void {
  clearTimeout(keeping);
  keeping = setTimeout(() => void keepWhatIsWritten(), 3000);
}

export function isDraftKept(): boolean {
  return written() === settled;
}

/** Nothing of the draft has to be kept: it was just made. */
export function settleDraft(): void {
  settled = written();
}

function written(): string {
  const items = _nlItems?.map(({ id, text, files, imgs }) => [id, text, files, imgs.length]);
  return items ? JSON.stringify([_nlMeta?.title, items]) : '';
}

export async function _loadNLDraft(y: number, m: number, child: string): Promise<SavedDraft | null> {
  await readDrafts();
  const draft = drafts[keyOf({ y, m, child })];
  return draft?.items?.length ? draft : null;
}

/** The newsletter has gone out. */
export async function _clearNLDraft(place: Place): Promise<void> {
  await readDrafts();
  delete drafts[keyOf(place)];
  await write();
}

/** What was called off can be taken up again, unless a newer draft waits for its month. */
export async function draftAgain({
  title = '',
  month = '',
  year,
  items = [],
  kidId = 'all',
}: Newsletter): Promise<void> {
  const place = { y: Number(year), m: MONTHS.findIndex((name) => name === month), child: kidId };
  if (await _loadNLDraft(place.y, place.m, place.child)) return;
  drafts[keyOf(place)] = { items, meta: { title }, savedAt: Date.now() };
  if (!(await write())) toast(NOT_KEPT);
}

/** The draft's own moments, whatever the family has captured since. */
export async function restoredItems({ items }: SavedDraft): Promise<DraftItem[]> {
  const held = await fewAtOnce(items, readBack);
  const missing = countPhotos(items) - countPhotos(held);
  if (missing > 0)
    toast(`${missing} ${missing === 1 ? 'photo' : 'photos'} of this draft can’t be found in your archive`);
  return held;
}

function countPhotos(items: readonly NewsletterItem[]): number {
  return items.reduce((count, { imgs = [] }) => count + imgs.length, 0);
}

function keyOf({ y, m, child }: Place): string {
  return `kh-nl-draft-${y}-${m}-${child || 'all'}`;
}

async function write(): Promise<boolean> {
  const isWritten = await put();
  if (!isWritten) writeLater(STORED, put);
  return isWritten;
}

async function put(): Promise<boolean> {
  if (!(await readDrafts())) return false;
  const now = filesOf(drafts);
  const isWritten = await kinhaven.storage.set(STORED, drafts).catch(() => false);
  if (!isWritten) return false;
  const gone = named.filter((file) => !now.includes(file));
  named = now;
  if (gone.length) void letGo(gone);
  return true;
}

export async function itemsOfDrafts(): Promise<NewsletterItem[] | null> {
  return (await readDrafts()) ? Object.values(drafts).flatMap(({ items }) => items) : null;
}

export function filesOfDrafts(): string[] {
  return filesOf(drafts);
}

function filesOf(all: typeof drafts): string[] {
  return filesIn(FILES.stored.newsletters, all);
}
