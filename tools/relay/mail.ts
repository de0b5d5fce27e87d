// The family's mail: the mailbox with its trusted and turned-away senders, and the mail that the family has sent, which
// goes nowhere and is only kept to look at.
import { EVERYBODY, PARENTS, family, isText, json, refuse, type FamilyCall, type Relay } from './routes';
import { newId, type Account, type SentMail } from './state';

/**
 * Age is measured from receivedAt and only filters what inbox and attachment answer; an entry past
 * its 30 days stays in account.mail.
 */
const KEPT_MS = 30 * 24 * 60 * 60 * 1000;
/**
 * Counts different senders, not mails: once 50 are listed, a new sender gets no row, while those
 * already listed go on being counted.
 */
const MAX_TURNED_AWAY = 50;

export interface IncomingMail {
  from: string;
  /** The sender's display name. */
  name?: string;
  subject?: string;
  text?: string;
  html?: string;
  attachments?: { name: string; type: string; bytes: Uint8Array }[];
  messageId?: string;
  isReply?: boolean;
  receivedAt?: number;
  /** Puts the sender on the family's trusted list first, so that the mail gets in. */
  trusted?: boolean;
}

export const mailRoutes = [
  family('GET /v1/email/inbox', EVERYBODY, inbox, { page: true }),
  family('GET /v1/email/blocked', EVERYBODY, blocked, { page: true }),
  family('POST /v1/email/blocked', PARENTS, decide, { page: true }),
  family('GET /v1/email/allowlist', EVERYBODY, ({ account }) => ({ allow: account.allow })),
  family('POST /v1/email/allowlist', PARENTS, trust),
  family('GET /v1/email/attachment/:mail/:id', EVERYBODY, attachment, { page: true }),
  family('POST /v1/email/send', PARENTS, send),
  family('POST /v1/email/schedule', PARENTS, schedule),
  family('GET /v1/email/scheduled', EVERYBODY, scheduled),
  family('POST /v1/email/cancel', PARENTS, cancel),
  family('DELETE /v1/email/:id', PARENTS, remove, { page: true }),
];

/** Mail arrives for the family. Answers its id, or null when the sender isn't trusted and was turned away. */
export async function receive(relay: Relay, account: Account, mail: IncomingMail): Promise<string | null> {
  // The same form that trust gives to the list, so that the exact comparison below finds a sender
  // however the mail spells the case.
  const from = mail.from.trim().toLowerCase();
  // A damaged mail may name no sender.
  if (mail.trusted && from && !account.allow.includes(from)) account.allow.push(from);
  // Trusted mail passes even without a sender's address, since it skips this check as a whole.
  if (!mail.trusted && !account.allow.includes(from)) {
    turnAway(relay, account, from, mail);
    return null;
  }
  // The bytes are stored before the mail is entered, so the inbox never lists a mail whose
  // attachments are still on their way into the store.
  const attachments = new Map();
  for (const { name, type, bytes } of mail.attachments ?? [])
    attachments.set(newId(8), { name, type, body: await relay.store.put(bytes) });
  const id = newId(12);
  account.mail.set(id, {
    from: mail.from,
    subject: mail.subject ?? '',
    receivedAt: mail.receivedAt ?? relay.now(),
    text: mail.text ?? '',
    html: mail.html ?? '',
    attachments,
    messageId: mail.messageId ?? '',
    isReply: mail.isReply ?? false,
    deleted: false,
  });
  return id;
}

function turnAway(
  relay: Relay,
  account: Account,
  from: string,
  { name = '', subject = '' }: IncomingMail,
): void {
  // A sender whom a parent chose to ignore leaves no trace, not even a higher count.
  if (account.ignored?.includes(from)) return;
  const known = [...account.turnedAway.values()].find((one) => one.from === from);
  // One row per sender, under an unchanged id: a third mail turns n from 2 to 3 and brings its own
  // subject, but an earlier name survives when the new mail gives none.
  if (known) Object.assign(known, { name: name || known.name, subject, n: known.n + 1, last: relay.now() });
  else if (account.turnedAway.size < MAX_TURNED_AWAY)
    account.turnedAway.set(newId(8), { name, from, subject, n: 1, last: relay.now() });
}

function inbox({ relay, account, query }: FamilyCall) {
  // Without the parameter 50 apply; 0, 2.5 or a word is refused rather than rounded.
  const limit = Number(query.get('limit') ?? 50);
  if (!Number.isInteger(limit) || limit < 1) refuse(400, 'That is no limit.');
  // Deleted mails are still in here, because the answer also names their ids so that a device can
  // drop its own copy.
  const kept = [...account.mail].filter(([, { receivedAt }]) => receivedAt > relay.now() - KEPT_MS);
  const live = kept.filter(([, { deleted }]) => !deleted);
  // Reversing before the stable sort puts the later arrival first when two mails have the same
  // time. The total is taken before the cut: of 70 live mails with a limit of 50, the answer holds
  // 50 and says 70.
  return {
    emails: live
      .toReversed()
      .toSorted(([, a], [, b]) => b.receivedAt - a.receivedAt)
      .slice(0, limit)
      .map(([id, { deleted: _deleted, receivedAt, attachments, ...mail }]) => ({
        id,
        ...mail,
        receivedAt: new Date(receivedAt).toISOString(),
        attachments: [...attachments].map(([one, { name, type, body }]) => ({
          id: one,
          name,
          type,
          size: body.bytes,
        })),
      })),
    deleted: kept.filter(([, { deleted }]) => deleted).map(([id]) => id),
    total: live.length,
  };
}

