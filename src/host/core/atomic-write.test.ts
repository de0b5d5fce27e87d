import { mkdirSync, mkdtempSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { _atomicWriteSync } from './atomic-write';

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

test('a write that fails throws, keeps what was there and leaves no twin', () => {
  const taken = join(dir, 'taken');
  mkdirSync(join(taken, 'inside'), { recursive: true });
  expect(() => _atomicWriteSync(taken, 'x')).toThrow();
  expect(() => _atomicWriteSync(join(dir, 'missing', 'file'), 'x')).toThrow(/ENOENT/);
  expect(readdirSync(dir)).toEqual(['taken']);
});
