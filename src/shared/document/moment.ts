import type { FileField, Milliseconds, PhotoField, Scope, SenderRole, Times } from './common';

/**
 * One entry of the family's archive: a caption with a photo, a video, a drawing, a quote, a dose, a health record.
 * `addEvent` sees to `id`, `ts`, `addedAt`, `type` and `scope`; records of other devices may lack any but the id.
 */
export interface Moment {
  id: string;
  /** ISO time at which it happened or the photo was taken. */
  ts?: string;
  /** When it entered the archive, on the device that made it. Never changes. */
  addedAt?: Milliseconds;
  /** ISO; older records have it in place of `addedAt`. */
  created_ts?: string;
  /** A child's id, `adult:admin`, `adult:coparent`, or null for the whole family. */
  kidId?: string | null;
  /** One of `EVENT_TYPES`, or `photo`, `video`, `document`, `note`, `medicine`, `health-note`; others are kept. */
  type?: string;
  text?: string;
  title?: string;
  /** For a `document` the path of a file that isn't a picture. */
  photo?: PhotoField;
  video?: PhotoField;
  /** A still picture of the video. */
  poster?: FileField | null;
  /** Ids of the contacts who were there. */
  tags?: string[];
  folderId?: string | null;
  /** Lives only in its folder and stays off the timeline for as long as that folder exists. */
  folderOnly?: boolean;
  /** Only health records keep a `private` moment on this computer. */
  scope?: Scope;
  /** `import` for a moment of a bulk import. */
  source?: string;

  newsletterExclude?: boolean;
  /** It went out in a newsletter and is never used again. */
  newsletterPublished?: boolean;

  /** ISO time of the last caption edit made here. */
  editedTs?: string;
  /** When another device's change was last applied. */
  updatedAt?: Milliseconds;

  /** The untouched picture while an edited one stands in `photo`. */
  origPhoto?: PhotoField;
  photoEdited?: boolean;
  photoEditedAt?: Milliseconds;

  /** Drawings: `timeline` when it was sent there; anything else keeps it in the gallery. */
  dest?: string;
  from?: string;
  occasion?: string;
  subject?: string;
  /** Relay id of the e-mail that it was filed from. */
  emailId?: string | null;
  /** The archive's sub-folder that holds its file. */
  category?: string;
  /** The linked item of letters and cards. */
  lcItemId?: string;
  /** Letters: false until it was opened. */
  read?: boolean;
  /** Appointments that a phone noted: `HH:MM`. */
  time?: string;

  /** A dose (`type` `medicine`). */
  med?: { name: string; dose: string };

  /** Imports: where the caption was read (`sidecar`, `manifest`, `ocr`). */
  captionFrom?: string;
  origName?: string;
  imp?: string;
  snapId?: string;
  tsSrc?: string;
  ov?: string;

  /** A phone's photo on the relay, with its smaller preview. */
  _photoRef?: { mediaId: string; proxyId?: string; mime?: string };
  /** A phone's video that arrives in `n` parts, and the mark that they aren't joined yet. */
  _videoRef?: { mediaId: string; n: number; name?: string; mime?: string };
  _videoPending?: boolean;
  /** Media that travel inside the record. Never stored. */
  _photo?: PackedFile;
  _video?: PackedFile;

  /** The role of the device that added it; none on a moment made here. */
  _role?: SenderRole;

  // Health records only.
  /** Kind of record: `immunisation`, `appointment`, `illness`, `medication`, `growth`, `allergy` … */
  hkind?: string;
  attachment?: HealthAttachment | null;
  /** Kilograms and centimetres, as typed. */
  growth?: { weight?: string; height?: string; head?: string } | null;
  vaccine?: string;
  /** ISO. */
  nextDue?: string;
  severity?: string;
  /** Time of the last edit that a phone made; its last writer wins. */
  _healthUpdatedAt?: Milliseconds;

  /** When its fields were changed last. */
  _at?: Times;
  /** On its way: when it left its computer. Nobody was shown it before. */
  _sentAt?: Milliseconds;
  /** What the other parent wasn't told while it was hidden: the kinds of its changes, or `all` of it. */
  _untold?: ('all' | 'event-cap' | 'event-nl' | 'event-folder' | 'photo-edit' | 'taken')[];
  /** He had it before it was hidden, and what he wrote about it until he heard of that counts. */
  _wasShown?: true;
}

export interface PackedFile {
  name?: string;
  b64?: string;
}

export interface HealthAttachment {
  path: FileField;
  name: string;
  mime: string;
}

/** What a parent tells of a moment while filing it: who drew a drawing, whom a card is from and for. */
export type FilingMeta = Pick<Moment, 'type' | 'kidId' | 'from' | 'occasion' | 'subject'>;
