import { once } from 'node:events';
import { afterAll, afterEach, beforeAll, expect, it } from 'vitest';
import { WebSocket } from 'ws';
import { createFamily, joinFamily, type Phone } from '../phone';
import { startRelay, type LocalRelay } from './server';
import { trustingFetch } from './trust';

let relay: LocalRelay;
let phone: Phone;
let computer: Phone;

beforeAll(async () => {
  relay = await startRelay();
  phone = await createFamily(relay);
  computer = await joinFamily(relay, await phone.invite('archive'));
});
afterEach(() => relay.behave());
afterAll(() => relay.close());

it('answers the next fitting calls with any status, then behaves again', async () => {
  relay.next('GET /v1/media/*', { status: 503, body: { error: 'busy' } }, 2);
  const statuses = [];
  for (const path of ['/v1/media', '/v1/media/a/0', '/v1/media/a/1', '/v1/media/a/2'])
    statuses.push((await phone.call('GET', path)).status);
  expect(statuses).toEqual([200, 503, 503, 404]);
  expect(relay.calls.at(-1)).toMatchObject({ method: 'GET', path: '/v1/media/a/2', status: 404 });
});

it('breaks a connection before, within and after an upload or its answer', async () => {
  const held = () => relay.account().blobs.size;
  relay.next('POST /v1/push', { cutRequestAt: 20 });
  await expect(phone.push([{ id: 'm1' }])).rejects.toThrow('fetch failed');
  expect(held()).toBe(0);
  relay.next('POST /v1/push', { cutAnswerAt: 0 });
  await expect(phone.push([{ id: 'm1' }])).rejects.toThrow('fetch failed');
  expect(held()).toBe(1);
  relay.next('GET /v1/blob/*', { cutAnswerAt: 10 });
  await expect(computer.pull()).rejects.toThrow();

  relay.deliverAgain();
  const { ids } = await computer.pull();
  await computer.acknowledge(ids);
  expect((await computer.pull()).ids).toEqual(ids);
  await computer.acknowledge(ids);
  expect(held()).toBe(0);
});

it('answers late, and not at all while the caller waits', async () => {
  const fetch = trustingFetch(relay.certificate);
  const headers = { 'x-app-version': '1.0.0' };
  relay.next('GET /v1/config', { delay: Infinity });
  const signal = AbortSignal.timeout(50);
  await expect(fetch(`${relay.url}/v1/config`, { headers, signal })).rejects.toMatchObject({
    name: 'TimeoutError',
  });
  // On a busy machine the caller may have left before its request arrived.
  relay.behave();
  relay.next('GET /v1/config', { delay: 20 });
  expect(await (await fetch(`${relay.url}/v1/config`, { headers })).json()).toEqual({ mediaFmt: 'm1' });
});

it('fills the account', async () => {
  relay.fill();
  const plan = { runId: 'r1', bytes: 1, count: 1 };
  expect((await phone.call('POST', '/v1/import/plan', plan)).status).toBe(507);
  await expect(phone.putMedia('m1', Buffer.from('photo'))).rejects.toThrow('507');
  relay.fill(false);
  await phone.putMedia('m1', Buffer.from('photo'));
});

it('wakes the other devices, unless its sockets are silent', async () => {
  const headers = {
    authorization: `Bearer ${computer.token}`,
    'x-device-id': 'c1',
    'x-app-version': '1.0.0',
  };
  const options = { ca: relay.certificate, headers };
  const address = `${relay.url.replace('http', 'ws')}/v1/ws`;
  relay.next('GET /v1/ws', { status: 401 });
  const [, refused] = await once(new WebSocket(address, options), 'unexpected-response');
  expect(refused.statusCode).toBe(401);

  const socket = new WebSocket(address, options);
  const heard: string[] = [];
  socket.on('message', (data: Buffer) => heard.push(data.toString()));
  await once(socket, 'open');
  socket.send('ping');
  await expect.poll(() => heard).toContain('pong');
  await phone.push([{ id: 'm1' }]);
  await expect.poll(() => heard).toEqual(['{"type":"hello"}', 'pong', '{"type":"poke"}']);

  relay.silence();
  socket.send('ping');
  await phone.push([{ id: 'm2' }]);
  relay.dropSockets();
  await once(socket, 'close');
  expect(heard).toHaveLength(3);
});
