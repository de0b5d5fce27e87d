import { randomBytes } from 'node:crypto';
import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { bindingChannels, createBinding, _archiveRefusal } from './binding';
import { later, NoAnswer, type After } from './request';
import { testComputer } from './test-computer';
import { phone, relay } from './test-relay';

async function boundComputer(after: After = later) {
  const computer = testComputer();
  const heard: number[] = [];
  const binding = createBinding({
    ...computer,
    ca: relay.certificate,
    after,
    heard: (status) => void heard.push(status),
  });
  await binding.unlock();
  binding.updateSyncMeta((meta) => Object.assign(meta, { relayUrl: relay.url, relayAccount: phone.account }));
  binding._setRelayToken(phone.token, phone.account);
  return { ...computer, phone, binding, heard };
}

test('tells the page where this computer stands, before and after it joins', async () => {
  const computer = testComputer({ defaultRelay: 'https://relay.example' });
  const binding = createBinding(computer);
  const ask = bindingChannels({
    ...computer,
    binding,
    access: { _authLost: () => null },
    socket: { _relayWsState: () => 'idle' },
  });
  const deviceId = expect.stringMatching(/^[0-9a-f]{12}$/) as string;
  const unbound = {
    ok: true,
    url: '',
    account: '',
    deviceId,
    defaultUrl: 'https://relay.example',
    paired: false,
    keystore: null,
    deleted: false,
    codeLost: false,
    coParent: false,
    archiveOnly: false,
    replaces: null,
    flippedAt: null,
    authLost: null,
    realtime: false,
    lastPush: null,
    lastPull: null,
  };
  expect(await ask['relay:status']()).toEqual(unbound);
  expect(JSON.parse(readFileSync(join(computer.dataDir, 'sync-meta.json'), 'utf8'))).toEqual({ deviceId });

  await binding.unlock();
  binding.updateSyncMeta((meta) => Object.assign(meta, { relayUrl: 'https://r', relayAccount: 'a1' }));
  binding._setRelayToken('secret', 'a1');
  const bound = { ok: true, url: 'https://r', account: 'a1', token: 'secret', paired: true };
  expect(await ask['relay:get-metadata']()).toEqual(bound);
  expect(await ask['relay:status']()).toMatchObject({ url: 'https://r', paired: false });
  computer.vault._setSyncKey(randomBytes(32));
  expect(await ask['relay:status']()).toMatchObject({ paired: true });
});

test('knows the relay’s time once it has answered', async () => {
  const computer = await boundComputer();
  const { binding } = computer;
  const access = { _authLost: () => null };
  const ask = bindingChannels({ ...computer, access, socket: { _relayWsState: () => 'idle' } });
  expect(binding.relayNow()).toBeNull();
  const now = Date.now();
  expect(Math.abs((await ask['relay:time']())! - now)).toBeLessThan(60_000);
});

test('tells the kinds of computers apart, older records included', () => {
  const binding = createBinding(testComputer());
  const kinds = [
    [{}, [false, false, false]],
    [{ joinedViaInvite: true }, [true, false, true]],
    [{ coParentAccess: {} }, [true, false, true]],
    [{ joinedViaInvite: true, coParentDevice: false }, [true, false, false]],
    [{ joinedViaInvite: true, archiveOnly: true }, [true, true, false]],
    [{ archiveOnly: true, flippedAt: 'x' }, [false, true, false]],
  ] as const;
  for (const [record, [coParent, archive, secret]] of kinds)
    expect([
      binding._isCoParent(record),
      binding._isArchiveOnly(record),
      binding._isCoParentDevice(record),
    ]).toEqual([coParent, archive, secret]);
  expect(_archiveRefusal('Invite a co-parent')).toEqual({
    ok: false,
    archiveOnly: true,
    error:
      "This computer is your family's archive — it keeps your photos safe but doesn't manage the account. Invite a co-parent from your phone.",
  });
});

test('a call carries what the relay must know, and its answer comes whatever the status', async () => {
  const { binding, phone, heard } = await boundComputer();
  const deviceId = binding._deviceId();
  const registered = await binding.ask('POST /v1/device', {
    tells: ['device', 'version'],
    body: { deviceId },
    limit: 15_000,
    watched: true,
  });
  expect([registered.ok, registered.json()]).toEqual([true, { ok: true }]);
  expect(relay.calls.at(-1)!.headers).toMatchObject({
    authorization: `Bearer ${phone.token}`,
    'x-device-id': deviceId,
    'x-app-version': '0.1.38',
    'content-type': 'application/json',
  });
  relay.next('GET /v1/devices', { status: 502, body: '<html>' });
  const refused = await binding.ask('GET /v1/devices', { limit: 15_000 });
  expect([refused.ok, refused.status, refused.json(), heard]).toEqual([false, 502, {}, [200]]);

  const open = await binding.ask('GET /v1/config', {
    at: { url: `${relay.url}//` },
    tells: ['version'],
    limit: 8_000,
  });
  expect([open.ok, relay.calls.at(-1)!.headers.authorization]).toEqual([true, undefined]);
  await expect(binding.ask('GET /v1/config', { at: { url: 'http://127.0.0.1' }, limit: 1 })).rejects.toThrow(
    'secure',
  );
});

test('gives up on a relay that stays silent or breaks off, at any byte', async () => {
  const waits: (() => void)[] = [];
  const { binding } = await boundComputer((_ms, act) => {
    waits.push(act);
    return () => undefined;
  });
  const body = randomBytes(300_000);
  for (const cut of [
    { cutRequestAt: 1 },
    { cutRequestAt: 200_000 },
    { cutAnswerAt: 0 },
    { cutAnswerAt: 5 },
  ]) {
    relay.next('POST /v1/push', cut);
    const lost = binding.ask('POST /v1/push', { body, tells: ['device', 'version'], limit: 1 });
    await expect(lost).rejects.toMatchObject({
      timedOut: false,
      message: expect.stringContaining('Check') as string,
    });
  }
  relay.next('GET /v1/devices', { delay: Infinity });
  waits.length = 0;
  const silent = binding.ask('GET /v1/devices', { limit: 1 });
  while (!waits.length) await new Promise(setImmediate);
  waits[0]!();
  await expect(silent).rejects.toEqual(new NoAnswer(true));
});

test('a large answer may take its time as long as it moves', async () => {
  const begun: number[] = [];
  const { binding } = await boundComputer((ms) => {
    begun.push(ms);
    return () => undefined;
  });
  const id = await relay.plant(randomBytes(500_000));
  const answer = await binding.ask(`GET /v1/blob/${id}`, { limit: 60_000, patient: true });
  expect(answer.body.length).toBe(500_000);
  expect(begun.length).toBeGreaterThan(2);
});
