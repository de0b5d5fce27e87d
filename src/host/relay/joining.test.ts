import { createHash, randomBytes } from 'node:crypto';
import { expect, test, vi } from 'vitest';
import { createFamily, joinFamily, pairPhone } from '../../../tools/phone';
import { newAccessCode, wrapOldInvite } from '../../../tools/phone-crypto';
import { createErrorLog } from '../core/error-log';
import { _accessCode, _normCode } from './invite-code';
import { testClient, writeRecord } from './test-computer';
import { relay } from './test-relay';

const anna = { id: 'k1', name: 'Anna', dob: '2019-03-02' };

/** The answer when it is a good one. */
function good<Answer extends { ok?: boolean }>(answer: Answer): Extract<Answer, { ok: true }> {
  expect(answer).toMatchObject({ ok: true });
  return answer as Extract<Answer, { ok: true }>;
}

test('a family grows by code and by invite, and nothing secret reaches a log', async () => {
  const lines: string[] = [];
  const admin = testClient(relay);
  const errors = createErrorLog(admin.dataDir, Date.now, (line) => void lines.push(line));
  const write = (text: string) => errors._logMainError('test', text);
  writeRecord(admin.dataDir, 'family', [
    { ...anna, notes: 'Allergic' },
    { id: 'k2', name: 'Ben' },
  ]);
  const kids = [anna, { id: 'k2', name: 'Ben', dob: '' }];

  // Two clicks make one account.
  const calls = relay.calls.length;
  const [first, second] = await Promise.all([
    admin.ask['relay:register']({ url: '' }),
    admin.ask['relay:register']({ url: `${relay.url}/` }),
  ]);
  const { account } = good(first);
  expect(second).toEqual({ ok: true, account, existing: true });
  const registering = ['/v1/register', '/v1/device'];
  await vi.waitFor(() => expect(relay.calls.slice(calls).map(({ path }) => path)).toEqual(registering));
  expect(await admin.ask['relay:status']()).toMatchObject({ account, paired: true, coParent: false });

  const pairing = good(await admin.ask['relay:pair-generate']());
  expect(pairing).toMatchObject({ qrTarget: pairing.code, opensLanding: false });
  expect(pairing.qr).toMatch(/^data:image\/png;base64,/);
  expect(pairing.code).toMatch(/^kinhaven-relay:[\w-]+$/);
  const phone = await pairPhone(pairing.code, relay.certificate);
  expect(phone).toMatchObject({ account, children: kids });

  const second2 = testClient(relay);
  const code = pairing.code.replace('kinhaven-relay:', '  ');
  expect(await second2.ask['relay:pair-accept']({ code })).toEqual({ ok: true });
  expect(second2.binding._syncKey()).toEqual(admin.binding._syncKey());

  const access = { model: 2, folders: [{ id: 'f1', name: 'Holidays' }] };
  const invite = good(await admin.ask['relay:invite-generate']({ access }));
  expect(invite.joinUrl).toBe(`${relay.url}/join/${invite.inviteId}`);
  expect(invite.accessCode).toMatch(/^[0-9A-HJKMNP-TV-Z]{4}(-[0-9A-HJKMNP-TV-Z]{3}){2}$/);
  const partner = testClient(relay);
  const join = (inviteId: string, spoken: string) =>
    partner.ask['relay:invite-accept']({ inviteId, code: spoken });
  expect(await join(invite.inviteId, 'AAAA-AAA-AAA')).toEqual({
    ok: false,
    error: 'That access code didn’t match. Check it and try again.',
  });
  expect(await partner.ask['relay:status']()).toMatchObject({ account: '', coParent: false });
  const typed = ` ${invite.accessCode.toLowerCase().replaceAll('-', ' ').replaceAll('0', 'o').replaceAll('1', 'l')}`;
  expect(await join(`kinhaven://join?invite=${invite.inviteId}`, typed)).toEqual({
    ok: true,
    account,
    kids,
    access,
    archiveOnly: false,
  });
  expect(await partner.ask['relay:status']()).toMatchObject({
    paired: true,
    coParent: true,
    archiveOnly: false,
  });
  expect(partner.binding._isCoParentDevice()).toBe(true);
  expect(await join(invite.inviteId, typed)).toMatchObject({
    error: 'This invite has expired or was already used',
  });
  expect(await admin.ask['relay:invite-generate']({ access: null })).toMatchObject({
    error: expect.stringContaining('already joined') as string,
  });
  expect(await admin.ask['relay:coparent-status']()).toMatchObject({
    ok: true,
    joined: true,
    hasSecret: true,
  });
  const partnersPhone = await pairPhone(
    good(await partner.ask['relay:pair-generate']()).qrTarget,
    relay.certificate,
  );
  expect(partnersPhone.account).toBe(account);
  // It makes another computer his, but never the one that holds what she keeps from him.
  writeRecord(admin.dataDir, 'config', { setupComplete: true });
  const { code: partners } = good(await partner.ask['relay:pair-generate']());
  expect(await admin.ask['relay:pair-accept']({ code: partners })).toMatchObject({
    error: expect.stringContaining('your co-parent’s code') as string,
  });

  const archive = testClient(relay);
  // A backup of hers was put back there.
  const toldUntil = '2026-05-01T10:00:00.000Z';
  writeRecord(archive.dataDir, 'sync-meta', { relayAccount: account, relayLastPush: toldUntil });
  const closed = await phone.invite('archive');
  expect(
    await archive.ask['relay:invite-accept']({
      inviteId: `${relay.url}/#join=${closed.inviteId}`,
      code: closed.accessCode,
    }),
  ).toMatchObject({ ok: true, access: null, archiveOnly: true });
  expect(await archive.ask['relay:status']()).toMatchObject({ archiveOnly: true, flippedAt: toldUntil });
  for (const answer of [
    await archive.ask['relay:pair-generate'](),
    await archive.ask['relay:invite-generate']({ access: null }),
    await archive.ask['relay:account-email']({ email: 'a@b' }),
    await archive.ask['relay:rotate-token'](),
    await archive.ask['relay:delete-account'](),
    await archive.ask['relay:coparent-revoke'](),
  ])
    expect(answer).toMatchObject({ ok: false, archiveOnly: true });
  // It may be his, and comes back by his code.
  writeRecord(archive.dataDir, 'config', { setupComplete: true, archiveMachine: true });
  expect(await archive.ask['relay:pair-accept']({ code: partners })).toEqual({ ok: true });

  // Whatever goes wrong is told without what opens the family.
  const all = [admin, second2, partner, archive];
  await vi.waitFor(() => expect(relay.openSockets(account)).toBe(4));
  relay.next('GET /v1/ws', { status: 401 }, 2);
  relay.dropSockets();
  await vi.waitFor(
    () => expect(all.flatMap(({ logged }) => logged).join()).toContain('refused with 401'),
    5_000,
  );
  relay.next('*', { cutAnswerAt: 3 }, 3);
  for (const { ask } of all) await ask['relay:shares']();
  await admin.ask['relay:share-create']({ html: '<p>', title: 'Soup', photoB64: '' });
  for (const { logged } of all) logged.forEach(write);
  const told = [lines.join('\n'), errors.summary().logTail].join('\n');
  const secrets = all.flatMap(({ binding }) => [
    binding._relayToken()!,
    binding._syncKey()!.toString('base64'),
    binding._syncKey()!.toString('hex'),
  ]);
  for (const secret of [
    ...secrets,
    invite.inviteId,
    invite.accessCode,
    closed.inviteId,
    closed.accessCode,
    '/join/',
    '/r/',
  ])
    expect(told.includes(secret)).toBe(false);
});

