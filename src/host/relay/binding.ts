// This computer's place in its family's relay account: where the relay is, what opens it, which role this computer has
// there, and the one way to call it.

import type { relayAccount } from '../../shared/bridge/relay-account';
import type { ArchiveRefusal } from '../../shared/bridge/relay-rail';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import type { Vault } from '../core/vault';
import type { SyncMeta, SyncMetaFile } from '../sync/sync-meta';
import { _setRelayToken, createAdoption, RELAY_TOKEN, type Adoption } from './adoption';
import type { LostAccess } from './lost-access';
import { createRelayClock, type RelayClock } from './relay-clock';
import { _base, _isSecure, createSend, type Connecting, type Received, type Sending } from './request';
import type { WakeSocket } from './wake-socket';

/** What a call needs; the key only when it seals or opens blobs. */
export interface Link {
  /** Without a slash at the end. */
  url: string;
  /** The empty text when only address and token are known. */
  account: string;
  token: string;
  key: Buffer | null;
}

/** What a call says of this computer beside its token. */
export type Told = 'device' | 'version' | 'kind';

export interface Asking extends Sending {
  tells?: readonly Told[];
  /** Another relay than the family's own, or none of its tokens. */
  at?: { url: string; token?: string };
  /** The answer counts for whether this computer still has access to its family. */
  watched?: boolean;
}

export interface Binding extends SyncMetaFile, Pick<Adoption, 'adopt'>, Pick<Vault, 'unlock' | 'trouble'> {
  /** To be awaited before anything here is asked: the keystore may take a moment after the start. */
  ready(): Promise<void>;
  /** Null while this computer is in no account. */
  link(): Link | null;
  /**
   * `ask('POST /v1/push', { body: sealed, tells: ['device', 'version'], limit: 180_000, watched: true })`. The answer
   * comes whatever its status is; rejects with `NoAnswer` when there is none. Address and token are read at that moment.
   */
  ask(call: `${string} /v1/${string}`, asking: Asking): Promise<Received>;
  readonly relayNow: RelayClock['now'];
  _relayToken(): string | null;
  /** Throws when the vault refuses. */
  _setRelayToken(token: string, account: string): void;
  _syncKey(): Buffer | null;
  _isCoParent(meta?: Readonly<SyncMeta>): boolean;
  _isArchiveOnly(meta?: Readonly<SyncMeta>): boolean;
  _isCoParentDevice(meta?: Readonly<SyncMeta>): boolean;
  /** Whether a parent deleted the account from here. What let this computer into it is kept all the same. */
  isDeleted(meta?: Readonly<SyncMeta>): boolean;
}

export interface BindingOptions extends Connecting {
  version: string;
  vault: Vault;
  meta: SyncMetaFile;
  /** Hears the status of every watched call. */
  heard?: (status: number) => void;
}

export function createBinding(options: BindingOptions): Binding {
  const { vault, meta, version, heard } = options;
  const send = createSend(options);
  const clock = createRelayClock();
  const { adopt, settle } = createAdoption(options);

  const _relayToken = () => vault.readSecret(RELAY_TOKEN)?.password || null;

  function link(): Link | null {
    const { relayUrl, relayAccount = '' } = meta._syncMeta();
    // An address without encryption would give the token away.
    const token = relayUrl && _isSecure(relayUrl) && _relayToken();
    return relayUrl && token
      ? { url: _base(relayUrl), account: relayAccount, token, key: vault._syncKey() }
      : null;
  }

  const told: Record<Told, () => Record<string, string>> = {
    device: () => ({ 'x-device-id': meta._deviceId() }),
    version: () => ({ 'x-app-version': version }),
    kind: () => ({ 'x-device-kind': 'desktop' }),
  };

  async function ready(): Promise<void> {
    await vault.opened();
    try {
      settle();
    } catch {
      // The keystore or the disk refuses: tried again at the next call.
    }
  }

  return {
    ...meta,
    adopt,
    unlock: (isPairedAnew) => vault.unlock(isPairedAnew),
    trouble: () => vault.trouble(),
    ready,
    link,
    async ask(call, { at, tells = [], headers, watched, ...sending }) {
      await ready();
      const to = at ?? link();
      if (!to) throw new Error('Relay not paired');
      if (!_isSecure(to.url)) throw new Error('Your family’s relay has no secure address.');
      const [method, path] = call.split(' ') as [string, string];
      const bearer: Record<string, string> = to.token ? { authorization: `Bearer ${to.token}` } : {};
      const all = Object.assign(bearer, ...tells.map((each) => told[each]()), headers) as Record<
        string,
        string
      >;
      const answer = await send(method, _base(to.url) + path, { ...sending, headers: all });
      clock.hear(answer.headers.date);
      if (watched) heard?.(answer.status);
      return answer;
    },
    relayNow: clock.now,
    _relayToken,
    _setRelayToken: (token, account) => _setRelayToken(vault, token, account),
    _syncKey: () => vault._syncKey(),
    _isCoParent: (record = meta._syncMeta()) => isCoParent(record),
    _isArchiveOnly: (record = meta._syncMeta()) => isArchiveOnly(record),
    _isCoParentDevice: (record = meta._syncMeta()) =>
      // Computers that joined before this was kept hold the secret unless they keep the archive.
      record.coParentDevice ?? (isCoParent(record) && !isArchiveOnly(record)),
    // Where the answer was lost, the relay's refusals tell.
    isDeleted: ({ deletion, relayAccount, relayAuthLost } = meta._syncMeta()) =>
      !!deletion && deletion.account === relayAccount && (!deletion.at || !!relayAuthLost),
  };
}

