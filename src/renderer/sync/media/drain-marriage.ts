// Gives each photo and clip that came home to the record it belongs to. Files and records arrive in any order, originals,
// edits and previews too, and must end the same.

import type { LettersItem, Moment } from '../../../shared/document';
import { mediaKey } from '../../../shared/media-objects';
import { _photoSrc } from '../../core/outbox';
import { state } from '../../core/state';
import { _drainedKey, _drainLedger, keyOfFile, type DrainLedger } from '../../moments/drain-ledger';
import { momentById } from '../../moments/store';
import { _clipWaiting } from '../../moments/waiting-clip';

/** What a marriage goes by beside the record. */
export interface Files {
  ledger: DrainLedger;
  /** Files that records name and the disk no longer has. */
  gone?: ReadonlySet<string>;
}

export interface HomeFile {
  /** The key under which the relay holds it. */
  key: string;
  path: string;
  mime?: string;
}

/** Answers what changed; blank when the record isn't here yet or needs nothing. */
export function _attachDrained(
  key: string,
  path: string,
  mime = '',
  files: Files = { ledger: _drainLedger() },
): 'letters' | 'events' | '' {
  const id = _drainedKey(key).base;
  const file = { key, path, mime };
  if (id.startsWith('lc-')) {
    const items = state.lettersCards?.items ?? {};
    return Object.hasOwn(items, id) && marryLetter(items[id]!, file, files) ? 'letters' : '';
  }
  const moment = momentById(id);
  return moment && marryMoment(moment, file, files) ? 'events' : '';
}

export function marryLetter(letter: LettersItem, file: HomeFile, files: Files): boolean {
  if (isTakenOut(letter) || !fillsSlot(letter, 'photo', file, files)) return false;
  delete letter._photoRef;
  return true;
}

export function marryMoment(moment: Moment, file: HomeFile, files: Files): boolean {
  const { key, path, mime } = file;
  const { id } = moment;
  const video = pictureIn(moment.video, files);
  if (mime?.startsWith('video/') || isClip(path)) {
    if (video) return false;
    moment.video = path;
    delete moment._videoPending;
    // The still was here before its film.
    if (!_isDrainedPoster(moment, files.ledger)) return true;
    moment.poster ||= _photoSrc(moment.photo);
    delete moment.photo;
    return true;
  }
  const photo = pictureIn(moment.photo, files);
  // A film needs no picture besides its still.
  if (video || (photo && _clipWaiting(moment))) return false;
  if (moment.type === 'health-record' && isTakenOut(moment)) return false;

  const came = keyOfFile(photo, id, files.ledger);
  // Of an edited photo the untouched one may be here first, and then stands in for it.
  const showsEdit = !!photo && !!moment.photoEdited && came !== id && came !== mediaKey.proxy(id);
  if (!_drainedKey(key).edited) return fillsSlot(moment, showsEdit ? 'origPhoto' : 'photo', file, files);
  if (showsEdit) return fillsSlot(moment, 'photo', file, files);
  const isReverted = !moment.photoEdited && !!moment.photoEditedAt;
  if (isReverted) return false;
  if (photo) moment.origPhoto = pictureIn(moment.origPhoto, files) || photo;
  Object.assign(moment, { photo: path, photoEdited: true });
  moment.photoEditedAt ||= Date.now();
  return true;
}

/** The photo of a film that was on its way is a still from it. */
function _isDrainedPoster({ id, photo }: Moment, ledger: DrainLedger): boolean {
  return keyOfFile(_photoSrc(photo), id, ledger) === mediaKey.proxy(id);
}

export function isClip(path: string | undefined): boolean {
  return /\.(mp4|mov|m4v|webm|avi|mkv)$/i.test(path ?? '');
}

/** Where a picture stands already it stays, but a preview gives way to what it was made from. */
function fillsSlot(
  record: Pick<Moment, 'id' | 'photo' | 'origPhoto'>,
  slot: 'photo' | 'origPhoto',
  { key, path }: HomeFile,
  files: Files,
): boolean {
  const held = pictureIn(record[slot], files);
  const isPreview = _drainedKey(keyOfFile(held, record.id, files.ledger)).proxy;
  if (held && (!isPreview || _drainedKey(key).proxy || held === path)) return false;
  record[slot] = path;
  return true;
}

/** A parent removed the picture; a record that waits for one says so. */
function isTakenOut({ photo, _photoRef }: Pick<Moment, 'photo' | '_photoRef'>): boolean {
  return photo === '' && !_photoRef;
}

function pictureIn(field: Moment['photo'], { gone }: Files): string {
  const picture = _photoSrc(field);
  return gone?.has(picture) ? '' : picture;
}
