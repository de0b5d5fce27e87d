import type { DayText, FileField, Milliseconds, Role, TimeText } from './common';

export interface InboxItem {
  /** This computer's own id; other devices know the e-mail by `relayId`. */
  id: string;
  relayId?: string;
  /** `email`, or `letter` once the sender may contribute. */
  kind?: string;
  from?: string;
  fromName?: string;
  subject?: string;
  /** ISO time at which the relay received it. */
  date?: string;
  text?: string;
  html?: string;
  /** What of it lies in a file of its own. It is here once somebody needed it. */
  apart?: (keyof MailPage)[];
  attachments?: EmailAttachment[];
  proposals?: Proposal[];
  /** Version of the date reading that made the proposals. */
  _propsV?: number;
  /** The provider's Message-ID; may be blank. */
  messageId?: string;
  isReply?: boolean;
  /** Text read out of the attachments, and 1 once reading them came to a verdict. */
  attText?: string;
  _attTried?: number;
  /** Text of a recipe's share page that the e-mail links to. */
  shareText?: string;
  shareId?: string;
  _shareTried?: number;
  read?: boolean;
  filed?: boolean;
  /** `actioned`: marked done. */
  status?: 'filed' | 'actioned' | null;
  folderName?: string;
  folderId?: string | null;
  filedAt?: Milliseconds;
  /** When it came back into the inbox, here or on another device. What was done with it before no longer counts. */
  reopenedAt?: Milliseconds;
  /**
   * The relay's copy must stay: not all attachments are here yet, the computer that filed it still needs them, or the other parent
   * can get it nowhere else.
   */
  keepOnRelay?: boolean;
  /** Another device has filed it. An archive computer tells the relay of that, and not of what was done on itself. */
  filedElsewhere?: boolean;
  /** When it was marked as done, as long as nobody has heard of it. */
  untold?: Milliseconds;
  calendarAdded?: boolean;
  calendarBannerDismissed?: boolean;
  suggestion?: Suggestion | null;
}

/** What is long in an e-mail, and needed only by whoever reads it. */
export type MailPage = Pick<InboxItem, 'html' | 'attText'>;

export interface EmailAttachment {
  id?: string;
  name?: string;
  /** MIME type. */
  type?: string;
  size?: number;
  // Mail that this computer fetched from a mailbox itself.
  path?: FileField;
  filename?: string;
  contentType?: string;
  kind?: string;
}

/** A date that an e-mail names, offered for the calendar: as it was read, with what the family made of it beside. */
export interface Proposal {
  date: DayText;
  dateEnd?: DayText | null;
  time?: TimeText | null;
  timeEnd?: TimeText | null;
  title: string;
  /** As the phones read it, and this computer before it read invitations: where that differs. */
  knownAs?: Pick<Proposal, 'time' | 'title'>;
  /** As an earlier version read it, whose entry may be on the calendar: where that differs again. */
  formerly?: Pick<Proposal, 'time' | 'title'>;
  /** The words around the date. */
  ctx?: string;
  /** The text names a weekday that the date doesn't fall on. */
  weekdayMismatch?: boolean;
  recurring?: string;
  byWeekday?: number[] | null;
  recEvery?: number;
  /** On the calendar already. */
  added?: boolean;
  /** A parent has no use for it. */
  dismissed?: boolean;
  /** What a parent wrote over it. */
  written?: Partial<Pick<Proposal, 'date' | 'time' | 'title'>>;
}

/** What the analysis made of an e-mail. One with `empty` set had nothing to read. */
export interface Suggestion {
  empty?: boolean;
  tldr?: string;
  relatedTo?: string;
  /** A folder's name, `rcp:` and a recipe folder's id, or blank. */
  folder?: string;
  /** Of the family's own folder that this was. It may be called otherwise by now, or be gone. */
  folderId?: string;
  folderReason?: string;
  location?: string;
  cost?: string;
  rsvp?: string;
  origSender?: { name: string; email: string } | null;
  learn?: string[];
  keepWorthwhile?: boolean;
  safeToDelete?: boolean;
  analyzedAt?: Milliseconds;
  _v?: number;
  // Older names of `tldr` and `folder`.
  reasoning?: string;
  category?: string;
  /** Earlier versions kept the e-mail's dates a second time, with marks of their own and a parent's words in place of what was read. */
  dates?: Proposal[];
}

/** How the family dealt with one e-mail, the same on every device. Each part has a last writer of its own. */
export interface TriageEntry {
  /** Filed: the folder's name and when. */
  f?: { n: string; t: Milliseconds };
  /** When a filing was taken back. */
  ft?: Milliseconds;
  /** Deleted. */
  d?: Milliseconds;
  /** Read, for each parent. */
  r?: { [who in Role]?: Milliseconds };
  /** Marked unread, for each parent. */
  ur?: { [who in Role]?: Milliseconds };
}

/** Where what an e-mail brings goes. */
export interface MailFiling {
  /** Blank for mail that this computer fetched from a mailbox itself. */
  relayId: string;
  folderId: string;
  kidId: string | null;
  /** What the e-mail is about, in a line. */
  summary: string;
  from: string;
  /** When its moments happened. */
  ts: string;
  /** When a parent filed it. What was deleted after that stays deleted. */
  at: Milliseconds;
  /** On another device. */
  received?: boolean;
}
