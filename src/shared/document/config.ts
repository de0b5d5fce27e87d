import type { Milliseconds, PhotoField, Scope, Times, TimeText } from './common';
import type { BinEntry, Folder, FolderVisibility } from './folder';
import type { EmailAttachment, MailFiling, TriageEntry } from './inbox';
import type { FilingMeta, Moment } from './moment';
import type { NewsletterWork, SyncOp } from './ops';

/** What is kept of a health record that another device has deleted or made private. */
export interface FilesLeft extends Partial<Omit<Moment, 'video' | 'poster'>> {
  /** By the relay's clock. */
  since?: Milliseconds;
}

/** How an e-mail was filed, and which of its attachments are still to come. */
export interface LateFiling extends MailFiling {
  files: Pick<EmailAttachment, 'id' | 'name' | 'type'>[];
}

/**
 * The family's settings record. What says "shared" reaches the family's other devices, and only through its own op;
 * everything else belongs to this computer.
 */
export interface Config {
  /** This computer belongs to a family. */
  setupComplete?: boolean;
  /** The family's account on the relay. */
  accountId?: string;
  /** Where the family forwards its mail to. */
  inboxAddress?: string;
  isCoParent?: boolean;
  /** Joined by an archive invite. */
  archiveMachine?: boolean;
  /** What the invite granted that this computer joined with. */
  coParentAccess?: CoParentAccess | null;
  /** Written by earlier versions and only read. */
  admin?: { name?: string; email?: string };
  /** The parent's own address, trusted for forwarded mail. */
  parentEmail?: string;

  /** Shared. */
  parentNames?: { admin?: string; coparent?: string };
  /** Shared; at most 60 characters. */
  familyName?: string;
  /** Shared: default scope of new health records, by child's id, `adult:admin`, `adult:coparent` or `_family`. */
  healthShare?: { [person: string]: Scope };
  /** Shared: blank when never asked, `none` when turned off, else a region such as `AU-QLD`. */
  holidayRegion?: string;
  holidayRegionAt?: Milliseconds;

  /** Shared, like the four maps below. */
  folders?: Folder[];
  folderVisibility?: { [folderId: string]: FolderVisibility };
  /** Folders whose media stay on this computer. */
  folderReach?: { [folderId: string]: 'local' };
  deletedFolders?: Times;
  deletedPeople?: Times;
  /** Shared; the newest 400. */
  deletedMoments?: Times;
  /** Shared: how each e-mail was dealt with, by its relay id. */
  emailTriage?: { [relayId: string]: TriageEntry };

  /** What the co-parent had and no longer may have. */
  cpWithdrawn?: Times;
  cpWithdrawnFolders?: Times;
  /** The admin's bin, kept only on a hub that asks for one. */
  recentlyDeleted?: { [key: string]: BinEntry };
  /** By the records' ids. */
  _filesLeft?: { [recordId: string]: FilesLeft };
  /**
   * How the parts are elsewhere that were changed on a computer that keeps the archive, by the records' ids. Of a record that was
   * made there, and that nobody else has: null, and once it is changed how they were first, with `_madeHere`.
   */
  _othersHave?: { [recordId: string]: { photo?: PhotoField | null } | null };
  /** Deletes and filings that arrived before their moment. */
  _pendingCpDeletes?: Times;
  _pendingFolderFiles?: { [momentId: string]: { folderId: string | null; meta: FilingMeta | null } };
  /** Other changes that wait for what they are about. */
  _earlyChanges?: SyncOp[];

  /** When each of these settings changed, such as `who sees f_1`. Kept for good. */
  _at?: Times;
  /** What was deleted, by the records' ids. The lasting marks of folders, people and moments are the family's own. */
  _gone?: Times;
  /** What each of them was (`sharing/gone`). */
  _goneAs?: { [id: string]: string };
  /** What deleted contacts were called, by their ids: they stay on the moments that they are tagged in. */
  _formerNames?: { [personId: string]: string };
  /** Until when each other computer has all that this one sent, by the relay's clock. */
  _heardUntil?: Times;
  /** Since when something is missing that both parents should have. */
  _lacksSince?: Milliseconds;
  /** Moments that were made of what the phones show of them, by their ids. */
  _fromPhones?: { [momentId: string]: true };
  /** By the record's id the marks of what the phones were given last, the newest first; blank for a picture left out. */
  _givenPictures?: { [recordId: string]: string[] };
  /**
   * The account and the computer in whose place this one came, once the others were asked there for what its backup lacks. With `back`
   * that one was asked itself.
   */
  _askedAnew?: string;
  /** Issues that a phone asked to have mailed and that aren't known to have gone out, by their ids. */
  _toMail?: { [issueId: string]: { at: Milliseconds; heardAt: Milliseconds; mode: NewsletterWork['mode'] } };
  /** Of the last time without any computer: until when it lasted, once a parent has closed the line that tells of it. */
  _lostSeen?: Milliseconds;
  /** More e-mails came while this computer was off than a check lists, and the older ones aren't here yet. */
  _olderMailWaits?: true;
  /** E-mails that are filed but for these attachments. */
  _lateMailFiles?: LateFiling[];

