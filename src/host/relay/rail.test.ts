import { expect, test, vi } from 'vitest';
import { pairPhone } from '../../../tools/phone';
import { _archiveMayWrite } from './rail';
import { handTimers, testClient } from './test-computer';
import { phone, relay } from './test-relay';

const mail = {
  to: ['gran@example.com'],
  subject: 'May',
  text: 'Hi',
  html: '<p>Hi',
  fromName: 'Us',
  attachments: [],
};

async function adminComputer(more: Parameters<typeof testClient>[1] = {}) {
  const client = testClient(relay, more);
  expect(await client.ask['relay:register']({})).toMatchObject({ ok: true });
  return client;
}

test('sends mail, publishes pages and reports for the family', async () => {
  expect(await testClient(relay).ask['relay:shares']()).toEqual({
    ok: false,
    error: 'Connect to the relay first (Family Sync)',
  });
  const { ask } = await adminComputer();
  expect(await ask['relay:newsletter-send'](mail)).toMatchObject({ ok: true, sent: 1, failed: 0 });
  const sendAt = Date.now() + 3_600_000;
  expect(await ask['relay:newsletter-schedule']({ ...mail, sendAt })).toMatchObject({ ok: true });
  const { jobs = [] } = await ask['relay:newsletter-scheduled']();
  expect(jobs).toMatchObject([{ subject: 'May', sendAt, recipients: 1 }]);
  expect(await ask['relay:newsletter-cancel']({ jobId: jobs[0]!.jobId })).toMatchObject({ ok: true });

  const page = await ask['relay:share-create']({ html: '<p>', title: 'S'.repeat(200) });
  const { shares = [] } = await ask['relay:shares']();
  expect(shares).toMatchObject([{ url: page.url, title: 'S'.repeat(120) }]);
  expect(await ask['relay:share-revoke']({ id: shares[0]!.id })).toEqual({ ok: true });
  await ask['relay:support-report']({ summary: 'Slow', log: '' });
  expect(relay.account().reports).toEqual([{ app: 'desktop', summary: 'Slow', log: '' }]);

  relay.next('POST /v1/email/send', { status: 500 });
  expect(await ask['relay:newsletter-send'](mail)).toEqual({ ok: false, error: 'POST /v1/email/send → 500' });
  relay.next('POST /v1/email/send', { status: 403, body: { error: 'Too many mails today.' } });
  expect(await ask['relay:newsletter-send'](mail)).toEqual({ ok: false, error: 'Too many mails today.' });
});

test('says so when a mail took too long, and gives one with photos more time', async () => {
  const { after, end, waits } = handTimers();
  const { ask } = await adminComputer({ after });
  relay.next('POST /v1/email/send', { delay: Infinity }, 2);
  const photo = { filename: 'beach.jpg', content: 'x'.repeat(9 * 1024 * 1024), contentId: 'beach' };
  void ask['relay:newsletter-send']({ ...mail, attachments: [photo] });
  await vi.waitFor(() => expect(waits()).toContain(200_000));
  const answer = ask['relay:newsletter-send'](mail);
  await vi.waitFor(() => expect(waits()).toContain(120_000));
  end(120_000);
  expect(await answer).toEqual({
    ok: false,
    error:
      'That took too long and was stopped — nothing was sent. Your draft is saved; check your connection and try again.',
  });
});

test("a family's archive machine shares and reports, and leaves the rest to the phone", async () => {
  const { ask } = testClient(relay);
  const { inviteId, accessCode: code } = await phone.invite('archive');
  await ask['relay:invite-accept']({ inviteId, code });
  expect(await ask['relay:share-create']({ html: '<p>', title: 'Soup' })).toMatchObject({ ok: true });
  const calls = relay.calls.length;
  expect(await ask['relay:newsletter-send'](mail)).toMatchObject({
    archiveOnly: true,
    error: expect.stringMatching(/ Manage your family account from your phone\.$/) as string,
  });
  expect(relay.calls.length).toBe(calls);
  await ask['relay:newsletter-scheduled']();
  expect(relay.calls.length).toBe(calls + 1);
  expect(['/v1/share/revoke', '/v1/share/revoke/x', '/v1/shares'].map(_archiveMayWrite)).toEqual([
    true,
    false,
    false,
  ]);
});

