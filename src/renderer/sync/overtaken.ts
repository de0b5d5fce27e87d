// Deletions of lists and folders that arrive out of turn. The shared rules delete or free what is in them at that moment:
// here that is also what was there before and arrives later, and never what was changed since.

import { wholeChild } from '../../shared/ops-reducer/shared-records';
import type { Person, TriageEntry } from '../../shared/document';
import { isFromCoParent } from '../../shared/ops-reducer/fold';
import { asId, asTime, isRecord, mapIn, own, put, type Fields } from '../../shared/ops-reducer/foreign';
import { _opIsPrivate, emitListOp, emitSyncOp } from '../core/outbox';
import { state } from '../core/state';
import { _tombstoneFolder, freeMoments } from '../folders/actions';
import { letterCardId } from '../folders/filing';
import { filesOf } from '../moments/media-files';
import {
  aboutChild,
  aboutContact,
  aboutHealthRecord,
  aboutSubscriber,
  heldMoment,
  isOfFullCopy,
  isSharedSince,
} from '../sharing/about';
import { aboutList, itemsOnList, listOf } from '../sharing/about-lists';
import { activeTransport, syncPushSoon } from '../sharing/ask-for-pass';
import { _folderIsLocalOnly, folderById, isHiding, isKeptToAdmin, shutSince } from '../sharing/folders';
import { goneAt, noteGone } from '../sharing/gone';
import { changeTime, noteChange, timesOf } from '../sharing/latest';
import { tellLate } from '../sharing/health-records';
import { noteShownIn } from '../sharing/once-shared';
import { asWrittenSince, tellAsWritten } from '../sharing/whole-list';
import { forgetMedia } from './deletions';
import { isMakerKnown, letWait } from './early-changes';
import { toSave } from './unsaved';

/** A change as it is to be taken when what it belongs to was deleted since. */
export function afterDeletions(op: Fields): Fields {
  const { kind, domain, item } = op;
  if (kind === undefined || kind === 'event-folder') {
    const folderId = asId(op.folderId);
    const isFreed = !!folderId && isDead(folderId) && !isHiding(folderId);
    return isFreed ? { ...op, folderId: null } : op;
  }
  if (kind !== 'list-op' || op.op !== 'item' || !isRecord(item)) return op;
  const deletedAt = goneAt(asId(item.listId ?? item.catId));
  if (!deletedAt || aboutList(op).at > deletedAt) return asWrittenSince(op);
  return { kind, domain, op: 'del', itemId: item.id, id: op.id, ts: deletedAt, _role: op._role };
}

/**
 * What was on a list when that was deleted is gone, also where the list has come back since. Phones don't know that of what
 * was put on it after an earlier deletion.
 */
export function tellGoneItem(received: Fields, { op, domain, itemId, ts }: Fields): void {
  // A shopping list may only have been private for a while, and whoever kept it tells of all that is on it.
  if (received.op !== 'item' || op !== 'del' || domain === 'shopping' || !listOf(received)) return;
  emitListOp({ domain, op, itemId } as never, asTime(ts));
}

/** Answers whether the op deletes a folder that isn't here, which is then remembered. */
export function buryUnknownFolder({ kind, folder }: Fields): boolean {
  const id = kind === 'folder-op' && isRecord(folder) && folder._deleted ? asId(folder.id) : '';
  if (!id || folderById(id) || isDead(id)) return false;
  freeMoments(id);
  _tombstoneFolder(id);
  return true;
}

/** A folder that was deleted here while it was hidden there, and is shared again: its deletion was refused then. */
export function tellDeadFolder({ kind, folder, again }: Fields): void {
  const id = kind === 'folder-op' && again && isRecord(folder) ? asId(folder.id) : '';
  if (!id || !isDead(id) || activeTransport() === 'folder') return;
  emitSyncOp({ kind: 'folder-op', folder: { id, _deleted: true } });
  syncPushSoon();
}

/**
 * Phones take the name of a folder that they hear last: an older one, when it is shown again where nobody knew the new one yet.
 * They hear the new one once more.
 */
