// Photos, clips and their previews: numbered sealed chunks under a key, in force once their manifest has landed, each
// stamped with who published it and whether the other parent may read it. Also the bytes that an import reserves.
import { isDeepStrictEqual } from 'node:util';
import { DEVICE, EVERYBODY, PARENTS, family, json, needSealed, refuse, type FamilyCall } from './routes';
import {
  newId,
  type Account,
  type Body,
  type Chunk,
  type Manifest,
  type MediaObject,
  type Role,
} from './state';

/**
 * A reservation holds its room for one hour after the plan.
 */
const RESERVED_MS = 60 * 60 * 1000;

export const mediaRoutes = [
  family('GET /v1/media', EVERYBODY, list, { needs: DEVICE }),
  family('POST /v1/media/vis', PARENTS, restamp, { needs: DEVICE }),
  family('POST /v1/media/vis/ratchet', ['admin'], ratchet, { needs: DEVICE }),
  family('POST /v1/media/drained', ['admin', 'archive'], drained, { needs: DEVICE }),
  family('PUT /v1/media/:key/manifest', EVERYBODY, writeManifest, { needs: DEVICE }),
  family('GET /v1/media/:key/manifest', EVERYBODY, (call) => readable(call).manifest, { needs: DEVICE }),
  family('PUT /v1/media/:key/:index', EVERYBODY, writeChunk, { needs: DEVICE }),
  family('GET /v1/media/:key/:index', EVERYBODY, readChunk, { needs: DEVICE }),
  family('DELETE /v1/media/:key', PARENTS, remove, { needs: DEVICE }),
  family('POST /v1/import/plan', ['admin', 'archive'], plan, { needs: DEVICE }),
  family('GET /v1/usage', EVERYBODY, usage, { needs: DEVICE }),
];

/**
 * An object whose first manifest hasn't landed is left out. The oldest comes first, and vis is
 * missing from an item that was never stamped.
 */
function list({ account }: FamilyCall) {
  const items = [...account.media]
    .filter(([, object]) => object.manifest)
    .toSorted(([, a], [, b]) => a.createdAt - b.createdAt)
    .map(([eventId, { origin, createdAt, role, vis }]) => ({
      eventId,
      origin,
      createdAt,
      role,
      ...(vis && { vis }),
    }));
  return { eventIds: items.map(({ eventId }) => eventId), items };
}

/** The chunk waits beside the object in force until the manifest lands, so readers never meet half of a new one. */
async function writeChunk(call: FamilyCall) {
  const { relay, path, body } = call;
  // Up to six digits, so 0 to 999999; "007" and "7" mean the same chunk.
  const index = /^\d{1,6}$/.test(path.index!) ? Number(path.index) : refuse(400, 'That is no chunk number.');
  // Two forms are accepted: the compact one, known by its first four bytes, and the JSON envelope
  // that needSealed checks. The flag is kept with the chunk, for writeManifest to compare with the
  // manifest.
  const compact = body.length >= 32 && body.toString('latin1', 0, 4) === 'KHM1';
  if (!compact) needSealed(body);
  const object = writable(call);
  // The bytes are counted before the wait for the store, so uploads running side by side see each
  // other's share and can't together pass the cap. Coming after writable, a call refused there
  // costs no room.
  takeRoom(call, body.length);
  const stored = await relay.store.put(body);
  // Read only after the wait, directly before the new chunk is set: if two uploads of one number
  // overlap, the later one finds the earlier and gives its bytes back.
  const replaced = object.arriving.get(index);
  object.arriving.set(index, { ...stored, compact });
  await forget(call, [replaced]);
  return { ok: true };
}

