// What a full copy tells beside the records: what was deleted, and what was changed about moments that the other computer may
// have from before. Each as it is now, and never an old change again: a phone takes whatever arrives last.

import { asTime, type Fields } from '../../shared/ops-reducer/foreign';
import { state } from '../core/state';
import { heldInList } from '../sharing/about-lists';
import { asItIsNow } from '../sharing/once-shared';
import { mayLeave } from '../sharing/push-set';
import type { Op } from './seed-corpus';

/** By how their ids begin: what a deletion of it is called. */
const LISTS: { readonly [prefix: string]: readonly [domain: string, op: string, id: string] } = {
  td: ['todo', 'del', 'itemId'],
  tl: ['todo', 'delContainer', 'containerId'],
  sh: ['shopping', 'del', 'itemId'],
  sc: ['shopping', 'delContainer', 'containerId'],
  nt: ['notes', 'del', 'itemId'],
  ri: ['recipes', 'del', 'itemId'],
  rl: ['recipes', 'delContainer', 'containerId'],
  wi: ['wishlist', 'del', 'itemId'],
  wl: ['wishlist', 'delContainer', 'containerId'],
  lc: ['letters', 'del', 'itemId'],
  lcf: ['letters', 'delFolder', 'folderId'],
};

export function deletions(): Op[] {
  const { deletedMoments, deletedFolders, deletedPeople, _gone } = state.config;
  const each = (deleted: object | undefined, tell: (id: string, at: number) => Fields | null) =>
    Object.entries(deleted ?? {}).flatMap(([id, at]) => {
      const op = tell(id, asTime(at));
      return op ? [{ id: `seed-del-${id}`, ts: asTime(at), ...op } as unknown as Op] : [];
    });
  return [
    ...each(deletedMoments, (eventId) => ({ kind: 'event-del', eventId })),
    ...each(deletedFolders, (id) => ({ kind: 'folder-op', folder: { id, _deleted: true } })),
    ...each(deletedPeople, (id, updatedAt) => ({
      kind: 'people-op',
      person: { id, _deleted: true, updatedAt },
    })),
    ...each(_gone, fromList),
  ];
}

function fromList(id: string): Fields | null {
  const [domain, op, place] = LISTS[id.split('-', 1)[0]!] ?? [];
  if (!domain) return null;
  const deletion = { kind: 'list-op', domain, op, [place!]: id };
  // Written again since.
  return heldInList(deletion) ? null : deletion;
}

export function changesOfMoments(): Op[] {
  return state.events
    .filter(mayLeave)
    .flatMap((moment) =>
      asItIsNow(moment).map((op) => ({ ...op, id: `seed-${op.kind}-${moment.id}` }) as unknown as Op),
    );
}

export function holidayRegion(): Op[] {
  const { holidayRegion: region, holidayRegionAt: updatedAt = 0 } = state.config;
  return region ? [{ id: 'seed-region', kind: 'holiday-region-op', region, updatedAt }] : [];
}