function remove({ account, path }: FamilyCall) {
  // The mail is only marked, which lets inbox report the id as deleted and attachment still find
  // the files. An unknown id is answered alike, so a repeated deletion does no harm.
  const mail = account.mail.get(path.id!);
  if (mail) mail.deleted = true;
  return { ok: true };
}

/** Also of a deleted mail: the family's other computer fetches them after the deletion. */
async function attachment({ relay, account, path }: FamilyCall) {
  const mail = account.mail.get(path.mail!);
  // An unknown mail, one past its 30 days and an unknown attachment all end in the same 404.
  const found = mail && mail.receivedAt > relay.now() - KEPT_MS && mail.attachments.get(path.id!);
  return found ? relay.store.get(found.body) : refuse(404, 'This attachment is not kept here.');
}

function blocked({ account }: FamilyCall) {
  return {
    blocked: [...account.turnedAway].map(([id, one]) => ({ id, ...one })),
    full: account.turnedAway.size >= MAX_TURNED_AWAY,
  };
}

function decide(call: FamilyCall) {
  const { account } = call;
  const { id, action } = json<{ id: string; action: string }>(call);
  const row = account.turnedAway.get(id ?? '') ?? refuse(404, 'That sender is no longer listed.');
  // Checked before the row is deleted, so a mistaken action leaves the sender listed.
  if (action !== 'allow' && action !== 'ignore') refuse(400, 'Say "allow" or "ignore".');
  account.turnedAway.delete(id!);
  // Ignoring makes turnAway skip this sender from now on; allowing lets receive take the next
  // mail. Mail already turned away was never kept and doesn't come back.
  if (action === 'ignore') (account.ignored ??= []).push(row.from);
  else if (!account.allow.includes(row.from)) account.allow.push(row.from);
  return { allow: account.allow };
}

function trust(call: FamilyCall) {
  const { account } = call;
  const { allow } = json<{ allow: string[] }>(call);
  // An empty list passes and leaves nobody trusted.
  if (!Array.isArray(allow) || !allow.every((one) => isText(one) && one.includes('@')))
    return refuse(400, 'The list must hold e-mail addresses.');
  // Replaces the whole list instead of adding to it: a caller has to send the addresses it wants
  // to keep as well. The Set drops those that become equal once trimmed and in lower case.
  account.allow = [...new Set(allow.map((one) => one.trim().toLowerCase()))];
  // Whoever is trusted now no longer waits for a decision. Deleting from a Map while walking
  // through it is allowed.
  for (const [id, { from }] of account.turnedAway)
    if (account.allow.includes(from)) account.turnedAway.delete(id);
  return { allow: account.allow };
}

function send(call: FamilyCall) {
  const mail = outgoing(call, call.relay.now());
  // Only the shape is tested. Of three recipients, one without an @, the answer is sent 2 and
  // failed 1, and the mail is kept with the two.
  const reached = mail.to.filter((address) => /^[^\s@]+@[^\s@]+$/.test(address));
  if (reached.length > 0) call.account.sent.push({ ...mail, to: reached });
  return { ok: true, sent: reached.length, failed: mail.to.length - reached.length };
}

function schedule(call: FamilyCall) {
  const { sendAt } = json<{ sendAt: number }>(call);
  if (typeof sendAt !== 'number' || sendAt <= call.relay.now())
    return refuse(400, 'The time to send must lie ahead.');
  // The due time becomes the mail's `at`, which sendDue compares with the clock.
  call.account.scheduled.set(newId(8), outgoing(call, sendAt));
  return { ok: true };
}

function scheduled({ relay, account }: FamilyCall) {
  // Moves out what has fallen due, so the jobs listed are those still ahead.
  sendDue(account, relay.now());
  const jobs = [...account.scheduled].map(([jobId, { subject, at, to }]) => ({
    jobId,
    subject,
    sendAt: at,
    recipients: to.length,
  }));
  return { ok: true, jobs };
}

function cancel(call: FamilyCall) {
  // Comes before the deletion: otherwise a mail whose time has passed could still be cancelled
  // merely because nobody had looked since.
  sendDue(call.account, call.relay.now());
  const { jobId } = json<{ jobId: string }>(call);
  if (!call.account.scheduled.delete(jobId ?? '')) refuse(404, 'That mail has already gone out.');
  return { ok: true };
}

/** What was scheduled up to now has been sent; told whenever somebody looks. */
export function sendDue(account: Account, now: number): void {
  for (const [id, mail] of account.scheduled)
    if (mail.at <= now) {
      account.scheduled.delete(id);
      // Appended in the order of scheduling, with `at` still the planned time and not the moment
      // of this call.
      account.sent.push(mail);
    }
}

function outgoing(call: FamilyCall, at: number): SentMail {
  const { subject, html, text, fromName, attachments = [], to } = json<SentMail>(call);
  // Either html or text is enough; the one left out is stored as an empty string.
  if (!isText(subject) || !(isText(html) || isText(text)) || !Array.isArray(to) || to.length === 0)
    return refuse(400, 'The mail needs a subject, a text and somebody to go to.');
  return { subject, html: html ?? '', text: text ?? '', fromName: fromName ?? '', attachments, to, at };
}