test('a new access token locks out every other device and keeps this one in', async () => {
  const { ask, binding } = await adminComputer();
  const pairing = await ask['relay:pair-generate']();
  if (!pairing.ok) throw new Error(pairing.error);
  const phone = await pairPhone(pairing.code, relay.certificate);
  relay.next('POST /v1/account/rotate', { status: 503 });
  expect(await ask['relay:rotate-token']()).toEqual({ ok: false, error: 'rotate 503' });
  const [account, key] = [binding.link()!.account, binding._syncKey()];
  vi.spyOn(binding, '_setRelayToken').mockImplementationOnce(() => {
    throw Object.assign(new Error('ENOSPC: no space left on device, write'), { code: 'ENOSPC' });
  });
  expect(await ask['relay:rotate-token']()).toEqual({
    ok: false,
    error: 'The disk is full. Make some room and try again.',
  });
  expect((await phone.call('GET', '/v1/devices')).status).toBe(200);
  expect(await ask['relay:rotate-token']()).toEqual({ ok: true, rotated: true });
  expect((await phone.call('GET', '/v1/devices')).status).toBe(401);
  expect(await ask['relay:coparent-status']()).toMatchObject({ ok: true });
  expect([binding.link()!.account, binding._syncKey()]).toEqual([account, key]);

  // An old relay can't remove the co-parent alone.
  const before = binding._relayToken();
  relay.next('POST /v1/coparent/revoke', { status: 404 });
  expect(await ask['relay:coparent-revoke']()).toEqual({ ok: true, rotated: true });
  expect(binding._relayToken()).not.toBe(before);
  expect(await ask['relay:coparent-revoke']()).toEqual({ ok: true, hadCpSecret: false, seatWasTaken: false });

  // The answer gets lost, and with it the only token that works.
  relay.next('POST /v1/account/rotate', { cutAnswerAt: 0 });
  relay.next('POST /v1/account/rotate', { status: 200, body: { ok: true, token: 'newest' } });
  expect(await ask['relay:rotate-token']()).toEqual({ ok: true, rotated: true });
  expect(binding._relayToken()).toBe('newest');
});

test('what the relay did though its answer was lost is known, or said not to be', async () => {
  const { ask, binding, dir, access } = await adminComputer();
  const lost = { cutAnswerAt: 0 };
  relay.next('POST /v1/coparent/revoke', lost, 2);
  expect(await ask['relay:coparent-revoke']()).toMatchObject({ ok: true });
  relay.next('GET /v1/coparent/status', lost);
  expect(await ask['relay:coparent-revoke']()).toMatchObject({ ok: false, isUnknown: true });

  // The relay has made a new code, and the old one opens nothing any more.
  relay.next('POST /v1/account/rotate', lost);
  expect(await ask['relay:rotate-token']()).toMatchObject({ ok: false, isLost: true });
  expect(access._authLost()).not.toBeNull();
  expect(await ask['relay:status']()).toMatchObject({ codeLost: true });
  expect(await ask['relay:pair-generate']()).toMatchObject({ ok: false });
  expect(await ask['relay:start-own']({})).toMatchObject({ ok: true });
  expect(await ask['relay:status']()).toMatchObject({ codeLost: false, authLost: null });

  // The power is cut before the answer; the old code still opens, and the next start asks again.
  binding.updateSyncMeta((meta) => void (meta.newCode = { account: meta.relayAccount!, at: 1 }));
  const before = binding._relayToken();
  const again = testClient(relay, { dir });
  await again.open();
  expect(again.events).toContainEqual(['relay:new-code']);
  expect(again.binding._relayToken()).not.toBe(before);

  for (const isToldWhy of [false, true]) {
    relay.next('POST /v1/account/delete', lost);
    if (!isToldWhy) relay.next('POST /v1/auth/why', lost);
    const answer = await again.ask['relay:delete-account']();
    expect(answer).toMatchObject(isToldWhy ? { ok: true } : { ok: false, isUnknown: true });
    for (let i = 0; i < 3; i++) access._noteRelayAuth(401);
    const after = testClient(relay, { dir });
    expect(await after.ask['relay:status']()).toMatchObject({ deleted: true, paired: false, authLost: null });
  }
  const { account } = again.binding.link()!;
  expect(await again.ask['relay:register']({})).toMatchObject({ ok: true });
  expect(again.binding.link()!.account).not.toBe(account);
  expect(await again.ask['relay:status']()).toMatchObject({ deleted: false, paired: true });
});

test('says that an account is deleted only when it is', async () => {
  const { ask, binding, socket, dir } = await adminComputer();
  const invite = await ask['relay:invite-generate']({ access: null });
  if (!invite.ok) throw new Error(invite.error);
  const partner = testClient(relay);
  await partner.ask['relay:invite-accept']({ inviteId: invite.inviteId, code: invite.accessCode });
  const onlyAdmin = { ok: false, error: expect.stringContaining('Only the parent who set up') as string };
  expect(await partner.ask['relay:delete-account']()).toEqual(onlyAdmin);
  expect(await ask['relay:coparent-revoke']()).toEqual({ ok: true, hadCpSecret: true, seatWasTaken: true });

  relay.next('POST /v1/account/delete', { status: 404 });
  expect(await ask['relay:delete-account']()).toMatchObject({
    error: expect.stringContaining('Email support@kinhaven.example and we will') as string,
  });
  const twin = testClient(relay, { dir });
  await vi.waitFor(() => expect(socket._relayWsState()).toBe('open'));
  expect(await ask['relay:delete-account']()).toEqual({ ok: true, deleting: true, unlinkedOnly: false });
  expect([socket._relayWsState(), binding.link()?.account]).toEqual([
    'idle',
    binding._syncMeta().relayAccount,
  ]);
  relay.next('POST /v1/auth/why', { status: 500 });
  expect(await twin.ask['relay:delete-account']()).toEqual(onlyAdmin);
  expect(await twin.ask['relay:delete-account']()).toEqual({ ok: true, already: true });
});
