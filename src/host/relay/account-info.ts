// What the relay knows of the account: its one e-mail address, and what it tells every app.

import type { relayAccount } from '../../shared/bridge/relay-account';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import { _archiveRefusal, type Binding } from './binding';
import { answering } from './failure';
import type { MediaFormat } from './media/chunk-format';
import { JSON_TYPE } from './request';

export interface AccountInfoOptions extends Pick<Host, 'settings' | 'version'> {
  binding: Binding;
  format: MediaFormat;
}

type Answered = 'relay:account-email' | 'relay:config';

const EMAIL = { headers: JSON_TYPE, tells: ['version'], limit: 15_000 } as const;

export function accountInfoChannels({
  settings,
  version,
  binding,
  format,
}: AccountInfoOptions): Pick<Handlers<typeof relayAccount>, Answered> {
  async function readEmail() {
    const answer = await binding.ask('GET /v1/account/email', EMAIL);
    if (!answer.ok)
      return { ok: false, error: `Could not reach your family’s cloud (${answer.status})` } as const;
    const said = answer.json<{ adminEmail: string | null; hasAdminEmail: boolean; bounced: boolean }>();
    const [has, bounced] = [said.hasAdminEmail === true, said.bounced === true];
    return { ok: true, email: said.adminEmail ?? null, has, bounced } as const;
  }

  async function setEmail(email: string) {
    if (binding._isArchiveOnly()) return _archiveRefusal('Change your account email');
    const answer = await binding.ask('POST /v1/account/email', { ...EMAIL, body: { email } });
    const said = answer.json<{ adminEmail: string | null; error: string }>();
    if (!answer.ok) return { ok: false, error: said.error || `Relay refused (${answer.status})` } as const;
    return { ok: true, email: said.adminEmail ?? null } as const;
  }

  return {
    'relay:account-email': (...[change]) =>
      answering(binding, async () => {
        if (!binding.link()) return { ok: false, error: 'This computer is not connected to a family yet' };
        return change ? setEmail(change.email || '') : readEmail();
      }),

    async 'relay:config'() {
      const url = binding._syncMeta().relayUrl || settings.defaultRelay;
      if (!url) return { ok: false };
      const answer = await binding
        .ask('GET /v1/config', { at: { url }, tells: ['version'], limit: 8_000 })
        .catch(() => null);
      if (!answer?.ok) return { ok: false };
      const config = answer.json<{
        notice: { text: string; level: string } | null;
        min: { desktop?: unknown } | null;
        mediaFmt: unknown;
      }>();
      format.configure(config);
      const [own, floor] = [_semver3(version), _semver3(config.min?.desktop)];
      const tooOld = own !== null && floor !== null && _cmp3(own, floor) < 0;
      return { ok: true, notice: config.notice ?? null, tooOld };
    },
  };
}

type Version = [number, number, number];

/** Whatever follows the three numbers doesn't count; null for anything else. */
export function _semver3(value: unknown): Version | null {
  const found = typeof value === 'string' ? /^(\d+)\.(\d+)\.(\d+)/.exec(value.trim()) : null;
  return found && [Number(found[1]), Number(found[2]), Number(found[3])];
}

export function _cmp3(one: Version, other: Version): number {
  return one[0] - other[0] || one[1] - other[1] || one[2] - other[2];
}