test('opens invites of phones and of older computers, and phones open its own', async () => {
  const phone = await createFamily(relay, { children: [anna] });
  const admin = testClient(relay);
  await admin.ask['relay:pair-accept']({ code: phone.pairingCode() });
  const invite = good(await admin.ask['relay:invite-generate']({ access: { model: 2 } }));
  const partner = await joinFamily(relay, invite);
  expect(partner).toMatchObject({ account: phone.account, key: phone.key, access: { model: 2 } });
  expect(partner.token).not.toBe(phone.token);

  const accessCode = newAccessCode();
  const { account, token } = phone;
  const grant = { v: 1, url: `${relay.url}//`, account, token, key: phone.key.toString('base64') };
  for (const kdf of ['scrypt-n15', '-']) {
    const body = { ...wrapOldInvite(grant, accessCode), kdf, kind: 'coparent' };
    const { inviteId } = (await (await phone.call('POST', '/v1/invite', body)).json()) as typeof invite;
    const joined = testClient(relay);
    const answer = await joined.ask['relay:invite-accept']({ inviteId, code: accessCode });
    expect(answer).toEqual({ ok: true, account, kids: [], access: null, archiveOnly: false });
    expect(joined.binding._syncMeta().relayUrl).toBe(relay.url);
  }
});

