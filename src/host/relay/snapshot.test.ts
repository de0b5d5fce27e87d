import { mkdirSync, rmSync } from 'node:fs';
import { join } from 'node:path';
import { expect, test } from 'vitest';
import { seal } from '../../../tools/phone-crypto';
import { hubChannels } from './hub-snapshot';
import { snapshotChannels } from './snapshot';
import { handTimers, testClient } from './test-computer';
import { phone, relay } from './test-relay';

const json = (document: object | undefined) => Buffer.from(JSON.stringify(document));
const flipAt = 1_780_000_000_000;
const handover = { statePayload: { flip: flipAt, family: 'all' }, snapshot: { flip: flipAt }, flipAt };

async function computer(platform: NodeJS.Platform = 'darwin', after = handTimers().after) {
  const client = testClient(relay, { after });
  await client.ask['relay:pair-accept']({ code: phone.pairingCode() });
  const ask = {
    ...client.channels,
    ...snapshotChannels({ ...client, platform }),
    ...hubChannels(client.binding),
  };
  return { ...client, ask };
}

test('publishes one snapshot after the other, so that the phones keep the newest', async () => {
  const timers = handTimers();
  const { ask } = await computer('darwin', timers.after);
  relay.next('PUT /v1/snapshot', { delay: 200 });
  const [older, newer] = [{ text: 'x'.repeat(1_900_000) }, { text: 'new' }];
  const both = [older, newer].map(async (each) => ask['relay:snapshot-push']({ snapshot: json(each) }));
  while (!relay.calls.some(({ path }) => path === '/v1/snapshot')) await new Promise(setImmediate);
  // The time-outs of 2.5 MB and of a few bytes.
  expect(timers.waits().filter((ms) => ms > 60_000)).toEqual([60_000 + 3 * 60_000]);
  expect(await Promise.all(both)).toEqual([
    { ok: true, bytes: expect.any(Number) as number },
    { ok: true, bytes: expect.any(Number) as number },
  ]);
  expect(await phone.readSnapshot()).toEqual(newer);
  relay.next('PUT /v1/snapshot', { status: 413, body: '' });
  expect(await ask['relay:snapshot-push']({ snapshot: json(newer) })).toEqual({
    ok: false,
    error: 'snapshot 413',
  });
  relay.next('PUT /v1/snapshot', { status: 200, body: '<html>Welcome to our wireless network' });
  expect(await ask['relay:snapshot-push']({ snapshot: json(newer) })).toMatchObject({
    error: expect.stringContaining('no proper answer') as string,
  });
});

test('reads what the phones have before another computer writes over it', async () => {
  const { ask } = await computer();
  const read = () => ask['relay:snapshot-read']();
  expect(await read()).toEqual({ ok: true, snapshot: null });
  await ask['relay:snapshot-push']({ snapshot: json({ timeline: [] }) });
  const written = expect.any(Number) as number;
  expect(await read()).toEqual({ ok: true, snapshot: { timeline: [] }, writtenAt: written });
  relay.next('GET /v1/snapshot', { status: 500 });
  expect(await read()).toEqual({ ok: false, error: 'snapshot 500' });
  relay.next('GET /v1/snapshot', { status: 200, body: '<html>Welcome to our wireless network' });
  expect(await read()).toMatchObject({ error: expect.stringContaining('no proper answer') as string });
  // No phone of hers can read that either.
  await phone.call('PUT', '/v1/snapshot', seal('{}', phone.key, 'other'));
  expect(await read()).toEqual({ ok: true, snapshot: null });
});

