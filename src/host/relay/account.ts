// Creates, adopts and leaves this computer's family account on the relay.

import { randomBytes } from 'node:crypto';
import type { Leaves, OtherFamily, relayAccount, SharedChild } from '../../shared/bridge/relay-account';
import type { Roster } from '../../shared/bridge/relay-mailbox';
import type { Handlers } from '../../shared/bridge/table';
import type { Failure, Result } from '../../shared/result';
import type { Host } from '../core/host';
import type { Vault } from '../core/vault';
import { changeSides } from '../sync/change-sides';
import type { Families, Place } from '../sync/families';
import { _unb64url } from '../sync/pairing';
import { newDeviceId, type Arrival, type SyncMeta } from '../sync/sync-meta';
import { createAdoption, readGrant, RELAY_TOKEN, type Grant } from './adoption';
import type { Binding } from './binding';
import { answering } from './failure';
import type { LostAccess } from './lost-access';
import { _base, _isSecure } from './request';
import type { WakeSocket } from './wake-socket';

export interface AccountOptions extends Pick<Host, 'settings' | 'dataDir'> {
  vault: Vault;
  binding: Binding;
  access: LostAccess;
  socket: WakeSocket;
  families: Families;
  restart: () => void;
}

/** What a code or an invite grants, beside the way in. */
export interface Granted extends Pick<Arrival, 'by' | 'access' | 'archiveOnly'> {
  url: string;
  grant: Grant;
  kids: SharedChild[];
  /** Whether what is here makes way, as the parent said; undefined before they were asked. */
  leaves: Leaves | undefined;
  invite?: { url: string; id: string };
}

export interface Account {
  /**
   * Takes over credentials that were just granted, and begins to use them. Throws when this computer can't keep them;
   * nothing has changed then.
   */
  readonly enter: (url: string, grant: Grant, change?: (meta: SyncMeta) => void) => void;
  /**
   * Joins a family that exists, unless its relay refuses. Where another family's records are here, the new one gets a folder
   * of its own, which is the data folder from the next start on.
   */
  readonly join: (
    granted: Granted,
    change?: (meta: SyncMeta) => void,
  ) => Promise<Result<{ restarts?: true }> | OtherFamily>;
  /** Tells the relay of this computer and of the invite that it came by; what fails is told at the next start. Never rejects. */
  announce(): Promise<void>;
  /** Adds this computer to those that the relay keeps blobs for. A failure is made good by the first pull. */
  _relayRegisterDevice(): Promise<void>;
  /** One change of account at a time: a second click must not make a second account. Answers a failure, never rejects. */
  readonly inTurn: <T>(act: () => Promise<T>) => Promise<T | Failure>;
}

export const PAIRING_PREFIX = 'kinhaven-relay:';
const REFUSED =
  'That code no longer opens your family’s account. Nothing was changed here. Ask for a fresh one, from a device that still syncs.';
const CO_PARENTS =
  'That is your co-parent’s code: it would make this computer theirs. Use one from a phone or computer of your own.';

