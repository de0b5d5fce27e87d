import { existsSync, mkdtempSync, readFileSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createOcr } from './ocr';

let dir: string;
let log: unknown[];
beforeEach(() => {
  dir = mkdtempSync(join(tmpdir(), 'kh-ocr-test-'));
  log = [];
});
afterEach(() => rmSync(dir, { recursive: true, force: true }));

/** The program of the Mac, played by a script that notes how it was called. */
function ocr(script: string, { platform = 'darwin' as NodeJS.Platform, time = 15_000 } = {}) {
  const path = join(dir, 'kinhaven-ocr');
  if (script) writeFileSync(path, `#!/bin/sh\necho "$@" >> '${dir}/calls'\n${script}`, { mode: 0o755 });
  const host = { platform, now: () => 7, log: (...entry: unknown[]) => void log.push(entry) };
  return createOcr(host, { path, time });
}
const calls = () => readFileSync(join(dir, 'calls'), 'utf8').trimEnd().split('\n');

test('a picture is read from a file of its own that goes afterwards', async () => {
  const { _ocrImage, _ocrImageText } = ocr('for last; do :; done; cat "$last"; echo');
  expect(await _ocrImage(Buffer.from('  Sports day\n'), 'Notice.PNG')).toEqual({
    text: 'Sports day',
    ok: true,
    fast: false,
  });
  expect(await _ocrImageText(Buffer.from(''), 'scan')).toBe('');
  expect(calls()).toEqual([
    expect.stringMatching(/kh-ocr-7-[\da-f]+\.png$/),
    expect.stringMatching(/\.jpg$/),
  ]);
  expect(calls().filter((path) => existsSync(path))).toEqual([]);
  expect(log).toEqual([]);
});

test('once the exact model has failed, the rest of the run reads with the fast one', async () => {
  const { _ocrImage } = ocr(`[ "$1" = --fast ] || printf 'accurate unavailable: old Mac\nmore\n' >&2`);
  const read = { text: '', ok: true, fast: true };
  expect([await _ocrImage(Buffer.from(''), 'a.jpg'), await _ocrImage(Buffer.from(''), 'b.jpg')]).toEqual([
    read,
    read,
  ]);
  expect(calls().map((call) => call.startsWith('--fast '))).toEqual([false, true]);
  expect(log).toEqual([
    [
      'ocr',
      'the accurate text model is unavailable on this Mac, so this session reads with the fast model — accurate unavailable: old Mac',
    ],
  ]);
});

test('a picture that was not read says why', async () => {
  const reasonOf = async (...args: Parameters<typeof ocr>) => {
    const answer = await ocr(...args)._ocrImage(Buffer.from(''), 'a.jpg');
    return answer.ok || answer.reason;
  };
  expect(await reasonOf('', { platform: 'win32' })).toBe('text recognition runs on macOS only');
  expect(log).toEqual([]);
  expect(await reasonOf('')).toBe('helper missing');
  expect(await reasonOf('echo first >&2; echo "no such picture" >&2; exit 3')).toBe('no such picture');
  expect(await reasonOf('exit 3')).toBe('exit 3');
  expect(await reasonOf('exec sleep 20', { time: 300 })).toBe('timed out');
  expect(await reasonOf('exec yes')).toBe('timed out');
  const said = ['no such picture', 'exit 3', 'timed out', 'timed out'];
  expect(log).toEqual(
    [`helper missing: ${join(dir, 'kinhaven-ocr')}`, ...said].map((reason) => [
      'ocr',
      `a.jpg could not be read — ${reason}`,
    ]),
  );
});

test('an import of bad pictures does not fill the log', () => {
  const { _logOcrFailure } = ocr('');
  for (let i = 0; i < 60; i++) _logOcrFailure('', 'torn');
  expect(log).toHaveLength(50);
  expect(log.slice(-2)).toEqual([
    ['ocr', 'image could not be read — torn'],
    ['ocr', 'image could not be read — torn (further OCR failures this session are not logged)'],
  ]);
});
