// One family takes the place of the other in the data folder, while the app starts and nothing has it open.

import { existsSync, mkdirSync, readdirSync, readlinkSync, renameSync, rmdirSync, rmSync } from 'node:fs';
import { dirname, join, resolve } from 'node:path';
import { asText, isRecord } from '../../shared/ops-reducer/foreign';
import type { Shell } from '../../shell/index';
import { _atomicWriteSync } from '../core/atomic-write';
import { accountIn, FAMILIES, familyFolder, freePlace, readJson } from './family-folders';

/** What is large, says nothing of a family and serves each of them. */
const FOR_ALL = ['models', 'cloudflared', 'cloudflared.exe'];

const FULL = 'Its disk is full. Make some room and open Kinhaven again.';
const REFUSED =
  'It didn’t let their folders change places, usually because another program has one of their files open. Close other programs, or restart the computer, and open Kinhaven again.';

/** From the next start on that account's family has the data folder. Throws when the disk refuses. */
export function moveAtNextStart(dataDir: string, account: string): void {
  _atomicWriteSync(noteOf(dataDir), JSON.stringify({ to: account }));
}

/**
 * Lets the other family in, or ends what a power cut left half done. To be called before anything opens the data folder.
 * Answers why the system refused that: the family that was open is still here then, whole, and the next start tries again.
 * Throws when neither family could be put into its place.
 */
export function changeFamily(dataDir: string): unknown {
  const place = behindLink(dataDir);
  const leaving = `${place}.leaving`;
  try {
    const to = destinationOf(dataDir);
    if (to === null && !existsSync(leaving)) return null;
    if (to !== null && !existsSync(leaving) && existsSync(familyFolder(place, to)))
      renameSync(place, leaving);
    if (existsSync(leaving)) takeTurns(place, leaving, to);
  } catch (error) {
    if (existsSync(leaving)) throw error;
    return error;
  }
  try {
    liftOthers(place);
    stayHere(dataDir);
  } catch (error) {
    // While the note stands the next start goes on here.
    console.error('[families] not all of them are back in their place:', error);
  }
  return null;
}

/** Gives up the family that the next start would let in. It stays where it lies. */
function stayHere(dataDir: string): void {
  rmSync(noteOf(dataDir), { force: true });
}

/** Said in the window: the parent waits for the other family, and sees the one that she wanted to leave. */
export async function tellRefused(
  dataDir: string,
  refusal: unknown,
  shell: Pick<Shell, 'ask'>,
): Promise<void> {
  const isFull = (refusal as NodeJS.ErrnoException).code === 'ENOSPC';
  const pressed = await shell.ask({
    title: 'The other family',
    message: 'Kinhaven couldn’t open the other family.',
    detail: `Nothing is lost: both families are on this computer, whole. ${isFull ? FULL : REFUSED}`,
    buttons: ['Try again at the next start', 'Stay with this family'],
    default: 0,
    cancel: 0,
  });
  if (pressed === 1) stayHere(dataDir);
}

/** The family that comes takes the place of the one that leaves. Throws when the system refuses, with everything as it was. */
function takeTurns(place: string, leaving: string, to: string | null): void {
  // The note that said who comes is damaged.
  if (to === null && !existsSync(place)) return renameSync(leaving, place);
  const coming = familyFolder(leaving, to ?? '');
  try {
    if (!existsSync(place)) renameSync(coming, place);
    mkdirSync(join(place, FAMILIES), { recursive: true });
    renameSync(leaving, freePlace(familyFolder(place, accountIn(leaving))));
  } catch (error) {
    if (existsSync(place)) renameSync(place, coming);
    renameSync(leaving, place);
    throw error;
  }
}

/** What the family that has left kept for others comes to the one that is open now. */
function liftOthers(place: string): void {
  const home = join(place, FAMILIES);
  for (const left of existsSync(home) ? readdirSync(home) : []) {
    for (const name of FOR_ALL)
      if (existsSync(join(home, left, name)) && !existsSync(join(place, name)))
        renameSync(join(home, left, name), join(place, name));
    const others = join(home, left, FAMILIES);
    if (!existsSync(others)) continue;
    for (const name of readdirSync(others)) renameSync(join(others, name), freePlace(join(home, name)));
    rmdirSync(others);
  }
}

/** Where the data folder really lies: no rename leads from one drive to another. */
function behindLink(dataDir: string): string {
  try {
    return resolve(dirname(dataDir), readlinkSync(dataDir));
  } catch {
    return dataDir;
  }
}

/**
 * After a restore: families that only the folder before this one knew stay on the computer. One that is in both stands as the
 * backup brought it.
 */
export function keepFamilies(before: string, dataDir: string): void {
  // Whoever was to come next: what a parent chose last counts.
  stayHere(dataDir);
  const [others, home] = [join(before, FAMILIES), join(dataDir, FAMILIES)];
  if (!existsSync(others)) return;
  const here = familyFolder(dataDir, accountIn(dataDir));
  mkdirSync(home, { recursive: true });
  for (const name of readdirSync(others)) {
    const place = join(home, name);
    if (place !== here && !existsSync(place)) renameSync(join(others, name), place);
  }
}

function noteOf(dataDir: string): string {
  return `${dataDir}.next-family.json`;
}

/** The account of the family that the next start lets in; null when nobody has to move. */
function destinationOf(dataDir: string): string | null {
  const note = readJson(noteOf(dataDir));
  return isRecord(note) ? asText(note['to']) : null;
}
