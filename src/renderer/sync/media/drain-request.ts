// What a drain pass tells the host: the files that this computer has, those that still look for their record, and whose
// media may come home at all.

import type { DrainOptions } from '../../../shared/bridge/relay-drain';
import type { Moment } from '../../../shared/document';
import { mediaKey } from '../../../shared/media-objects';
import { inSlices } from '../../core/breath';
import { state } from '../../core/state';
import { _drainedKey, _drainLedger, fileIn, keyOfFile, type DrainLedger } from '../../moments/drain-ledger';
import { _clipWaiting } from '../../moments/waiting-clip';
import { goneIds } from '../../sharing/gone';
import { isClip, marryLetter, marryMoment, type Files } from './drain-marriage';

export interface DrainPlan {
  have: DrainLedger;
  options: DrainOptions;
}

/** `came`: what came home since the page began. */
export async function planDrain(
  came: Iterable<readonly [key: string, path: string]> = [],
): Promise<DrainPlan> {
  const ledger = _drainLedger();
  const have = _drainLedger();
  const heal: DrainLedger = {};
  const known = new Set(Object.keys(ledger).map((key) => _drainedKey(key).base));
  const letters = Object.values(state.lettersCards.items);
  const own = letters.map(({ id }) => id);
  const lost = { ...state.config._fromPhones };
  const moments = await inSlices(state.events, (moment) => {
    if (known.has(moment.id)) Object.assign(heal, unmarried(moment, marryMoment, { ledger }));
    noteMoment(have, moment);
    if (isFromArchive(moment)) lost[moment.id] = true;
    if (lost[moment.id] && hasOwnFile(moment, ledger)) delete lost[moment.id];
    if (moment.type === 'health-record') own.push(moment.id);
    return moment.id;
  });
  for (const letter of letters) {
    if (known.has(letter.id)) Object.assign(heal, unmarried(letter, marryLetter, { ledger }));
    noteFiles(have, letter.id, [letter.photo]);
    noteOriginal(have, letter.id, letter.photo);
  }
  const ids = new Set([...moments, ...own]);
  // The ledger forgets its oldest rows, and no record here names these files: they would come again at every pass.
  for (const [key, path] of came) if (!ids.has(_drainedKey(key).base)) have[key] ??= path;
  return {
    have,
    options: {
      ...(Object.keys(heal).length > 0 && { heal }),
      own,
      moments,
      lost: Object.keys(lost),
      // One that was written again has its new photo still to come.
      skip: [...goneIds()].filter((id) => !ids.has(id)),
    },
  };
}

/**
 * Whether an archive computer sent it, and its media may lie on the relay alone. To the relay they can be any computer's: those of
 * one that handed the family over, and what an import sends after its reservation has run out.
 */
function isFromArchive({ source = '', _photoRef, _videoRef }: Moment): boolean {
  return ['import', 'desktop'].includes(source) && !!(_photoRef || _videoRef);
}

/** Nothing of it is on the relay alone: its file didn't come from there. */
function hasOwnFile({ id, photo, video }: Moment, ledger: DrainLedger): boolean {
  const file = fileIn(video) || fileIn(photo);
  return !!file && !keyOfFile(file, id, ledger);
}

/** The files that would change the record: tried on a copy, since only the host knows whether they are still there. */
function unmarried<Item extends { id: string }>(
  record: Item,
  marry: (record: Item, file: { key: string; path: string }, files: Files) => boolean,
  files: Files,
): DrainLedger {
  const { id } = record;
  const found: DrainLedger = {};
  let copy: Item | undefined;
  for (const whole of [mediaKey.edited(id), id]) {
    const key = [whole, mediaKey.proxy(whole)].find((each) => files.ledger[each]);
    if (!key) continue;
    copy ??= { ...record };
    const path = files.ledger[key]!;
    if (marry(copy, { key, path }, files)) found[key] = path;
  }
  return found;
}

/** The row of a moment's id is the untouched original and nothing else: the relay may drop what this computer claims. */
function noteMoment(have: DrainLedger, moment: Moment): void {
  const { id, photo, origPhoto, video, poster, photoEdited } = moment;
  noteFiles(have, id, [photo, origPhoto, poster]);
  const film = fileIn(video);
  if (film) have[id] = film;
  else if (!video && !_clipWaiting(moment)) noteOriginal(have, id, photoEdited ? origPhoto : photo);
  else if (!isClip(have[id])) delete have[id];
}

/** A preview is no original, however the record shows it. */
function noteOriginal(have: DrainLedger, id: string, picture: Moment['photo']): void {
  const file = fileIn(picture);
  if (file && !_drainedKey(keyOfFile(file, id, have)).proxy) have[id] = file;
}

/** The ledger forgets its oldest rows; what came home and shows in a record must not be fetched again for that. */
function noteFiles(have: DrainLedger, id: string, pictures: readonly Moment['photo'][]): void {
  for (const file of pictures.map(fileIn)) {
    const key = file && keyOfFile(file, id, have);
    if (key) have[key] ??= file;
  }
}
