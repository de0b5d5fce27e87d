// Whether this computer still has access to its family. Without this, sync of a computer that was removed would simply
// stand still. One refusal can come from a token that is just being replaced; three in a row are an answer.

import type { Emit } from '../../shared/bridge/index';
import type { relayAccount } from '../../shared/bridge/relay-account';
import type { Handlers } from '../../shared/bridge/table';
import type { SyncMeta, SyncMetaFile } from '../sync/sync-meta';
import type { Binding } from './binding';
import { failureOf } from './failure';
import { JSON_TYPE } from './request';

const STRIKES = 3;
/** How long the relay may go on answering for an account that it was told to delete. */
const DELETING = 5 * 60_000;

export interface LostAccess {
  /** The ISO time since when; null while this computer has access. */
  _authLost(): string | null;
  /** Takes in the status of one of the watched calls. */
  readonly _noteRelayAuth: (status: number) => void;
  /** For whoever knows without three refusals. */
  declareLost(): void;
  /** Begins anew and reconnects. New credentials must be in the vault before. */
  _clearAuthLost(): void;
  /** Begins anew without reconnecting, for whoever gives the credentials up. */
  forget(): void;
}

export interface LostAccessOptions {
  meta: SyncMetaFile;
  now: () => number;
  emit: Emit;
  reconnect: () => void;
}

export function createLostAccess({ meta, now, emit, reconnect }: LostAccessOptions): LostAccess {
  let _auth401s = 0;
  /** Undefined until it has been read: the record can be large, and every healthy call asks. */
  let _authLostMem: string | null | undefined;

  function _authLost(): string | null {
    if (_authLostMem === undefined) _authLostMem = meta._syncMeta().relayAuthLost ?? null;
    return _authLostMem;
  }

  function forget(): void {
    _auth401s = 0;
    _authLostMem = null;
  }

  function _clearAuthLost(): void {
    forget();
    if (meta._syncMeta().relayAuthLost) meta.updateSyncMeta(forgetLoss);
    reconnect();
  }

  function declareLost(): void {
    if (_authLost()) return;
    const since = new Date(now()).toISOString();
    meta.updateSyncMeta((record) => void (record.relayAuthLost = since));
    _authLostMem = since;
    // The page would go on saying that all is in step until its next regular pass.
    emit('relay:poke');
  }

  return {
    _authLost,
    declareLost,
    _noteRelayAuth(status) {
      if (status === 401) {
        if (++_auth401s >= STRIKES) declareLost();
        return;
      }
      _auth401s = 0;
      if (_authLost()) _clearAuthLost();
      // The account is there after all.
      const { at = 0 } = meta._syncMeta().deletion ?? {};
      if (at && now() - at > DELETING)
        meta.updateSyncMeta((record) => {
          delete record.deletion;
        });
    },
    _clearAuthLost,
    forget,
  };
}

function forgetLoss(record: SyncMeta): void {
  delete record.relayAuthLost;
}

/** Whatever it answers. */
export function isRelayThere(binding: Binding): Promise<boolean> {
  return whyAnswer(binding).then(
    () => true,
    () => false,
  );
}

function whyAnswer(binding: Binding) {
  return binding.ask('POST /v1/auth/why', { tells: ['device'], headers: JSON_TYPE, limit: 10_000 });
}

/** Why this computer is locked out, as the relay tells it before it checks the token; null when it doesn't. */
export async function askWhy(binding: Binding): Promise<Partial<Why> | null> {
  try {
    const answer = await whyAnswer(binding);
    return answer.ok ? answer.json<Why>() : null;
  } catch {
    return null;
  }
}

interface Why {
  reason: string;
  seat: string;
  valid: boolean;
  /** "unknown" when it was deleted. */
  account: string;
}

type Answered = 'relay:auth-why' | 'relay:coparent-status';

export function accessChannels(binding: Binding): Pick<Handlers<typeof relayAccount>, Answered> {
  return {
    async 'relay:auth-why'() {
      await binding.ready();
      const why = binding.link() && (await askWhy(binding));
      if (!why) return { ok: false, reason: 'unknown' };
      const { reason, seat, valid, account } = why;
      return {
        ok: true,
        reason: reason || 'unknown',
        seat: seat || '',
        valid: valid === true,
        account: account || 'unknown',
      };
    },

    async 'relay:coparent-status'() {
      await binding.ready();
      if (!binding.link()) return { ok: false };
      const answer = await binding
        .ask('GET /v1/coparent/status', { limit: 10_000, watched: true })
        .catch((error: unknown) => failureOf(error));
      if (!('status' in answer)) return answer;
      // An older relay knows no roles.
      if (!answer.ok) return { ok: false };
      const {
        joined,
        hasSecret,
        joinedAt = null,
      } = answer.json<{
        joined: boolean;
        hasSecret: boolean;
        joinedAt: number | string | null;
      }>();
      return { ok: true, joined: joined === true, hasSecret: hasSecret === true, joinedAt };
    },
  };
}
