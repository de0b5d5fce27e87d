import type { Leaving } from '../leaving';
import type { Failure, Result } from '../result';
import { area, request } from './table';

/** The family's archive machine was asked to manage the account. */
export interface ArchiveRefusal extends Failure {
  archiveOnly: true;
  error: string;
}

/** The relay's answer was lost, and nobody can be asked whether it was done. */
export interface Unknown extends Failure {
  isUnknown: true;
}

/** What the relay said, as it said it, or why it wasn't asked. Only what was checked counts as there. */
export type RelayAnswer<Fields extends object = object> = Partial<Fields> & {
  ok?: boolean;
  error?: string;
  /** This computer has lost access to its family. */
  authLost?: true;
  archiveOnly?: true;
};

export interface EmailPayload {
  to: string[];
  subject: string;
  text: string;
  html: string;
  fromName: string;
  /** Pictures within the mail, in base64. */
  attachments?: { filename: string; content: string; contentId?: string; [more: string]: unknown }[];
}

export interface ScheduledEmail {
  jobId: string;
  subject?: string;
  /** Milliseconds. */
  sendAt: number;
  /** How many. */
  recipients: number;
}

export interface SharedPage {
  id: string;
  title?: string;
  url: string;
  /** Milliseconds. */
  createdAt: number;
}

/** The relay's plain calls, and what the family's admin does to the account. */
export interface RelayRailArea {
  /** `sent` and `failed` count the recipients. */
  newsletterSend(payload: Leaving<EmailPayload>): Promise<RelayAnswer<{ sent: number; failed: number }>>;
  newsletterSchedule(payload: Leaving<EmailPayload & { sendAt: number }>): Promise<RelayAnswer>;
  newsletterScheduled(): Promise<RelayAnswer<{ jobs: ScheduledEmail[] }>>;
  newsletterCancel(jobId: string): Promise<RelayAnswer>;
  /** Publishes a page that anybody with its `url` can open. */
  shareCreate(
    page: Leaving<{ html: string; title: string; photoB64?: string }>,
  ): Promise<RelayAnswer<{ url: string }>>;
  shares(): Promise<RelayAnswer<{ shares: SharedPage[]; truncated: boolean }>>;
  shareRevoke(id: string): Promise<RelayAnswer>;
  supportReport(report: Leaving<{ summary: string; log: string }>): Promise<RelayAnswer>;
  /** Every other device loses its access within minutes; phones have to be paired again. */
  rotateToken(): Promise<
    | Result<{ rotated: true }>
    | ArchiveRefusal
    | Unknown
    | (Failure & { /** No device has a working one. */ isLost: true })
  >;
  /** Nothing on this computer is erased. */
  deleteAccount(): Promise<
    | Result<{
        deleting?: boolean;
        /** The relay has only let this computer go. */
        unlinkedOnly?: boolean;
        /** It had been deleted before, from another device. */
        already?: true;
      }>
    | Unknown
  >;
  coparentRevoke(): Promise<
    | Result<{
        /** False with the seat taken: this co-parent holds the admin's token, and only a new one locks them out. */
        hadCpSecret?: boolean;
        seatWasTaken?: boolean;
        /** The relay couldn't remove the co-parent alone, so that the phones have to be paired again. */
        rotated?: true;
      }>
    | Unknown
  >;
}

export const relayRail = area<RelayRailArea>()({
  newsletterSend: request('relay:newsletter-send'),
  newsletterSchedule: request('relay:newsletter-schedule'),
  newsletterScheduled: request('relay:newsletter-scheduled'),
  newsletterCancel: request('relay:newsletter-cancel', (jobId: string) => [{ jobId }]),
  shareCreate: request('relay:share-create'),
  shares: request('relay:shares'),
  shareRevoke: request('relay:share-revoke', (id: string) => [{ id }]),
  supportReport: request('relay:support-report'),
  rotateToken: request('relay:rotate-token'),
  deleteAccount: request('relay:delete-account'),
  coparentRevoke: request('relay:coparent-revoke'),
});
