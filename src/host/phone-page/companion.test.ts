import { createHash } from 'node:crypto';
import { existsSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { basename, join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { testArchive, type TestOptions } from '../archive/test-archive';
import type { Host } from '../core/host';
import { createPhonePage, _getLocalIP } from './phone-page';

async function phonePage(options: TestOptions = {}, change: (host: Host) => Partial<Host> = () => ({})) {
  const { archive, host, events, remove } = testArchive(options);
  const printed: string[] = [];
  const { channels, stop } = createPhonePage({ ...host, ...change(host) }, archive, {
    print: (line) => void printed.push(line),
    interfaces: () => ({}),
  });
  onTestFinished(() => {
    stop();
    remove();
  });
  const started = await channels['mobile:start']();
  if (!started.ok) throw new Error(started.error);
  const { origin, searchParams } = new URL(started.lanUrl);
  const token = searchParams.get('t')!;
  const ask = (path: string, init?: RequestInit, t = token) => fetch(`${origin}${path}?t=${t}`, init);
  const post = (path: string, body: unknown) =>
    ask(path, { method: 'POST', body: typeof body === 'string' ? body : JSON.stringify(body) });
  return { channels, host, events, printed, started, origin, token, ask, post };
}

const dataUrl = (type: string, bytes: Uint8Array) =>
  `data:${type};base64,${Buffer.from(bytes).toString('base64')}`;

const sha256Of = (text: string) => createHash('sha256').update(text).digest('hex');

test('only who has the token of this run is answered, whatever they ask for', async () => {
  const { channels, started, origin, token, ask, printed } = await phonePage();
  expect(started).toEqual({
    ok: true,
    url: started.lanUrl,
    lanUrl: expect.stringMatching(/^http:\/\/127\.0\.0\.1:\d+\/\?t=[0-9a-f]{32}$/),
    tunnelUrl: null,
    qr: expect.stringMatching(/^data:image\/png;base64,/),
  });
  expect(await channels['mobile:start']()).toEqual(started);

  const last = token.at(-1) === '0' ? '1' : '0';
  for (const wrong of ['', token.slice(1), token.slice(0, -1) + last, `${token}0`])
    for (const path of ['/', '/family', '/nowhere']) {
      const answer = await ask(path, {}, wrong);
      expect([answer.status, await answer.text()]).toEqual([401, 'Unauthorized']);
    }
  const withHeader = await fetch(`${origin}/poll`, { headers: { 'x-kinhaven-token': token } });
  expect([withHeader.status, await withHeader.json()]).toEqual([200, { messages: [] }]);
  for (const path of ['/nowhere', '/capture', '/constructor']) {
    const answer = await ask(path);
    expect([answer.status, await answer.text()]).toEqual([404, '']);
  }
  expect(printed.join('\n')).not.toContain(token);
});

test('a capture lies in the archive under the name of its kind, and the page is told', async () => {
  const { host, events, printed, ask, post } = await phonePage();
  const bytes = Uint8Array.of(0xff, 0xd8, 1, 2, 3);
  const cases: [type: string, name: string | null][] = [
    ['image/jpeg', 'phone-1780272000000.jpg'],
    ['image/PNG', 'phone-1780272000001.png'],
    ['image/heic', 'phone-1780272000002.heic'],
    ['image/svg+xml', 'phone-1780272000003.jpg'],
    ['image/exe', 'phone-1780272000004.jpg'],
    ['text/plain', null],
  ];
  for (const [type, name] of cases) {
    const sent = { kidId: 'k1', type: 'first', text: '  First steps ', photoDataUrl: dataUrl(type, bytes) };
    expect(await (await post('/capture', sent)).json()).toEqual({ ok: true, photo: name !== null });
    const [channel, captured] = events.at(-1) as [string, { photo: string | null }];
    expect([channel, captured]).toEqual([
      'mobile:capture',
      { kidId: 'k1', type: 'first', text: 'First steps', photo: captured.photo, source: 'mobile' },
    ]);
    expect(captured.photo && basename(captured.photo)).toBe(name);
    if (captured.photo) expect([...readFileSync(captured.photo)]).toEqual([...bytes]);
  }
  await post('/capture', {});
  expect(events.at(-1)).toEqual([
    'mobile:capture',
    { kidId: null, type: 'moment', text: '', photo: null, source: 'mobile' },
  ]);
  expect((await (await ask('/poll')).json()) as object).toEqual({
    messages: Array.from({ length: 7 }, () => ({ type: 'confirm', text: 'Filed to your laptop ✓' })),
  });
  expect(printed.join('\n')).not.toContain('First steps');

  const told = events.length;
  expect((await post('/capture', '{')).status).toBe(400);
  rmSync(join(host.dataDir, 'archive'), { recursive: true });
  writeFileSync(join(host.dataDir, 'archive'), 'No folder can be made here.');
  const failed = await post('/capture', { photoDataUrl: dataUrl('image/png', bytes) });
  expect([failed.status, await failed.json()]).toEqual([400, { ok: false, error: expect.any(String) }]);
  expect(events).toHaveLength(told);
});

test('on macOS an iPhone’s photo becomes a JPEG, and stays what it is when that fails', async () => {
  let works = true;
  const { host, events, post } = await phonePage({
    platform: 'darwin',
    run(_, args) {
      expect(readFileSync(args[3]!, 'utf8')).toBe('heic');
      if (!works) return Promise.reject(new Error('sips failed'));
      writeFileSync(args.at(-1)!, 'jpeg');
      return Promise.resolve();
    },
  });
  const sent = { photoDataUrl: dataUrl('image/heic', Buffer.from('heic')) };
  await post('/capture', sent);
  works = false;
  await post('/capture', sent);
  const photos = events.map((event) => (event as [string, { photo: string }])[1].photo);
  expect(photos.map((path) => [basename(path), readFileSync(path, 'utf8')])).toEqual([
    ['phone-1780272000000.jpg', 'jpeg'],
    ['phone-1780272000001.heic', 'heic'],
  ]);
  expect(existsSync(join(host.dataDir, 'tmp-1780272000000.heic'))).toBe(false);
});

test('a capture that finds no window is told as not delivered, and its photo is kept', async () => {
  const { host, post, printed } = await phonePage({}, () => ({ emit: () => false }));
  const sent = await post('/capture', { photoDataUrl: dataUrl('image/png', Uint8Array.of(1)) });
  expect(await sent.json()).toEqual({ ok: true, photo: true });
  expect(printed.at(-1)).toBe('[phone] not delivered {"type":"moment","kidId":null,"photo":true}');
  expect(existsSync(join(host.dataDir, 'archive', 'photos', '2026', 'phone-1780272000000.png'))).toBe(true);
});

test('the public address takes the place of the local one as soon as there is one', async () => {
  const { channels, events, started, token } = await phonePage({}, ({ dataDir, settings }) => {
    const tool = '#!/bin/sh\necho "|  https://calm-river-7.tunnel.example  |"\nexec sleep 60\n';
    writeFileSync(join(dataDir, 'cloudflared'), tool, { mode: 0o755 });
    const sha256 = { [`cloudflared-linux-${process.arch === 'arm64' ? 'arm64' : 'amd64'}`]: sha256Of(tool) };
    return {
      settings: { ...settings, tunnelTool: { ...settings.tunnelTool, sha256, domain: 'tunnel.example' } },
    };
  });
  expect(started.tunnelUrl).toBeNull();
  const url = `https://calm-river-7.tunnel.example/?t=${token}`;
  const qr = expect.stringMatching(/^data:image\/png;base64,/) as string;
  await expect.poll(() => events).toEqual([['mobile:tunnel-ready', { url, qr }]]);
  const { lanUrl } = started;
  const again = { ok: true, url, lanUrl, tunnelUrl: url, qr, tunnelReady: true };
  expect(await channels['mobile:start']()).toEqual(again);
});

test('a photo that is too large is refused in words, and nothing of it is kept', async () => {
  const { events, post } = await phonePage();
  const most = 30 * 1024 * 1024;
  const large = await post('/capture', 'x'.repeat(most + 1));
  expect([large.status, await large.text()]).toEqual([413, 'Photo too large']);
  // One character less is read, and found to be no capture.
  expect((await post('/capture', 'x'.repeat(most))).status).toBe(400);
  expect(events).toEqual([]);
});

test('messages go both ways, and the children are those of the family', async () => {
  const { channels, host, events, ask, post } = await phonePage();
  const stream = (await ask('/events')).body!.pipeThrough(new TextDecoderStream()).getReader();
  expect((await stream.read()).value).toBe('data: {"type":"connected"}\n\n');
  await channels['mobile:push']({ text: 'Dinner!' });
  const message = { type: 'ai', text: 'Dinner!' };
  expect((await stream.read()).value).toBe(`data: ${JSON.stringify(message)}\n\n`);
  await stream.cancel();
  expect(await (await ask('/poll')).json()).toEqual({ messages: [message] });
  expect(await (await ask('/poll')).json()).toEqual({ messages: [] });

  expect((await post('/message', { text: 'Coming' })).status).toBe(200);
  await post('/message', { text: '' });
  expect(events).toEqual([['mobile:incoming', { text: 'Coming' }]]);
  const bad = await post('/message', 'nonsense');
  expect([bad.status, await bad.text()]).toEqual([400, 'Bad request']);

  expect(await (await ask('/family')).json()).toEqual({ family: [] });
  const family = [
    { id: 'k1', name: 'Mia', dob: '2020-01-01' },
    { id: 'k2', name: 'Max' },
  ];
  writeFileSync(join(host.dataDir, 'family.json'), JSON.stringify(family));
  expect(await (await ask('/family')).json()).toEqual({
    family: [
      { id: 'k1', name: 'Mia' },
      { id: 'k2', name: 'Max' },
    ],
  });
});

test('the phone is sent to the first address that others can reach', () => {
  const address = (of: string, family: 'IPv4' | 'IPv6', internal = false) => ({
    address: of,
    family,
    internal,
  });
  const cards = {
    lo: [address('127.0.0.1', 'IPv4', true)],
    wlan: [address('fe80::1', 'IPv6'), address('10.0.0.7', 'IPv4')],
  };
  expect(_getLocalIP(() => cards as never)).toBe('10.0.0.7');
  expect(_getLocalIP(() => ({ lo: cards.lo }) as never)).toBe('127.0.0.1');
});
