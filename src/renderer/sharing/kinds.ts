// Every kind of change that travels between the family's devices: what it brings, how long a deletion holds, and whether it
// may leave this computer. A new kind compiles once somebody has said so here.

import type { CalendarEvent, Moment, QueuedOp, SyncOp } from '../../shared/document';
import { asId, isRecord, mapIn, type Fields } from '../../shared/ops-reducer/foreign';
import { CHILD_FIELDS, SHARED_LISTS } from '../../shared/ops-reducer/shared-records';
import {
  aboutChild,
  aboutContact,
  aboutEvent,
  aboutFolder,
  aboutHealthRecord,
  aboutHealthShare,
  aboutMoment,
  aboutNames,
  aboutNewMoment,
  aboutNewsletter,
  aboutNothing,
  aboutSubscriber,
  heldMoment,
  isOfFullCopy,
  type About,
} from './about';
import { aboutList, heldInList, listOf } from './about-lists';
import { isHiding, isKeptToAdmin } from './folders';
import { goneAt } from './gone';
import { shutAt } from './list-marks';
import { _momentOpMayTravel, isSharedEvent, mayLeave } from './push-set';

export interface Kind {
  about: (op: Fields) => About;
  /**
   * What it brings, by its place in the op: each has a latest writer of its own, whose time is kept under the name beside
   * it. A record that has no fields here carries its one time itself.
   */
  fields?: { readonly [place: string]: string };
  /** What is deleted by time comes back with a later change: a record that turns private is deleted and written again. */
  deletion?: 'for good' | 'by time';
  /** It changes a moment that must be here first. */
  waits?: true;
  /** Asked at each push: a change may have waited for days, and a parent has hidden since what it tells of. */
  mayLeave: (op: Fields) => boolean;
}

type OpKind = NonNullable<SyncOp['kind']> | 'moment';

const always = () => true;
const momentMayLeave = ({ eventId }: Fields) => _momentOpMayTravel(heldMoment(asId(eventId)));

const KINDS: { readonly [K in OpKind]: Kind } = {
  moment: {
    about: aboutNewMoment,
    deletion: 'for good',
    mayLeave: (op) => mayLeave(op as never as Moment, 'both parents'),
  },
  'event-del': { about: aboutMoment, deletion: 'for good', mayLeave: always },
  'event-cap': {
    about: aboutMoment,
    fields: { text: 'text' },
    waits: true,
    // Words that were replaced while they waited are nobody else's.
    mayLeave: (op) => momentMayLeave(op) && (heldMoment(asId(op.eventId))!.text || '') === (op.text || ''),
  },
  'event-nl': {
    about: aboutMoment,
    fields: { exclude: 'newsletterExclude', published: 'newsletterPublished' },
    waits: true,
    mayLeave: momentMayLeave,
  },
  // Also into a folder that the other parent doesn't see: it is how the moment leaves his view.
  'event-folder': {
    about: aboutMoment,
    fields: {
      folderId: 'folderId',
      'meta.type': 'type',
      'meta.kidId': 'kidId',
      'meta.from': 'from',
      'meta.occasion': 'occasion',
      'meta.subject': 'subject',
    },
    waits: true,
    mayLeave: always,
  },
  'photo-edit': {
    about: aboutMoment,
    fields: { takenAt: 'takenAt' },
    waits: true,
    mayLeave: momentMayLeave,
  },
  'media-req': { about: aboutMoment, mayLeave: always },
  'thumb-req': { about: aboutNothing, mayLeave: always },
  // Those of this computer travel as moments, and in a full copy as a phone wrote them too.
  'health-op': {
    about: aboutHealthRecord,
    deletion: 'by time',
    mayLeave: (op) => isDeletion(op) || momentMayLeave({ eventId: op.id }),
  },
  'health-share-op': { about: aboutHealthShare, fields: { scope: 'health' }, mayLeave: always },
  'folder-op': {
    about: aboutFolder,
    fields: { 'folder.name': 'name', 'folder.icon': 'icon', 'folder.visibility': 'who sees' },
    deletion: 'for good',
    mayLeave: ({ folder }) => isRecord(folder) && (!!folder._deleted || !isKeptToAdmin(asId(folder.id))),
  },
  'folder-vis-op': { about: aboutGoneFolder, fields: { visibility: 'who sees' }, mayLeave: always },
  'folder-reach-op': { about: aboutGoneFolder, fields: { reach: 'reach' }, mayLeave: always },
  'names-op': {
    about: aboutNames,
    fields: { admin: 'admin’s name', coparent: 'co-parent’s name', familyName: 'family name' },
    mayLeave: always,
  },
  'holiday-region-op': { about: aboutNothing, mayLeave: always },
  'family-op': {
    about: aboutChild,
    fields: Object.fromEntries(CHILD_FIELDS.map((field) => [`child.${field}`, field])),
    deletion: 'by time',
    mayLeave: always,
  },
  'people-op': { about: aboutContact, deletion: 'by time', mayLeave: always },
  'people-nl-op': { about: aboutSubscriber, mayLeave: always },
  'list-op': {
    about: aboutList,
    deletion: 'by time',
    // A sender's rule names its folder.
    mayLeave: (op) => isDeletion(op) || (isOnList(op) && !isKeptToAdmin(asId(mapIn(op, 'rule').folderId))),
  },
  calendar: {
    about: aboutEvent,
    deletion: 'by time',
    mayLeave: (op) => isSharedEvent(op as never as CalendarEvent),
  },
  'newsletter-op': { about: aboutNewsletter, deletion: 'by time', mayLeave: always },
  'email-triage-op': { about: aboutNothing, mayLeave: always },
  // Whoever hears of it makes the same folder, with the same in it.
  'file-email-op': { about: aboutNothing, mayLeave: ({ folderId }) => !isHiding(asId(folderId)) },
};

