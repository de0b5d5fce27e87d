// What a family's admin does to its account: a new access token for all, the end of the account, and the end of the
// co-parent's access.

import type { relayRail } from '../../shared/bridge/relay-rail';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import type { Account } from './account';
import { _archiveRefusal, type Binding } from './binding';
import { askWhy, type LostAccess } from './lost-access';
import type { WakeSocket } from './wake-socket';

export interface AccountControlOptions extends Pick<Host, 'settings'> {
  binding: Binding;
  access: LostAccess;
  account: Account;
  socket: WakeSocket;
  print: (text: string) => void;
}

type Answered = 'relay:rotate-token' | 'relay:delete-account' | 'relay:coparent-revoke';

export function accountControlChannels(
  options: AccountControlOptions,
): Pick<Handlers<typeof relayRail>, Answered> {
  const { settings, binding, access, account, socket, print } = options;

  /** Why this computer may not do it; null when it may. */
  function refusal(action: string) {
    if (binding._isArchiveOnly()) return _archiveRefusal(action);
    return binding.link() ? null : ({ ok: false, error: 'Relay not paired' } as const);
  }

  async function _rotateFamilyToken() {
    const link = binding.link()!;
    // The old token ends with the answer: a vault that refuses to keep the new one has to say so before.
    binding._setRelayToken(link.token, link.account);
    const rotate = () => binding.ask('POST /v1/account/rotate', { limit: 15_000 });
    // A lost answer takes the family's only working token with it. The old one still opens for a few minutes.
    const answer = await rotate().catch(rotate);
    const { ok, token, accountId, error } = answer.json<{
      ok: boolean;
      token: string;
      accountId: string;
      error: string;
    }>();
    if (!answer.ok || !ok || !token) return { ok: false, error: error || `rotate ${answer.status}` } as const;
    binding._setRelayToken(token, accountId || link.account);
    access._clearAuthLost();
    await account._relayRegisterDevice();
    return { ok: true, rotated: true } as const;
  }

  return {
    'relay:rotate-token': () =>
      account.inTurn(async () => {
        return refusal('Change who can access your family') ?? (await _rotateFamilyToken());
      }),

    'relay:delete-account': () =>
      account.inTurn(async () => {
        const refused = refusal('Delete the family account');
        if (refused) return refused;
        const answer = await binding.ask('POST /v1/account/delete', {
          body: { confirm: 'DELETE' },
          limit: 20_000,
        });
        if (answer.status === 401) {
          // Deleted from another device, or asked by a co-parent.
          const isGone = (await askWhy(binding))?.account === 'unknown';
          if (!isGone)
            return {
              ok: false,
              error:
                'Only the parent who set up this family can delete it. This machine is signed in as a co-parent.',
            };
          socket._closeRelaySocket();
          return { ok: true, already: true };
        }
        if (answer.status === 404)
          return {
            ok: false,
            error: `This relay is running an older version without account deletion. Email ${settings.supportAddress} and we will do it for you.`,
          };
        const { ok, deleting, error } = answer.json<{ ok: boolean; deleting: boolean; error: string }>();
        if (!answer.ok || !ok) return { ok: false, error: error || `delete ${answer.status}` };
        socket._closeRelaySocket();
        return { ok: true, deleting: deleting !== false, unlinkedOnly: deleting === false };
      }),

    'relay:coparent-revoke': () =>
      account.inTurn(async () => {
        const refused = refusal('Remove a co-parent');
        if (refused) return refused;
        const answer = await binding.ask('POST /v1/coparent/revoke', { limit: 15_000 });
        if (answer.status === 404) {
          print(
            '[relay] This relay can’t remove only the co-parent: the whole family gets a new access token.',
          );
          return await _rotateFamilyToken();
        }
        const { ok, hadCpSecret, seatWasTaken, error } = answer.json<{
          ok: boolean;
          hadCpSecret: boolean;
          seatWasTaken: boolean;
          error: string;
        }>();
        if (!answer.ok || !ok) return { ok: false, error: error || `revoke ${answer.status}` };
        return { ok: true, hadCpSecret: hadCpSecret !== false, seatWasTaken: seatWasTaken === true };
      }),
  };
}
