import { expect, test } from 'vitest';
import { areas, top } from '../shared/bridge/index';
import type { Table } from '../shared/bridge/table';
import { defaultSettings } from '../shared/settings';
import { fakeShell } from '../shell/fake';
import { createAfterStart } from './core/after-start';
import { createErrorLog } from './core/error-log';
import { createDispatch } from './dispatch';
import { features } from './features';

test('a call reaches the one feature that answers it', async () => {
  const handle = createDispatch([
    { 'a:add': (a: number, b: number) => a + b },
    { 'b:fail': () => JSON.parse('{') },
  ]);
  expect(await handle('a:add', [1, 2])).toBe(3);
  await expect(handle('b:fail', [])).rejects.toThrow(SyntaxError);
  await expect(handle('constructor', [])).rejects.toThrow('Nobody answers "constructor"');
  expect(() => createDispatch([{ 'a:add': () => 1 }, { 'a:add': () => 2 }])).toThrow(
    'Two features answer "a:add"',
  );
});

test('every method of the bridge has its answer in the host', () => {
  const host = {
    dataDir: '/nowhere/kinhaven-data',
    userDataDir: '/nowhere',
    platform: 'linux',
    version: '1.0.0',
    settings: defaultSettings,
    shell: fakeShell(),
    now: Date.now,
    log: () => undefined,
    emit: () => undefined,
  } as const;
  const answered = features(host, createErrorLog('/nowhere'), createAfterStart()).flatMap((each) =>
    Object.keys(each),
  );
  const asked = [...Object.values(areas), top].flatMap(({ rows }) =>
    Object.values(rows as Table).flatMap((row) => (row.kind === 'request' ? [row.channel] : [])),
  );
  expect(answered.toSorted()).toEqual([...new Set(asked)].toSorted());
});