test('hands the family to the phones and takes it back while none has acted', async () => {
  const { ask, logged, meta } = await computer();
  expect(await ask['relay:flip'](handover)).toEqual({ ok: true, flippedAt: flipAt });
  expect([await phone.readState(), await phone.readSnapshot()]).toEqual([
    handover.statePayload,
    handover.snapshot,
  ]);
  expect(
    logged.filter((line) => line.startsWith('flip')).map((line) => line.replace(/\d+(?= bytes|ms)/, 'N')),
  ).toEqual([
    'flip: state PUT start (N bytes)',
    'flip: state PUT done 200 (Nms)',
    'flip: snapshot PUT start (N bytes)',
    'flip: snapshot PUT done 200 (Nms)',
  ]);
  expect(meta._syncMeta()).toMatchObject({ archiveOnly: true, flippedAt: flipAt });
  expect(await ask['relay:flip'](handover)).toMatchObject({
    error: expect.stringContaining('Already flipped') as string,
  });
  expect(await ask['relay:snapshot-push']({ snapshot: json({}) })).toMatchObject({
    error: 'archive-only device',
  });

  expect(await ask['relay:flip-undo']()).toEqual({ ok: true });
  expect(await phone.readState()).toEqual({ v: 2, flipCancelled: true, at: expect.any(Number) as number });
  expect(Object.keys(meta._syncMeta())).not.toContain('flippedAt');
  expect(await ask['relay:flip-undo']()).toEqual({ ok: false, error: 'Nothing to undo on this machine' });

  await ask['relay:flip'](handover);
  await phone.writeSnapshot({});
  expect(await ask['relay:flip-undo']()).toMatchObject({
    error: expect.stringContaining('already taken over') as string,
  });
  expect(meta._syncMeta()).toMatchObject({ archiveOnly: true, flippedAt: flipAt });
});

test('a handover that fails anywhere leaves the family as it was', async () => {
  const { ask, dataDir, meta } = await computer('win32');
  const sent = () => relay.calls.filter(({ method }) => method === 'PUT').length;
  const before = sent();
  const size = 29 * 1_048_576;
  const wrong: [object, string][] = [
    [{ snapshot: undefined }, 'Flip payload incomplete'],
    [{ snapshot: { flip: 1 } }, 'Flip stamps disagree'],
    [
      { statePayload: { flip: flipAt, text: 'x'.repeat(size * 0.75) } },
      'Family document too large to hand over (',
    ],
  ];
  for (const [change, error] of wrong) {
    const answer = await ask['relay:flip']({ ...handover, ...change });
    expect(answer).toEqual({ ok: false, error: expect.stringContaining(error) as string });
  }
  const blocked = join(dataDir, `sync-meta.json.tmp-${process.pid}`);
  mkdirSync(blocked);
  expect(await ask['relay:flip'](handover)).toMatchObject({
    error: expect.stringContaining('disk') as string,
  });
  rmSync(blocked, { recursive: true });
  expect(sent()).toBe(before);

  relay.next('PUT /v1/state', { status: 500, body: '' });
  expect(await ask['relay:flip'](handover)).toMatchObject({ error: 'Handover document refused: 500' });
  // The stamp may have arrived, so its document goes.
  for (const effect of [{ cutAnswerAt: 0 }, { status: 504, body: '' }]) {
    relay.next('PUT /v1/snapshot', effect);
    expect(await ask['relay:flip'](handover)).toMatchObject({ ok: false });
    expect(await phone.readState()).toMatchObject({ flipCancelled: true });
  }
  // The power goes before this computer has noted how it ended: what the phones can read decides.
  for (const isOut of [false, true]) {
    await ask['relay:snapshot-push']({ snapshot: json(isOut ? handover.snapshot : {}) });
    meta.updateSyncMeta((record) => void (record.flipping = flipAt));
    expect(await ask['relay:snapshot-read']()).toMatchObject({ ok: true });
    const { archiveOnly, flipping } = meta._syncMeta();
    expect([archiveOnly, flipping]).toEqual([isOut || undefined, undefined]);
  }
  expect(await ask['relay:flip-undo']()).toEqual({ ok: true });

  await phone.writeSnapshot({});
  expect(await ask['relay:flip'](handover)).toMatchObject({
    error: expect.stringContaining('so this PC can’t') as string,
  });
  expect(meta._syncMeta()).not.toHaveProperty('archiveOnly');
});