export function tellNewName(op: Fields, isNew: boolean): void {
  const told = op.kind === 'folder-op' ? mapIn(op, 'folder') : {};
  const held = told._deleted ? undefined : folderById(asId(told.id));
  if (!held || isKeptToAdmin(held.id)) return;
  const { id, name, icon } = held;
  const _at = timesOf({ kind: op.kind, folder: { id, name, icon } });
  const [toldAt, shownAt] = [asTime(op.ts), shutSince(id)];
  const known = (['name', 'icon'] as const).filter((field) => _at[`folder.${field}`]);
  const isLacked = (field: 'name' | 'icon') => {
    if (!told[field] || told[field] === held[field]) return isNew && !!told[field] && toldAt < shownAt;
    const knownAt = _at[`folder.${field}`]!;
    return toldAt > knownAt && (asTime(mapIn(op, '_at')[`folder.${field}`]) || toldAt) < knownAt;
  };
  // Right after that one: somebody else may have given it a still newer name.
  const at = Math.max(toldAt, shownAt) + 1;
  const answer = `named-${id}-${at}-${Object.values(_at).join('-')}`;
  if (!known.some(isLacked) || state.listOps.some((each) => each.id === answer)) return;
  const named = { ...(known.includes('name') && { name }), ...(known.includes('icon') && { icon }) };
  emitSyncOp({ id: answer, kind: 'folder-op', folder: { id, ...named }, _at }, at);
  syncPushSoon();
}

/**
 * The other parent deleted a folder of his own. One of her computers that heard who sees it before it heard of the folder can't
 * tell whose it was, and takes her word.
 */
export function confirmDeletion({ kind, folder, _role }: Fields): void {
  if (kind !== 'folder-op' || !isRecord(folder) || !folder._deleted) return;
  if (_role !== 'coparent' || state.config.isCoParent) return;
  emitSyncOp({ kind: 'folder-op', folder: { id: asId(folder.id), _deleted: true } });
  syncPushSoon();
}

/**
 * Deletes what was in a list when it was deleted. One that was changed since stays with all that is on it, and whoever
 * heard of the deletion first gets that again. Answers whether anything changed.
 */
export function emptyDeletedList(op: Fields): boolean {
  if (op.kind !== 'list-op' || op.op !== 'delContainer') return false;
  const { at, changedAt = 0, deletedAt = 0 } = aboutList(op);
  if (deletedAt >= at) return false;
  const { older } = itemsOf(op, at);
  if (changedAt > at) {
    // What was on it then and arrives later is gone all the same.
    toSave(...noteChange(op));
    for (const item of older) tellAsWritten({ domain: op.domain, op: 'item', item });
    syncPushSoon();
    return false;
  }
  if (!older.length) return false;
  const gone = new Set(older);
  const store = storeOf(op);
  store.items = store.items!.filter((item) => !gone.has(item));
  return true;
}

/**
 * A child that was changed here since it was deleted elsewhere stays. Whoever heard of the deletion first has nothing of it
 * but that change, and gets the rest again.
 */
export function keepChangedChild(op: Fields): void {
  const deleted = op.kind === 'family-op' ? mapIn(op, 'child') : {};
  const child = state.family.find(({ id }) => id === deleted.id);
  if (!deleted._deleted || !child || aboutChild(op).at <= goneAt(child.id)) return;
  toSave(...noteChange(op));
  emitSyncOp({ kind: 'family-op', child: wholeChild(child) });
  syncPushSoon();
}

/**
 * Somebody filed a moment that isn't here, or no more. Whoever had it then has made a card of it or taken one away, and here
 * it ends the same. Answers whether a card went.
 */
export function settleCard(op: Fields): boolean {
  const { kind, eventId, folderId, ts } = op;
  const id = asId(eventId);
  if (kind !== 'event-folder' || !id || heldMoment(id) || isOfFullCopy(op)) return false;
  const itemId = letterCardId({ id });
  const { items } = state.lettersCards;
  const card = Object.hasOwn(items, itemId) ? items[itemId] : undefined;
  if (folderId === 'letters') {
    const isDeleted = Object.hasOwn(state.config.deletedMoments ?? {}, id);
    // A card that went before this filing has been made anew by it.
    if (!isDeleted || card || goneAt(itemId) > asTime(ts)) return false;
    const at = changeTime(ts);
    noteGone(itemId, at);
    toSave('config');
    emitListOp({ domain: 'letters', op: 'del', itemId }, at);
    syncPushSoon();
    return false;
  }
  noteGone(itemId, asTime(ts));
  toSave('config');
  const isNewer = asTime(card?.updatedAt) > asTime(ts);
  if (!card || isNewer || _opIsPrivate({ domain: 'letters', op: 'item', item: card })) return false;
  forgetMedia({ id: itemId, held: true, files: filesOf(itemId) });
  delete items[itemId];
  return true;
}

