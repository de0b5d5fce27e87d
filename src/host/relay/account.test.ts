import { mkdirSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test, vi } from 'vitest';
import { createFamily, type Phone } from '../../../tools/phone';
import { _cmp3, _semver3 } from './account-info';
import { _archiveMomentRoute } from './media/context';
import { testClient, writeRecord } from './test-computer';
import { phone, relay } from './test-relay';

/** A computer that joined a family by an invite of its phone. */
async function joined(kind: 'coparent' | 'archive') {
  const client = testClient(relay);
  const { inviteId, accessCode: code } = await phone.invite(kind);
  expect(await client.ask['relay:invite-accept']({ inviteId, code })).toMatchObject({ ok: true });
  await vi.waitFor(() => expect(client.binding._syncMeta().unannounced).toBeUndefined());
  return { ...client, phone };
}

test('starts an account of its own only once the relay has given one', async () => {
  const { ask, binding } = await joined('coparent');
  const former = { relayPushed: ['m1'], relayAuthLost: 'x', hubSnapTag: 't', visiting: true };
  binding.updateSyncMeta((meta) => Object.assign(meta, former));
  const [before, key] = [binding._syncMeta(), binding._syncKey()!];
  for (const effect of [{ cutAnswerAt: 0 }, { status: 503 }, { status: 200, body: '<html>' }]) {
    relay.next('POST /v1/register', effect);
    expect(await ask['relay:start-own']({})).toMatchObject({
      ok: false,
      error: expect.any(String) as string,
    });
  }
  expect([binding._syncMeta(), binding._syncKey()]).toEqual([before, key]);

  const own = await ask['relay:start-own']({});
  const { deviceId, relayUrl } = before;
  expect(own).toEqual({ ok: true, account: relay.account().id });
  await vi.waitFor(() => expect(binding._syncMeta().unannounced).toBeUndefined());
  const { arrival, ...place } = binding._syncMeta();
  expect(place).toEqual({ deviceId, relayUrl, relayAccount: relay.account().id });
  expect(arrival).toMatchObject({ by: 'own', keeping: null, sides: 'due' });
  expect(binding._syncKey()!.equals(key)).toBe(false);
  expect(await ask['relay:account-email']()).toMatchObject({ ok: true, email: null });
});

test('leaves the account and founds another, with nothing left of its former role', async () => {
  const { ask, binding, events } = await joined('archive');
  await vi.waitFor(() => expect(events.at(-1)).toEqual(['relay:poke']));
  const { deviceId } = await ask['relay:status']();
  const key = binding._syncKey();
  expect(await ask['relay:unpair']()).toEqual({ ok: true });
  expect(events.at(-1)).toEqual(['relay:ws', { live: false }]);
  expect(await ask['relay:status']()).toMatchObject({
    paired: false,
    realtime: false,
    deviceId,
    archiveOnly: true,
  });
  expect(await ask['relay:register']({})).toMatchObject({ ok: true });
  expect(await ask['relay:status']()).toMatchObject({
    paired: true,
    deviceId,
    archiveOnly: false,
    coParent: false,
  });
  expect(binding._syncKey()).toEqual(key);
});

test('what went to a former family is not sent on to the one it joins', async () => {
  const { ask, binding } = testClient(relay);
  await ask['relay:register']({});
  binding.updateSyncMeta((meta) => Object.assign(meta, { relayPushed: ['m1'], hubSnapTag: 't' }));
  expect(await ask['relay:pair-accept']({ code: phone.pairingCode() })).toEqual({ ok: true });
  const { relayAccount, relayPushed, hubSnapTag } = binding._syncMeta();
  expect([relayAccount, relayPushed, hubSnapTag]).toEqual([phone.account, ['m1'], undefined]);
});

test('stays the archive when it comes back by a code, and is none in a new account of the family', async () => {
  const { ask, binding, dataDir } = await joined('archive');
  const status = () => ask['relay:status']();
  const family = [{ id: 'k1', name: 'Ava', dob: '' }];
  writeRecord(dataDir, 'config', { setupComplete: true, accountId: phone.account });
  writeRecord(dataDir, 'family', family);
  await ask['relay:unpair']();
  expect(await ask['relay:pair-accept']({ code: phone.pairingCode() })).toEqual({ ok: true });
  expect(await status()).toMatchObject({ archiveOnly: true, coParent: false });
  // The relay takes no photo any more by the road of those that joined by an invite.
  expect(_archiveMomentRoute(binding._syncMeta())).toBe('/v1/push');

  const anew = await createFamily(relay, { children: family });
  await anew.call('POST', '/v1/account/rotate');
  expect(await ask['relay:pair-accept']({ code: anew.pairingCode(), leaves: false })).toMatchObject({
    error: expect.stringMatching(/^That code no longer opens/) as string,
  });
  expect(await status()).toMatchObject({ account: phone.account, archiveOnly: true });
  const newest = await createFamily(relay, { children: family });
  // While its account still lets it in, it may as well be that of a parent who has parted.
  const code = newest.pairingCode();
  expect(await ask['relay:pair-accept']({ code })).toEqual({ ok: false, needsConfirm: 'same-children' });
  expect(await ask['relay:pair-accept']({ code, leaves: false })).toEqual({ ok: true });
  expect(await status()).toMatchObject({ account: newest.account, archiveOnly: false, coParent: false });
});