test('a handover is cancelled by nobody who reads the phones’ copy meanwhile, and until the relay has taken that', async () => {
  const { ask, meta } = await computer();
  relay.next('PUT /v1/state', { delay: 200 });
  const handing = ask['relay:flip'](handover);
  await expect.poll(() => meta._syncMeta().flipping).toBe(flipAt);
  expect(await ask['relay:snapshot-read']()).toMatchObject({ ok: true });
  expect([await handing, await phone.readState()]).toMatchObject([{ ok: true }, handover.statePayload]);
  await ask['relay:flip-undo']();
  await ask['relay:snapshot-push']({ snapshot: json({}) });

  relay.next('PUT /v1/state', { delay: 0 });
  relay.next('PUT /v1/snapshot', { status: 504, body: '' });
  relay.next('PUT /v1/state', { status: 503, body: '' });
  expect(await ask['relay:flip'](handover)).toMatchObject({ ok: false });
  expect([await phone.readState(), meta._syncMeta().flipping]).toMatchObject([handover.statePayload, flipAt]);
  await ask['relay:snapshot-read']();
  expect([await phone.readState(), meta._syncMeta().flipping]).toMatchObject([
    { flipCancelled: true },
    undefined,
  ]);

  // The phones have the stamp, though its answer was lost: nothing is written over it.
  relay.next('PUT /v1/state', { delay: 0 });
  relay.next('PUT /v1/snapshot', { cutAnswerAt: 0 });
  relay.next('PUT /v1/state', { status: 503, body: '' });
  expect(await ask['relay:flip'](handover)).toMatchObject({ ok: false });
  expect(await ask['relay:snapshot-push']({ snapshot: json({}) })).toMatchObject({
    error: 'archive-only device',
  });
  expect([await phone.readSnapshot(), meta._syncMeta()]).toMatchObject([
    handover.snapshot,
    { archiveOnly: true, flippedAt: flipAt },
  ]);
  // From now on the phones alone can tell this computer what it lacks.
  expect(await ask['relay:hub-snapshot']({})).toMatchObject({ ok: true });
});

test('a computer that joined reads what the hub publishes, until it has saved it', async () => {
  const admin = await computer();
  expect(await admin.ask['relay:hub-snapshot']({})).toEqual({
    ok: false,
    error: 'not an invite-joined machine',
  });
  // Out of the backup of a computer that broke.
  admin.binding.updateSyncMeta((meta) => void (meta.replaces = 'broken'));
  expect(await admin.ask['relay:hub-snapshot']({})).toEqual({ ok: true, changed: false, none: true });
  const client = testClient(relay);
  const { inviteId, accessCode } = await phone.invite('coparent');
  await client.ask['relay:invite-accept']({ inviteId, code: accessCode });
  const hub = hubChannels(client.binding);
  const read = (force?: boolean) => hub['relay:hub-snapshot']({ force });

  expect(await read()).toEqual({ ok: true, changed: false, none: true });
  await admin.ask['relay:snapshot-push']({ snapshot: json({ timeline: [] }) });
  expect(await read()).toEqual({ ok: true, changed: false, notHub: true });
  await phone.writeSnapshot({ folders: [] });
  const found = await read();
  expect(found).toEqual({
    ok: true,
    changed: true,
    snap: { cp: 1, folders: [] },
    tag: expect.stringMatching(/./) as string,
  });
  expect(await read()).toEqual(found);
  expect(await hub['relay:hub-snapshot-seen']({ tag: '' })).toEqual({ ok: false });
  expect(await hub['relay:hub-snapshot-seen']({ tag: (found as { tag: string }).tag })).toEqual({ ok: true });
  expect(await read()).toEqual({ ok: true, changed: false });
  expect(await read(true)).toEqual(found);

  await phone.call('PUT', '/v1/snapshot', seal('{}', phone.key, 'other'));
  expect(await read()).toEqual({
    ok: false,
    error: 'snapshot unreadable: blob key "other" is not available on this device',
  });
});