/** Of one that is gone too it tells whether what was in it may leave, and who sees that. */
function aboutGoneFolder(op: Fields): About {
  return { ...aboutFolder(op), deletedAt: 0 };
}

/** What a `list-op` can be about beside the shared lists. `custom`: the lists of phones. */
const OTHER_DOMAINS = ['letters', 'memory', 'custom'];

/** Whether only a later version knows what to make of a change: a kind or a list that there isn't yet. */
export function isOfLaterVersion(op: Fields): boolean {
  const domain = asId(op.domain);
  const isKnown = !domain || Object.hasOwn(SHARED_LISTS, domain) || OTHER_DOMAINS.includes(domain);
  return !kindOf(op) || (op.kind === 'list-op' && !isKnown);
}

/** Undefined for a kind of a later version. */
export function kindOf({ kind }: Fields): Kind | undefined {
  const name = asId(kind) || 'moment';
  return Object.hasOwn(KINDS, name) ? KINDS[name as OpKind] : undefined;
}

export function isDeletion({ kind, op, _deleted, child, person, folder }: Fields): boolean {
  if (kind === 'event-del' || _deleted) return true;
  if (['del', 'delContainer', 'delFolder', 'memdel', 'delete'].includes(asId(op))) return true;
  return [child, person, folder].some((record) => isRecord(record) && !!record._deleted);
}

/**
 * Of what was deleted since nobody needs to hear more than that: it may have been private at the end. With a shopping list or a
 * note that was deleted elsewhere it is otherwise: it may only have been made private there, and goes on.
 */
function isOnList(op: Fields): boolean {
  const { at, deletedAt = 0, isHidden } = aboutList(op);
  if (isHidden) return false;
  // A full copy tells of what stands here, whatever was deleted before.
  if (isOfFullCopy(op) && heldInList(op)) return true;
  const { id, listId, catId } = mapIn(op, 'item');
  // A note is a list by itself.
  const isNote = op.domain === 'notes';
  const list = asId(isNote ? id : (listId ?? catId));
  const goesOn = shutAt(list) < goneAt(list) && (isNote || op.domain === 'shopping' || !!listOf(op));
  const goneSince = Math.max(isNote ? 0 : deletedAt, goesOn ? 0 : goneAt(list));
  return !goneSince || at > goneSince;
}

/** Whether both parents may get a record or a change of one as things are now. */
export function opMayLeave(op: Moment | QueuedOp | Fields): boolean {
  return kindOf(op as Fields)?.mayLeave(op as Fields) ?? false;
}
