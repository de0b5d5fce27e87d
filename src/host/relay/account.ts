// Creates, adopts and leaves this computer's family account on the relay.

import { randomBytes } from 'node:crypto';
import type { relayAccount } from '../../shared/bridge/relay-account';
import type { Handlers } from '../../shared/bridge/table';
import type { Failure } from '../../shared/result';
import type { Host } from '../core/host';
import type { Vault } from '../core/vault';
import { _unb64url } from '../sync/pairing';
import type { SyncMeta } from '../sync/sync-meta';
import { readGrant, RELAY_TOKEN, type Grant } from './adoption';
import type { Binding } from './binding';
import { answering } from './failure';
import type { LostAccess } from './lost-access';
import { _base, _isSecure } from './request';
import type { WakeSocket } from './wake-socket';

export interface AccountOptions extends Pick<Host, 'settings'> {
  vault: Vault;
  binding: Binding;
  access: LostAccess;
  socket: WakeSocket;
}

export interface Account {
  /**
   * Takes over credentials that were just granted, and begins to use them. Throws when this computer can't keep them;
   * nothing has changed then.
   */
  readonly enter: (url: string, grant: Grant, change?: (meta: SyncMeta) => void) => Promise<void>;
  /** Adds this computer to those that the relay keeps blobs for. A failure is made good by the first pull. */
  _relayRegisterDevice(at?: { url: string; token: string }): Promise<void>;
  /** One change of account at a time: a second click must not make a second account. Answers a failure, never rejects. */
  readonly inTurn: <T>(act: () => Promise<T>) => Promise<T | Failure>;
}

export const PAIRING_PREFIX = 'kinhaven-relay:';

export function createAccount({ binding, access }: Pick<AccountOptions, 'binding' | 'access'>): Account {
  let last: Promise<unknown> = Promise.resolve();

  async function _relayRegisterDevice(at?: { url: string; token: string }): Promise<void> {
    const body = { deviceId: binding._deviceId() };
    await binding
      .ask('POST /v1/device', { at, body, tells: ['device', 'version'], limit: 15_000 })
      .catch(() => undefined);
  }

  return {
    async enter(url, grant, change) {
      binding.adopt(grant, (meta) => {
        change?.(meta);
        // It marks what was read from the former family's phones. `relayPushed` stays: what went to that family isn't
        // passed on to this one.
        if (meta.relayAccount !== grant.account) delete meta.hubSnapTag;
        meta.relayUrl = _base(url);
        meta.relayAccount = grant.account;
      });
      access._clearAuthLost();
      await _relayRegisterDevice({ url, token: grant.token });
    },
    _relayRegisterDevice,
    inTurn(act) {
      const turn = last.then(() => answering(binding, act));
      last = turn;
      return turn;
    },
  };
}

type Answered = 'relay:register' | 'relay:pair-accept' | 'relay:unpair' | 'relay:start-own';

export function accountChannels(
  options: AccountOptions,
  { enter, inTurn }: Account,
): Pick<Handlers<typeof relayAccount>, Answered> {
  const { vault, binding, access, socket, settings } = options;

  /** A new family account on that relay, of which this computer knows nothing yet. */
  async function registerAt(url: string): Promise<Grant | string> {
    const answer = await binding.ask('POST /v1/register', { at: { url }, limit: 15_000 });
    if (!answer.ok) return `Relay rejected register (${answer.status})`;
    const { accountId: account, token } = answer.json<{ accountId: string; token: string }>();
    return account && token ? { account, token } : 'Relay did not return an account';
  }

  return {
    'relay:register': ({ url }) =>
      inTurn(async () => {
        const base = _base(url?.trim() || settings.defaultRelay);
        if (!_isSecure(base)) return { ok: false, error: 'No relay configured yet' };
        // While the keystore is locked a token that is there looks like none.
        vault._getMachineKey();
        const { relayUrl, relayAccount: account } = binding._syncMeta();
        // A second account would strand every phone that is paired to the first.
        if (relayUrl && _base(relayUrl) === base && account && binding._relayToken())
          return { ok: true, account, existing: true };
        const grant = await registerAt(base);
        if (typeof grant === 'string') return { ok: false, error: grant };
        const key = binding._syncKey() ?? randomBytes(32);
        await enter(base, { ...grant, key }, forgetRoles);
        return { ok: true, account: grant.account };
      }),

    'relay:pair-accept': ({ code }) =>
      inTurn(async () => {
        const bundle = readPairingCode(code);
        if (!bundle)
          return { ok: false, error: 'That code doesn’t look right. Copy all of it and try again.' };
        const found = readGrant(bundle);
        if (!found) return { ok: false, error: 'That code is missing something' };
        if (found.grant.key.length !== 32) return { ok: false, error: 'Bad key in code' };
        await enter(found.url, found.grant);
        return { ok: true };
      }),

    'relay:unpair': () =>
      inTurn(async () => {
        const isForgotten = binding.updateSyncMeta((meta) => {
          delete meta.relayUrl;
          delete meta.relayAccount;
          delete meta.relayPushed;
          delete meta.relayAuthLost;
        });
        if (!isForgotten)
          return { ok: false, error: 'This computer couldn’t save that. Check that its disk isn’t full.' };
        access.forget();
        socket._closeRelaySocket();
        vault.deleteSecret(RELAY_TOKEN);
        return { ok: true };
      }),

    'relay:start-own': () =>
      inTurn(async () => {
        const base = _base(binding._syncMeta().relayUrl || settings.defaultRelay);
        if (!_isSecure(base)) return { ok: false, error: 'No relay configured' };
        vault._getMachineKey();
        const grant = await registerAt(base);
        if (typeof grant === 'string') return { ok: false, error: grant };
        // With a new key the former family can't read what this computer sends from now on.
        await enter(base, { ...grant, key: randomBytes(32) }, (meta) => {
          forgetRoles(meta);
          delete meta.relayPushed;
          delete meta.relayAuthLost;
        });
        return { ok: true, account: grant.account };
      }),
  };
}

/** A computer that created its family's account has no role by invite, and the family's authority is with it. */
function forgetRoles(meta: SyncMeta): void {
  delete meta.joinedViaInvite;
  delete meta.coParentAccess;
  delete meta.coParentDevice;
  delete meta.archiveOnly;
  delete meta.flippedAt;
}

function readPairingCode(code: string): unknown {
  const text = code.trim();
  const packed = text.startsWith(PAIRING_PREFIX) ? text.slice(PAIRING_PREFIX.length) : text;
  try {
    return JSON.parse(_unb64url(packed).toString('utf8')) as unknown;
  } catch {
    return null;
  }
}
