// The two ways to bring another device into the family: a code that holds everything, and an invite whose link and access
// code travel apart, so that neither opens it alone.

import type { relayAccount, SharedChild } from '../../shared/bridge/relay-account';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from '../core/host';
import { readText } from '../core/private-file';
import { keyToFile } from '../core/store';
import { _b64url } from '../sync/pairing';
import { PAIRING_PREFIX, type Account } from './account';
import { readGrant } from './adoption';
import { _archiveRefusal, type Binding } from './binding';
import { notLinked } from './failure';
import {
  _accessCode,
  _normCode,
  _unwrapInviteDesk,
  _wrapInviteDesk,
  type WrappedInvite,
} from './invite-code';
import type { LostAccess } from './lost-access';
import { _base, _isSecure } from './request';

export interface JoiningOptions extends Pick<Host, 'dataDir' | 'settings'> {
  binding: Binding;
  access: Pick<LostAccess, '_authLost'>;
  account: Account;
  print: (text: string) => void;
}

type Answered = 'relay:pair-generate' | 'relay:invite-generate' | 'relay:invite-accept';

const NO_ACCESS =
  'This computer has lost access to your family, so its code would let nobody in. Reconnect it first.';
const SEAT_TAKEN =
  'A co-parent has already joined this family. Remove their access first, then send a fresh invite.';

export function joiningChannels({
  dataDir,
  settings,
  binding,
  access,
  account: { join, inTurn },
  print,
}: JoiningOptions): Pick<Handlers<typeof relayAccount>, Answered> {
  /** What both kinds of bundle begin with; null when this computer isn't paired itself. */
  function grant() {
    const link = binding.link();
    if (!link?.account || !link.key) return null;
    const { url, account, token } = link;
    return { v: 1, url, account, token, key: link.key.toString('base64'), kids: storedChildren(dataDir) };
  }

  return {
    async 'relay:pair-generate'() {
      await binding.ready();
      if (binding._isArchiveOnly()) return _archiveRefusal('Add a new phone');
      const bundle = grant();
      if (!bundle || binding.isDeleted()) return notLinked(binding, 'Connect to the relay first');
      // It would lock out whoever takes it over, too.
      if (access._authLost()) return { ok: false, error: NO_ACCESS };
      // Tells the phone to keep to a co-parent's rules for media; its role comes from the token.
      const cp = binding._isCoParent() ? { cp: 1 } : {};
      const packed = _b64url(Buffer.from(JSON.stringify({ ...bundle, ...cp }), 'utf8'));
      const code = PAIRING_PREFIX + packed;
      const landing = _base(settings.pairingLandingPage);
      // A phone's camera looks for "pair=".
      const qrTarget = landing ? `${landing}#pair=${packed}` : code;
      const look = { width: 512, margin: 2, color: { dark: '#0a0b0c', light: '#ffffff' } };
      const { default: QRCode } = await import('qrcode');
      const qr = await QRCode.toDataURL(qrTarget, look).catch(() => null);
      return { ok: true, code, qr, qrTarget, opensLanding: landing !== '' };
    },

    'relay:invite-generate': ({ access }) =>
      inTurn(async () => {
        if (binding._isArchiveOnly()) return _archiveRefusal('Invite a co-parent');
        const own = grant();
        if (!own) return notLinked(binding, 'Turn on Family Sync first');

        const minted = await binding.ask('POST /v1/coparent/token', { limit: 15_000 });
        const { token, error } = minted.json<{ token: string; error: string }>();
        if (minted.status === 409) return { ok: false, error: error || SEAT_TAKEN };
        // Only a relay that knows no roles may lead to an invite with this computer's own token: after any other failure
        // it would make the second parent the family's admin.
        const hasRoles = minted.status !== 404;
        if (hasRoles && !minted.ok)
          return { ok: false, error: error || `Relay rejected invite (${minted.status})` };
        if (hasRoles && !token) return { ok: false, error: 'Relay did not create the invite' };
        if (!hasRoles)
          print('[relay] This relay knows no roles: the invite carries this computer’s own access.');

        const bundle = { ...own, ...(hasRoles && { token }), access: access ?? null };
        const accessCode = _accessCode();
        const body = await _wrapInviteDesk(JSON.stringify(bundle), accessCode);
        const answer = await binding.ask('POST /v1/invite', { body, limit: 15_000 });
        const invite = answer.json<{ ok: boolean; inviteId: string; expiresAt: number; error: string }>();
        if (!answer.ok)
          return { ok: false, error: invite.error || `Relay rejected invite (${answer.status})` };
        const { inviteId, expiresAt = null } = invite;
        if (invite.ok !== true || !inviteId) return { ok: false, error: 'Relay did not create the invite' };
        return { ok: true, inviteId, accessCode, joinUrl: `${own.url}/join/${inviteId}`, expiresAt };
      }),

    'relay:invite-accept': ({ inviteId, code, leaves, relayUrl }) =>
      inTurn(async () => {
        const id = inviteId
          .trim()
          .replace(/^kinhaven:\/\/join\?invite=/, '')
          .replace(/^.*#join=/s, '');
        if (!/^[0-9a-f]{16,64}$/.test(id)) return { ok: false, error: 'That invite link looks wrong' };
        if (_normCode(code).length !== 10)
          return { ok: false, error: 'The access code should be 10 characters' };
        const lookup = { url: _base(relayUrl?.trim() || settings.defaultRelay) };
        if (!_isSecure(lookup.url)) return { ok: false, error: 'No relay configured yet' };

        const fetched = await binding.ask(`GET /v1/invite/${id}`, { at: lookup, limit: 15_000 });
        if (!fetched.ok) return { ok: false, error: refusalOf(fetched.status) };
        const { wrapped, salt, kdf, kind } = fetched.json<WrappedInvite & { kind: string }>();
        if (!wrapped || !salt) return { ok: false, error: 'Invite is missing data' };
        const bundle = await _unwrapInviteDesk({ wrapped, salt, kdf }, code);
        const found = readGrant(bundle);
        if (!found) return { ok: false, error: 'Invite bundle incomplete' };
        const { url, grant: granted } = found;
        if (granted.key.length !== 32) return { ok: false, error: 'Bad key in invite' };
        const { kids = [], access = null } = bundle as { kids?: SharedChild[]; access?: object | null };

        const archiveOnly = kind === 'archive';
        const joined = await join(
          { url, grant: granted, kids, leaves, by: 'invite', access, archiveOnly, invite: { ...lookup, id } },
          (meta) => {
            if (access) meta.coParentAccess = access;
            meta.joinedViaInvite = true;
            meta.archiveOnly = archiveOnly;
            // What it told the family before it kept the archive, the phones have.
            if (archiveOnly && meta.relayAccount === granted.account) meta.flippedAt ??= meta.relayLastPush;
            meta.coParentDevice = kind === 'coparent' || kind === 'cpdevice';
          },
        );
        if (!joined.ok) return joined;
        return { ...joined, account: granted.account, kids, access, archiveOnly };
      }),
  };
}

function refusalOf(status: number): string {
  if (status === 404) return 'This invite has expired or was already used';
  if (status === 429) return 'Too many tries on this invite — ask for a fresh one';
  return `Relay error (${status})`;
}

/** Notes and photos stay here: a pairing code has to fit into a picture that a phone can read. */
function storedChildren(dataDir: string): SharedChild[] {
  try {
    const children = JSON.parse(readText(keyToFile(dataDir, 'family')) ?? '[]') as SharedChild[];
    return children.map(({ id, name, dob }) => ({ id, name, dob: dob || '' }));
  } catch {
    return [];
  }
}
