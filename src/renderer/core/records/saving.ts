// Hands the family's records to the host, which puts each on disk as one file. A long list, such as the moments of many
// years, goes in pieces: the page draws and answers between them. Whoever changes it meanwhile waits for the next save,
// so that none overtakes a later one.

import { textOf } from '../../../shared/record-text';

/** Characters of a piece: a few milliseconds of work. A list that holds more is long. */
const PIECE = 256 * 1024;

interface Save {
  read: () => unknown;
  done: Promise<boolean>;
  /** The list has been taken as it was; what changes now is for the next save. */
  isTaken: boolean;
  next: Promise<boolean> | null;
  /** The page was about to go, so the record went to the host at once. */
  whole: Promise<boolean> | null;
}

const underWay = new Map<string, Save>();

/** Records that are getting much shorter. As they are, each save holds page and host up for seconds. */
const shrinking = new Set<string>();
let shrunkAt = -Infinity;
/** The work on them may itself wait for whoever saves. */
const PATIENCE = 1500;
const LOOK = 50;

/** True only when the record is on disk as it is now, or as it became until then. */
export function saveRecord(key: string, read: () => unknown): Promise<boolean> {
  const earlier = underWay.get(key);
  // The page lives on for a moment, or was only hidden. It may still go before a save in pieces is through.
  if (earlier?.whole) return (earlier.whole = kinhaven.storage.set(key, read()));
  const again = (): Promise<boolean> => saveRecord(key, read);
  if (earlier) return earlier.isTaken ? (earlier.next ??= earlier.done.then(again, again)) : earlier.done;
  const value = read();
  const write = isShrinking(key) ? onceShorter : inPieces;
  if (write === inPieces && (!Array.isArray(value) || roomLeft(value, PIECE) >= 0))
    return kinhaven.storage.set(key, value);
  const save: Save = { read, done: Promise.resolve(false), isTaken: false, next: null, whole: null };
  underWay.set(key, save);
  save.done = write(key, save).finally(() => underWay.delete(key));
  return save.done;
}

/** To call for each part that a record has lost. What is changed in it meanwhile is saved once, after `hasShrunk`. */
export function shrinks(key: string): void {
  shrinking.add(key);
  shrunkAt = performance.now();
}

export function hasShrunk(key: string): void {
  shrinking.delete(key);
}

export function isShrinking(key: string): boolean {
  return shrinking.has(key) && performance.now() - shrunkAt < PATIENCE;
}

export function isAnyShrinking(): boolean {
  return shrinking.size > 0;
}

async function onceShorter(key: string, save: Save): Promise<boolean> {
  while (isShrinking(key)) await new Promise((resolve) => setTimeout(resolve, LOOK));
  save.isTaken = true;
  return save.whole ?? kinhaven.storage.set(key, save.read());
}

/** Settles once everything that was told to be saved so far is on disk, or has failed. */
export async function savesSettled(): Promise<void> {
  await Promise.allSettled(Array.from(underWay.values(), ({ next, done }) => next ?? done));
}

/** What is still on its way when the page goes reaches the host whole. */
export function watchSaves(): void {
  addEventListener('beforeunload', (event) => {
    shrinking.clear();
    for (const [key, save] of underWay) save.whole ??= kinhaven.storage.set(key, save.read());
    if (underWay.size) event.preventDefault();
  });
}

/** What is left of so many characters after those of the value; looks no further once there is nothing left. */
function roomLeft(value: unknown, room: number): number {
  if (typeof value === 'string') return room - value.length;
  if (typeof value !== 'object' || value === null) return room;
  for (const name in value) {
    room = roomLeft((value as Record<string, unknown>)[name], room - name.length);
    if (room < 0) break;
  }
  return room;
}

async function inPieces(key: string, save: Save): Promise<boolean> {
  // What was changed is seen first.
  await new Promise((resolve) => setTimeout(resolve));
  save.isTaken = true;
  const list = [...(save.read() as unknown[])];
  const id = crypto.randomUUID();
  const encoder = new TextEncoder();
  let at = 0;
  const hand = (words: string, isLast: boolean): Promise<boolean> =>
    kinhaven.storage.setPiece(key, { save: id, at: at++, text: encoder.encode(words), isLast });

  let text = '';
  for (const part of textOf(list)) {
    text += part;
    if (text.length < PIECE) continue;
    if (save.whole || !(await hand(text, false))) return save.whole ?? false;
    text = '';
  }
  const isKept = await hand(text, true);
  return save.whole ?? isKept;
}
