// Accounts, tokens with their roles, the co-parent's place, and the invites by which a computer gets in.
import { EVERYBODY, PARENTS, family, isText, json, open, refuse, type Call, type FamilyCall } from './routes';
import { hashOf, newId, type Account, type Grant, type Invite, type Role, type State } from './state';

const INVITE_MS = 24 * 60 * 60 * 1000;
const INVITE_READS = 10;
const DEFAULT_CAP = 50 * 1024 ** 3;

export const accountRoutes = [
  open('POST /v1/register', register),
  open('GET /v1/config', ({ relay }) => relay.config, { needs: ['x-app-version'] }),
  open('POST /v1/auth/why', why, { needs: ['x-device-id'] }),
  family('GET /v1/account/email', EVERYBODY, readEmail, { needs: ['x-app-version'] }),
  family('POST /v1/account/email', EVERYBODY, setEmail, { needs: ['x-app-version'] }),
  family('POST /v1/account/rotate', ['admin'], rotate),
  family('POST /v1/account/delete', EVERYBODY, deleteAccount),
  family('GET /v1/coparent/status', EVERYBODY, ({ relay, account }) => ({
    joined: account.seatTakenAt !== null,
    hasSecret: liveGrants(relay.store.state, account, 'coparent').length > 0,
    joinedAt: account.seatTakenAt,
  })),
  family('POST /v1/coparent/token', ['admin'], mintCoParentToken),
  family('POST /v1/coparent/revoke', ['admin'], revokeCoParent),
  // Made by phones only: the token of a computer that keeps the family's archive.
  family('POST /v1/archive/token', ['admin'], ({ relay, account }) => ({
    token: grant(relay.store.state, account, 'archive'),
  })),
  family('POST /v1/invite', PARENTS, invite),
  open('GET /v1/invite/:id', readInvite),
  open('POST /v1/invite/:id/claimed', claimInvite),
  family('POST /v1/support/report', EVERYBODY, (call) => {
    const { app, summary, log } = json<Account['reports'][number]>(call);
    call.account.reports.push({ app: String(app), summary: String(summary), log: String(log) });
    return { ok: true };
  }),
];

/** Whom the token belongs to; undefined when it never worked or its account is gone. */
export function granted(state: State, authorization: string | undefined): Grant | undefined {
  const token = /^Bearer (\S+)$/.exec(authorization ?? '')?.[1];
  const found = token && state.grants.get(hashOf(token));
  return found && state.accounts.has(found.account) ? found : undefined;
}

function register({ relay }: Call) {
  const account: Account = {
    id: newId(8),
    email: null,
    bounced: false,
    seatTakenAt: null,
    hub: null,
    devices: new Map(),
    members: new Map(),
    blobs: new Map(),
    snapshot: null,
    state: null,
    media: new Map(),
    ratchetedAt: null,
    drained: new Map(),
    used: 0,
    cap: DEFAULT_CAP,
    reservations: new Map(),
    mail: new Map(),
    allow: [],
    turnedAway: new Map(),
    sent: [],
    scheduled: new Map(),
    pages: new Map(),
    reports: [],
  };
  relay.store.state.accounts.set(account.id, account);
  return { accountId: account.id, token: grant(relay.store.state, account, 'admin') };
}

function why({ relay, headers }: Call) {
  const { state } = relay.store;
  const found = granted(state, headers.authorization);
  const account = found && state.accounts.get(found.account);
  if (!account) return { reason: 'unknown', seat: '', valid: false, account: 'unknown' };
  const invited = liveGrants(state, account, 'coparent').length > 0;
  return {
    reason: !found.dead ? 'valid' : invited ? 'replaced' : 'revoked',
    seat: account.seatTakenAt !== null ? 'taken' : invited ? 'invited' : 'free',
    valid: !found.dead,
    account: 'known',
  };
}

function readEmail({ account, role }: FamilyCall) {
  return {
    adminEmail: role === 'admin' ? account.email : null,
    hasAdminEmail: account.email !== null,
    bounced: account.bounced,
  };
}

function setEmail(call: FamilyCall) {
  if (call.role !== 'admin')
    refuse(403, 'Only the parent who set up this family can change its e-mail address.');
  const { email } = json<{ email: string }>(call);
  if (typeof email !== 'string' || (email !== '' && !email.includes('@')))
    refuse(400, 'That is not an e-mail address.');
  call.account.email = email || null;
  call.account.bounced = false;
  return { adminEmail: call.account.email };
}

/** Every device but the caller loses its access, the co-parent's and the archive's too; their place is free again. */
function rotate({ relay, account }: FamilyCall) {
  kill(relay.store.state, account, EVERYBODY);
  freeSeat(account);
  relay.hangUp();
  return { ok: true, token: grant(relay.store.state, account, 'admin'), accountId: account.id };
}

