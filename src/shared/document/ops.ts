// What travels between the family's devices, and what folding it into the document asks of the device.
// Ops that arrive are foreign data: these types help the code that makes them and the code that has checked them.

import type { CalendarEvent } from './calendar';
import type { Milliseconds, PhotoField, Role, Scope, SenderRole, Times } from './common';
import type { Child } from './family';
import type { Folder } from './folder';
import type { EmailAttachment } from './inbox';
import type { LettersFolder, LettersItem } from './letters';
import type { ListContainer, SharedListItems } from './lists';
import type { SenderRule } from './memory';
import type { FilingMeta, Moment } from './moment';
import type { Newsletter } from './newsletter';
import type { Person } from './person';

interface Op<Kind extends string> {
  kind: Kind;
  /** The op's identity: the relay takes each id once. The outbox gives one to an op that has none. */
  id?: string;
  /** When it was queued; the outbox's stamp. */
  ts?: Milliseconds;
  /**
   * What it tells of was kept from others until now; since when, where that is known. Whoever has written about it later
   * tells that once more: it was told in vain.
   */
  again?: Milliseconds;
  /** When each part of it was written, where that wasn't when it was queued. */
  _at?: Times;
  /** Stamped by the transport on delivery. Absent on an op that this device applies to itself. */
  _role?: SenderRole;
}

type ListDomain = keyof SharedListItems;

/** A change of lists, letters or learned sender rules, without what `emitListOp` adds. */
export type ListChange =
  | { [D in ListDomain]: { domain: D; op: 'item'; item: SharedListItems[D] } }[ListDomain]
  /** `withList`: it went with its list, which may only have been made private and goes on somewhere. */
  | { domain: ListDomain; op: 'del'; itemId: string; withList?: true }
  | { domain: Exclude<ListDomain, 'notes'>; op: 'container'; container: ListContainer }
  | { domain: Exclude<ListDomain, 'notes'>; op: 'delContainer'; containerId: string }
  | { domain: 'letters'; op: 'item'; item: LettersItem }
  | { domain: 'letters'; op: 'del'; itemId: string }
  | { domain: 'letters'; op: 'folder'; folder: LettersFolder }
  | { domain: 'letters'; op: 'delFolder'; folderId: string }
  | { domain: 'memory'; op: 'memrule'; rule: SenderRule }
  | { domain: 'memory'; op: 'memdel'; email: string };

export type ListOp = Op<'list-op'> & ListChange;

/** A calendar event's revision; with `_deleted` its deletion at `updatedAt`. */
export type CalendarOp = CalendarEvent & { kind: 'calendar'; _deleted?: boolean; _role?: SenderRole };

/** A phone's health record by its own id, or with `op` `delete` its deletion. */
export type HealthOp = Pick<
  Moment,
  | 'id'
  | 'ts'
  | 'kidId'
  | 'hkind'
  | 'title'
  | 'text'
  | 'growth'
  | 'vaccine'
  | 'nextDue'
  | 'severity'
  | 'photo'
  | 'scope'
> & { kind: 'health-op'; op?: string; _deleted?: boolean; updatedAt?: Milliseconds; _role?: SenderRole };

export type NamesOp = Op<'names-op'> & { admin?: string; coparent?: string; familyName?: string };
export type HealthShareOp = Op<'health-share-op'> & { kidKey: string; scope: Scope };
export type HolidayRegionOp = Op<'holiday-region-op'> & { region: string; updatedAt: Milliseconds };
export type FamilyOp = Op<'family-op'> & { child: Child & { _deleted?: boolean } };
export type PeopleOp = Op<'people-op'> & { person: Person & { _deleted?: boolean } };
export type PeopleNewsletterOp = Op<'people-nl-op'> & { email: string; subscribed?: boolean; name?: string };

export type FolderOp = Op<'folder-op'> & {
  folder: Pick<Folder, 'id' | 'name' | 'icon'> & { visibility?: 'family' | 'custom'; _deleted?: boolean };
};
export type FolderVisibilityOp = Op<'folder-vis-op'> & { folderId: string; visibility: 'family' | 'custom' };
export type FolderReachOp = Op<'folder-reach-op'> & { folderId: string; reach: 'local' | 'cloud' };

