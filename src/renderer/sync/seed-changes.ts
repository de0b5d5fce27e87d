// What a full copy tells beside the records: what was deleted, and what was changed about moments that the other computer may
// have from before. Each as it is now, and never an old change again: a phone takes whatever arrives last.

import type { Config, Moment, Times } from '../../shared/document';
import { asText, asTime, own, type Fields } from '../../shared/ops-reducer/foreign';
import { myRole } from '../core/basics';
import { state } from '../core/state';
import { bringsDay, heldMoment, isHiddenMoment } from '../sharing/about';
import { heldInList } from '../sharing/about-lists';
import { _folderIsLocalOnly, folderById, isKeptToAdmin, shutSince } from '../sharing/folders';
import { goneAt } from '../sharing/gone';
import { shutAt } from '../sharing/list-marks';
import { asItIsNow } from '../sharing/moment-changes';
import { asPhonesWrite } from '../sharing/health-records';
import { _triageForWireDesk, mayLeave } from '../sharing/push-set';
import { isShared } from '../sharing/scopes';
import type { Op } from './seed-corpus';

/** Where a deletion from a list, a drawer or the sender rules names what it deletes. */
const NAMED_BY: { readonly [op: string]: string } = {
  del: 'itemId',
  delContainer: 'containerId',
  delFolder: 'folderId',
  memdel: 'email',
};

export function deletions(): Op[] {
  const { deletedMoments, deletedFolders, deletedPeople, _gone, _formerNames = {} } = state.config;
  const named = stillOnPhotos();
  const told = { ...deletedMoments, ...deletedFolders, ...deletedPeople };
  const each = (deleted: object | undefined, tell: (id: string, at: number) => Fields[]) =>
    Object.entries(deleted ?? {}).flatMap(([id, noted]) => {
      // Phones read whole numbers. Rounded up it would take along what was written anew in the same moment.
      const at = Math.floor(asTime(noted));
      return tell(id, at).map((op) => ({ id: `seed-del-${id}`, ts: at, ...op }) as unknown as Op);
    });
  return [
    ...each(deletedMoments, (eventId) => [{ kind: 'event-del', eventId }]),
    ...each(deletedFolders, (id) => [{ kind: 'folder-op', folder: { id, _deleted: true } }]),
    ...each(deletedPeople, (id, updatedAt) => [
      {
        kind: 'people-op',
        person: { id, _deleted: true, updatedAt, ...(named.has(id) && { name: own(_formerNames, id) }) },
      },
    ]),
    ...each(_gone, (id) => (Object.hasOwn(told, id) ? [] : unmarked(id))),
    ...each(madePrivate('cats'), (containerId) => [
      { kind: 'list-op', domain: 'shopping', op: 'delContainer', containerId },
    ]),
    ...each(madePrivate('notes'), (itemId) => [{ kind: 'list-op', domain: 'notes', op: 'del', itemId }]),
  ];
}

/** Who is on the moments that the other parent sees. Who else was among the contacts is nobody's business. */
function stillOnPhotos(): Set<string> {
  const former = new Set(Object.keys(state.config._formerNames ?? {}));
  const named = new Set<string>();
  for (const moment of former.size ? state.events : []) {
    const { tags } = moment;
    if (!Array.isArray(tags) || !tags.some((id) => former.has(id))) continue;
    if (mayLeave(moment, 'both parents')) for (const id of tags) named.add(id);
  }
  return named;
}

/** The shopping lists or notes that others have lost, though they go on here, and since when. */
function madePrivate(which: 'cats' | 'notes'): Times {
  const { shopping, notes } = state.lists;
  const records = which === 'cats' ? shopping.cats : notes.items;
  const hidden = records.filter((record) => !isShared(record) && shutAt(record.id));
  return Object.fromEntries(hidden.map(({ id }) => [id, shutAt(id)]));
}

/**
 * Who sees the folders that were hidden, and those that are gone: whoever has one from before is to know, and what was in it goes
 * where it went here.
 */
export function whoSeesFolders(): Op[] {
  const { isCoParent, folderVisibility, deletedFolders } = state.config;
  const told = Object.keys({ ...folderVisibility, ...deletedFolders }).filter(
    (id) => shutSince(id) && (isKeptToAdmin(id) || !folderById(id)),
  );
  return (isCoParent ? [] : told).map((folderId) => ({
    id: `seed-vis-${folderId}`,
    kind: 'folder-vis-op',
    folderId,
    visibility: isKeptToAdmin(folderId) ? 'custom' : 'family',
  }));
}