async function writeManifest(call: FamilyCall) {
  const { relay, account, device, role } = call;
  const { n, mime, updatedAt, ...more } = json<Manifest>(call);
  if (!Number.isInteger(n) || n! < 1 || typeof mime !== 'string' || typeof updatedAt !== 'number')
    return refuse(400, 'The manifest is incomplete.');
  const object = writable(call);
  // Sent again, because the answer was lost on the way.
  if (object.arriving.size === 0 && isDeepStrictEqual(object.manifest, { n, mime, updatedAt, ...more }))
    return { ok: true };
  const chunks: Chunk[] = [];
  // Each number from 0 to n - 1 must have arrived. With n = 3 and only chunks 0 and 2 there, the
  // answer is 409 for chunk 1; the others go on waiting, so the sender can add it and repeat the
  // manifest.
  for (let i = 0; i < n!; i++)
    chunks.push(object.arriving.get(i) ?? refuse(409, `Chunk ${i} of ${n} has not arrived.`));
  // Every chunk must be compact when enc is 'm1', and none may be otherwise.
  if (chunks.some(({ compact }) => compact !== (more.enc === 'm1')))
    refuse(400, 'The manifest names another form than its chunks have.');

  // What goes: the chunks in force until now, and arrived ones that the manifest doesn't cover,
  // such as number 5 when n is 2. This must be gathered before the assignment below replaces both
  // collections.
  const old = [...object.chunks, ...[...object.arriving.values()].filter((one) => !chunks.includes(one))];
  // A live reservation counts more than the device, so an import is marked as one whatever
  // computer or phone it comes from.
  const origin = reservation(call) ? 'import' : device.startsWith('phone-') ? 'phone' : 'desktop';
  const manifest = { n: n!, mime, updatedAt, ...more };
  // One step without a wait in between, so a reader finds either the old manifest with its chunks
  // or the new pair. The role becomes that of the latest publisher, and the new createdAt moves
  // the object to the end of the list.
  Object.assign(object, { manifest, chunks, arriving: new Map(), role, origin, createdAt: relay.now() });
  await forget(call, old);
  relay.poke(account, device);
  return { ok: true };
}

async function readChunk(call: FamilyCall) {
  const chunk = readable(call).chunks[Number(call.path.index)];
  return chunk ? call.relay.store.get(chunk) : refuse(404, 'There is no such chunk.');
}

async function remove(call: FamilyCall) {
  const { account, path } = call;
  // Has to come before writable, which would make an object for an unknown key.
  if (!account.media.has(path.key!)) return { ok: true };
  const object = writable(call);
  account.media.delete(path.key!);
  await forget(call, [...object.chunks, ...object.arriving.values()]);
  return { ok: true };
}

/** A parent restamps what their own side published, every tier of each id at once. */
function restamp(call: FamilyCall) {
  const { ids, private: closed } = json<{ ids: string[]; private: boolean }>(call);
  if (!Array.isArray(ids) || typeof closed !== 'boolean') return refuse(400, 'The restamp is incomplete.');
  const wanted = new Set(ids);
  const done = { restamped: 0, refused: 0 };
  // Counts stored objects, not ids: an id with three tiers adds three to one of the counters, an
  // id without any adds nothing.
  for (const [key, object] of call.account.media) {
    if (!wanted.has(baseId(key))) continue;
    if (side(object.role) !== side(call.role)) done.refused++;
    else {
      object.vis = closed ? 'private' : 'shared';
      done.restamped++;
    }
  }
  return done;
}

function ratchet({ relay, account }: FamilyCall) {
  // Only the first call sets the time; later ones answer the same. From then on mayRead closes
  // unstamped objects to the other side.
  account.ratchetedAt ??= relay.now();
  return { ok: true, at: account.ratchetedAt };
}

function drained(call: FamilyCall) {
  const { through } = json<{ through: number }>(call);
  // A time in the future is refused. Each device has one entry, and a new call overwrites it.
  if (typeof through !== 'number' || through <= 0 || through > call.relay.now())
    return refuse(400, 'That is no time up to which anything can be held.');
  call.account.drained.set(call.device, through);
  return { through };
}

function plan(call: FamilyCall) {
  const { relay, account } = call;
  const { runId, bytes, count } = json<{ runId: string; bytes: number; count: number }>(call);
  if (typeof runId !== 'string' || !(bytes! > 0) || !(count! > 0))
    return refuse(400, 'The plan is incomplete.');
  // A run that plans again gives up its earlier reservation before the room is measured. With a
  // cap of 100, 60 used and 30 held by this run, 40 are free and not 10.
  for (const [id, one] of account.reservations) if (one.runId === runId) account.reservations.delete(id);
  const { cap, used, reserved } = room(call);
  const free = Math.max(0, cap - used - reserved);
  if (bytes! > free) refuse(507, 'over-cap', { ok: false, allowed: false, cap, used, reserved, free });
  const reserveId = newId(8);
  const expiresAt = relay.now() + RESERVED_MS;
  account.reservations.set(reserveId, { runId, bytes: bytes!, expiresAt });
  // The amounts are those from before this reservation was added.
  return { ok: true, allowed: true, reserveId, expiresAt, cap, used, reserved, free };
}

