import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import { mailPagesChannels } from './mail-pages';
import { createStore } from './store';

let dataDir: string;
const log = vi.fn<(kind: string, detail: unknown) => void>();
const there = () => readdirSync(join(dataDir, 'inbox')).toSorted();

beforeEach(() => void (dataDir = mkdtempSync(join(tmpdir(), 'kh-pages-'))));
afterEach(() => rmSync(dataDir, { recursive: true, force: true }));

function open() {
  const store = createStore({ dataDir, log, now: Date.now });
  const pages = mailPagesChannels({ dataDir, log }, store);
  const { 'mail-pages:read': read, 'mail-pages:keep': keep, 'mail-pages:keep-only': keepOnly } = pages;
  return { store, read, keep, keepOnly };
}

test('each e-mail’s page is a file of its own, which no id leads out of its folder', async () => {
  const { read, keep, keepOnly } = open();
  expect(await keep({ a: { html: 'é' }, b: { attText: 'Notice' }, '../config': {}, A: {} })).toEqual([
    'a',
    'b',
  ]);
  writeFileSync(join(dataDir, 'inbox', 'b.json'), '{"html":');
  writeFileSync(join(dataDir, 'config.json'), '{}');
  expect(await read(['a', 'b', 'c', '../config'])).toEqual([{ html: 'é' }, null, null, null]);
  await keepOnly(['a']);
  expect(there()).toEqual(['a.json']);
});

test('the pages of a list that can’t be read stay: it may be mended', async () => {
  await open().keep({ a: { html: 'Kept' } });
  writeFileSync(join(dataDir, 'inbox.json'), '[{"id": "a"');
  const damaged = open();
  expect(damaged.store.get('inbox')).toBeNull();
  await damaged.keepOnly([]);
  expect(there()).toEqual(['a.json']);

  const later = open();
  // The disk's own times go in steps of up to ten milliseconds.
  await new Promise((done) => setTimeout(done, 50));
  await later.keep({ b: { html: 'New' }, c: { html: 'Deleted since' } });
  await later.keepOnly(['b']);
  expect(there()).toEqual(['a.json', 'b.json']);
});