  notify?: NotifySettings;

  tourSeen?: boolean;
  /** ISO times at which nudges were used. */
  dismissedNudges?: { [nudge: string]: string };
  /** The checklist: `true`, `auto`, `invited` or `skipped` for a step that is done; `hidden` ends it. */
  onboard?: { hidden?: boolean; [step: string]: string | boolean | undefined };
  _obDeviceBaseline?: string[];
  _obPhoneFix?: boolean;

  newsletterCadence?: 'monthly' | 'fortnightly' | 'weekly' | 'off';
  lastNewsletterAt?: Milliseconds;
  referralCode?: string;
  /** Addresses that are left out of the next sends. */
  disabledNewsletterSubscribers?: string[];
  /** Folded into the contacts at load, then empty. */
  newsletterSubscribers?: { email?: string; name?: string; subscribed?: boolean }[];

  /** As the relay last answered it. */
  emailAllowlist?: string[];
  /** Whom this computer has once put on that list, or taken off it: it lets none of them in again by itself. */
  _letIn?: string[];
  /** What a parent chose to remember about a child, by the child's id. */
  childProfiles?: { [kidId: string]: { facts: ChildFact[] } };

  photoFolder?: string;
  photoCount?: number;
  importParts?: Partial<ImportParts>;
  lastBackupAt?: Milliseconds;

  recipesSeeded?: boolean;
  wishlistSeeded?: boolean;
  recipesIntroSeen?: boolean;
  wishlistIntroSeen?: boolean;

  /** A removed co-parent's computer still holds the family's access code. */
  cpKeyExposed?: boolean;
  /** When each co-parent machine was last sent the full copy, by device id. */
  coParentSeeded?: Times;
  /** Media that phones asked for. */
  mediaRequests?: Times;
  mvisRatchet?: Milliseconds;
  /** `failures`: how many there have been in a row. */
  _snapLast?: { at: Milliseconds; ok: boolean; error?: string; bytes?: number; failures?: number };
  /** `updatedAt` of the copy for the phones that this computer wrote last: whatever else they have brings news. */
  _toldPhonesAt?: Milliseconds;
  /** The same when an older backup was put back on this very computer: whoever does that wants it as it was then. */
  _putBackAfter?: Milliseconds;
  /** These records came out of a backup, and the mailbox hasn't been looked at since. */
  _isPutBack?: boolean;
  /**
   * Records couldn't be read. The disk may give them at the next start (`maybe`); what is missing then comes back from the
   * family's other devices (`gone`), and this stays until it is here.
   */
  _lostRecords?: 'maybe' | 'gone';
  /** Since when the moments are among them. */
  _lostMoments?: Milliseconds;
  _snapShed?: { at: Milliseconds; counts: { [what: string]: number }; bytes: number };
  _namesOpV?: number;
  /** The last five pulls that brought something. */
  _notifDebug?: PullRecord[];
}

/** The export of several ZIPs of which a parent brought one in last. */
export interface ImportParts {
  /** The export's own, by which ZIPs are known that are downloaded later. Blank where another export may have the same. */
  name: string;
  /** By which its parts can be sent to the family. */
  runs: string[];
  /** The paths of those still to come. */
  left: string[];
}

export interface CoParentAccess {
  folders?: Pick<Folder, 'id' | 'name' | 'icon' | 'type'>[];
}

export interface NotifySettings {
  /** Any notification about the family's activity at all. */
  master: boolean;
  moments: boolean;
  calendar: boolean;
  todos: boolean;
  /** Moments of the family's own phone landing here. */
  ownUploads: boolean;
  quiet: boolean;
  /** Quiet hours that start later than they end run past midnight. */
  quietStart: TimeText;
  quietEnd: TimeText;
}

export interface ChildFact {
  text: string;
  source: string;
  /** ISO. */
  ts: string;
}

export interface PullRecord {
  at: string;
  pulled: number;
  roles: string[];
  kinds: string[];
  my: string;
  nf: unknown;
  focus: boolean;
  master: boolean;
  quiet: boolean;
}