export type MomentDeleteOp = Op<'event-del'> & {
  eventId?: string;
  targetId?: string;
  /** Undoes a bulk add: no copy goes into the bin. */
  noBin?: boolean;
};
export type CaptionOp = Op<'event-cap'> & { eventId: string; text: string };
export type MomentNewsletterOp = Op<'event-nl'> & {
  eventId: string;
  exclude: boolean;
  /** It went out in a newsletter. That is never taken back. */
  published?: true;
};
export type MomentFolderOp = Op<'event-folder'> & {
  eventId: string;
  folderId: string | null;
  meta?: FilingMeta | null;
};
export type PhotoEditOp = Op<'photo-edit'> & {
  eventId: string;
  photo?: PhotoField;
  editedAt?: Milliseconds;
  /** `photo` is the unedited picture again. */
  revert?: boolean;
  /** A phone that doesn't hold the unedited picture asks for it. */
  revertReq?: boolean;
  /** When it was taken, as an import has found out. It comes alone: phones pass over a change without a picture. */
  takenAt?: Milliseconds;
};

export type EmailTriageOp = Op<'email-triage-op'> & {
  relayId: string;
  act: 'read' | 'unread' | 'file' | 'reopen' | 'delete';
  who?: Role;
  folderName?: string;
};
export type FileEmailOp = Op<'file-email-op'> & {
  relayId: string;
  subject?: string;
  summary?: string;
  fullBody?: string;
  attachments?: EmailAttachment[];
  folderName?: string;
  /** Phones don't tell it. */
  folderId?: string;
  childName?: string;
  dates?: unknown[];
  notes?: string;
  senderEmail?: string;
  senderName?: string;
  updatedAt?: Milliseconds;
};

export type NewsletterOp = Op<'newsletter-op'> & {
  op: 'delete' | 'mark-sent' | 'send' | 'save';
  newsletter?: Newsletter;
  send?: boolean;
  alreadySent?: boolean;
};

export type MediaRequestOp = Op<'media-req'> & { eventId: string };
export type ThumbnailRequestOp = Op<'thumb-req'> & { ids: string[] };

/** A moment travels as itself. */
export type MomentOp = Moment & { kind?: undefined };

/** What the outbox holds beside list changes. */
export type DocumentOp =
  | NamesOp
  | HealthShareOp
  | HolidayRegionOp
  | FamilyOp
  | PeopleOp
  | PeopleNewsletterOp
  | FolderOp
  | FolderVisibilityOp
  | FolderReachOp
  | MomentDeleteOp
  | CaptionOp
  | MomentNewsletterOp
  | MomentFolderOp
  | PhotoEditOp
  | EmailTriageOp
  | FileEmailOp
  | NewsletterOp
  | MediaRequestOp
  | ThumbnailRequestOp;

export type SyncOp = DocumentOp | ListOp | CalendarOp | HealthOp | MomentOp;

/** An op in the outbox. */
export type QueuedOp = (DocumentOp | ListOp) & { id: string; ts: Milliseconds };

export type StoreName = 'events' | 'config' | 'people' | 'family' | 'lists' | 'newsletters' | 'calendar';

export type RedrawnView =
  | 'timeline'
  | 'health'
  | 'calendar'
  | 'settings'
  | 'inbox'
  | 'family'
  | 'folderStrip'
  | 'newsletter';

/** What an applied op asks of the device: one record with one key each, carried out in order. */
export type Effect =
  /** Save the store. `lists` stands for letters and sender rules too. */
  | { persist: StoreName }
  | { render: RedrawnView }
  | { notify: { type: 'moment' | 'own' | 'cal' | 'list' | 'todoDone'; text?: string } }
  /** Send this op on to the family. */
  | { broadcast: DocumentOp }
  /** Publish this moment's media again. */
  | { mediaRefresh: string }
  | { fileMoment: { eventId: string; folderId: string | null; meta: FilingMeta | null } }
  | { calEventDelete: string }
  | { newsletter: NewsletterWork }
  | { mediaReq: string }
  | { thumbReq: string[] }
  | { fileEmail: FileEmailOp }
  /** A co-parent's delete of this moment or folder was refused. */
  | { deleteBlocked: string }
  | { folderTab: Folder }
  | { folderRemoved: string }
  /** For devices that keep their lists without photos. */
  | { listPhoto: { domain: 'recipes'; id: string; photo: string } }
  | { listPhotoDel: { domain: 'recipes'; ids: string[] } }
  /** No rule knows this kind. */
  | { unknown: string };

export type NewsletterWork =
  | { mode: 'send'; id: string }
  | { mode: 'save'; entryId: string; alreadySent: boolean; send: boolean };
