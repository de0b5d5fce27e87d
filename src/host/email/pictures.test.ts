import { createServer } from 'node:https';
import type { AddressInfo } from 'node:net';
import { networkInterfaces } from 'node:os';
import { afterAll, beforeAll, expect, test } from 'vitest';
import { testCertificate } from '../../../tools/relay/certificate';
import { isPublicAddress } from '../system/internal-address';
import { picturesFromWeb } from './pictures';

const GIF = Buffer.from('R0lGODlhAQABAAAAACw=', 'base64');
const asked: { url: string; headers: string[] }[] = [];
let at = '';
let picture: ReturnType<typeof picturesFromWeb>;
/** Stands for the internet: every name leads to it, except those of the house. */
const server = createServer((request, response) => {
  const { pathname, searchParams } = new URL(request.url!, 'https://web.example');
  asked.push({
    url: `${request.headers.host!.split(':')[0]}${pathname}`,
    headers: Object.keys(request.headers),
  });
  const to = searchParams.get('to');
  if (to) return void response.writeHead(302, { location: to, 'set-cookie': 'a=b' }).end();
  const type = searchParams.get('type') ?? 'image/gif; charset=binary';
  response.writeHead(pathname === '/missing' ? 404 : 200, { 'content-type': type });
  response.end(pathname === '/large' ? Buffer.alloc(9 * 1024 * 1024) : GIF);
});

beforeAll(async () => {
  const { certificate, key } = await testCertificate();
  server.setSecureContext({ cert: certificate, key });
  await new Promise<void>((ready) => void server.listen(0, '127.0.0.1', ready));
  at = `web.example:${(server.address() as AddressInfo).port}`;
  picture = picturesFromWeb({
    tls: { ca: certificate, checkServerIdentity: () => undefined },
    resolve: (name, found) =>
      found(null, [{ address: name.endsWith('house.example') ? '127.0.0.2' : '127.0.0.1', family: 4 }]),
    isRefused: (address) => address !== '127.0.0.1',
  });
});
afterAll(() => {
  server.closeAllConnections();
  server.close();
});

test('a picture comes from the web over https, by way of others if need be, and nothing else does', async () => {
  const shown = { ok: true, dataUrl: `data:image/gif;base64,${GIF.toString('base64')}` };
  for (const url of [`https://${at}/a`, `http://${at}/a`, `//${at}/a`, `https://${at}/?to=http://${at}/a`])
    expect([url, await picture(url)]).toEqual([url, shown]);
  expect(await picture(`https://${at}/a?type=application/octet-stream`)).toMatchObject({ ok: true });
  for (const wrong of ['a?type=text/html', 'missing', 'large', '?to=%3Fto%3D%3Fto%3D/'])
    expect([wrong, await picture(`https://${at}/${wrong}`)]).toMatchObject([
      wrong,
      { ok: wrong.startsWith('?') },
    ]);
  expect(new Set(asked.flatMap(({ headers }) => headers))).toEqual(
    new Set(['accept', 'user-agent', 'host', 'connection']),
  );
});

test('no name and no redirect leads to this computer or into the house', async () => {
  asked.length = 0;
  const inside = [
    'house.example',
    'localhost',
    '127.0.0.2',
    '[::1]',
    '[::ffff:7f00:2]',
    '0x7f.2',
    '2130706434',
  ];
  for (const host of inside) {
    const url = `https://${at.replace('web.example', host)}/a`;
    expect([url, await picture(url)]).toMatchObject([url, { ok: false }]);
    expect([url, await picture(`https://${at}/?to=${url}`)]).toMatchObject([url, { ok: false }]);
  }
  for (const url of ['file:///etc/passwd', 'data:text/html,a', 'nonsense', ''])
    expect(await picture(url)).toMatchObject({ ok: false });
  expect(asked.filter(({ url }) => url !== 'web.example/')).toEqual([]);
});

test('what is public is known by its address, and the network around this computer is not', () => {
  const around = Object.values(networkInterfaces()).flatMap((card) => card!.map(({ address }) => address));
  const inside = [
    ...around,
    '192.168.1.1',
    '100.100.1.1',
    '255.255.255.255',
    '224.0.0.251',
    'ff02::fb',
    'fec0::1',
  ];
  const mapped = ['::ffff:100.64.0.1', '64:ff9b::192.168.0.1', '::ffff:7f00:1'];
  expect([...inside, ...mapped].filter(isPublicAddress)).toEqual([]);
  const outside = ['8.8.8.8', '198.18.0.5', '2606:4700::1111', '64:ff9b::8.8.8.8'];
  expect(outside.filter((address) => !isPublicAddress(address))).toEqual([]);
});
