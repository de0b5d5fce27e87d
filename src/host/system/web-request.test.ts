import { createServer, type IncomingMessage, type ServerResponse } from 'node:http';
import type { AddressInfo } from 'node:net';
import { text } from 'node:stream/consumers';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { isInternalAddress } from './internal-address';
import { apiChannels } from './web-request';

const REFUSED = { ok: false, error: 'Requests to private/internal network addresses are not allowed' };

test('addresses of this computer and of its network are known in every way of writing them', () => {
  const internal =
    '0.0.0.0 0.1.2.3 10.0.0.1 127.0.0.1 127.9.9.9 169.254.169.254 172.16.0.1 172.31.255.255 192.168.1.10 ' +
    ':: ::1 fc00::1 fdff::1 fe80::1 fe80::1%eth0 febf::1 ::ffff:127.0.0.1 ::ffff:c0a8:10a ::10.0.0.1 ' +
    '::ffff:0:10.0.0.1 64:ff9b::192.168.0.1 2002:7f00:1:: 2002:c0a8:101::5';
  const outside =
    '172.32.0.1 172.15.255.255 11.0.0.1 169.253.0.1 192.169.0.1 8.8.8.8 2606:4700::1111 ::ffff:8.8.8.8 ' +
    '64:ff9b::8.8.8.8 2002:808:808:: fec0::1';
  expect(internal.split(' ').filter((address) => !isInternalAddress(address))).toEqual([]);
  expect(outside.split(' ').filter(isInternalAddress)).toEqual([]);
});

test('an address that isn’t one of the internet is refused before anything is sent', async () => {
  const call = apiChannels({
    resolve: (name, found) =>
      found(null, [
        { address: '8.8.8.8', family: 4 },
        { address: name.startsWith('inside') ? '127.0.0.1' : '8.8.4.4', family: 4 },
      ]),
  })['api:call'];
  const urls =
    'ftp://a.example file:///etc/passwd nonsense http://localhost/ http://LOCALHOST:1/ http://192.168.1.10 ' +
    'http://172.20.0.1 http://[::1]/ http://0x7f.1/ http://2130706433/ http://0/ http://[::ffff:7f00:1]/ ' +
    'http://inside.example/';
  for (const url of urls.split(' ')) expect([url, await call({ url })]).toEqual([url, REFUSED]);
});

/** Stands for the internet: the names of these tests lead to it, except one that leads inside. */
const server = createServer((request, response) => void answer(request, response));
let port = 0;
const call = apiChannels({
  resolve: (name, found) =>
    found(null, [{ address: name === 'inside.test' ? '127.0.0.2' : '127.0.0.1', family: 4 }]),
  isRefused: (address) => address !== '127.0.0.1',
})['api:call'];
const at = (path: string, host = 'service.test') => `http://${host}:${port}${path}`;

beforeAll(async () => {
  await new Promise<void>((resolve) => void server.listen(0, '127.0.0.1', resolve));
  port = (server.address() as AddressInfo).port;
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

async function answer(request: IncomingMessage, response: ServerResponse): Promise<void> {
  const { pathname, searchParams } = new URL(request.url!, 'http://service.test');
  const to = searchParams.get('to');
  if (pathname === '/silent') return;
  if (pathname === '/half') return void response.write('{"half":');
  if (to) return void response.writeHead(Number(searchParams.get('status') ?? 302), { location: to }).end();
  const { authorization, 'content-type': type, 'content-length': length } = request.headers;
  const seen = {
    method: request.method,
    path: pathname,
    authorization,
    type,
    length,
    body: await text(request),
  };
  response
    .writeHead(pathname === '/missing' ? 404 : 200)
    .end(pathname === '/words' ? 'Grüße' : JSON.stringify(seen));
}

test('a service gets what the page sends, and the page gets its answer', async () => {
  expect(
    await call({
      url: at('/add'),
      method: 'POST',
      headers: { 'Content-Type': 'application/json' },
      body: { name: 'Zoë' },
    }),
  ).toMatchObject({
    ok: true,
    status: 200,
    json: { method: 'POST', type: 'application/json', length: '15', body: '{"name":"Zoë"}' },
  });
  const sent = await call({ url: at('/text'), method: 'DELETE', body: 'as it is' });
  expect(sent).toMatchObject({ json: { method: 'DELETE', length: '8', body: 'as it is' } });
  expect(await call({ url: at('/words') })).toEqual({ ok: true, status: 200, text: 'Grüße', json: null });
  expect(await call({ url: at('/missing') })).toMatchObject({ ok: false, status: 404, json: { body: '' } });
  expect(await call({ url: at('/', 'inside.test') })).toEqual(REFUSED);
});

test('a redirect is followed as a browser would, and never inside', async () => {
  const post = { method: 'POST', headers: { Authorization: 'key', 'Content-Type': 'text/plain' }, body: 'x' };
  expect(await call({ ...post, url: at('/?to=/next') })).toMatchObject({
    json: { method: 'GET', path: '/next', authorization: 'key', body: '' },
  });
  const elsewhere = await call({ ...post, url: at(`/?status=307&to=${at('/next', 'other.test')}`) });
  expect(elsewhere).toMatchObject({ json: { method: 'POST', body: 'x', type: 'text/plain' } });
  expect(elsewhere).not.toHaveProperty('json.authorization');
  for (const to of [at('/', 'inside.test'), 'http://127.0.0.2/', 'file:///etc/passwd'])
    expect(await call({ url: at(`/?to=${to}`) })).toEqual(REFUSED);
  expect(await call({ url: at('/?to=%3Fto%3D%2F') })).toMatchObject({ ok: true });
});

test('the whole exchange ends in time', async () => {
  for (const path of ['/silent', '/half'])
    expect(await call({ url: at(path), timeout: 150 })).toEqual({
      ok: false,
      error: 'The service gave no answer within 0.15 seconds.',
    });
});