test('refuses what is no code or no invite, and keeps what it has', async () => {
  const { ask, binding } = testClient(relay);
  const code = (fields: object) => Buffer.from(JSON.stringify(fields)).toString('base64url');
  const whole = { url: relay.url, account: 'a', token: 't', key: randomBytes(32).toString('base64') };
  const codes = [
    ['hello', 'That code doesn’t look right. Copy all of it and try again.'],
    [code({ ...whole, token: '' }), 'That code is missing something'],
    [code({ ...whole, url: 'http://relay' }), 'That code is missing something'],
    [code({ ...whole, key: randomBytes(31).toString('base64') }), 'Bad key in code'],
  ] as const;
  for (const [given, error] of codes)
    expect(await ask['relay:pair-accept']({ code: given })).toEqual({ ok: false, error });
  const id = createHash('md5').update('x').digest('hex');
  const invites = [
    [id.toUpperCase(), '0000000000', 'That invite link looks wrong'],
    [`${id}/../x`, '0000000000', 'That invite link looks wrong'],
    [id, '000-000-000', 'The access code should be 10 characters'],
    [id, '0000000000', 'This invite has expired or was already used'],
  ] as const;
  for (const [inviteId, spoken, error] of invites)
    expect(await ask['relay:invite-accept']({ inviteId, code: spoken })).toEqual({ ok: false, error });
  relay.next('GET /v1/invite/*', { status: 429 });
  expect(await ask['relay:invite-accept']({ inviteId: id, code: '0000000000' })).toMatchObject({
    error: 'Too many tries on this invite — ask for a fresh one',
  });
  expect(await ask['relay:pair-generate']()).toEqual({ ok: false, error: 'Connect to the relay first' });
  expect(binding._syncMeta().relayUrl).toBeUndefined();
  for (let i = 0; i < 50; i++) expect(_normCode(_accessCode())).toMatch(/^[0-9A-HJKMNP-TV-Z]{10}$/);
});

test("an invite carries this computer's own token only where the relay knows no roles", async () => {
  const admin = testClient(relay, { settings: { pairingLandingPage: 'https://kin.example/pair/' } as never });
  await admin.ask['relay:register']({ url: relay.url });
  expect(good(await admin.ask['relay:pair-generate']())).toMatchObject({
    opensLanding: true,
    qrTarget: expect.stringMatching(/^https:\/\/kin\.example\/pair#pair=[\w-]+$/) as string,
  });
  const invites = () => relay.calls.filter(({ path }) => path === '/v1/invite').length;
  const before = invites();
  for (const effect of [{ status: 500 }, { status: 200, body: {} }, { cutAnswerAt: 0 }]) {
    relay.next('POST /v1/coparent/token', effect);
    expect(await admin.ask['relay:invite-generate']({ access: null })).toMatchObject({ ok: false });
  }
  expect(invites()).toBe(before);
  relay.next('POST /v1/coparent/token', { status: 404 });
  const old = good(await admin.ask['relay:invite-generate']({ access: null }));
  expect((await joinFamily(relay, old)).token).toBe(admin.binding._relayToken());
});

test.each(['GET /v1/invite/*', 'GET /v1/coparent/status', 'POST /v1/device', 'POST /v1/invite/*/claimed'])(
  'a join whose answer to %s is lost ends whole, if need be at the next start',
  async (call) => {
    const phone = await createFamily(relay, { children: [anna] });
    const { inviteId, accessCode: code } = await phone.invite('coparent');
    const { ask, dir } = testClient(relay);
    relay.next(call, { cutAnswerAt: 0 });
    const first = await ask['relay:invite-accept']({ inviteId, code });
    if (!first.ok) good(await ask['relay:invite-accept']({ inviteId, code }));
    const { open, binding } = testClient(relay, { dir });
    await open();
    expect(binding._syncMeta()).toMatchObject({ arrival: { kids: [anna], by: 'invite' } });
    expect(binding._syncMeta()).not.toHaveProperty('unannounced');
    expect(await testClient(relay).ask['relay:invite-accept']({ inviteId, code })).toMatchObject({
      error: 'This invite has expired or was already used',
    });
  },
);