test('a code that only names the account of this family opens no other in its place', async () => {
  const { ask, binding } = testClient(relay);
  expect(await ask['relay:pair-accept']({ code: phone.pairingCode() })).toEqual({ ok: true });
  await vi.waitFor(() => expect(binding._syncMeta().unannounced).toBeUndefined());
  const { account, key } = phone;
  const refused = { error: expect.stringMatching(/^That code no longer opens/) as string };
  const accept = (of: Phone) => ask['relay:pair-accept']({ code: of.pairingCode() });
  // A former co-parent has the key, too.
  expect(await accept(Object.assign(await createFamily(relay), { account, key }))).toMatchObject(refused);

  const answer = await phone.call('POST', '/v1/account/rotate');
  const { token } = (await answer.json()) as { token: string };
  expect(await accept(Object.assign(await createFamily(relay), { account }))).toMatchObject(refused);
  expect(await accept(Object.assign(phone, { token }))).toEqual({ ok: true });
  expect(binding.link()).toMatchObject({ account, key, token });
});

test('an account that was left here is asked about again, also once the old access is lost, and delivers all anew', async () => {
  const family = [{ id: 'k1', name: 'Ava', dob: '' }];
  const { ask, dataDir, meta, access } = testClient(relay);
  await ask['relay:register']({});
  writeRecord(dataDir, 'config', { setupComplete: true });
  writeRecord(dataDir, 'family', family);
  const anew = await createFamily(relay, { children: family });
  const code = anew.pairingCode();
  expect(await ask['relay:pair-accept']({ code, leaves: true })).toEqual({ ok: true, restarts: true });
  const left = join(dataDir, 'families', anew.account);
  writeRecord(left, 'config', { setupComplete: true });
  const [files, deviceId] = [readdirSync(left), meta._deviceId()];

  access.declareLost();
  expect(await ask['relay:pair-accept']({ code })).toEqual({ ok: false, needsConfirm: 'same-children' });
  expect(await ask['relay:pair-accept']({ code, leaves: false })).toEqual({ ok: true });
  expect(await ask['relay:status']()).toMatchObject({ account: anew.account, replaces: deviceId });
  expect(meta._deviceId()).not.toBe(deviceId);
  expect(readdirSync(left)).toEqual(files);

  // Nor does a new account make somebody else's family hers.
  meta.updateSyncMeta((record) => void (record.visiting = true));
  await ask['relay:unpair']();
  await ask['relay:register']({});
  expect(meta._syncMeta().visiting).toBe(true);

  // That of a parent who has parted lets nobody in unasked either.
  access.declareLost();
  const his = (await createFamily(relay, { children: family })).pairingCode();
  expect(await ask['relay:pair-accept']({ code: his })).toEqual({ ok: false, needsConfirm: 'same-children' });
});

test('an archive follows no family unasked in which a child has the same name, also once its access is lost', async () => {
  const ava = { name: 'Ava', dob: '' };
  const { ask, dataDir, access } = testClient(relay);
  const accept = async (id: string) => {
    const family = await createFamily(relay, { children: [{ ...ava, id }] });
    const { inviteId, accessCode: code } = await family.invite('archive');
    return ask['relay:invite-accept']({ inviteId, code });
  };
  expect(await accept('k1')).toMatchObject({ ok: true, archiveOnly: true });
  writeRecord(dataDir, 'config', { setupComplete: true, archiveMachine: true });
  writeRecord(dataDir, 'family', [{ ...ava, id: 'k1' }]);
  access.declareLost();
  expect(await accept('k9')).toEqual({ ok: false, needsConfirm: 'same-children' });
});

test('a family without an account follows a phone’s code unasked, and one that was unpaired is still her own on coming home', async () => {
  const { ask, dataDir } = testClient(relay);
  const children = [{ id: 'k1', name: 'Ava', dob: '' }];
  writeRecord(dataDir, 'config', { setupComplete: true });
  writeRecord(dataDir, 'family', children);
  // Two of her computers share a folder, and one of them has brought the phone in.
  const hers = await createFamily(relay, { children });
  expect(await ask['relay:pair-accept']({ code: hers.pairingCode() })).toEqual({ ok: true });

  const home = await createFamily(relay);
  const left = join(dataDir, 'families', home.account);
  mkdirSync(left, { recursive: true });
  writeRecord(left, 'config', { setupComplete: true, accountId: home.account });
  const code = home.pairingCode();
  // Her co-parent's would make it his.
  const bundle = JSON.parse(Buffer.from(code.split(':')[1]!, 'base64url').toString()) as object;
  const his = Buffer.from(JSON.stringify({ ...bundle, cp: 1 })).toString('base64url');
  expect(await ask['relay:pair-accept']({ code: his, leaves: true })).toMatchObject({
    error: expect.stringContaining('your co-parent’s code') as string,
  });
  expect(await ask['relay:pair-accept']({ code, leaves: true })).toEqual({ ok: true, restarts: true });
  expect(await ask['relay:left-families']()).toMatchObject([{ account: home.account, own: true }]);
});

