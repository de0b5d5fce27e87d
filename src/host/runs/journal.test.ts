import {
  appendFileSync,
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { createJournals } from './journal';

interface Run {
  runId: string;
  done: Record<string, number | string>;
}

let dir: string;
beforeEach(() => void (dir = join(mkdtempSync(join(tmpdir(), 'kh-runs-')), 'runs')));
afterEach(() => rmSync(join(dir, '..'), { recursive: true, force: true }));

/** As a process finds the runs that begins anew. */
const open = () =>
  createJournals<Run, Run['done']>({
    dir,
    isRunId: (id) => /^run-\d$/.test(id),
    decode: (record) => ((record as Run | null)?.done ? (record as Run) : null),
    encode: (run) => run,
    apply: ({ done }, line) => void Object.assign(done, line),
  });
const file = (name: string) => join(dir, name);
const text = (name: string) => readFileSync(file(name), 'utf8');

test('what a run did is there after a quit at any moment', () => {
  const journals = open();
  const run = { runId: 'run-1', done: {} };
  journals.create(run);
  journals.write(run, { a: 1 });
  journals.write(run, { a: 2, b: 1 });
  expect(open().load('run-1')).toEqual({ runId: 'run-1', done: { a: 2, b: 1 } });

  // It quit within a line: the next one mustn't be lost with it.
  appendFileSync(file('run-1.log'), '{"c":');
  const next = open();
  const again = next.load('run-1')!;
  expect(again.done).toEqual({ a: 2, b: 1 });
  next.write(again, { d: 1 });
  expect(open().load('run-1')?.done).toEqual({ a: 2, b: 1, d: 1 });

  // It quit between the snapshot and the emptying of the log.
  const log = text('run-1.log');
  next.compact(again);
  expect(text('run-1.log')).toBe('');
  writeFileSync(file('run-1.log'), log);
  expect(open().load('run-1')?.done).toEqual({ a: 2, b: 1, d: 1 });
});

test('the 256th line goes into a new snapshot', () => {
  const journals = open();
  const run = { runId: 'run-1', done: {} as Run['done'] };
  journals.create(run);
  for (let i = 1; i < 256; i++) journals.write(run, { last: i });
  expect(text('run-1.log').split('\n')).toHaveLength(256);
  journals.write(run, { last: 256 });
  expect(text('run-1.log')).toBe('');
  expect(JSON.parse(text('run-1.json'))).toEqual({ runId: 'run-1', done: { last: 256 } });
});

test('a large snapshot waits until the log is worth it', () => {
  const journals = open();
  const run = { runId: 'run-1', done: { all: 'x'.repeat(2 ** 21) } };
  journals.create(run);
  const write = (times: number, change: string) => {
    for (let i = 0; i < times; i++) journals.write(run, { [i]: change });
  };
  write(256, 'short');
  expect(text('run-1.log').split('\n')).toHaveLength(257);
  write(256, 'x'.repeat(1024));
  expect(text('run-1.log')).toBe('');
  expect(open().load('run-1')).toEqual(run);
});

test('a change that the disk refused is written down with the next one', () => {
  const journals = open();
  const run = { runId: 'run-1', done: {} };
  journals.create(run);
  mkdirSync(file('run-1.log'));
  expect(() => journals.write(run, { a: 1 })).toThrow('EISDIR');
  rmSync(file('run-1.log'), { recursive: true });
  journals.write(run, { b: 1 });
  expect(open().load('run-1')?.done).toEqual({ a: 1, b: 1 });
});

test('only runs are loaded, each once, and none by the name of another', () => {
  expect(open().loadAll()).toEqual([]);
  const journals = open();
  journals.create({ runId: 'run-2', done: {} });
  journals.create({ runId: 'run-1', done: {} });
  writeFileSync(file('run-3.json'), '{"runId":"run-3"}');
  writeFileSync(file('run-4.json'), 'torn');
  writeFileSync(file('run-5.json'), text('run-1.json'));
  expect(readdirSync(dir)).toHaveLength(5);
  const next = open();
  const second = next.load('run-2');
  expect(next.loadAll().map(({ runId }) => runId)).toEqual(['run-1', 'run-2']);
  expect(next.load('run-2')).toBe(second);
  for (const id of ['run-3', 'run-4', 'run-5', '../runs/run-1']) expect(next.load(id)).toBeNull();
});
