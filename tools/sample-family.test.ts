/*
 * Makes the sample family for one fixed moment and holds it to its promises: equal on a second
 * call, no id twice, nothing added after that moment, and a file on disk for each picture that its
 * events name.
 */
import { existsSync, mkdtempSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { FamilyDocument } from '../src/shared/document';
import { sampleFamily, writeSampleFamily } from './sample-family';

/**
 * Months count from 0, so this is 28 February. 7:05 is before 7:12, the earliest time that
 * capturedAt picks, so even the newest moment is taken the day before.
 */
const now = new Date(2026, 1, 28, 7, 5);

test('the sample family is the same each time, and nothing in it comes from the future', () => {
  for (const count of [1, 60, 500]) {
    const family = sampleFamily(now, count);
    expect(family).toEqual(sampleFamily(now, count));
    expect(family.events.filter(({ id }) => id.startsWith('moment-'))).toHaveLength(count);
    expect(new Set(family.events.map(({ id }) => id)).size).toBe(family.events.length);
    const late = family.events.filter(({ addedAt = 0 }) => addedAt > now.getTime());
    expect(late).toEqual([]);
  }
});

test('it is written with every picture that it names', async () => {
  const dataDir = mkdtempSync(join(tmpdir(), 'kinhaven-sample-'));
  onTestFinished(() => rmSync(dataDir, { recursive: true, force: true }));
  const written = await writeSampleFamily(dataDir, now, 12);
  const read = <K extends keyof FamilyDocument>(key: K) =>
    JSON.parse(readFileSync(join(dataDir, `${key}.json`), 'utf8')) as FamilyDocument[K];
  expect(read('calendar')).toEqual(written.calendar);
  const pictures = read('events').flatMap(({ photo }) => (photo ? [String(photo)] : []));
  // Without this, an empty list would pass the next check.
  expect(pictures.length).toBeGreaterThan(3);
  expect(pictures.filter((path) => !existsSync(path))).toEqual([]);
});
