import { askMailbox, mailboxAccess } from './relay-mailbox';

/** With the status of the relay's refusal. Without one it may still work later: the relay wasn't reached. */
export class AttachmentError extends Error {
  readonly status?: number;

  constructor(message: string, status?: number) {
    super(message);
    this.status = status;
  }

  /** The relay doesn't have it and never will: nothing is lost by letting its copy of the e-mail go. */
  get isGone(): boolean {
    return this.status === 404;
  }
}

/** An attachment, from the relay. Fails with an `AttachmentError`, or with what broke the connection. */
export async function fetchAttachmentBytes(
  relayId: string,
  attachmentId: string,
): Promise<Uint8Array<ArrayBuffer>> {
  const access = await mailboxAccess();
  if (!access) throw new AttachmentError('sync isn’t set up on this computer yet');
  const answer = await askMailbox(access, ['attachment', relayId, attachmentId]);
  if (!answer.ok) throw new AttachmentError(`${answer.status} — ${reasonOf(answer.status)}`, answer.status);
  return new Uint8Array(await answer.arrayBuffer());
}

function reasonOf(status: number): string {
  if (status === 404) return 'not on the relay (received before sync, or forwarded to a different address)';
  if (status === 401) return 'sync token rejected — reconnect sync';
  return `relay error ${status}`;
}
