import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  statSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { _atomicWriteSync } from './atomic-write';

const flush = vi.hoisted(() => ({ fails: '' }));
vi.mock('node:fs', async (original) => {
  const fs = await original<typeof import('node:fs')>();
  return {
    ...fs,
    fsyncSync(file: number) {
      if (flush.fails) throw Object.assign(new Error(flush.fails), { code: flush.fails });
      fs.fsyncSync(file);
    },
  };
});

let dir: string;
beforeEach(() => void (dir = mkdtempSync(join(tmpdir(), 'kh-write-'))));
afterEach(() => rmSync(dir, { recursive: true, force: true }));

test('replaces a file whole and gives a secret its own permission bits', () => {
  const file = join(dir, 'vault');
  writeFileSync(file, 'an older and longer content');
  _atomicWriteSync(file, 'né', 0o600);
  expect(readFileSync(file, 'utf8')).toBe('né');
  if (process.platform !== 'win32') expect(statSync(file).mode & 0o777).toBe(0o600);
  _atomicWriteSync(file, new Uint8Array([0, 255]));
  expect([...readFileSync(file)]).toEqual([0, 255]);
  expect(readdirSync(dir)).toEqual(['vault']);
});

test('a link that somebody has laid where the new content is written leads to no other file', () => {
  const [file, other] = [join(dir, 'outbox'), join(dir, 'other')];
  writeFileSync(other, 'hers');
  symlinkSync(other, `${file}.tmp-${process.pid}`);
  _atomicWriteSync(file, 'sealed');
  expect([file, other].map((path) => readFileSync(path, 'utf8'))).toEqual(['sealed', 'hers']);
});

test('a write that fails throws, keeps what was there and leaves no twin', () => {
  const taken = join(dir, 'taken');
  mkdirSync(join(taken, 'inside'), { recursive: true });
  expect(() => _atomicWriteSync(taken, 'x')).toThrow();
  expect(() => _atomicWriteSync(join(dir, 'missing', 'file'), 'x')).toThrow(/ENOENT/);
  expect(readdirSync(dir)).toEqual(['taken']);
});

test('what a drive refuses only when it is flushed takes no file’s place; a drive that can’t flush keeps it all the same', () => {
  onTestFinished(() => void (flush.fails = ''));
  const file = join(dir, 'events.json');
  _atomicWriteSync(file, 'old');
  flush.fails = 'ENOSPC';
  expect(() => _atomicWriteSync(file, 'new')).toThrow('ENOSPC');
  expect([readFileSync(file, 'utf8'), readdirSync(dir)]).toEqual(['old', ['events.json']]);
  flush.fails = 'EINVAL';
  _atomicWriteSync(file, 'new');
  expect(readFileSync(file, 'utf8')).toBe('new');
});
