import type { Result } from '../result';
import { area, request } from './table';

/** A folder of a parent's own mailbox. */
export interface MailboxSettings {
  host: string;
  port: number;
  user: string;
  folder: string;
}

export interface MailboxMessage {
  uid: number;
  /** The sender's display name; may be empty. */
  fromName: string;
  from: string;
  subject: string;
  /** ISO time. */
  date: string;
  /** With the text of the attached documents. */
  text: string;
  attachments: MailboxAttachment[];
}

export interface MailboxAttachment {
  /** Where it lies on this computer. */
  path: string;
  filename: string;
  contentType: string;
  kind: 'image' | 'doc';
}

export interface EmailArea {
  getConfig(): Promise<
    MailboxSettings & {
      /** The family has an address to write to, or a mailbox to look into. */
      configured: boolean;
      parentEmail: string;
    }
  >;
  /** Without a password the stored one stays. Rejects when the password can't be stored. */
  saveConfig(
    settings: Pick<MailboxSettings, 'host' | 'user'> & Partial<MailboxSettings> & { password?: string },
  ): Promise<Result>;
  /**
   * What has arrived since the last check, the oldest first. What goes beyond `max` (30) isn't offered again. Nothing in
   * the mailbox changes.
   */
  check(options?: { max?: number }): Promise<Result<{ messages: MailboxMessage[] }>>;
  /** A picture of the web that an e-mail shows; never one of this computer or the network around it. */
  picture(url: string): Promise<Result<{ dataUrl: string }>>;
}

export const email = area<EmailArea>()({
  getConfig: request('email:get-config'),
  saveConfig: request('email:save-config'),
  picture: request('email:picture'),
  check: request('email:check', (options?: { max?: number }) => [options ?? {}]),
});
