import { createHash } from 'node:crypto';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { createServer, type Server } from 'node:http';
import type { AddressInfo } from 'node:net';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { defaultSettings, type Settings } from '../../shared/settings';
import type { VoiceModel } from './model';
import { startRecogniser, type Recogniser } from './recogniser';
import { piecesOf, SAMPLE_RATE, samplesOf } from './samples';
import { speechChannels } from './speech';
import { HEARD, tinyModel } from './testing/tiny-model';

const files = tinyModel();
let dir: string;
let hub: Server;
let served: string[];
let settings: Settings;
let started: Recogniser[];
let events: unknown[];

beforeEach(async () => {
  dir = mkdtempSync(join(tmpdir(), 'kh-speech-'));
  [served, started, events] = [[], [], []];
  hub = createServer((request, answer) => {
    const name = request.url!.slice(1) as keyof typeof files;
    served.push(name);
    answer.end(files[name]);
  }).listen(0, '127.0.0.1');
  await once(hub, 'listening');
  const source = (name: keyof typeof files) => ({
    url: `http://127.0.0.1:${(hub.address() as AddressInfo).port}/${name}`,
    sha256: createHash('sha256').update(files[name]).digest('hex'),
  });
  const speechModel = { encoder: source('encoder'), decoder: source('decoder'), tokens: source('tokens') };
  settings = { ...defaultSettings, speechModel };
});
afterEach(() => {
  for (const each of started) each.end();
  hub.close();
  rmSync(dir, { recursive: true, force: true });
});

function open(start: (model: VoiceModel) => Recogniser = startRecogniser) {
  const host = { dataDir: dir, settings, emit: (...event: unknown[]) => void events.push(event) };
  return speechChannels(host, (model) => {
    const recogniser = start(model);
    started.push(recogniser);
    return recogniser;
  });
}
const silence = (seconds: number) => new Uint8Array(seconds * SAMPLE_RATE * 2);

test('speech of any length becomes text, with a model that is fetched once and shared', async () => {
  const ask = open();
  const [short, ready] = await Promise.all([
    ask['asr:transcribe']({ pcm16: new Uint8Array(5) }),
    ask['asr:warm'](),
  ]);
  expect([short, ready]).toEqual([
    { ok: true, text: '' },
    { ok: true, ready: true },
  ]);
  expect(await ask['asr:transcribe']({ pcm16: new Uint8Array() })).toEqual({ ok: true, text: '' });
  const pieces = Array.from({ length: 4 }, () => HEARD).join(' ');
  expect(await ask['asr:transcribe']({ pcm16: silence(90) })).toEqual({ ok: true, text: pieces });
  expect(started).toHaveLength(1);
  expect(events).toEqual([['asr:status', { message: 'downloading voice model (one-time)…' }]]);

  expect(await open()['asr:warm']()).toEqual({ ok: true, ready: true });
  expect(served).toEqual(['encoder', 'decoder', 'tokens']);
});

test('a model that is missing, damaged or another one is never used, and fetched at the next try', async () => {
  const ask = open();
  const { decoder } = files;
  files.decoder = Buffer.from('<html>Sign in to this network</html>');
  const offline = 'The voice model could not be downloaded. Check the internet connection and try again.';
  expect(await ask['asr:warm']()).toEqual({ ok: false, error: offline });
  expect(readdirSync(join(dir, 'models'))).toEqual(['encoder.onnx']);
  files.decoder = decoder;
  expect(await ask['asr:warm']()).toEqual({ ok: true, ready: true });

  const damaged = join(dir, 'models', 'encoder.onnx');
  writeFileSync(damaged, 'half');
  // The app ended in the middle of a download.
  writeFileSync(`${damaged}.tmp-99999999`, 'half');
  expect(await open()['asr:warm']()).toEqual({ ok: true, ready: true });
  expect(readFileSync(damaged)).toEqual(files.encoder);
  expect(readdirSync(join(dir, 'models'))).toHaveLength(3);

  settings = defaultSettings;
  expect(await open()['asr:warm']()).toEqual({
    ok: false,
    error: expect.stringContaining('without a voice model'),
  });
});

test('after a crash of the recogniser the next dictation starts a new one', async () => {
  const ask = open();
  await ask['asr:warm']();
  started[0]!.end();
  const broken = { ok: false, error: 'Dictation broke off. Try again.' };
  const dictate = () => ask['asr:transcribe']({ pcm16: silence(1) });
  const [first, second] = [dictate(), dictate()];
  expect(await first).toEqual(broken);
  const third = dictate();
  expect([await second, await third, await dictate()]).toEqual([
    broken,
    { ok: true, text: HEARD },
    { ok: true, text: HEARD },
  ]);
  expect(started).toHaveLength(2);
});

test('samples are read as they were recorded, and long speech is cut in its pauses', () => {
  expect([...samplesOf(Uint8Array.of(0x00, 0x80, 0xff, 0x7f, 1))]).toEqual([-1, 32_767 / 32_768]);
  expect(piecesOf(new Float32Array([0.5, 0.25]))[0]!.subarray(0, 3)).toEqual(
    new Float32Array([0.5, 0.25, 0]),
  );

  const speech = new Float32Array(70 * SAMPLE_RATE).fill(0.1);
  const pauses = [22, 45].map((second) => second * SAMPLE_RATE);
  for (const at of pauses) speech.fill(0, at, at + SAMPLE_RATE);
  const pieces = piecesOf(speech);
  const cuts = [pieces[0]!.length, pieces[0]!.length + pieces[1]!.length];
  expect(cuts.map((cut) => speech[cut])).toEqual([0, 0]);
  expect(Math.max(...pieces.map(({ length }) => length))).toBeLessThan(29.5 * SAMPLE_RATE);
  expect(pieces.reduce((sum, { length }) => sum + length, 0)).toBe(speech.length);
});