/** Keeps from the shared rules what they would change and mustn't. To call the answer once they are done. */
export function setAside(op: Fields): () => void {
  const { kind, folder } = op;
  if (kind === 'folder-op' || kind === 'folder-vis-op')
    noteShownIn(asId(mapIn(op, 'folder').id) || asId(op.folderId));
  switch (kind) {
    case 'list-op':
      return op.op === 'delContainer' ? newerItems(op) : nothing;
    case 'folder-op':
      if (!isRecord(folder)) return nothing;
      if (folder._deleted) return whatStaysHere(asId(folder.id));
      // They open each folder that they make, unless the change says who sees it.
      return folder.visibility ? nothing : whoSees(asId(folder.id));
    case undefined:
      return comesBack(op);
    case 'event-del':
      return deletedInAdvance(op);
    case 'health-op':
      return newerFields(op);
    case 'people-op':
    case 'people-nl-op':
      return subscription(op);
    case 'email-triage-op':
      return () => triage(op);
    default:
      return nothing;
  }
}

const nothing = () => undefined;

function newerItems(op: Fields): () => void {
  const store = storeOf(op);
  const { newer } = itemsOf(op, aboutList(op).at);
  const kept = new Set(newer);
  if (newer.length) store.items = store.items!.filter((item) => !kept.has(item));
  return () => void store.items?.push(...newer);
}

/** They note when such a deletion arrived, and not when it was made. Of several the latest counts. */
function deletedInAdvance(op: Fields): () => void {
  const id = asId(op.eventId);
  const known = asTime(own(state.config._pendingCpDeletes ?? {}, id));
  return () => {
    const { _pendingCpDeletes: pending = {} } = state.config;
    if (asTime(op.ts) && Object.hasOwn(pending, id))
      pending[id] = Math.max(known, isFromCoParent(op) ? asTime(op.ts) : 0);
  };
}

/** They let nothing in that was deleted for good, or by the other parent before it was here. */
function comesBack(op: Fields): () => void {
  const id = asId(op.id);
  const { deletedMoments, _pendingCpDeletes } = state.config;
  const deletedAt = asTime(own(_pendingCpDeletes ?? {}, id));
  if (!isSharedSince(op))
    return () => {
      if (deletedAt && Object.hasOwn(state.config.deletedMoments ?? {}, id)) noteGone(id, deletedAt);
    };
  for (const deleted of [deletedMoments, _pendingCpDeletes]) delete deleted?.[id];
  toSave('config');
  return nothing;
}

/** With a folder they forget that its moments stay on this computer, and where these were. */
function whatStaysHere(folderId: string): () => void {
  if (!_folderIsLocalOnly(folderId)) return nothing;
  const moments = state.events.filter((moment) => moment.folderId === folderId);
  return () => {
    put((state.config.folderReach ??= {}), folderId, 'local');
    for (const moment of moments) moment.folderId = folderId;
  };
}

function whoSees(folderId: string): () => void {
  const visibilities = (state.config.folderVisibility ?? {}) as Fields;
  const known = own(visibilities, folderId);
  return known ? () => put(visibilities, folderId, known) : nothing;
}

/**
 * They take whoever changed a folder first for the one who made it, and the co-parent could then not delete his own. Answers
 * whether that was put right: his deletion waits for it.
 */
export function noteMaker(op: Fields): boolean {
  const { kind, folder, _role } = op;
  const made = kind === 'folder-op' && isRecord(folder) ? folderById(asId(folder.id)) : undefined;
  if (!made || _role !== 'coparent' || made._role || made.createdAt) return false;
  // He says who sees a folder only when he makes it.
  const isTold = !!mapIn(op, 'folder').visibility && !isOfFullCopy(op);
  if (!isTold && isMakerKnown(made)) return false;
  made._role = 'coparent';
  const { id } = made;
  const ts = goneAt(id);
  if (ts) letWait({ kind: 'folder-op', id: `gone-${id}`, folder: { id, _deleted: true }, ts, _role });
  return true;
}

/**
 * A phone writes a health record as a whole; a computer changes single fields of it. What a phone writes after the deletion
 * brings the record back, and its files and later changes with it.
 */