test('makes no account while the keystore is locked, nor without a secure relay', async () => {
  const { ask, keystore } = testClient(relay);
  const calls = relay.calls.length;
  expect(await ask['relay:register']({ url: 'https://no relay' })).toMatchObject({
    error: expect.stringContaining('can’t be reached') as string,
  });
  expect(await ask['relay:register']({ url: 'http://relay' })).toEqual({
    ok: false,
    error: 'No relay configured yet',
  });
  expect(await testClient({ ...relay, url: '' }).ask['relay:start-own']({})).toMatchObject({
    error: 'No relay configured',
  });
  const first = testClient(relay);
  await first.ask['relay:register']({});
  const locked = testClient(relay, { dir: first.dir });
  locked.keystore.mode = 'locked';
  expect(await locked.ask['relay:register']({})).toMatchObject({
    ok: false,
    error: expect.stringContaining('keychain') as string,
  });
  expect(keystore.mode).toBe('usable');
  expect(relay.calls.slice(calls).filter(({ path }) => path === '/v1/register')).toHaveLength(1);
});

test('a folder from a computer whose keystore isn’t here is connected again by a code', async () => {
  const first = testClient(relay);
  await first.ask['relay:pair-accept']({ code: phone.pairingCode() });
  const { ask, keystore } = testClient(relay, { dir: first.dir });
  keystore.mode = 'absent';
  expect(await ask['relay:status']()).toMatchObject({
    account: phone.account,
    paired: false,
    keystore: 'none',
  });
  expect(await ask['relay:register']({})).toMatchObject({ error: expect.stringContaining('code') as string });
  expect(await ask['relay:pair-accept']({ code: phone.pairingCode() })).toEqual({ ok: true });
  expect(await ask['relay:status']()).toMatchObject({ account: phone.account, paired: true, keystore: null });
});

test("keeps the account's e-mail address, which only the admin sees", async () => {
  const admin = testClient(relay);
  expect(await admin.ask['relay:account-email']()).toEqual({
    ok: false,
    error: 'This computer is not connected to a family yet',
  });
  await admin.ask['relay:register']({});
  expect(await admin.ask['relay:account-email']({ email: 'mum@example.com' })).toEqual({
    ok: true,
    email: 'mum@example.com',
  });
  expect(await admin.ask['relay:account-email']({ email: 'mum' })).toMatchObject({
    error: 'That is not an e-mail address.',
  });
  const seen = { ok: true, has: true, bounced: false };
  expect(await admin.ask['relay:account-email']()).toEqual({ ...seen, email: 'mum@example.com' });
  const invite = await admin.ask['relay:invite-generate']({ access: null });
  if (!invite.ok) throw new Error(invite.error);
  const partner = testClient(relay);
  await partner.ask['relay:invite-accept']({ inviteId: invite.inviteId, code: invite.accessCode });
  expect(await partner.ask['relay:account-email']()).toEqual({ ...seen, email: null });
});

test("follows the relay's configuration, also before it belongs to a family", async () => {
  const { ask, format } = testClient(relay);
  const notice = { text: 'Maintenance tonight', level: 'warn' };
  Object.assign(relay.config, { notice, min: { desktop: '0.1.40' }, mediaFmt: 'm1' });
  expect(await ask['relay:config']()).toEqual({ ok: true, notice, tooOld: true });
  expect(format._mediaFmtWrite()).toBe('m1');
  relay.next('GET /v1/config', { status: 500 });
  expect(await ask['relay:config']()).toEqual({ ok: false });
  expect(format._mediaFmtWrite()).toBe('m1');
  for (const key of ['notice', 'min', 'mediaFmt'] as const) delete relay.config[key];
  expect(await ask['relay:config']()).toEqual({ ok: true, notice: null, tooOld: false });
  expect(format._mediaFmtWrite()).toBe('');

  expect(['1.4.2-beta', ' 0.10.1', '0.1', 'soon', undefined].map(_semver3)).toEqual([
    [1, 4, 2],
    [0, 10, 1],
    null,
    null,
    null,
  ]);
  expect(_cmp3([0, 9, 9], [0, 10, 0])).toBeLessThan(0);
});
