import { setTimeout as wait } from 'node:timers/promises';
import { afterEach, expect, test } from 'vitest';
import type { RunBuffer } from '../tools/live-state';
import { type TestEngine, testEngine } from '../testing';
import { _srMeter } from './meter';
import { _srOpenBody } from './open-body';
import { _srPump } from './pump';

const ZIP = Buffer.from('PK\x03\x04 and so on', 'latin1');
const ERROR = '<?xml version="1.0"?>\n<Error><Code>ExpiredToken</Code></Error>';

/** The bytes in chunks of that length. */
async function* inChunks(bytes: Buffer | string, length = Infinity): AsyncGenerator<Buffer> {
  const whole = Buffer.from(bytes as string);
  for (let at = 0; at < whole.length; at += length) yield whole.subarray(at, at + length);
}

async function all(body: AsyncIterable<Uint8Array>): Promise<string> {
  const chunks: Uint8Array[] = [];
  for await (const chunk of body) chunks.push(chunk);
  return Buffer.concat(chunks).toString('latin1');
}

test.each([
  [200, ZIP, 'zip'],
  [206, 'the middle of one', 'other'],
  [200, 'PK', 'other'],
  [200, '', 'other'],
  [200, ERROR, 'expired-link'],
  [200, `\ufeff${ERROR.slice(22)}`, 'expired-link'],
  [403, ERROR, 'expired-link'],
  [410, 'Gone', 'expired-link'],
  [500, '<html>', 'http-500'],
  [404, ERROR, 'expired-link'],
])('an answer %i with %j is told as %s', async (status, bytes, verdict) => {
  for (const length of [1, 3, Infinity]) {
    const opened = await _srOpenBody({ status, body: inChunks(bytes, length) });
    expect(opened.exp ?? opened.kind).toBe(verdict);
    if (opened.exp === null)
      expect(await all(opened.body)).toBe(Buffer.from(bytes as string).toString('latin1'));
  }
});

let made: TestEngine | undefined;
afterEach(() => made?.remove());

/** A download of which the test decides when the next chunk comes. */
function line(env: Record<string, string> = {}) {
  const engine = (made = testEngine({ env: { KINHAVEN_SNAP_STALL_MS: '40', ...env } }));
  const buffer: RunBuffer = engine._srBufOf('sr-run');
  const waiting: ((chunk: Buffer | null) => void)[] = [];
  const counted: number[] = [];
  async function* network(): AsyncGenerator<Buffer> {
    for (;;) {
      const chunk = await new Promise<Buffer | null>((come) => waiting.push(come));
      if (!chunk) return;
      yield chunk;
    }
  }
  const pump = _srPump(
    engine,
    _srMeter(engine, network(), (bytes) => void counted.push(bytes)),
    buffer,
  );
  return {
    buffer,
    pump,
    counted,
    reader: pump[Symbol.asyncIterator](),
    send: (chunk: Buffer | null) => waiting.shift()!(chunk),
  };
}

test('a download that must wait is read ahead a little at a time, and only stalls while somebody waits', async () => {
  const { buffer, pump, counted, reader, send } = line();
  await wait(60);
  expect(pump.trickle()).toBe(true);
  expect(pump.trickle()).toBe(false);
  await wait(0);
  send(Buffer.from('ahead'));
  await wait(0);
  expect([buffer.over, buffer.peak, buffer.ka, counted]).toEqual([5, 5, 1, [5]]);
  pump.trickle();
  await wait(60);
  // What came before the line fell silent is handed on first.
  expect(Buffer.from((await reader.next()).value!).toString()).toBe('ahead');
  await expect(reader.next()).rejects.toMatchObject({ code: 'STALLED' });
  expect([pump.trickle(), buffer.over]).toEqual([false, 0]);
});

test('nothing is read ahead that has no room, and what was is given up with the download', async () => {
  const { buffer, pump, send } = line({ KINHAVEN_SNAP_BUFFER_MAX: '2000000' });
  buffer.bytes = 1_810_000;
  expect(pump.trickle()).toBe(false);
  buffer.bytes = 0;
  for (const trickles of [true, false]) {
    expect(pump.trickle()).toBe(trickles);
    await wait(0);
    if (trickles) send(Buffer.alloc(60_000));
    await wait(0);
  }
  pump.drop();
  expect(buffer.over).toBe(0);
});
