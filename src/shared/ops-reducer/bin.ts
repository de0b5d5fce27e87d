// The admin's bin: copies of deleted moments and folders, without media, for the hub that asks for one.

import type { Fold } from './fold';
import { ensureMap, type Fields } from './foreign';
import { enter } from './times';

const BIN_TTL_MS = 30 * 24 * 60 * 60 * 1000;
const BIN_CAP = 1000;

export type Binned = { kind: 'moment'; ev: Fields } | { kind: 'folder'; folder: Fields; vis: unknown };

export function keepInBin(state: Fields, fold: Fold, key: string, entry: Binned): void {
  if (!fold.bin) return;
  const now = fold.now();
  const kept = entry.kind === 'moment' ? { ...entry, ev: withoutMedia(entry.ev) } : entry;
  const bin = ensureMap(ensureMap(state, 'config'), 'recentlyDeleted');
  enter(bin, key, { at: now, ...kept }, { now, cap: BIN_CAP, keepFor: BIN_TTL_MS });
  fold.effect({ persist: 'config' });
}

/** The bin travels inside the document: it says that there were media, and holds none. */
function withoutMedia(moment: Fields): Fields {
  const { _photo, _video, ...copy } = moment;
  if (copy.photo) copy.photo = 1;
  if (copy.video) copy.video = 1;
  return copy;
}
