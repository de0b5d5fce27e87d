// What a family's admin does to its account: a new access token for all, the end of the account, and the end of the
// co-parent's access.

import type { relayRail } from '../../shared/bridge/relay-rail';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import type { Account } from './account';
import { noteAsked, settleAsked } from './asked';
import { _archiveRefusal, type Binding } from './binding';
import { failureOf } from './failure';
import { askWhy, isRelayThere, type LostAccess } from './lost-access';
import type { WakeSocket } from './wake-socket';

export interface AccountControlOptions extends Pick<Host, 'settings' | 'emit' | 'now'> {
  binding: Binding;
  access: LostAccess;
  account: Account;
  socket: WakeSocket;
  print: (text: string) => void;
}

type Answered = 'relay:rotate-token' | 'relay:delete-account' | 'relay:coparent-revoke';

/** How long to wait before a lost answer is asked for again: in milliseconds, each time. */
const PAUSES = [0, 0, 2_000, 5_000, 10_000];
const AGAIN = 30_000;
const NO_CODE =
  'The access code has changed, but the new one was lost on its way here, and no device of yours has a code that works';

export interface AccountControl {
  /** Asks again for a new access code whose answer never came. Never rejects. */
  finish(): Promise<void>;
  readonly channels: Pick<Handlers<typeof relayRail>, Answered>;
}

export function createAccountControl(options: AccountControlOptions): AccountControl {
  const { settings, binding, access, account, socket, print, emit, now } = options;

  /** Why this computer may not do it; null when it may. */
  function refusal(action: string) {
    if (binding._isArchiveOnly()) return _archiveRefusal(action);
    return binding.link() ? null : ({ ok: false, error: 'Relay not paired' } as const);
  }

  async function _rotateFamilyToken(pauses: readonly number[] = PAUSES) {
    const link = binding.link()!;
    const { account: family } = link;
    // The old token ends with the answer: a vault that refuses to keep the new one has to say so before.
    binding._setRelayToken(link.token, family);
    let isInDoubt = binding._syncMeta().newCode?.account === family;
    if (!isInDoubt) noteAsked(binding, 'newCode', { account: family, at: now() });
    // A lost answer takes the family's only working token with it. The old one still opens for a few minutes.
    for (const pause of pauses) {
      await new Promise((resolve) => setTimeout(resolve, pause));
      const answer = await binding.ask('POST /v1/account/rotate', { limit: 15_000 }).catch(() => null);
      if (answer?.status === 401 && isInDoubt) {
        settleAsked(binding, 'newCode', { newCode: { account: family, at: 0, isLost: true } });
        access.declareLost();
        return { ok: false, isLost: true, error: NO_CODE } as const;
      }
      const { ok, token, accountId, error } =
        answer?.json<{ ok: boolean; token: string; accountId: string; error: string }>() ?? {};
      if (answer?.ok && ok && token) {
        binding._setRelayToken(token, accountId || family);
        settleAsked(binding, 'newCode');
        access._clearAuthLost();
        await account._relayRegisterDevice();
        return { ok: true, rotated: true } as const;
      }
      if (answer && !isInDoubt) {
        settleAsked(binding, 'newCode');
        return { ok: false, error: error || `rotate ${answer.status}` } as const;
      }
      isInDoubt = true;
    }
    return { ok: false, isUnknown: true, error: 'Your family’s relay doesn’t answer' } as const;
  }

  async function deleteAccount() {
    const { account: family } = binding.link()!;
    noteAsked(binding, 'deletion', { account: family, at: now() });
    const isGone = (answer: { already: true } | { deleting: boolean; unlinkedOnly: boolean }) => {
      const isLeft = 'unlinkedOnly' in answer && answer.unlinkedOnly;
      settleAsked(binding, 'deletion', isLeft ? {} : { deletion: { account: family, at: 0 } });
      socket._closeRelaySocket();
      return { ok: true, ...answer } as const;
    };
    const isThere = (error: string) => {
      settleAsked(binding, 'deletion');
      return { ok: false, error } as const;
    };
    const answer = await binding
      .ask('POST /v1/account/delete', { body: { confirm: 'DELETE' }, limit: 20_000 })
      .catch((error: unknown) => failureOf(error));
    if (!('status' in answer)) {
      // The answer was lost, and perhaps the account is not there any more.
      const why = await askWhy(binding);
      if (!why) return { ...answer, isUnknown: true } as const;
      return why.account === 'unknown'
        ? isGone({ deleting: true, unlinkedOnly: false })
        : isThere(answer.error ?? '');
    }
    if (answer.status === 401) {
      // Deleted from another device, or asked by a co-parent.
      if ((await askWhy(binding))?.account === 'unknown') return isGone({ already: true });
      return isThere(
        'Only the parent who set up this family can delete it. This machine is signed in as a co-parent.',
      );
    }
    if (answer.status === 404)
      return isThere(
        `This relay is running an older version without account deletion. Email ${settings.supportAddress} and we will do it for you.`,
      );
    const { ok, deleting, error } = answer.json<{ ok: boolean; deleting: boolean; error: string }>();
    if (!answer.ok || !ok) return isThere(error || `delete ${answer.status}`);
    return isGone({ deleting: deleting !== false, unlinkedOnly: deleting === false });
  }

  async function revokeCoParent() {
    const answer = await binding
      .ask('POST /v1/coparent/revoke', { limit: 15_000 })
      .catch((error: unknown) => failureOf(error));
    if (!('status' in answer)) {
      const status = await binding.ask('GET /v1/coparent/status', { limit: 10_000 }).catch(() => null);
      if (!status?.ok) return { ...answer, isUnknown: true } as const;
      const { joined, hasSecret } = status.json<{ joined: boolean; hasSecret: boolean }>();
      return joined || hasSecret ? answer : ({ ok: true, hadCpSecret: true, seatWasTaken: true } as const);
    }
    if (answer.status === 404) {
      print('[relay] This relay can’t remove only the co-parent: the whole family gets a new access token.');
      return await _rotateFamilyToken();
    }
    const { ok, hadCpSecret, seatWasTaken, error } = answer.json<{
      ok: boolean;
      hadCpSecret: boolean;
      seatWasTaken: boolean;
      error: string;
    }>();
    if (!answer.ok || !ok) return { ok: false, error: error || `revoke ${answer.status}` } as const;
    return { ok: true, hadCpSecret: hadCpSecret !== false, seatWasTaken: seatWasTaken === true } as const;
  }

  async function finish(): Promise<void> {
    const { newCode, relayAccount } = binding._syncMeta();
    if (!newCode || newCode.isLost || newCode.account !== relayAccount || !binding.link()) return;
    // Each try writes to the disk first. It has to be told nothing while the relay is away.
    if (!(await isRelayThere(binding))) return finishSoon();
    const answer = await account.inTurn(() => _rotateFamilyToken([0]));
    if (answer.ok) emit('relay:new-code');
    else if ('isUnknown' in answer) finishSoon();
  }

  function finishSoon(): void {
    setTimeout(() => void finish(), AGAIN).unref();
  }

  return {
    finish,
    channels: {
      'relay:rotate-token': () =>
        account.inTurn(async () => {
          const refused = refusal('Change who can access your family');
          if (refused) return refused;
          const answer = await _rotateFamilyToken();
          if ('isUnknown' in answer) finishSoon();
          return answer;
        }),
      'relay:delete-account': () =>
        account.inTurn(async () => refusal('Delete the family account') ?? (await deleteAccount())),
      'relay:coparent-revoke': () =>
        account.inTurn(async () => refusal('Remove a co-parent') ?? (await revokeCoParent())),
    },
  };
}
