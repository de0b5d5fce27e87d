// Lets the host bring home what the family's phones published, and gives each file to its record. Parents hear of it only
// through the line that says how far the family's copy has come.

import type { Drained, HealedFile } from '../../../shared/bridge/relay-drain';
import { isDeleted } from '../../../shared/leaving';
import { bytesInSlices, inSlices } from '../../core/breath';
import { call, provide } from '../../core/hooks';
import { saveEvents, saveLetttersCards, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { refresh } from '../../core/views';
import { fileMomentToFolder } from '../../folders/filing';
import {
  _drainedItemPath,
  _drainedKey,
  _drainLedger,
  _saveDrainLedger,
  type DrainLedger,
} from '../../moments/drain-ledger';
import { lettersItem } from '../../letters/tree';
import { momentById, redrawMoments } from '../../moments/store';
import { _bgWork, noteReceived } from '../../notices/background-work';
import { setSnapDirty, syncPushSoon } from '../../sharing/ask-for-pass';
import { forgetMedia } from '../effects/deletions';
import { _attachDrained, type Files } from './drain-marriage';
import { planDrain } from './drain-request';
import { awaited, hasAskedForAll, isEverythingHere, noteAsked, stillToCome } from './everything-here';
import { showUnnamed } from './unnamed';

const COOLDOWN = 60_000;
const SOON = 1_500;

let _draining = false;
/** When the last pass ended that left nothing to do; 0 when the next one may begin at once. */
let _drainAt = 0;
/** Everything that came home since the page began, by its key. */
const came = new Map<string, string>();
let again: ReturnType<typeof setTimeout> | undefined;

export function drain(): void {
  provide({
    drainPhoneMedia,
    isEverythingHere,
    stillToCome,
    hasAskedForAll: () => hasAskedForAll,
    _drainedItemPath,
  });
}

/** One pass, or the promise of one: who asks too early may have heard of a clip that has just arrived at the relay. */
export async function drainPhoneMedia(): Promise<void> {
  const since = Date.now() - _drainAt;
  // The clock may have been set back.
  const isCooling = since >= 0 && since < COOLDOWN;
  if (_draining || isCooling) return drainLater(isCooling ? COOLDOWN - since + 500 : 0);
  _draining = true;
  try {
    await pass();
  } catch (error) {
    console.error('The phones’ media:', error);
  } finally {
    _draining = false;
  }
}

function drainLater(wait: number): void {
  again ??= setTimeout(
    () => {
      again = undefined;
      void drainPhoneMedia();
    },
    Math.max(SOON, wait),
  );
}

async function pass(): Promise<void> {
  const waiting = awaited();
  const { have, options } = await planDrain(came);
  const rows = await inSlices(Object.keys(have), (key) => [[key, have[key]!] as const]);
  const answer = await kinhaven.relay.mediaDrain(await bytesInSlices({ ...options, have: rows }));
  // These are files of this computer, whatever the relay said.
  await marry(answer.healed ?? [], { ledger: _drainLedger() });
  if (!answer.ok) {
    _drainAt = Date.now();
    return;
  }
  const { taken, remaining, stopped } = answer;
  const files = { ledger: remember(taken), gone: missing(taken, have) };
  const isMore = remaining > 0 || stopped;
  const married = await marry(taken, files, isMore);

  if (!isMore) {
    noteAsked(waiting, answer.failed);
    if (_sync.sharedLostUntil) await showUnnamed(_sync.sharedLostUntil);
  }
  _drainAt = isMore ? 0 : Date.now();
  _bgWork.drainRemaining = Math.max(0, remaining);
  noteReceived(married);
  call('updateBgWorkBanner');
  if (isMore && taken.length) drainLater(0);
}

/** A file whose record is still on its way waits in the ledger. */
function remember(taken: Drained['taken']): DrainLedger {
  // Deleted while its photo was on the way.
  const isGone = ({ eventId }: HealedFile) => {
    const { base } = _drainedKey(eventId);
    return isDeleted(base, state.config) && !momentById(base) && !lettersItem(base);
  };
  for (const { eventId, path } of taken.filter(isGone))
    forgetMedia({ id: _drainedKey(eventId).base, held: false, files: [path] });
  for (const { eventId, path } of taken) came.set(eventId, path);
  const ledger = _drainLedger();
  for (const file of taken) if (!isGone(file)) ledger[file.eventId] = file.path;
  _saveDrainLedger(ledger);
  return ledger;
}

/** What came although this computer claimed to have it: the file that a record names is gone, and this one replaces it. */
function missing(taken: Drained['taken'], have: DrainLedger): Set<string> {
  return new Set(taken.flatMap(({ eventId }) => have[eventId] ?? []));
}

/** Answers which moments and health records got something. */
async function marry(
  home: readonly (HealedFile & { mime?: string })[],
  files: Files,
  isMore = false,
): Promise<Set<string>> {
  const moments = new Set<string>();
  let hasLetters = false;
  for (const { eventId, path, mime } of home) {
    const changed = _attachDrained(eventId, path, mime, files);
    if (changed === 'events') moments.add(_drainedKey(eventId).base);
    if (changed === 'letters') hasLetters = true;
  }
  // A moment in Letters & Cards has a card there that shows the same photo.
  const cards = [...moments].map(momentById).filter((each) => each?.lcItemId && each.folderId === 'letters');
  for (const moment of cards) await fileMomentToFolder(moment!, 'letters', { received: true });
  if (moments.size) await saveEvents();
  if (hasLetters) await saveLetttersCards();
  if (hasLetters || cards.length) refresh('letters');
  if (moments.size) redrawMoments();
  // The phones read in their snapshot which records have a picture. It is long, and one for each part of many photos would hold
  // them up on a slow line.
  if (moments.size || hasLetters) {
    if (isMore) setSnapDirty(true);
    else syncPushSoon();
  }
  return moments;
}
