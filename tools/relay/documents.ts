// The family's two standing documents: the snapshot that the phones read, and the state that a flip hands over.
import { Answer, DEVICE, EVERYBODY, PARENTS, family, needSealed, refuse, type FamilyCall } from './routes';
import { newId } from './state';

export const documentRoutes = [
  family('PUT /v1/snapshot', EVERYBODY, (call) => write(call, 'snapshot'), { needs: DEVICE }),
  family('GET /v1/snapshot', EVERYBODY, (call) => read(call, 'snapshot'), { needs: DEVICE }),
  family('PUT /v1/state', EVERYBODY, (call) => write(call, 'state'), { needs: DEVICE }),
  family('GET /v1/state', PARENTS, (call) => read(call, 'state'), { needs: DEVICE }),
];

async function write(call: FamilyCall, which: 'snapshot' | 'state') {
  const { relay, account, role, device } = call;
  // Once a phone of the admin has published, it holds the family's authority and computers only read.
  if (role !== 'admin' || (account.hub !== null && account.hub !== device)) refuse(403, 'not-hub');
  needSealed(call.body);
  if (device.startsWith('phone-')) account.hub = device;
  const body = await relay.store.put(call.body);
  const old = account[which];
  account[which] = { body, tag: `"${newId(8)}"`, at: relay.now() };
  await relay.store.drop(old?.body);
  relay.poke(account, device);
  return { ok: true, bytes: body.bytes };
}

async function read({ relay, account, headers }: FamilyCall, which: 'snapshot' | 'state') {
  const found = account[which];
  if (!found) return refuse(404, 'Nothing was published yet.');
  const marks = { etag: found.tag, 'x-updated-at': String(found.at) };
  if (headers['if-none-match'] === found.tag) return new Answer(304, null, marks);
  return new Answer(200, await relay.store.get(found.body), marks);
}