/** Where folders live that were ever kept on one computer. Whoever isn't told that this is over goes on keeping what is in them. */
export function whereFoldersLive(): Op[] {
  const names = Object.keys(state.config._at ?? {}).filter((name) => name.startsWith('reach '));
  return names.map((name) => {
    const folderId = name.slice('reach '.length);
    const reach = _folderIsLocalOnly(folderId) ? 'local' : 'cloud';
    return { id: `seed-reach-${folderId}`, kind: 'folder-reach-op', folderId, reach };
  });
}

/** What leaves no lasting mark when it is deleted, unless it was written again since. */
function unmarked(id: string): Fields[] {
  const what = asText(own(state.config._goneAs ?? {}, id));
  const [domain, op] = what.split(' ') as [string, string?];
  if (op) {
    const deletion = { kind: 'list-op', domain, op, [own(NAMED_BY, op) as string]: id };
    // What was on a list then is gone, also where the list has come back since.
    return heldInList(deletion) && op !== 'delContainer' ? [] : [deletion];
  }
  if (what === 'newsletter-op')
    return state.newsletters.some((issue) => issue.id === id) ? [] : [{ kind: what, op: 'delete', id }];
  const held = heldMoment(id);
  // A health record, or one of so many moments that no device remembers them all. Its id doesn't say that this is no news.
  // Its deletion is noted half a millisecond early, and told with the whole one.
  const record = { kind: 'health-op', id, op: 'delete', updatedAt: Math.ceil(goneAt(id)), _made: myRole() };
  // A phone deletes a record also to make it private, and then writes it again.
  if (held) return what === 'health-op' && isHiddenMoment(held) ? [{ ...record, scope: 'private' }] : [];
  if (state.family.some((child) => child.id === id)) return [];
  return [what === 'family-op' ? { kind: what, child: { id, _deleted: true } } : record];
}

export function changesOf(moments: readonly Moment[]): Op[] {
  return moments
    .filter(({ _at, _healthUpdatedAt, photoEditedAt }) => _at || _healthUpdatedAt || photoEditedAt)
    .flatMap((moment) => [
      ...(moment._healthUpdatedAt ? [asPhonesWrite(moment)] : []),
      ...asItIsNow(moment).map((op) => {
        const what = bringsDay({ ...op }) ? 'taken' : op.kind;
        return { ...op, id: `seed-${what}-${moment.id}` } as unknown as Op;
      }),
    ]);
}

export function healthShares(): Op[] {
  return Object.entries(state.config.healthShare ?? {}).map(([kidKey, scope]) => ({
    id: `seed-health-${kidKey}`,
    kind: 'health-share-op',
    kidKey,
    scope,
  }));
}

type Told = Pick<Config, 'holidayRegion' | 'holidayRegionAt' | 'emailTriage'>;

export function holidayRegion({ holidayRegion: region, holidayRegionAt: updatedAt = 0 }: Told): Op[] {
  return region ? [{ id: 'seed-region', kind: 'holiday-region-op', region, updatedAt }] : [];
}

/** What was done with the family's mail: each act has its own time. */
export function mailActs({ emailTriage }: Told): Op[] {
  return Object.entries(_triageForWireDesk(emailTriage, Date.now())).flatMap(([relayId, entry]) => {
    const { f, ft, d, r = {}, ur = {} } = entry;
    const acts: Fields[] = [
      { act: 'file', folderName: f?.n, ts: f?.t },
      { act: 'reopen', ts: ft },
      { act: 'delete', ts: d },
      ...Object.entries(r).map(([who, ts]) => ({ act: 'read', who, ts })),
      ...Object.entries(ur).map(([who, ts]) => ({ act: 'unread', who, ts })),
    ];
    const id = (act: Fields) => `seed-mail-${relayId}-${act.act as string}-${(act.who as string) ?? ''}`;
    const told = acts.filter(({ ts }) => ts);
    return told.map((act) => ({ id: id(act), kind: 'email-triage-op', relayId, ...act }));
  });
}
