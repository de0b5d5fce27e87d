// The family's mailbox on the relay. The page asks it itself, with a token that goes into the request and nowhere else.

import type { InboxItem } from '../../shared/document';

export interface MailboxAccess {
  url: string;
  token: string;
}

/** Large attachments come over slow lines; without a limit a request that hangs would hold up all later checks. */
const PATIENCE_MS = 120_000;

/** Null while this computer isn't in a family's account. */
export async function mailboxAccess(): Promise<MailboxAccess | null> {
  const { ok, url, token } = await kinhaven.relay.getMetadata();
  return ok && url && token ? { url, token } : null;
}

/** Asks for `/v1/email/` and the given parts, which may come from anywhere: none of them leads to another address. */
export async function askMailbox(
  { url, token }: MailboxAccess,
  path: readonly string[],
  { method = 'GET', query = '', json }: { method?: string; query?: string; json?: unknown } = {},
): Promise<Response> {
  if (path.some((part) => !part || part === '.' || part === '..')) throw new Error('That is no e-mail.');
  const headers: Record<string, string> = { Authorization: `Bearer ${token}` };
  if (json !== undefined) headers['Content-Type'] = 'application/json';
  return fetch(`${url}/v1/email/${path.map(encodeURIComponent).join('/')}${query}`, {
    method,
    headers,
    body: json === undefined ? undefined : JSON.stringify(json),
    cache: 'no-store',
    signal: AbortSignal.timeout(PATIENCE_MS),
  });
}

/**
 * Lets the relay drop its copy of an e-mail, and with it every other device its active one. Nobody waits for the answer: a
 * later check says it again as long as the e-mail is listed.
 */
export function _assertEmailTombstone(access: MailboxAccess, relayId: string): void {
  void askMailbox(access, [relayId], { method: 'DELETE' }).catch(() => undefined);
}

/** Told only once this computer has all of it on disk: `keepMail({ handled })` sees to that. */
export async function _emailHandledEverywhere({ relayId }: Pick<InboxItem, 'relayId'>): Promise<void> {
  if (!relayId) return;
  const access = await mailboxAccess().catch(() => null);
  if (access) _assertEmailTombstone(access, relayId);
}