export function createAccount({
  vault,
  binding,
  access,
  families,
}: Pick<AccountOptions, 'vault' | 'binding' | 'access' | 'families'>): Account {
  let last: Promise<unknown> = Promise.resolve();

  async function _relayRegisterDevice(): Promise<void> {
    const body = { deviceId: binding._deviceId() };
    await binding
      .ask('POST /v1/device', { body, tells: ['device', 'version'], limit: 15_000 })
      .catch(() => undefined);
  }

  async function announce(): Promise<void> {
    const { unannounced, relayAccount: account } = binding._syncMeta();
    if (!unannounced || !binding.link()) return;
    await _relayRegisterDevice();
    const { invite } = unannounced;
    const isHeard =
      !invite ||
      (await binding
        .ask(`POST /v1/invite/${invite.id}/claimed`, { at: { url: invite.url }, limit: 8_000 })
        .then(({ status }) => status < 500)
        .catch(() => false));
    if (isHeard)
      binding.updateSyncMeta((meta) => {
        if (meta.relayAccount === account) delete meta.unannounced;
      });
  }

  async function isLetIn(): Promise<boolean> {
    await binding.ready();
    return !!binding.link() && !binding.isDeleted() && !access._authLost();
  }

  /**
   * A code says by itself which account it opens, and somebody who only knows the name of this one may have made it. An account
   * keeps its key. A former co-parent has that, too, so the relay is asked with both tokens since when this computer is there.
   */
  async function isForged(
    url: string,
    { account, token, key }: Grant,
    { vault, meta }: Place,
  ): Promise<boolean> {
    const { relayAccount, relayUrl = '', deviceId = '' } = meta._syncMeta();
    const own = vault.readSecret(RELAY_TOKEN);
    if (relayAccount !== account || own?.username !== account) return false;
    const ownKey = vault._syncKey();
    if (ownKey && key && !ownKey.equals(key)) return true;
    const since = async (at: { url: string; token: string }): Promise<unknown> => {
      const answer = await binding.ask('GET /v1/devices', { at, limit: 15_000 });
      if (!answer.ok) throw new Error(`Relay error (${answer.status})`);
      return answer.json<Roster>().roster?.[deviceId]?.joinedAt;
    };
    // Where the own token opens nothing any more, there is nothing to compare.
    const known = await since({ url: relayUrl, token: own.password }).catch(() => undefined);
    return known !== undefined && known !== (await since({ url, token }));
  }

  /** What an account's record says of it, and nothing of the account before. */
  function settled(url: string, { account }: Grant, change?: (meta: SyncMeta) => void) {
    return (meta: SyncMeta): void => {
      if (meta.relayAccount !== account) {
        // It marks what was read from the former family's phones. `relayPushed` stays: what went to that family isn't
        // passed on to this one.
        delete meta.hubSnapTag;
        delete meta.inherits;
        delete meta.arrival;
        delete meta.deletion;
      }
      meta.unannounced = {};
      delete meta.newCode;
      change?.(meta);
      meta.relayUrl = _base(url);
      meta.relayAccount = account;
    };
  }

  function enter(url: string, grant: Grant, change?: (meta: SyncMeta) => void): void {
    binding.adopt(grant, settled(url, grant, change));
    access._clearAuthLost();
    // The page hears of it first: on a slow line it may be closed before the relay has answered.
    void announce();
  }

  return {
    enter,
    async join({ url, grant, kids, leaves, invite, ...how }, change) {
      const { account, token } = grant;
      const whose = families.whose({ account, kids, leaves, archiveOnly: how.archiveOnly });
      const isOther = whose === 'other';
      if (isOther && !leaves) return { ok: false, needsConfirm: 'other-family' };
      const leftAt = families.leftAt(account);
      const isLeftHere = families.left().some((family) => family.account === leftAt);
      // With somebody else's family, her own that was set aside goes along when she says so, and never theirs.
      const home = whose === 'unsure' || leaves === false ? families.home(kids) : undefined;
      // Where its family has shut it out, or the account is gone, the other parent's computer follows an invite to the next one.
      // Whoever else comes here from an account may have parted from whom this one belongs to, or called it somebody else's before.
      const mayHaveParted = (how.by === 'code' || binding._isArchiveOnly()) && !!families.ownAccount();
      if (whose === 'unsure' && (leaves || isLeftHere || home || mayHaveParted || (await isLetIn())))
        return { ok: false, needsConfirm: 'same-children' };
      // An older invite, or a code from before the last change of it, would end an access that works.
      const answer = await binding.ask('GET /v1/coparent/status', { at: { url, token }, limit: 15_000 });
      if (answer.status === 401) return { ok: false, error: REFUSED };
      const place = home ?? leftAt;
      const isHere = !isOther && !home;
      if (isHere) await binding.unlock(true);
      const there = isHere ? { vault, meta: binding } : await families.placeOf(place);
      if (await isForged(url, grant, there)) return { ok: false, error: REFUSED };

      const isNew = !isOther && account !== families.ownAccount();
      const settle = (meta: SyncMeta): void => {
        // What it was in another family says nothing here. Whose it is in this one, the relay tells.
        if (isNew) forgetRoles(meta);
        // The relay has delivered to the folder that was left, and delivers nothing twice: this is a new computer there, in place
        // of that one.
        if (isNew && isLeftHere) {
          meta.replaces = binding._deviceId();
          meta.deviceId = newDeviceId();
        }
        change?.(meta);
        if (invite) meta.unannounced = { invite };
        meta.inherits = true;
        meta.arrival = { account, kids, ...how };
      };
      if (isHere) {
        enter(url, grant, settle);
        return { ok: true };
      }
      createAdoption(there).adopt(
        grant,
        settled(url, grant, (meta) => {
          delete meta.relayAuthLost;
          // One that was here before is found again as it was left, also if it had been unpaired.
          if (isOther && !isLeftHere && !meta.relayAccount) meta.visiting = true;
          settle(meta);
        }),
      );
      families.moveTo(place);
      return { ok: true, restarts: true };
    },
    announce,
    _relayRegisterDevice,
    inTurn(act) {
      const turn = last.then(() => answering(binding, act));
      last = turn;
      return turn;
    },
  };
}

type Answered =
  | 'relay:register'
  | 'relay:pair-accept'
  | 'relay:unpair'
  | 'relay:start-own'
  | 'relay:arrival'
  | 'relay:left-families'
  | 'relay:return-to'
  | 'relay:start-anew';

