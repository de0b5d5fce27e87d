// Everything that the family shares, as ops for a computer that has none of it yet.

import { containersIn, SHARED_LISTS, sharedLists, wholeChild } from '../../shared/ops-reducer/shared-records';
import type { SharedListItems, ListChange, Moment, PhotoField } from '../../shared/document';
import { asId, asTime, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { isCarried } from '../../shared/document/carried';
import { myRole } from '../core/basics';
import { _lcWireItem, _opIsPrivate, _photoFlag, _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { isOfFullCopy } from '../sharing/about';
import { _cpSharedFolders } from '../sharing/folders';
import { goneAt } from '../sharing/gone';
import { timesOf } from '../sharing/latest';
import { writtenBefore } from '../sharing/list-marks';
import { mayLeave, sharedCalendarForSync } from '../sharing/push-set';
import { isStandIn } from './rules/kept-from-shared-rules';
import { _thumbFor } from './snapshot/thumbs';
import {
  changesOf,
  deletions,
  healthShares,
  whereFoldersLive,
  whoSeesFolders,
  holidayRegion,
  mailActs,
} from './seed-changes';

export type Op = { id: string; kind: string } & Record<string, unknown>;

/** Small things first: they are there even when a later batch of photos breaks off. */
export async function buildSeedCorpus(): Promise<Fields[]> {
  // Their pictures take the host a while. Nobody can hide anything between what follows then.
  for (const { photo } of [...state.family, ...Object.values(state.lettersCards.items)])
    if (isFile(photo)) await small(photo);
  const ops: Op[] = [
    ...(await children()),
    ...contacts(),
    ...names(),
    ...holidayRegion(state.config),
    ...healthShares(),
    ...mailActs(state.config),
    ...folders(),
    ...lists(),
    ...(await letters()),
    ...senderRules(),
  ];
  const moments = state.events.filter((moment) => mayLeave(moment, 'both parents'));
  // Their ids are those of their entries, and don't say that this is no news.
  const dates = sharedCalendarForSync().map((entry) => ({ ...entry, _made: myRole() }));
  const told = (records: readonly object[]) => (records as readonly Fields[]).map(dated);
  return [
    ...told([...whoSeesFolders(), ...whereFoldersLive(), ...deletions(), ...ops, ...dates]),
    ...(moments.map((moment) => withMaker(withoutFilm(unmarked(moment)))) as object[] as Fields[]),
    ...told(changesOf(moments)),
  ];
}

/**
 * Without the mark that he had it before, which counts only where it was shown again (`_sentAt`). It comes by itself, and each photo
 * would be written into a shared folder once more.
 */
function unmarked(moment: Moment): Moment {
  const { _wasShown, ...told } = moment;
  return _wasShown && !moment._sentAt ? told : moment;
}

/** The relay takes whoever sends a moment for the one who made it. */
export function withMaker(moment: Moment): Moment & { _made?: Moment['_role'] } {
  return moment._role ? { ...moment, _made: moment._role } : moment;
}

/** The copy is made later than what it tells of: what was changed since on the other computer stays there. */
function dated(op: Fields): Fields {
  if (!isOfFullCopy(op)) return op;
  const times = timesOf(op);
  return {
    ts: Math.max(0, ...Object.values(times)),
    ...op,
    ...(Object.keys(times).length && { _at: times }),
  };
}

/** The names as the family uses them now, for the other devices: null when neither is known. */
export function knownNames(): { admin: string; coparent: string } | null {
  const { admin: legacy, parentNames } = state.config;
  const partner = state.people.find(({ relationship }) => relationship === 'partner');
  const admin = parentNames?.admin || legacy?.name || '';
  const coparent = parentNames?.coparent || partner?.name || '';
  return admin || coparent ? { admin, coparent } : null;
}

async function children(): Promise<Op[]> {
  const ops: Op[] = [];
  for (const each of state.family) {
    const whole = wholeChild(each, each.photoData || (await small(each.photo)));
    // An invite brings a child's name only. Phones would take a blank for what was cleared.
    const known = Object.entries(whole).filter(([field, value]) => value || field in each);
    ops.push({ id: `seed-fam-${each.id}`, kind: 'family-op', child: Object.fromEntries(known) });
  }
  return ops;
}

function contacts(): Op[] {
  const deleted = state.config.deletedPeople ?? {};
  return state.people
    .filter(({ id }) => !Object.hasOwn(deleted, id))
    .flatMap((held) => {
      const { _at, ...person } = held;
      const { id, email, canReceive, updatedAt } = person;
      const told = { ...person, updatedAt: _at?.['rest'] ?? updatedAt };
      // Whether somebody gets the newsletter was changed later than the rest, and would make all of it later.
      const turned = { kind: 'people-nl-op', email, subscribed: !!canReceive, ts: _at?.['canReceive'] };
      return [
        // Each device makes its own, which becomes the contact once that is there.
        ...(isStandIn(held) ? [] : [{ id: `seed-ppl-${id}`, kind: 'people-op', person: told }]),
        ...(_at && email ? [{ id: `seed-nl-${id}`, ...turned }] : []),
      ];
    });
}

function names(): Op[] {
  const { familyName } = state.config;
  const known = { ...knownNames(), ...(familyName && { familyName }) };
  return Object.keys(known).length ? [{ id: 'seed-names', kind: 'names-op', ...known }] : [];
}

function folders(): Op[] {
  return _cpSharedFolders().map(({ id, name, icon }) => ({
    id: `seed-fld-${id}`,
    kind: 'folder-op',
    folder: { id, name, icon: icon || '📁', visibility: 'family' },
  }));
}

function lists(): Op[] {
  return sharedLists.flatMap(([domain]) => {
    const store = state.lists[domain];
    return listOps(domain, containersIn(store), store.items);
  });
}

function listOps(
  domain: keyof SharedListItems,
  containers: readonly { id: string }[],
  items: readonly { id: string; listId?: string; catId?: string }[],
): Op[] {
  const known = new Set(containers.map(({ id }) => id));
  // What was put on a list that somebody else had just deleted is seen again where the list comes back.
  const isToldOf = (list = '') => known.has(list) || goneAt(list) > 0;
  const held = items.filter(
    ({ listId, catId }) => !SHARED_LISTS[domain].containers || isToldOf(listId ?? catId),
  );
  return [
    ...containers.map((container) =>
      listOp(`c-${domain}-${container.id}`, { domain, op: 'container', container }),
    ),
    ...held.map((item) => listOp(`i-${domain}-${item.id}`, { domain, op: 'item', item })),
  ].filter(isShared);
}

async function letters(): Promise<Op[]> {
  const { folders: drawers, items } = state.lettersCards;
  const ops = Object.values(drawers)
    .map((folder) => listOp(`lcf-${folder.id}`, { domain: 'letters', op: 'folder', folder }))
    .filter(isShared);
  for (const item of Object.values(items)) {
    const op = { domain: 'letters', op: 'item', item } as const;
    if (_opIsPrivate(op)) continue;
    const wire = _lcWireItem(item);
    const photo = isFile(wire.photo) ? await small(wire.photo) : wire.photo;
    ops.push(listOp(`lci-${item.id}`, { ...op, item: { ...wire, photo } }));
  }
  return ops;
}

function senderRules(): Op[] {
  return Object.entries(state.memory.senderRules).map(([email, rule]) =>
    listOp(`mem-${email}`, { domain: 'memory', op: 'memrule', rule: { ...rule, email } }),
  );
}

/** Films don't travel from computer to computer; a still of each does. */
export function withoutFilm(moment: Moment): Moment {
  if (!moment.video && !moment.poster) return moment;
  const { video: _video, poster, ...rest } = moment;
  return { ...rest, photo: moment.photo || poster };
}

/** Words that were told later than they were written are no newer here than elsewhere. */
function listOp(id: string, change: object): Op {
  const item = mapIn({ ...change }, 'item');
  const writtenAt = writtenBefore(asId(item.id), asTime(item.updatedAt));
  return { id: `seed-${id}`, kind: 'list-op', ...change, ...(writtenAt && { writtenAt }) };
}

function isShared(op: Op): boolean {
  return !_opIsPrivate(op as unknown as ListChange);
}

function isFile(photo: PhotoField | undefined): boolean {
  return !!photo && !_photoFlag(photo) && !isCarried(photo) && !/^(data|https?):/i.test(String(photo));
}

/** A small picture that travels within its record; blank when there is none. */
async function small(photo: PhotoField | undefined): Promise<string> {
  return (await _thumbFor(_photoSrc(photo))) ?? '';
}
