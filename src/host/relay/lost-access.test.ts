import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createFamily } from '../../../tools/phone';
import { testClient } from './test-computer';
import { phone, relay } from './test-relay';

async function partnerOf(phone: Awaited<ReturnType<typeof createFamily>>, dir?: string) {
  const client = testClient(relay, { dir });
  const { inviteId, accessCode: code } = await phone.invite('coparent');
  expect(await client.ask['relay:invite-accept']({ inviteId, code })).toMatchObject({ ok: true });
  return client;
}

const refusals = { status: 401 };

test('three refusals in a row lock the computer out, any other answer frees it', async () => {
  const { ask, binding, access, dir, events } = await partnerOf(phone);
  const status = async () => (await ask['relay:status']()).authLost;
  const pull = () =>
    binding.ask(`GET /v1/pull?device=${binding._deviceId()}`, {
      tells: ['version', 'kind'],
      limit: 30_000,
      watched: true,
    });

  relay.next('GET /v1/coparent/status', refusals);
  relay.next('GET /v1/pull', refusals);
  expect([await ask['relay:coparent-status'](), (await pull()).status]).toEqual([{ ok: false }, 401]);
  expect((await pull()).status).toBe(200);
  relay.next('GET /v1/pull', refusals);
  relay.next('GET /v1/shares', refusals);
  await pull();
  expect(await ask['relay:shares']()).toMatchObject({ ok: false, authLost: true });
  expect(await status()).toBeNull();
  relay.next('GET /v1/pull', refusals, 3);
  await pull();
  const since = await status();
  expect(since).toMatch(/^\d{4}-.*Z$/);
  expect(events.at(-1)).toEqual(['relay:poke']);
  for (let i = 0; i < 2; i++) await pull();
  expect(await status()).toBe(since);

  // Nothing is uploaded only to be refused, and a restart remembers.
  const again = testClient(relay, { dir });
  await again.open();
  expect(again.socket._relayWsState()).toBe('idle');
  const calls = relay.calls.length;
  expect(await again.ask['relay:newsletter-send']({ html: 'x' } as never)).toMatchObject({
    authLost: true,
    error: expect.stringContaining('most recent invite') as string,
  });
  expect([relay.calls.length, again.access._authLost()]).toEqual([calls, since]);

  relay.next('GET /v1/pull', { status: 500 });
  await pull();
  expect([await status(), access._authLost()]).toEqual([null, null]);
  await vi.waitFor(() => expect(relay.openSockets(phone.account)).toBe(1));
});

test('a full disk neither hides the loss nor keeps the computer locked', async () => {
  const { ask, access, dataDir } = await partnerOf(await createFamily(relay));
  const isLost = async () => (await ask['relay:status']()).authLost !== null;
  const strike = () => [1, 2, 3].forEach(() => access._noteRelayAuth(401));
  const blocked = join(dataDir, `sync-meta.json.tmp-${process.pid}`);
  mkdirSync(blocked);
  strike();
  expect(await isLost()).toBe(true);
  rmSync(blocked, { recursive: true });
  access._noteRelayAuth(200);
  strike();
  mkdirSync(blocked);
  access._noteRelayAuth(200);
  expect(await isLost()).toBe(false);
  rmSync(blocked, { recursive: true });
});

test('tells why, and the newest invite lets the computer back in', async () => {
  const unbound = testClient(relay);
  const calls = relay.calls.length;
  expect(await unbound.ask['relay:auth-why']()).toEqual({ ok: false, reason: 'unknown' });
  expect(await unbound.ask['relay:coparent-status']()).toEqual({ ok: false });
  expect(relay.calls.length).toBe(calls);

  const { ask, binding, dir } = await partnerOf(phone);
  expect(await ask['relay:auth-why']()).toEqual({
    ok: true,
    reason: 'valid',
    seat: 'taken',
    valid: true,
    account: 'known',
  });
  await phone.call('POST', '/v1/coparent/revoke');
  expect(await ask['relay:auth-why']()).toMatchObject({ reason: 'revoked', seat: 'free', valid: false });
  for (let i = 0; i < 3; i++) await ask['relay:coparent-status']();
  expect(await ask['relay:status']()).toMatchObject({ authLost: expect.any(String) as string, paired: true });
  relay.next('POST /v1/auth/why', { cutAnswerAt: 0 });
  expect(await ask['relay:auth-why']()).toEqual({ ok: false, reason: 'unknown' });

  const back = await partnerOf(phone, dir);
  expect(await back.ask['relay:status']()).toMatchObject({ authLost: null, paired: true });
  expect(back.binding._deviceId()).toBe(binding._deviceId());
  expect(await back.ask['relay:coparent-status']()).toMatchObject({ ok: true, joined: true });
});
