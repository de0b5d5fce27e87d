// The mailbox between a family's devices: sealed blobs that wait for each device until it acknowledges them, and the
// roster of the devices that drain it.
import {
  DEVICE,
  EVERYBODY,
  PARENTS,
  family,
  isText,
  json,
  needSealed,
  refuse,
  type FamilyCall,
  type Relay,
} from './routes';
import { newId, type Account, type Blob, type Member } from './state';

const MAX_ACKS = 200;
const MAX_ARCHIVE_MOMENT = 64 * 1024;
/** A device that hasn't pulled for so long is no longer waited for; it gets a full copy when it returns. */
const AWAY_AFTER_MS = 30 * 24 * 60 * 60 * 1000;

export const deviceRoutes = [
  family('POST /v1/device', EVERYBODY, registerDevice, { needs: DEVICE }),
  family('GET /v1/devices', EVERYBODY, devices),
  family('POST /v1/device/seed-request', PARENTS, seedRequest, { needs: ['x-device-id'] }),
  family('POST /v1/device/seeded', PARENTS, seeded),
  family('POST /v1/push', PARENTS, push, { needs: DEVICE }),
  family('POST /v1/archive/moment', ['archive'], archiveMoment, { needs: DEVICE }),
  family('GET /v1/pull', EVERYBODY, pull, { needs: ['x-app-version', 'x-device-kind'] }),
  family('GET /v1/blob/:id', EVERYBODY, readBlob),
  family('POST /v1/ack', EVERYBODY, acknowledge, { needs: [...DEVICE, 'x-device-kind'] }),
];

/** Puts a blob into the mailbox for every device but the one that it is from. */
export async function deliver(
  relay: Relay,
  account: Account,
  bytes: Uint8Array,
  sender: Pick<Blob, 'role' | 'from' | 'private'>,
): Promise<string> {
  const body = await relay.store.put(bytes);
  const at = relay.now();
  for (const [id, member] of account.members)
    if (!member.away && at - member.seenAt > AWAY_AFTER_MS) {
      Object.assign(member, { away: true, stale: true });
      for (const blob of account.blobs.values()) blob.waiting.delete(id);
    }
  const waiting = [...account.members].filter(
    ([id, member]) => id !== sender.from && !member.away && (!sender.private || member.role === sender.role),
  );
  const id = newId(12);
  account.blobs.set(id, { body, ...sender, at, waiting: new Set(waiting.map(([one]) => one)) });
  relay.poke(account, sender.from);
  return id;
}

function registerDevice(call: FamilyCall) {
  const { deviceId } = json<{ deviceId: string }>(call);
  if (!isText(deviceId) || deviceId !== call.device) return refuse(400, 'The body names another device.');
  if (call.role === 'coparent') call.account.seatTakenAt ??= call.relay.now();
  // A phone reads the snapshot; it drains the mailbox only from its first pull on.
  if (!deviceId.startsWith('phone-')) join(call, deviceId, 'desktop');
  return { ok: true };
}

function devices({ account }: FamilyCall) {
  const roster = [...account.members].filter(([, { kind }]) => kind === 'desktop');
  return {
    devices: Object.fromEntries(account.devices),
    roster: Object.fromEntries(
      roster.map(([id, { kind, joinedAt, rejoinedAt, stale, seedDue }]) => [
        id,
        { kind, joinedAt, rejoinedAt, stale, seedDue },
      ]),
    ),
  };
}

function seedRequest({ relay, account, device }: FamilyCall) {
  const member = account.members.get(device) ?? refuse(404, 'This device is not on the roster.');
  member.seedDue = { at: relay.now() };
  return { pending: true };
}

function seeded(call: FamilyCall) {
  const { deviceId } = json<{ deviceId: string }>(call);
  const member = call.account.members.get(deviceId ?? '') ?? refuse(404, 'That device is not on the roster.');
  member.seedDue = null;
  return { ok: true };
}

async function push(call: FamilyCall) {
  const { relay, account, role, device, headers, body } = call;
  needSealed(body);
  if (account.used >= account.cap) refuse(507, 'over-cap');
  const id = await deliver(relay, account, body, {
    role,
    from: device,
    private: headers['x-private'] === '1',
  });
  account.devices.get(device)!.lastPush = relay.now();
  return { id };
}

function archiveMoment(call: FamilyCall) {
  if (call.body.length > MAX_ARCHIVE_MOMENT) refuse(413, 'too-large');
  return push(call);
}

function pull(call: FamilyCall) {
  const device = call.query.get('device') || refuse(400, 'The call names no device.');
  join(call, device, call.headers['x-device-kind'] === 'phone' ? 'phone' : 'desktop');
  const waiting = [...call.account.blobs].filter(([, blob]) => blob.waiting.has(device));
  return { items: waiting.map(([id, { role }]) => ({ id, role })) };
}

async function readBlob({ relay, account, role, path }: FamilyCall) {
  const blob = account.blobs.get(path.id!);
  if (!blob || (blob.private && blob.role !== role)) return refuse(404, 'There is no such blob.');
  return relay.store.get(blob.body);
}

async function acknowledge(call: FamilyCall) {
  const { relay, account, device } = call;
  const { ids } = json<{ ids: string[] }>(call);
  if (!Array.isArray(ids) || ids.length > MAX_ACKS)
    return refuse(400, `Between 0 and ${MAX_ACKS} ids can be acknowledged at once.`);
  for (const id of ids) {
    const blob = account.blobs.get(id);
    if (!blob?.waiting.delete(device) || blob.waiting.size > 0) continue;
    account.blobs.delete(id);
    await relay.store.drop(blob.body);
  }
  return { ok: true };
}

/** From now on blobs wait for the device. One that was away has missed some, so it is owed a full copy. */
function join({ relay, account, role }: FamilyCall, device: string, kind: Member['kind']): void {
  const now = relay.now();
  const member = account.members.get(device);
  if (!member) {
    const fresh = { joinedAt: now, rejoinedAt: null, seenAt: now, away: false, stale: false, seedDue: null };
    account.members.set(device, { kind, role, ...fresh });
    return;
  }
  if (member.away)
    Object.assign(member, { away: false, stale: false, rejoinedAt: now, seedDue: { at: now } });
  Object.assign(member, { kind, role, seenAt: now });
}