/** True on every computer that joined by an invite, one that keeps the archive included. */
function isCoParent({ joinedViaInvite, coParentAccess }: Readonly<SyncMeta>): boolean {
  return Boolean(joinedViaInvite || coParentAccess);
}

function isArchiveOnly({ archiveOnly }: Readonly<SyncMeta>): boolean {
  return archiveOnly === true;
}

/** What a family's archive machine answers when it is asked to manage the account. */
export function _archiveRefusal(action: string): ArchiveRefusal {
  const error = `This computer is your family's archive — it keeps your photos safe but doesn't manage the account. ${action} from your phone.`;
  return { ok: false, archiveOnly: true, error };
}

const TIME_LIMIT = 15_000;

type Answered = 'relay:status' | 'relay:get-metadata' | 'relay:time';

export interface StatusOptions extends Pick<Host, 'settings'> {
  binding: Binding;
  access: Pick<LostAccess, '_authLost'>;
  socket: Pick<WakeSocket, '_relayWsState'>;
}

export function bindingChannels({
  binding,
  access,
  socket,
  settings,
}: StatusOptions): Pick<Handlers<typeof relayAccount>, Answered> {
  return {
    async 'relay:status'() {
      await binding.ready();
      const deviceId = binding._deviceId();
      const meta = binding._syncMeta();
      const isDeleted = binding.isDeleted(meta);
      return {
        ok: true,
        url: meta.relayUrl ?? '',
        account: meta.relayAccount ?? '',
        deviceId,
        replaces: meta.replaces ?? null,
        defaultUrl: settings.defaultRelay,
        paired: Boolean(meta.relayAccount && !isDeleted && binding.link()?.key),
        keystore: binding.trouble(),
        deleted: isDeleted,
        codeLost: meta.newCode?.isLost === true && meta.newCode.account === meta.relayAccount,
        coParent: binding._isCoParent(meta),
        archiveOnly: binding._isArchiveOnly(meta),
        flippedAt: meta.flippedAt ?? null,
        // Not what the record says: a full disk may have refused the last change of it.
        authLost: meta.relayUrl && !isDeleted ? access._authLost() : null,
        realtime: socket._relayWsState() === 'open',
        lastPush: meta.relayLastPush ?? null,
        lastPull: meta.relayLastPull ?? null,
      };
    },
    async 'relay:get-metadata'() {
      await binding.ready();
      const { relayUrl: url = '', relayAccount: account = '' } = binding._syncMeta();
      const token = binding._relayToken() ?? '';
      return { ok: true, url, account, token, paired: Boolean(url && account && token) };
    },
    async 'relay:time'() {
      // A family that syncs through a folder calls it for its mail alone, and the page does that.
      if (binding.relayNow() === null)
        await binding.ask('GET /v1/devices', { limit: TIME_LIMIT }).catch(() => undefined);
      return binding.relayNow();
    },
  };
}
