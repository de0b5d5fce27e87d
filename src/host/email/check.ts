// Reads the new messages of a mailbox and leaves no mark in it.

import { rmSync } from 'node:fs';
import type { ImapFlow } from 'imapflow';
import type { MailboxMessage } from '../../shared/bridge/email';
import type { KeepAttachments } from './attachments';
import { parseMessage, senderOf } from './message';
import type { Mailbox } from './settings';

export interface Checking {
  mailbox: Mailbox;
  password: string;
  max: number;
  now: () => number;
  keepAttachments: KeepAttachments;
  /** Hears how far the mailbox has been read. What it throws fails the check. */
  arrived: (lastUid: number, uidValidity: number) => void;
  /** A certificate to trust beside the usual authorities. */
  ca?: string;
}

const BODY_MAX = 8_000;
const TEXT_MAX = 50_000;

/** Rejects when anything goes wrong; what it kept until then is gone again, and comes with the next check. */
export async function checkMailbox(checking: Checking): Promise<MailboxMessage[]> {
  const { mailbox, password, ca } = checking;
  const { ImapFlow } = await import('imapflow');
  const client = new ImapFlow({
    host: mailbox.host,
    port: mailbox.port,
    secure: true,
    auth: { user: mailbox.user, pass: password },
    logger: false,
    disableAutoIdle: true,
    ...(ca && { tls: { ca } }),
  });
  // Whatever ends the connection also ends the call that waits for it.
  client.on('error', () => undefined);
  const messages: MailboxMessage[] = [];
  try {
    await client.connect();
    const lock = await client.getMailboxLock(mailbox.folder, { readOnly: true });
    try {
      await readNew(client, checking, messages);
    } finally {
      lock.release();
    }
    return messages;
  } catch (error) {
    for (const { attachments } of messages) for (const { path } of attachments) rmSync(path, { force: true });
    throw error;
  } finally {
    await client.logout().catch(() => client.close());
  }
}

async function readNew(
  client: ImapFlow,
  { mailbox, max, now, keepAttachments, arrived }: Checking,
  messages: MailboxMessage[],
): Promise<void> {
  const uidValidity = Number(client.mailbox && client.mailbox.uidValidity);
  const isNumberedAnew = mailbox.uidValidity !== undefined && mailbox.uidValidity !== uidValidity;
  const lastUid = isNumberedAnew ? 0 : mailbox.lastUid;
  const uids = await client.search({ uid: `${lastUid + 1}:*` }, { uid: true });
  if (!Array.isArray(uids)) throw new Error('The mail server doesn’t say what is in the mailbox.');
  let newest = lastUid;
  for (const uid of uids) {
    // A server names its last message even when that is an old one.
    if (uid <= lastUid) continue;
    newest = Math.max(newest, uid);
    if (messages.length >= max) continue;
    const found = await client.fetchOne(String(uid), { uid: true, source: true }, { uid: true });
    const mail = found && found.source && (await parseMessage(found.source).catch(() => null));
    if (!mail) continue;
    const { name: fromName, address: from } = senderOf(mail);
    const message: MailboxMessage = {
      uid,
      fromName,
      from,
      subject: mail.subject || '(no subject)',
      date: (mail.date ?? new Date(now())).toISOString(),
      text: '',
      attachments: [],
    };
    messages.push(message);
    const documents = await keepAttachments(message, mail.attachments);
    message.text = ((mail.text ?? '').slice(0, BODY_MAX) + documents).slice(0, TEXT_MAX);
  }
  arrived(newest, uidValidity);
}
