// The relay's plain JSON calls: e-mail, share pages, the support report. They carry no sealed data.

import type { relayRail, RelayAnswer } from '../../shared/bridge/relay-rail';
import type { Handlers } from '../../shared/bridge/table';
import { _archiveRefusal, type Binding } from './binding';
import { failureOf, notLinked } from './failure';
import type { LostAccess } from './lost-access';
import { perMib } from './push-sealed';
import { JSON_TYPE, NoAnswer } from './request';

const TIME_LIMIT = 120_000;
/** Milliseconds for each MiB. A newsletter with a few photos takes a slow line longer than two minutes. */
const PACE = 20_000;

/** What a family's archive machine may still send, as whole paths. The relay keeps the same list. */
const ARCHIVE_WRITE_ALLOWED: readonly string[] = ['/v1/support/report', '/v1/share', '/v1/share/revoke'];

const LOST: RelayAnswer = {
  ok: false,
  authLost: true,
  error:
    'This computer has lost access to your family account, so it can’t send. Reconnect it with the most recent invite (the ⚠️ banner at the top has the button), then try again — your draft is saved.',
};
const TOO_SLOW =
  'That took too long and was stopped — nothing was sent. Your draft is saved; check your connection and try again.';

/** The relay's own answer when it agrees, else why not. Never rejects. */
export type RelayFetch = <Fields extends object>(
  path: `/v1/${string}`,
  method: 'GET' | 'POST',
  body?: object,
) => Promise<RelayAnswer<Fields>>;

export function createRelayFetch(binding: Binding, access: LostAccess): RelayFetch {
  return async <Fields extends object>(path: `/v1/${string}`, method: string, body?: object) => {
    const refused = (answer: RelayAnswer) => answer as RelayAnswer<Fields>;
    await binding.ready();
    if (!binding.link() || binding.isDeleted())
      return refused(notLinked(binding, 'Connect to the relay first (Family Sync)'));
    if (method !== 'GET' && binding._isArchiveOnly() && !_archiveMayWrite(path))
      return refused(_archiveRefusal('Manage your family account'));
    // A large newsletter must not go up only to be refused.
    if (access._authLost()) return refused(LOST);
    try {
      const written = body && Buffer.from(JSON.stringify(body));
      const answer = await binding.ask(`${method} ${path}`, {
        body: written,
        headers: JSON_TYPE,
        limit: Math.max(TIME_LIMIT, written ? perMib(written, PACE) : 0),
        watched: true,
      });
      const said = answer.json<RelayAnswer<Fields>>() as RelayAnswer<Fields>;
      if (answer.ok) return said;
      if (answer.status === 401) return refused(LOST);
      return refused({ ok: false, error: said.error || `${method} ${path} → ${answer.status}` });
    } catch (error) {
      if (error instanceof NoAnswer && error.timedOut) return refused({ ok: false, error: TOO_SLOW });
      return refused(failureOf(error));
    }
  };
}

export function _archiveMayWrite(path: string): boolean {
  return ARCHIVE_WRITE_ALLOWED.includes(path);
}

type Answered =
  | `relay:newsletter-${'send' | 'schedule' | 'scheduled' | 'cancel'}`
  | 'relay:share-create'
  | 'relay:shares'
  | 'relay:share-revoke'
  | 'relay:support-report';

export function railChannels(_relayFetch: RelayFetch): Pick<Handlers<typeof relayRail>, Answered> {
  return {
    'relay:newsletter-send': (payload) => _relayFetch('/v1/email/send', 'POST', payload),
    'relay:newsletter-schedule': (payload) => _relayFetch('/v1/email/schedule', 'POST', payload),
    'relay:newsletter-scheduled': () => _relayFetch('/v1/email/scheduled', 'GET'),
    'relay:newsletter-cancel': ({ jobId }) => _relayFetch('/v1/email/cancel', 'POST', { jobId }),
    'relay:share-create': ({ html, title, photoB64 }) =>
      _relayFetch('/v1/share', 'POST', {
        html: text(html),
        // The cut may go through an emoji, and half of one is no text.
        title: text(title)
          .slice(0, 120)
          .replace(/[\uD800-\uDBFF]$/, ''),
        photoB64: text(photoB64),
      }),
    'relay:shares': () => _relayFetch('/v1/shares', 'GET'),
    'relay:share-revoke': ({ id }) => _relayFetch('/v1/share/revoke', 'POST', { id: text(id) }),
    'relay:support-report': ({ summary, log }) =>
      _relayFetch('/v1/support/report', 'POST', { app: 'desktop', summary: text(summary), log: text(log) }),
  };
}

function text(value: string | null | undefined): string {
  return String(value ?? '');
}
