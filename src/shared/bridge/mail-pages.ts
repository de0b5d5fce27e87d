import type { MailPage } from '../document';
import { area, request } from './table';

/** What is long in an e-mail, by the id of its entry in the inbox: a file each. */
export interface MailPagesArea {
  /** One answer for each id; null for a file that isn't there or can't be read. */
  read(ids: readonly string[]): Promise<(MailPage | null)[]>;
  /** Answers whose page is on disk now. */
  keep(pages: Readonly<Record<string, MailPage>>): Promise<string[]>;
  /** The inbox holds no other e-mail any more: the files of all others go. */
  keepOnly(ids: readonly string[]): Promise<void>;
}

export const mailPages = area<MailPagesArea>()({
  read: request('mail-pages:read'),
  keep: request('mail-pages:keep'),
  keepOnly: request('mail-pages:keep-only'),
});