export function accountChannels(
  options: AccountOptions,
  { enter, join, inTurn }: Account,
): Pick<Handlers<typeof relayAccount>, Answered> {
  const { vault, binding, access, socket, settings, dataDir, families, restart } = options;

  /** A new family account on that relay, of which this computer knows nothing yet. */
  async function registerAt(url: string): Promise<Grant | string> {
    const answer = await binding.ask('POST /v1/register', { at: { url }, limit: 15_000 });
    if (!answer.ok) return `Relay rejected register (${answer.status})`;
    const { accountId: account, token } = answer.json<{ accountId: string; token: string }>();
    return account && token ? { account, token } : 'Relay did not return an account';
  }

  return {
    'relay:register': ({ url, isAnew }) =>
      inTurn(async () => {
        const base = _base(url?.trim() || settings.defaultRelay);
        if (!_isSecure(base)) return { ok: false, error: 'No relay configured yet' };
        // While the keystore is locked a token that is there looks like none.
        await vault.unlock(isAnew);
        const { relayUrl, relayAccount: account } = binding._syncMeta();
        // A second account would strand every phone that is paired to the first.
        const isInUse = !!account && !binding.isDeleted();
        if (relayUrl && _base(relayUrl) === base && isInUse && binding._relayToken())
          return { ok: true, account, existing: true };
        const grant = await registerAt(base);
        if (typeof grant === 'string') return { ok: false, error: grant };
        const key = binding._syncKey() ?? randomBytes(32);
        enter(base, { ...grant, key }, forgetRoles);
        return { ok: true, account: grant.account };
      }),

    'relay:pair-accept': ({ code, leaves }) =>
      inTurn(async () => {
        const bundle = readPairingCode(code);
        if (!bundle)
          return { ok: false, error: 'That code doesn’t look right. Copy all of it and try again.' };
        const found = readGrant(bundle);
        if (!found) return { ok: false, error: 'That code is missing something' };
        if (found.grant.key.length !== 32) return { ok: false, error: 'Bad key in code' };
        const { kids = [], cp } = bundle as { kids?: SharedChild[]; cp?: unknown };
        if (cp && families.isAdmins(found.grant.account)) return { ok: false, error: CO_PARENTS };
        return join({ ...found, kids, leaves, by: 'code', access: null, archiveOnly: false }, withOwnAccess);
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

    'relay:start-own': ({ keeping = null }) =>
      inTurn(async () => {
        const base = _base(binding._syncMeta().relayUrl || settings.defaultRelay);
        if (!_isSecure(base)) return { ok: false, error: 'No relay configured' };
        await vault.unlock(true);
        const grant = await registerAt(base);
        if (typeof grant === 'string') return { ok: false, error: grant };
        // With a new key the former family can't read what this computer sends from now on.
        const wasCoParents = binding._isCoParentDevice();
        enter(base, { ...grant, key: randomBytes(32) }, (meta) => {
          forgetRoles(meta);
          // From now on it is hers. A new account alone doesn't make somebody else's family her own.
          delete meta.visiting;
          delete meta.relayPushed;
          delete meta.relayAuthLost;
          const { account } = grant;
          meta.arrival = { account, by: 'own', kids: [], access: null, archiveOnly: false, keeping };
          if (wasCoParents) meta.arrival.sides = 'due';
        });
        return { ok: true, account: grant.account };
      }),

    'relay:arrival'() {
      const meta = binding._syncMeta();
      const { relayAccount: account, joinedViaInvite, coParentAccess: access = null } = meta;
      if (!account) return null;
      changeSides(dataDir, binding);
      const by = joinedViaInvite ? 'invite' : 'code';
      const archiveOnly = binding._isArchiveOnly(meta);
      const { sides: _sides, ...arrival } = meta.arrival ?? { account, by, kids: [], access, archiveOnly };
      return arrival;
    },

    'relay:left-families': () => families.left(),

    'relay:return-to': ({ account }) =>
      inTurn(async () => {
        if (!families.left().some((family) => family.account === account))
          return { ok: false, error: 'That family isn’t on this computer any more.' };
        families.moveTo(account);
        return { ok: true };
      }),

    // The page gets its answer first.
    'relay:start-anew': () => void setTimeout(restart),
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

/**
 * A code brings a parent's own access. With that the relay takes an archive's photos only by the road of those that handed the
 * family over, also where it had joined by an invite.
 */
function withOwnAccess(meta: SyncMeta): void {
  // Whatever was made on one that joined came later.
  const { archiveOnly, flippedAt = 1 } = meta;
  if (!archiveOnly) return;
  forgetRoles(meta);
  Object.assign(meta, { archiveOnly, flippedAt });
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
