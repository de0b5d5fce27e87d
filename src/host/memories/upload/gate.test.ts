import { randomBytes } from 'node:crypto';
import { expect, test } from 'vitest';
import { mediaComputer } from '../../relay/media/test-media';
import { AccountLeft, type MediaAsk } from '../../relay/media/context';
import { NoAnswer, type Received } from '../../relay/request';
import { phone, relay } from '../../relay/test-relay';
import { _srGate, _srGatedFetch, type GateOptions } from './gate';
import { _srPut } from './put-tier';
import { newTimings } from './timings';

/** A clock that moves only while somebody sleeps. */
function clock(base = 1000) {
  let time = 0;
  const logged: string[] = [];
  const options: GateOptions = {
    tuning: { SR_BACKOFF_BASE: base },
    steady: () => time,
    sleep: async (ms) => void (time += ms),
    random: () => 0,
    _srLog: (line) => void logged.push(line),
  };
  return { options, logged, now: () => time };
}

type Reply = number | [status: number, retryAfter: string] | Error;

/** Answers in turn, the last reply from then on. */
function relayOf(...replies: Reply[]) {
  const limits: number[] = [];
  const ask: MediaAsk = async (_, { limit }) => {
    limits.push(limit);
    const reply = replies.length > 1 ? replies.shift()! : replies[0]!;
    if (reply instanceof Error) throw reply;
    const [status, after] = [reply].flat() as [number, string?];
    return { status, headers: after === undefined ? {} : { 'retry-after': after } } as unknown as Received;
  };
  return { ask, limits };
}

test.each<[string, Reply[], number, number]>([
  ['busy, then well', [503, 200], 1000, 2],
  ['a growing wait', [503, 500, 408, 200], 7000, 4],
  ['busy for long', [503], 31_000, 6],
  ['what the relay asks for', [[429, '30'], 200], 30_000, 2],
  ['a minute at most', [[500, '600'], 200], 60_000, 2],
  ['a date', [[503, 'Wed, 21 Oct 2026 07:28:00 GMT'], 200], 1000, 2],
  ['a line that breaks', [new NoAnswer(false), 200], 1000, 2],
  ['a refusal', [404], 0, 1],
  ['a storage that is full for a moment', [507, 200], 1000, 2],
])('an upload through %s', async (_, replies, waited, requests) => {
  const { options, now } = clock();
  const { ask, limits } = relayOf(...replies);
  const timings = newTimings();
  const last = replies.at(-1) as number;
  const answer = await _srGatedFetch(options, ask, _srGate(), timings)('PUT /v1/media/a/0', { limit: 7 });
  expect([answer.status, now(), timings.backoff, timings.req]).toEqual([last, waited, waited, requests]);
  expect(limits).toEqual([7, 120_000, 120_000, 120_000, 120_000, 120_000].slice(0, requests));
});

test('a part of a film that needs long keeps its time at the next try', async () => {
  const { ask, limits } = relayOf(503, 200);
  await _srGatedFetch(clock().options, ask, _srGate())('PUT /v1/media/a/0', { limit: 270_000 });
  expect(limits).toEqual([270_000, 270_000]);
});

test('all uploads of a pass wait together, and one that goes well ends the streak', async () => {
  const { options, logged, now } = clock();
  const gate = _srGate();
  const put = (...replies: Reply[]) =>
    _srGatedFetch(options, relayOf(...replies).ask, gate)('PUT /v1/media/a/0', { limit: 1 });
  const post = (...replies: Reply[]) =>
    _srGatedFetch(options, relayOf(...replies).ask, gate)('POST /v1/push', { limit: 1 });
  gate.until = 5000;
  // Moments wait like the others, go out once, and say nothing about the next upload.
  expect((await post(503)).status).toBe(503);
  expect([now(), gate]).toMatchObject([5000, { until: 5000, streak: 0 }]);
  gate.streak = 2;
  await put(502, 200);
  expect([now(), gate.streak]).toEqual([9000, 0]);
  await put(502, 200);
  expect(now()).toBe(10_000);
  expect(logged).toEqual([
    'relay busy (HTTP 502) — every upload waits 4.0 s (try 2 of 6)',
    'relay busy (HTTP 502) — every upload waits 1.0 s (try 2 of 6)',
  ]);
});

test('without a base only the relay’s own word makes anybody wait', async () => {
  const { options, now } = clock(0);
  await _srGatedFetch(
    { ...options, random: () => 0.99 },
    relayOf(503, 200).ask,
    _srGate(),
  )('GET /v1/media', {
    limit: 1,
  });
  expect(now()).toBe(0);
});

test('a computer that has left its family doesn’t try again', async () => {
  const { options, now } = clock();
  const { ask } = relayOf(new AccountLeft());
  await expect(_srGatedFetch(options, ask, _srGate())('PUT /v1/media/a/0', { limit: 1 })).rejects.toThrow(
    AccountLeft,
  );
  expect(now()).toBe(0);
});

test('what is sent a second time arrives whole', async () => {
  const { _archiveRelayCtx, format } = await mediaComputer(relay, phone);
  format.configure({ mediaFmt: 'm1' });
  const ctx = _archiveRelayCtx();
  const timings = newTimings();
  const gated = { ...ctx, ask: _srGatedFetch(clock().options, ctx.ask, _srGate(), timings) };
  const photo = randomBytes(3_000_000);
  relay.next('PUT /v1/media/m/0', { cutRequestAt: 1 });
  relay.next('PUT /v1/media/m/manifest', { status: 503 });
  relay.next('PUT /v1/media/m/manifest', { cutAnswerAt: 0 });
  expect(await _srPut(gated, timings, 'orig', 'm', photo, 'image/jpeg', {})).toEqual({
    n: 1,
    size: photo.length,
  });
  expect((await phone.getMedia('m')).bytes.equals(photo)).toBe(true);
  expect(timings.tiers.orig).toMatchObject({ bytes: photo.length, req: 5 });
});
