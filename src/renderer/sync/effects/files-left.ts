// What phones don’t know of a health record that they delete: its files, whose it is, and what was changed about it on computers. A
// phone deletes a record too when it makes it private: it writes it again, and has neither the scan in full nor the document, which
// may lie on this computer alone.

import type { FilesLeft, Moment } from '../../../shared/document';
import { FILES, filesIn } from '../../../shared/document/files';
import { asTime, put } from '../../../shared/ops-reducer/foreign';
import { letGo } from '../../core/records/loose-files';
import { saveConfig, state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { heldMoment } from '../../sharing/about';
import { BROUGHT, takeRecord } from '../../sharing/health-records';

/** For how long scans are kept: nobody tells whether the record was deleted or hidden. Documents stay. */
const SCANS_KEPT = 31 * 86_400_000;
const SCAN = ['photo', 'origPhoto', 'photoEdited', 'photoEditedAt'] as const;
/** Who made the record, and when: each parent may delete their own. */
const MADE = ['_role', 'addedAt'] as const;

/** To ask before a change of a health record is folded, and to call the answer after that. */
export function minding(id: string): () => void {
  const before = heldMoment(id);
  return () => {
    const after = heldMoment(id);
    const left = leftBy(id);
    if (before && !after) {
      const kept = [...SCAN, ...MADE, ...BROUGHT, '_at', '_healthUpdatedAt'] as const;
      put((state.config._filesLeft ??= {}), id, partsOf(before, kept));
      toSave('config');
    } else if (!before && after && left) takeUp(after, left);
  };
}

/** Unless it came with others, or was told that somebody has taken them out since. */
function takeUp(record: Moment, left: FilesLeft): void {
  const isStill = (name: 'photo' | 'attachment') =>
    asTime(record._at?.[name]) <= asTime(left._at?.[name]) && !!left[name];
  const keepTime = (name: string) => left._at?.[name] && put((record._at ??= {}), name, left._at[name]);
  if (!record.photo && isStill('photo')) {
    Object.assign(record, partsOf(left, SCAN));
    keepTime('photo');
  }
  if (!record.attachment?.path && isStill('attachment')) {
    record.attachment = left.attachment!;
    keepTime('attachment');
  }
  Object.assign(record, { ...partsOf(left, MADE), ...partsOf(record, MADE) });
  takeRecord({ ...left, id: record.id, type: 'health-record' });
  toSave('events');
}

export function filesLeft(id: string): string[] {
  return filesIn(FILES.moment, leftBy(id));
}

/**
 * Somebody has deleted the record for good: the answer needn't stay any longer. Whose it was does, should a phone write it anew.
 */
export function withoutFilesLeft(id: string): string[] {
  const files = filesLeft(id);
  const left = leftBy(id);
  if (left) {
    put(state.config._filesLeft!, id, partsOf(left, MADE));
    toSave('config');
  }
  return files;
}

/** To call once all that arrived is on disk: what a record has taken up needn't be noted any more, nor an old scan. */
export async function forgetFilesLeft(): Promise<void> {
  const noted = Object.entries(state.config._filesLeft ?? {});
  // This computer's clock may be wrong.
  const now = noted.length ? await kinhaven.relay.time().catch(() => null) : null;
  const free: string[] = [];
  for (const [id, left] of noted) {
    const isTaken = !!heldMoment(id);
    const { attachment } = left;
    // Where the document lies elsewhere only its name is here.
    const isDocument = !!attachment?.path;
    if (!isTaken && now && !left.since && (left.photo || !isDocument)) {
      left.since = now;
      toSave('config');
    }
    const isOld = !!now && now - (left.since ?? now) > SCANS_KEPT;
    if (!isTaken && !isOld) continue;
    free.push(...filesIn(FILES.moment, left));
    if (isDocument && !isTaken) put(state.config._filesLeft!, id, { attachment });
    else delete state.config._filesLeft![id];
  }
  if (free.length && (await saveConfig())) void letGo(free);
}

function leftBy(id: string): FilesLeft | undefined {
  const left = state.config._filesLeft ?? {};
  return Object.hasOwn(left, id) ? left[id] : undefined;
}

function partsOf(record: Partial<Moment>, names: readonly (keyof Moment)[]): Partial<Moment> {
  return Object.fromEntries(names.flatMap((name) => (record[name] ? [[name, record[name]]] : [])));
}