function newerFields(op: Fields): () => void {
  const { at, home } = aboutHealthRecord(op);
  const deleted = (state.config.deletedMoments ?? {}) as Fields;
  const id = asId(op.id);
  if (!home && Object.hasOwn(deleted, id))
    return () => {
      if (!heldMoment(id)) return;
      delete deleted[id];
      toSave('config');
    };
  const newer = Object.entries(home?._at ?? {}).filter(([, changedAt]) => changedAt > at);
  const kept = newer.map(([field]) => [field, (home as Fields)[field]]);
  // Phones put each record into the health folder, and would show it to whoever it is kept from.
  const folderId = asId((home as Fields | undefined)?.folderId);
  if (folderId && isHiding(folderId)) kept.push(['folderId', folderId]);
  return () => {
    Object.assign(home ?? {}, Object.fromEntries(kept));
    tellLate(heldMoment(id), at);
  };
}

/**
 * A phone turns a contact's newsletter on or off by itself, and the shared rules take that for a change of all of it: what
 * was changed about the contact just before would be lost.
 */
function subscription(op: Fields): () => void {
  const isSwitch = op.kind === 'people-nl-op';
  const { id, email, _deleted } = isSwitch ? op : mapIn(op, 'person');
  const ofEmail = () =>
    state.people.filter((each) => each.email?.toLowerCase() === asId(email).toLowerCase());
  const standIn = ofEmail().find((each) => each._at?.['rest'] === 0 && each.name === each.email);
  const person = isSwitch ? ofEmail()[0] : (state.people.find((each) => each.id === id) ?? standIn);
  // A switch can be here before its contact. The shared rules make one for it, which then becomes that contact.
  if (!person && isSwitch)
    return () => {
      for (const made of ofEmail()) made._at = { rest: 0, canReceive: asTime(op.ts) };
    };
  if (person && _deleted) keepSwitch(person);
  if (!person || _deleted) return nothing;
  if (!isSwitch) person.id = asId(id);
  const { at } = isSwitch ? aboutSubscriber(op) : aboutContact(op);
  const rest = person._at?.['rest'] ?? asTime(person.updatedAt);
  if (isSwitch) return () => void (person._at = { rest, canReceive: at });
  const { canReceive } = person;
  const switchedAt = asTime(person._at?.['canReceive']);
  person.updatedAt = rest;
  delete person._at;
  if (switchedAt < at) return nothing;
  return () =>
    void Object.assign(person, {
      canReceive,
      updatedAt: switchedAt,
      _at: { rest: at, canReceive: switchedAt },
    });
}

/** Whether somebody gets the newsletter still holds, should a later change bring the contact back. */
function keepSwitch({ id, email = '', canReceive, _at }: Person): void {
  const ts = asTime(_at?.['canReceive']);
  if (ts && email) letWait({ kind: 'people-nl-op', id: `switch-${id}`, email, subscribed: !!canReceive, ts });
}

/** They take back only what is there: what was taken back before it arrived would stand. */
function triage({ relayId, act, who, ts }: Fields): void {
  const entry = own((state.config.emailTriage ?? {}) as Fields, asId(relayId)) as TriageEntry | undefined;
  const at = asTime(ts);
  if (!entry || !at) return;
  if (act === 'reopen' && !entry.f) entry.ft = Math.max(at, asTime(entry.ft));
  if (who === 'admin' || who === 'coparent') {
    const { r = {}, ur = {} } = entry;
    if (act === 'unread' && !r[who]) entry.ur = { ...ur, [who]: Math.max(at, asTime(ur[who])) };
    else if (asTime(r[who]) < asTime(ur[who])) delete r[who];
  }
  toSave('config');
}

interface Store {
  items?: Fields[];
}

function storeOf({ domain }: Fields): Store {
  return mapIn(state.lists as unknown as Fields, asId(domain)) as Store;
}

function itemsOf(op: Fields, at: number): { older: Fields[]; newer: Fields[] } {
  const items = itemsOnList(op);
  const isNewer = (item: Fields) => asTime(item.updatedAt) > at;
  return { older: items.filter((item) => !isNewer(item)), newer: items.filter(isNewer) };
}

function isDead(folderId: string): boolean {
  return Object.hasOwn(state.config.deletedFolders ?? {}, folderId) && !folderById(folderId);
}
