// Pictures that travel inside their records. A record holds one itself only until it has a file here, and names that from then
// on: what a parent ticks must not write the photos of all recipes again. Before it leaves this computer the host puts the picture
// back into it (`host/archive/carried`), and what stays within the page asks `carriedIn`.

import { isCarried, lengthOfPicture } from '../../../shared/document/carried';
import { FILES, heldIn, type Held } from '../../../shared/document/files';
import { provide } from '../hooks';
import { letGo, whileArriving } from './loose-files';
import { hasShrunk, shrinks } from './saving';
import { savers, state } from '../state';

declare module '../hooks' {
  interface Hooks {
    /** To call once a record is on disk: what it holds of pictures gets files. One that the disk refused is shorter then. */
    setPicturesApart(key: string): void;
  }
}

/** Whose pictures lie apart. Those of moments have files already. */
const PICTURED = ['config', 'lists', 'people', 'lettersCards', 'newsletters', 'listOps'] as const;
type Pictured = (typeof PICTURED)[number];

/** Characters from which on a picture is worth a file. */
const LONG = 1000;
/** A picture of bytes, or a page. */
const FILEABLE = /^(?!data:)|^data:image\/[a-z]+;base64,/i;
/** Characters that cross to the host at once. */
const AT_ONCE = 4_000_000;
/** A full disk isn't asked again with each change. */
const PAUSE = 60_000;

let refusedAt = -Infinity;

const due = new Set<Pictured>();

export function carriedPictures(): void {
  provide({ setPicturesApart: (key) => void settle(PICTURED.find((each) => each === key)) });
}

/** What an earlier version, a backup or the last run has left in the records. */
export async function settleAll(): Promise<void> {
  await Promise.all(PICTURED.map((key) => settle(key)));
}

/** The record is on disk with its pictures in it, so nothing is lost whenever this ends. */
async function settle(key: Pictured | undefined): Promise<void> {
  if (!key || due.has(key) || !longIn(key).length || performance.now() - refusedAt < PAUSE) return;
  due.add(key);
  const isShorter = await setApart(key);
  hasShrunk(key);
  due.delete(key);
  if (!due.size) filed = [];
  if (isShorter) await savers[key]();
  // What was to be cleared away meanwhile.
  void letGo();
}

/** Answers whether the record is shorter by that. */
async function setApart(key: Pictured): Promise<boolean> {
  let isShorter = false;
  try {
    for (const batch of batchesOf(longIn(key))) {
      // Nothing that a file was just made for may be cleared away before the record names it.
      await whileArriving(() => giveFiles(batch));
      isShorter = true;
      shrinks(key);
    }
  } catch (error) {
    refusedAt = performance.now();
    console.error('Pictures stay in their records for now:', error);
  }
  return isShorter;
}

/**
 * Those that have got files, for as long as more are due: a record and the changes that tell of it hold the same picture, and it
 * takes longer to cross to the host than to write.
 */
let filed: { picture: string; file: string }[] = [];

async function giveFiles(batch: readonly Held[]): Promise<void> {
  const fileOf = (picture: string) => filed.find((each) => each.picture === picture)?.file;
  const fresh = batch.flatMap(({ picture }) => (fileOf(picture) ? [] : picture));
  const files = fresh.length ? await kinhaven.carried.keep(fresh) : [];
  filed.push(...fresh.map((picture, i) => ({ picture, file: files[i]! })));
  for (const { holder, field, picture } of batch)
    // Another device may have sent another one meanwhile.
    if (holder[field] === picture) holder[field] = fileOf(picture);
}

function longIn(key: Pictured): Held[] {
  const isLong = ({ picture }: Held): boolean => picture.length > LONG && FILEABLE.test(picture);
  return heldIn(FILES.stored[key], state[key]).filter(isLong);
}

/** The picture itself, for what is made of it here; as it was given for any other, and blank for one that can't be read. */
export async function carriedIn(photo: string): Promise<string> {
  if (!isCarried(photo)) return photo;
  const [picture] = await kinhaven.carried.read([photo]).catch(() => []);
  return picture ?? '';
}

/**
 * Whether a record names the file of a picture that another device has sent. Where that file was damaged or is gone, it is there
 * again then.
 */
export async function isSamePicture(file: unknown, sent: unknown): Promise<boolean> {
  if (!isCarried(file) || typeof sent !== 'string' || !sent.startsWith('data:')) return false;
  // Most are small copies of it.
  if (lengthOfPicture(file) !== lengthOfPicture(sent)) return false;
  const [same] = await kinhaven.carried.keep([sent]).catch(() => []);
  return same === file;
}

function* batchesOf(pictures: readonly Held[]): Generator<Held[]> {
  let batch: Held[] = [];
  let size = 0;
  for (const each of pictures) {
    if (batch.length && size + each.picture.length > AT_ONCE) {
      yield batch;
      [batch, size] = [[], 0];
    }
    batch.push(each);
    size += each.picture.length;
  }
  if (batch.length) yield batch;
}
