import type { Leaving } from '../leaving';
import type { Result } from '../result';
import { area, request } from './table';

export interface MailToSend {
  /** The parent's own mail provider and account. Without a port 587 is used; 465 is encrypted from the start. */
  smtp: { host: string; port?: number; user: string; pass: string };
  from: string;
  to: string | string[];
  subject?: string;
  html?: string;
  text?: string;
  attachments?: MailAttachment[];
}

export interface MailAttachment {
  filename?: string;
  content?: string | Uint8Array;
  /** How a text stands for bytes, `base64` for instance. */
  encoding?: string;
  contentType?: string;
  /** What the HTML names with `cid:`. */
  cid?: string;
  path?: string;
}

export interface MailSendArea {
  send(mail: Leaving<MailToSend>): Promise<Result<{ messageId: string; response: string }>>;
  /** Where the provider of an address takes outgoing mail. */
  smtpSettings(of: { email: string }): Promise<{ host: string; port: number }>;
}

/** Part of the page's `email` area, beside the mailbox's own methods. */
export const mailSend = area<MailSendArea>()({
  send: request('email:send'),
  smtpSettings: request('email:smtp-settings'),
});
