// A timeline of many years takes the page longer to read than its first screen to draw. What that screen shows is picked
// out while the window is opening.

import { readFile, stat } from 'node:fs/promises';
import { setImmediate as turn } from 'node:timers/promises';
import { pickFirst, type FirstMoments } from '../../shared/first-moments';
import { membersIn } from '../../shared/long-list';

/** The page reads a shorter one in no time. */
const LONG = 2 * 1024 * 1024;

export interface LongTimeline {
  /** Whether the file is long, and still the one that is looked through. */
  isThere(): Promise<boolean>;
  /** Null also for a file that can't be read this way. */
  first(): Promise<FirstMoments | null>;
}

/** Begins at once. */
export function openTimeline(file: string, now: Date): LongTimeline {
  const stateOf = (): Promise<string> =>
    stat(file).then(
      ({ size, mtimeMs, ino }) => (size < LONG ? '' : `${size} ${mtimeMs} ${ino}`),
      () => '',
    );
  const opened = stateOf();
  const picked = opened.then((state) => (state ? pick(file, now) : null)).catch(() => null);
  const isThere = async (): Promise<boolean> => !!(await opened) && (await opened) === (await stateOf());
  return {
    isThere,
    async first() {
      const first = await picked;
      return first && (await isThere()) ? first : null;
    },
  };
}

/** A sign for each byte takes half the time; only what is picked out is read as it was written. */
const quick = { decode: (part: Uint8Array): string => (part as Buffer).toString('latin1') };

async function pick(file: string, now: Date): Promise<FirstMoments> {
  const { look, picked } = pickFirst(now);
  for (const members of membersIn(await readFile(file), quick)) {
    look(members);
    // The window is being opened meanwhile.
    await turn();
  }
  return JSON.parse(asWritten(JSON.stringify(picked()))) as FirstMoments;
}

/** Throws for a text with signs that another program wrote as `\u00e9`: they can't be told from bytes. */
function asWritten(quickly: string): string {
  if (/[^\0-\u00ff]/.test(quickly)) throw new TypeError('These are signs already.');
  return new TextDecoder('utf-8', { fatal: true }).decode(Buffer.from(quickly, 'latin1'));
}
