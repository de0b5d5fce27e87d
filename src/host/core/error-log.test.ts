import {
  existsSync,
  mkdtempSync,
  readFileSync,
  rmSync,
  statSync,
  truncateSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createErrorLog, diagnosticsChannels } from './error-log';

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-log-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

const at = Date.UTC(2026, 9, 20, 8, 15, 30, 123);
const open = (echo: (line: string) => void = () => undefined) => createErrorLog(dir, () => at, echo);
const read = (name = 'main-errors.log') => readFileSync(join(dir, name), 'utf8');

test('one entry a failure, whatever was thrown, also while logging itself fails', () => {
  const log = open((line) => {
    log._logMainError('again', 'dropped');
    throw new Error(`the echo is gone too: ${line}`);
  });
  const stack = Object.assign(new Error('Bad'), { stack: 'Error: Bad\n    at one\n    at two' });
  for (const thrown of [stack, { message: 'only words', cause: 'a cause' }, undefined])
    log._logMainError('renderer', thrown);
  const stamp = '[2026-10-20T08:15:30.123Z] renderer: ';
  expect(read()).toBe(
    `${stamp}Error: Bad\n    at one\n    at two\n${stamp}only words\nCaused by a cause\n${stamp}undefined\n`,
  );
  expect(log.summary().errorCount).toBe(3);
  rmSync(dir, { recursive: true });
  expect(() => log._logMainError('renderer', 'nowhere to go')).not.toThrow();
});

test('the log turns over at its limit, counted in bytes', () => {
  const file = join(dir, 'main-errors.log');
  writeFileSync(join(dir, 'main-errors.1.log'), 'older');
  writeFileSync(file, '');
  truncateSync(file, 10_485_760 - 60);
  const log = open();
  // 37 bytes of frame and 23 of text fit exactly; the é of the second counts twice.
  log._logMainError('ocr', 'x'.repeat(60 - '[2026-10-20T08:15:30.123Z] ocr: \n'.length));
  expect([statSync(file).size, read('main-errors.1.log')]).toEqual([10_485_760, 'older']);
  truncateSync(file, 10_485_760 - 60);
  const next = open();
  next._logMainError('ocr', `é${'x'.repeat(59 - '[2026-10-20T08:15:30.123Z] ocr: \n'.length)}`);
  expect([read().length, statSync(join(dir, 'main-errors.1.log')).size]).toEqual([60, 10_485_700]);
});

test('the page logs, reads and clears through its channels', async () => {
  const errors = open();
  const channels = diagnosticsChannels({ version: '0.1.38', platform: 'win32' }, errors, {
    deviceId: () => 'device',
    wsState: () => 'idle',
  });
  const info = () => channels['diag:info']();
  expect(await info()).toMatchObject({
    ok: true,
    errorCount: 0,
    logTail: '',
    version: '0.1.38',
    deviceId: 'device',
  });
  await channels['diag:log-error']({ source: '', message: '' });
  await channels['diag:log-error']({ source: 'renderer-promise', message: 'm'.repeat(5000) });
  const [first, second] = read().split('\n');
  expect([first!.endsWith('renderer: (no message)'), /m+$/.exec(second!)![0].length]).toEqual([true, 4000]);
  for (let i = 0; i < 200; i++) errors._logMainError('k', `entry ${i}`);
  const answer = await info();
  if (!answer.ok) throw new Error('No diagnostics.');
  const tail = answer.logTail.split('\n');
  expect([answer.errorCount, tail.length, tail[0]!.endsWith('entry 80')]).toEqual([202, 120, true]);
  await channels['diag:clear-log']();
  expect(existsSync(join(dir, 'main-errors.log'))).toBe(false);
});