async function deleteAccount(call: FamilyCall) {
  const { relay, account, role } = call;
  if (role !== 'admin') refuse(401, 'Only the parent who set up this family can delete it.');
  if (json<{ confirm: string }>(call).confirm !== 'DELETE') refuse(400, 'The deletion was not confirmed.');
  const { state } = relay.store;
  kill(state, account, EVERYBODY);
  relay.hangUp();
  state.accounts.delete(account.id);
  for (const [id, one] of state.invites) if (one.account === account.id) state.invites.delete(id);
  for (const media of account.media.values())
    await relay.store.drop(...media.chunks, ...media.arriving.values());
  for (const blob of account.blobs.values()) await relay.store.drop(blob.body);
  for (const mail of account.mail.values())
    await relay.store.drop(...[...mail.attachments.values()].map(({ body }) => body));
  for (const page of account.pages.values()) await relay.store.drop(page.photo);
  await relay.store.drop(account.snapshot?.body, account.state?.body);
  return { ok: true, deleting: true };
}

function mintCoParentToken({ relay, account }: FamilyCall) {
  if (account.seatTakenAt !== null)
    refuse(
      409,
      'A co-parent has already joined this family. Remove their access first, then send a fresh invite.',
    );
  kill(relay.store.state, account, ['coparent']);
  return { token: grant(relay.store.state, account, 'coparent') };
}

function revokeCoParent({ relay, account }: FamilyCall) {
  const { state } = relay.store;
  const hadCpSecret = liveGrants(state, account, 'coparent').length > 0;
  const seatWasTaken = account.seatTakenAt !== null;
  kill(state, account, ['coparent']);
  freeSeat(account);
  relay.hangUp();
  for (const [id, one] of state.invites)
    if (one.account === account.id && one.kind !== 'archive') state.invites.delete(id);
  return { ok: true, hadCpSecret, seatWasTaken };
}

function invite(call: FamilyCall) {
  const { relay, account, role } = call;
  const { wrapped, salt, kdf, kind = 'coparent' } = json<Invite>(call);
  // The co-parent lets in further computers of their own, nobody else.
  if ((role === 'coparent') !== (kind === 'cpdevice') || !['coparent', 'cpdevice', 'archive'].includes(kind))
    refuse(403, 'Only the parent who set up this family can invite.');
  if (!isText(wrapped) || !/^[\w-]+$/.test(wrapped) || !/^[0-9a-f]{32}$/.test(salt ?? '') || !isText(kdf))
    refuse(400, 'The invite is incomplete.');
  const inviteId = newId();
  const expiresAt = relay.now() + INVITE_MS;
  relay.store.state.invites.set(inviteId, {
    account: account.id,
    kind,
    wrapped,
    salt: salt!,
    kdf,
    expiresAt,
    reads: 0,
  });
  return { ok: true, inviteId, expiresAt };
}

function readInvite({ relay, path }: Call) {
  const found = relay.store.state.invites.get(path.id!);
  if (!found || found.expiresAt <= relay.now()) return refuse(404, 'This invite is gone.');
  if (++found.reads > INVITE_READS) refuse(429, 'This invite was tried too often.');
  const { wrapped, salt, kdf, kind } = found;
  return { wrapped, salt, kdf, kind };
}

function claimInvite({ relay, path }: Call) {
  const found = relay.store.state.invites.get(path.id!);
  const account = found && relay.store.state.accounts.get(found.account);
  if (!account) return refuse(404, 'This invite is gone.');
  relay.store.state.invites.delete(path.id!);
  if (found.kind === 'coparent') account.seatTakenAt ??= relay.now();
  return { ok: true };
}

function grant(state: State, account: Account, role: Role): string {
  const token = newId(24);
  state.grants.set(hashOf(token), { account: account.id, role, dead: false });
  return token;
}

function liveGrants(state: State, account: Account, role: Role): Grant[] {
  return [...state.grants.values()].filter(
    (one) => one.account === account.id && one.role === role && !one.dead,
  );
}

function kill(state: State, account: Account, roles: readonly Role[]): void {
  for (const role of roles) for (const one of liveGrants(state, account, role)) one.dead = true;
}

/** The former co-parent's devices stay on the roster, but nothing waits for them any more. */
function freeSeat(account: Account): void {
  account.seatTakenAt = null;
  for (const [id, member] of account.members) {
    if (member.role !== 'coparent') continue;
    member.away = true;
    for (const blob of account.blobs.values()) blob.waiting.delete(id);
  }
}