function usage(call: FamilyCall) {
  const { cap, used, reserved } = room(call);
  return { cap, bytes: used, import: { reserved } };
}

function room({ relay, account }: FamilyCall) {
  // A reservation that ran out stops counting by itself, without having to be deleted.
  const live = [...account.reservations.values()].filter(({ expiresAt }) => expiresAt > relay.now());
  return {
    cap: account.cap,
    used: account.used,
    reserved: live.reduce((sum, { bytes }) => sum + bytes, 0),
  };
}

/** Counts the bytes. An import draws on what it reserved; everything else, and what goes beyond, on what is free. */
function takeRoom(call: FamilyCall, bytes: number): void {
  const own = reservation(call);
  const { cap, used, reserved } = room(call);
  // Example: cap 100, used 50, reserved 30, of which 10 are the call's own. For 25 bytes, 10 come
  // from the reservation and the other 15 fit into the 20 that are free; afterwards 75 are used
  // and 20 reserved.
  const fromOwn = Math.min(bytes, own?.bytes ?? 0);
  if (used >= cap || bytes - fromOwn > cap - used - reserved)
    refuse(507, 'over-cap', { cap, used, reserved });
  if (own) own.bytes -= fromOwn;
  call.account.used += bytes;
}

/** The live reservation that the call names; one that was replaced or ran out counts as none. */
function reservation({ relay, account, headers }: FamilyCall) {
  // The header carries the reserveId that plan answered, not the runId.
  const found = account.reservations.get(String(headers['x-import-run']));
  return found && found.expiresAt > relay.now() ? found : undefined;
}

async function forget({ relay, account }: FamilyCall, bodies: (Body | undefined)[]): Promise<void> {
  // Takes back what takeRoom counted. The bytes return to the free room, not to the reservation
  // they may have come from.
  for (const body of bodies) account.used -= body?.bytes ?? 0;
  await relay.store.drop(...bodies);
}

function readable(call: FamilyCall): MediaObject {
  const object = call.account.media.get(call.path.key!);
  if (!object?.manifest) return refuse(404, 'There is no such media.');
  return mayRead(call.account, object, call.role) ? object : refuse(403, 'private');
}

/** The object to write, made when it is new, with the stamp that the call declares. */
function writable(call: FamilyCall): MediaObject {
  const { relay, account, path, role, device, headers } = call;
  // Holds for deletions too, since remove also passes through here.
  if (role === 'coparent' && !device.startsWith('phone-'))
    refuse(403, "A co-parent's computer publishes no media.");
  let object = account.media.get(path.key!);
  // Stands before the stamping below, so the other side can't open a private object by sending a
  // header.
  if (object && !mayRead(account, object, role)) return refuse(403, 'private');
  if (!object) {
    object = {
      manifest: null,
      chunks: [],
      arriving: new Map(),
      vis: null,
      role,
      origin: 'desktop',
      createdAt: relay.now(),
    };
    account.media.set(path.key!, object);
  }
  // Without the header the stamp stays as it was, which is null for a new object.
  if (headers['x-private'] === '1') object.vis = 'private';
  if (headers['x-private'] === '0') object.vis = 'shared';
  return object;
}

function mayRead(account: Account, object: MediaObject, role: Role): boolean {
  if (side(object.role) === side(role)) return true;
  // An unstamped object is open to the other side until the ratchet has been set, and closed after
  // it.
  return object.vis === null ? account.ratchetedAt === null : object.vis === 'shared';
}

/** The archive belongs to the parent who set up the family. */
function side(role: Role): 'admin' | 'coparent' {
  return role === 'coparent' ? 'coparent' : 'admin';
}

function baseId(key: string): string {
  // The order matters: "t-abc-ov-px" loses "t-", then "-px", and only then does "-ov" stand at the
  // end to be cut, which leaves "abc".
  return key
    .replace(/^t-/, '')
    .replace(/-px$/, '')
    .replace(/-(ov|ed)$/, '');
}
