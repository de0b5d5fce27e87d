// What the shared rules would change here and mustn't: they were made for one device that hears of everything in turn. "They" are
// these rules.

import type { Moment, Person, TriageEntry } from '../../../shared/document';
import { isFromCoParent } from '../../../shared/ops-reducer/fold';
import { asId, asTime, isRecord, mapIn, own, put, type Fields } from '../../../shared/ops-reducer/foreign';
import { state } from '../../core/state';
import { toSave } from '../../core/records/to-save';
import { keepName } from '../../people/contacts';
import {
  aboutContact,
  aboutHealthRecord,
  aboutMoment,
  aboutSubscriber,
  heldMoment,
  outlastsDeletion,
} from '../../sharing/about';
import { aboutList, itemsOnList } from '../../sharing/about-lists';
import { _folderIsLocalOnly, isHiding } from '../../sharing/folders';
import { deletedBy, noteGone } from '../../sharing/gone';
import { asPhonesWrite, passOnLate } from '../../sharing/health-records';
import { asWritten, everChanged } from '../../sharing/moment-changes';
import { noteShownIn } from '../../sharing/once-shared';
import { HEALTH_SCOPED } from '../../sharing/scopes';
import { keepIssue } from '../effects/newsletter-work';
import { letWait } from './waiting-changes';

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
    case 'event-del': {
      const held = heldMoment(asId(op.eventId));
      // A phone may have written a health record anew since, which is on its way.
      if (held && HEALTH_SCOPED.includes(held.type)) keepChanges(held, aboutMoment(op).at);
      return deletedInAdvance(op);
    }
    case 'health-op':
      return newerFields(op);
    case 'people-op':
    case 'people-nl-op':
      return subscription(op);
    case 'email-triage-op':
      return () => triage(op);
    case 'newsletter-op':
      return keepIssue(op);
    default:
      return nothing;
  }
}

const nothing = () => undefined;

function newerItems(op: Fields): () => void {
  const { at } = aboutList(op);
  return takeOff(
    op,
    itemsOnList(op).filter((item) => asTime(item.updatedAt) > at),
  );
}

/** Takes some of its items off a list. The answer puts them back. */
export function takeOff({ domain }: Fields, items: readonly Fields[]): () => void {
  if (!items.length) return nothing;
  const store = mapIn(state.lists as unknown as Fields, asId(domain)) as { items: Fields[] };
  store.items = store.items.filter((item) => !items.includes(item));
  return () => void store.items.push(...items);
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
  if (!outlastsDeletion(op))
    return () => {
      if (deletedAt && Object.hasOwn(state.config.deletedMoments ?? {}, id))
        noteGone(id, deletedAt, { kind: 'event-del' });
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
 * A phone writes a health record as a whole; a computer changes single fields of it. What a phone writes after the deletion
 * brings the record back, and its files and later changes with it.
 */
function newerFields(op: Fields): () => void {
  const { at, home } = aboutHealthRecord(op);
  const id = asId(op.id);
  const isWritten = !deletedBy(op);
  if (home && !isWritten) keepChanges(home as Moment);
  const newer = Object.entries(home?._at ?? {}).filter(([, changedAt]) => changedAt > at);
  const kept = Object.fromEntries(newer.map(([field]) => [field, (home as Fields)[field]]));
  // Phones put each record into the health folder, and would show it to whoever it is kept from.
  const folderId = asId((home as Fields | undefined)?.folderId);
  if (folderId && isHiding(folderId)) kept['folderId'] = folderId;
  return () => {
    const record = heldMoment(id);
    if (!record) return;
    Object.assign(record, kept);
    // Whoever was off may have it in another folder, and hears of this one in a full copy.
    if (isWritten && !('folderId' in kept)) (record._at ??= {})['folderId'] = asTime(record._healthUpdatedAt);
    const { deletedMoments = {} } = state.config;
    if (Object.hasOwn(deletedMoments, id)) {
      delete deletedMoments[id];
      toSave('config');
    }
    passOnLate(record, at);
  };
}

/** The record may only be private, and be told again by somebody who hasn't heard of these yet. */
function keepChanges(record: Moment, since = 0): void {
  if (asTime(record._healthUpdatedAt) > since) letWait({ ...asPhonesWrite(record) });
  for (const kind of everChanged(record)) {
    const change = asWritten(record, kind);
    if (kind !== 'photo-edit' && change.ts > since)
      letWait({ ...change, id: `${kind}-${record.id}-${change.ts}` });
  }
}

/**
 * A phone turns a contact's newsletter on or off by itself, and the shared rules take that for a change of all of it: what
 * was changed about the contact just before would be lost.
 */
function subscription(op: Fields): () => void {
  const isSwitch = op.kind === 'people-nl-op';
  const { id, email, name, _deleted } = isSwitch ? op : mapIn(op, 'person');
  const ofEmail = () =>
    state.people.filter((each) => each.email?.toLowerCase() === asId(email).toLowerCase());
  const standIn = ofEmail().find(isStandIn);
  const person = isSwitch ? ofEmail()[0] : (state.people.find((each) => each.id === id) ?? standIn);
  // A switch can be here before its contact. The shared rules make one for it, which then becomes that contact.
  if (!person && isSwitch)
    return () => {
      for (const made of ofEmail()) made._at = { rest: 0, canReceive: asTime(op.ts) };
    };
  if (_deleted) keepName(asId(id), asId(name));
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

/** Whether it was only made because a phone turned the newsletter on or off for an address that wasn't known here yet. */
export function isStandIn({ name, email, _at }: Person): boolean {
  return _at?.['rest'] === 0 && name === email;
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
