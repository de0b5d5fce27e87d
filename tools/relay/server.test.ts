import { randomBytes } from 'node:crypto';
import { mkdtemp, rm } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterAll, beforeAll, describe, expect, it } from 'vitest';
import { createFamily, joinFamily, pairPhone, type Phone } from '../phone';
import { sealChunk } from '../phone-crypto';
import { startRelay, type LocalRelay } from './server';
import { trustingFetch } from './trust';

describe("a family's life on the relay", () => {
  let relay: LocalRelay;
  let phone: Phone;
  let coparent: Phone;
  let archive: Phone;

  beforeAll(async () => {
    relay = await startRelay();
    phone = await createFamily(relay, { children: [{ id: 'k1', name: 'Anna', dob: '2019-03-02' }] });
  });
  afterAll(() => relay.close());

  const status = async (from: Phone, method: string, path: string, body?: object) =>
    (await from.call(method, path, body)).status;
  const answer = async (from: Phone, method: string, path: string, body?: object) =>
    (await from.call(method, path, body)).json();

  it('lets the second parent and an archive in by invite, each once and with a role of their own', async () => {
    const folders = [{ id: 'f1', name: 'Holidays', icon: '🏖', type: 'custom' }];
    const invite = await phone.invite('coparent', folders);
    await expect(joinFamily(relay, { ...invite, accessCode: 'AAAA-AAA-AAA' })).rejects.toThrow();
    coparent = await joinFamily(relay, {
      ...invite,
      accessCode: invite.accessCode.toLowerCase().replaceAll('-', ' '),
    });
    archive = await joinFamily(relay, await phone.invite('archive'));

    expect(coparent).toMatchObject({
      account: phone.account,
      key: phone.key,
      children: phone.children,
      access: { model: 2, folders },
    });
    await expect(joinFamily(relay, invite)).rejects.toThrow('404');
    expect(await status(phone, 'POST', '/v1/coparent/token')).toBe(409);
    expect(await answer(phone, 'GET', '/v1/coparent/status')).toMatchObject({
      joined: true,
      hasSecret: true,
    });
    expect(await status(coparent, 'POST', '/v1/coparent/revoke')).toBe(403);
    expect(await status(archive, 'POST', '/v1/push', {})).toBe(403);

    const { devices, roster } = await answer(phone, 'GET', '/v1/devices');
    expect(Object.keys(devices)).toEqual([phone.deviceId, coparent.deviceId, archive.deviceId]);
    expect(Object.keys(roster)).toEqual([coparent.deviceId, archive.deviceId]);
  });

  it('keeps a blob until every other device has acknowledged it', async () => {
    const id = await phone.push([{ id: 'm1', text: 'First steps' }]);
    const delivered = {
      items: [{ id: 'm1', text: 'First steps', _role: 'admin' }],
      ids: [id],
      unreadable: [],
    };
    expect(await coparent.pull()).toMatchObject(delivered);
    await coparent.acknowledge([id]);
    expect((await coparent.pull()).ids).toEqual([]);
    expect(await archive.pull()).toMatchObject(delivered);
    expect((await phone.pull()).ids).toEqual([]);
    await archive.acknowledge([id]);
    expect(relay.account().blobs.size).toBe(0);

    await phone.push([{ id: 'm2' }], { private: true });
    expect((await coparent.pull()).items).toEqual([]);
    await coparent.push([{ id: 'm3' }]);
    expect((await phone.pull()).items).toEqual([{ id: 'm3', _role: 'coparent' }]);
    expect(await status(phone, 'POST', '/v1/push', { events: ['not sealed'] })).toBe(400);
  });

  it('carries media in both forms and keeps private ones from the other parent', async () => {
    const clip = randomBytes(8 * 1024 * 1024 + 1);
    const id = await phone.addMoment(
      { text: 'On the beach' },
      { video: clip, preview: Buffer.from('still') },
    );
    await phone.putMedia('old', Buffer.from('photo'), { form: 'json' });
    await phone.putMedia('a/b c', Buffer.alloc(0), { private: true });

    expect((await coparent.getMedia(id)).bytes.equals(clip)).toBe(true);
    expect(await coparent.getMedia('old')).toMatchObject({ bytes: Buffer.from('photo'), form: 'json' });
    await expect(coparent.getMedia('a/b c')).rejects.toThrow('403');
    expect((await archive.getMedia('a/b c')).bytes).toHaveLength(0);
    const stamp = { origin: 'phone', role: 'admin' };
    expect((await coparent.listMedia()).items).toMatchObject([
      { ...stamp, eventId: id, vis: 'shared' },
      { ...stamp, eventId: `${id}-px`, vis: 'shared' },
      { ...stamp, eventId: 'old' },
      { ...stamp, eventId: 'a/b c', vis: 'private' },
    ]);

    const restamp = { ids: [id], private: true };
    expect(await answer(coparent, 'POST', '/v1/media/vis', restamp)).toEqual({ restamped: 0, refused: 2 });
    expect(await answer(phone, 'POST', '/v1/media/vis', restamp)).toEqual({ restamped: 2, refused: 0 });
    await expect(coparent.getMedia(`${id}-px`)).rejects.toThrow('403');
    await answer(phone, 'POST', '/v1/media/vis/ratchet', {});
    await expect(coparent.getMedia('old')).rejects.toThrow('403');

    for (const key of [id, `${id}-px`, 'old', 'a%2Fb%20c']) await phone.call('DELETE', `/v1/media/${key}`);
    expect(relay.account()).toMatchObject({ used: 0, media: new Map() });
  });

  it('lets only the phone that holds the family publish, and others read what changed', async () => {
    expect(await coparent.readSnapshot()).toBeNull();
    await phone.writeSnapshot({ folders: [] });
    expect(await coparent.readSnapshot()).toEqual({ cp: 1, folders: [] });
    const tag = (await coparent.call('GET', '/v1/snapshot')).headers.get('etag')!;
    const again = await coparent.call('GET', '/v1/snapshot', undefined, { 'if-none-match': tag });
    expect(again.status).toBe(304);
    const computer = await pairPhone(phone.pairingCode(), relay.certificate, { deviceId: 'abcdef012345' });
    await expect(computer.writeSnapshot({})).rejects.toThrow('403 {"error":"not-hub"}');
  });

  it('takes mail from trusted senders only and serves attachments after a deletion', async () => {
    const mail = { from: 'School@example.com', subject: 'Excursion' };
    const attachments = [{ name: 'form.pdf', type: 'application/pdf', bytes: Buffer.from('%PDF') }];
    expect(await relay.receive(mail)).toBeNull();
    const { blocked } = await answer(phone, 'GET', '/v1/email/blocked');
    expect(blocked).toMatchObject([{ from: 'school@example.com', subject: 'Excursion', n: 1 }]);
    const allowed = await answer(phone, 'POST', '/v1/email/blocked', { id: blocked[0].id, action: 'allow' });
    expect(allowed).toEqual({ allow: ['school@example.com'] });
    const first = await relay.receive(mail);
    const second = await relay.receive({ ...mail, attachments });

    const inbox = await answer(phone, 'GET', '/v1/email/inbox?limit=1');
    expect(inbox).toMatchObject({
      emails: [{ id: second, attachments: [{ size: 4 }] }],
      deleted: [],
      total: 2,
    });
    await phone.call('DELETE', `/v1/email/${second}`);
    expect(await answer(phone, 'GET', '/v1/email/inbox')).toMatchObject({
      emails: [{ id: first }],
      deleted: [second],
      total: 1,
    });
    const path = `/v1/email/attachment/${second}/${inbox.emails[0].attachments[0].id}`;
    expect(await (await phone.call('GET', path)).text()).toBe('%PDF');
  });

  it('publishes pages with their photo and notes the mail that it would send', async () => {
    const html = '<a href="__SHARE_URL__"><img src="__SHARE_PHOTO_URL__"></a>';
    const photoB64 = Buffer.from('jpeg').toString('base64');
    const { url } = await answer(archive, 'POST', '/v1/share', { html, title: 'Soup', photoB64 });
    const open = trustingFetch(relay.certificate);
    expect(await (await open(url)).text()).toBe(`<a href="${url}"><img src="${url}.jpg"></a>`);
    expect(await (await open(`${url}.jpg`)).text()).toBe('jpeg');
    const { shares } = await answer(phone, 'GET', '/v1/shares');
    expect(shares).toMatchObject([{ title: 'Soup', url }]);
    await phone.call('POST', '/v1/share/revoke', { id: shares[0].id });
    expect((await open(url)).status).toBe(404);

    const mail = { subject: 'June', html: '<p>', to: ['gran@example.com', 'nobody'] };
    const sent = await answer(phone, 'POST', '/v1/email/send', mail);
    expect(sent).toEqual({ ok: true, sent: 1, failed: 1 });
    await phone.call('POST', '/v1/email/schedule', { ...mail, sendAt: Date.now() + 60_000 });
    const { jobs } = await answer(phone, 'GET', '/v1/email/scheduled');
    expect(jobs).toMatchObject([{ subject: 'June', recipients: 2 }]);
    expect(await answer(phone, 'POST', '/v1/email/cancel', { jobId: jobs[0].jobId })).toEqual({ ok: true });
    expect(relay.account()).toMatchObject({ sent: [{ to: ['gran@example.com'] }], scheduled: new Map() });
  });

  it('reserves room for an import and knows its media by the reservation', async () => {
    const chunk = sealChunk(Buffer.alloc(68), 0, phone.key, 'm1');
    const put = async (key: string, run: string) => {
      const headers = { 'x-import-run': run, 'x-private': '1' };
      const first = await archive.call('PUT', `/v1/media/${key}/0`, chunk, headers);
      const manifest = { n: 1, mime: 'image/jpeg', updatedAt: 1, enc: 'm1' };
      await archive.call('PUT', `/v1/media/${key}/manifest`, manifest, headers);
      return first.status;
    };
    relay.account().cap = relay.account().used + 150;
    const plan = { runId: 'r1', bytes: 120, count: 1 };
    const { reserveId: replaced } = await answer(archive, 'POST', '/v1/import/plan', plan);
    const { reserveId } = await answer(archive, 'POST', '/v1/import/plan', plan);
    expect(await answer(archive, 'GET', '/v1/usage')).toMatchObject({ import: { reserved: 120 } });
    expect(await put('i1', replaced)).toBe(507);
    expect(await put('i1', reserveId)).toBe(200);
    expect((await phone.listMedia()).items).toMatchObject([
      { eventId: 'i1', origin: 'import', role: 'archive' },
    ]);
    relay.fill(false);
  });

  it('shuts out the former co-parent, then everybody else, and says why', async () => {
    expect(await answer(phone, 'POST', '/v1/coparent/revoke')).toEqual({
      ok: true,
      hadCpSecret: true,
      seatWasTaken: true,
    });
    await expect(coparent.pull()).rejects.toThrow('401');
    expect(await answer(coparent, 'POST', '/v1/auth/why')).toMatchObject({ reason: 'revoked', valid: false });
    const invite = await phone.invite('coparent');
    expect(await answer(coparent, 'POST', '/v1/auth/why')).toMatchObject({ reason: 'replaced' });
    await joinFamily(relay, invite, { deviceId: coparent.deviceId });
    const { roster } = await answer(phone, 'GET', '/v1/devices');
    expect(roster[coparent.deviceId]).toMatchObject({ seedDue: { at: expect.any(Number) } });

    const { token } = await answer(phone, 'POST', '/v1/account/rotate');
    await expect(phone.pull()).rejects.toThrow('401');
    await expect(archive.pull()).rejects.toThrow('401');
    const fresh = { authorization: `Bearer ${token}` };
    const gone = await phone.call('POST', '/v1/account/delete', { confirm: 'DELETE' }, fresh);
    expect(await gone.json()).toEqual({ ok: true, deleting: true });
    expect(await answer(phone, 'POST', '/v1/auth/why')).toMatchObject({ valid: false, account: 'unknown' });
  });
});

it('finds everything again in its folder', async () => {
  const dir = await mkdtemp(join(tmpdir(), 'kinhaven-relay-'));
  try {
    const before = await startRelay({ dir });
    const phone = await createFamily(before);
    await phone.putMedia('m1', Buffer.from('photo'));
    await before.close();
    const after = await startRelay({ dir, port: Number(new URL(before.url).port) });
    expect((await phone.getMedia('m1')).bytes).toEqual(Buffer.from('photo'));
    await after.close();
  } finally {
    await rm(dir, { recursive: true, force: true });
  }
});
