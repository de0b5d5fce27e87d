import type { FileField, Milliseconds, PageField } from './common';

/** One issue: sent, received from another family, or a phone's draft. */
export interface Newsletter {
  id: string;
  sentAt?: Milliseconds;
  title?: string;
  /** English name. */
  month?: string;
  year?: number | string;
  items?: NewsletterItem[];
  /** The page as it went out, with small pictures in it. */
  html?: PageField;
  /** Ids of the moments that it shows. */
  publishedEventIds?: string[];
  /** Also of one that is scheduled, or was and is called off: the phones know no third state. */
  sent?: boolean;
  /** When the relay sends it by itself. */
  scheduledFor?: Milliseconds;
  /** The account whose relay does it. Another one, which this computer may be in since, doesn't know of it. */
  account?: string;
  /** Moments of it that other devices have deleted or hidden since it was scheduled, until a parent was asked about them. */
  takenBack?: string[];
  /** Who was taken off the newsletter there since, by name. */
  takenOff?: string[];
  /** It was scheduled, and has reached nobody. */
  calledOff?: boolean;
  /** It was only saved as a PDF, and mailed to nobody. */
  asPdf?: boolean;
  /** Whose moments it was made from, where they were one child's. */
  kidId?: string;
  received?: boolean;
  fromFamily?: string;
}

export interface NewsletterItem {
  /** The moment's id; none on blocks that a parent added. Phones write it as `eventId`. */
  id?: string;
  eventId?: string;
  kidId?: string | null;
  /** The name shown below the caption. */
  kid?: string;
  /** ISO once stored. */
  when?: string | Date;
  /** A heading that some phones give it. */
  subject?: string;
  text?: string;
  /** Data URLs; `img` is the first of `imgs`. */
  img?: string;
  imgs?: string[];
  /**
   * Where each of `imgs` lies on this computer; blank for one that lies nowhere. On disk the others are blank in `imgs`: with
   * all its photos in it, the archive would soon be more than one record can hold.
   */
  files?: FileField[];
}
