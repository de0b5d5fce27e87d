import { expect, test } from 'vitest';
import { type MatchFile, matchMemories, type MemoryRow, utcDay } from './match';

const NOON = Date.UTC(2024, 2, 1, 12);
const row = (t: number, type: MemoryRow['type'] = 'image'): MemoryRow => ({ t, type });
const file = (key: string, dos: number, more: Partial<MatchFile> = {}): MatchFile => ({
  key,
  fileDate: '2024-03-01',
  type: 'image',
  stamps: { dos },
  ...more,
});
const times = (rows: MemoryRow[] | null, files: MatchFile[]) =>
  Object.fromEntries(matchMemories(rows, files).byKey);

test('a file takes the exact time of the one row that can be its own', () => {
  const rows = [row(NOON + 1000), row(NOON + 5000, 'video'), row(NOON + 9000), { t: null, type: null }];
  const found = matchMemories(rows, [file('a', NOON), file('b', NOON + 4000, { type: 'video' })]);
  expect(Object.fromEntries(found.byKey)).toEqual({
    a: { ts: NOON + 1000, src: 'json' },
    b: { ts: NOON + 5000, src: 'json' },
  });
  expect(found).toMatchObject({
    interp: 'dos',
    missing: [2],
    attached: [0, 1],
    stats: { exact: 2, rows: 3 },
  });
});

test('a row lies from 0 up to 2 seconds behind the stamp, on the day and of the type of the name', () => {
  const sure = Array.from({ length: 18 }, (_, i) => file(`${i}`, NOON + i * 10_000));
  const rows = sure.map(({ stamps }) => row(stamps.dos!));
  const late = NOON + 600_000;
  const midnight = Date.UTC(2024, 2, 2);
  expect(
    times(
      [...rows, row(late), row(midnight)],
      [...sure, file('late', late - 2000), file('next', midnight - 1000)],
    ),
  ).toMatchObject({
    late: { ts: late - 2000, src: 'file' },
    next: { ts: midnight - 1000, src: 'file' },
  });
  // One more that lies on no row, and the stamps as a whole aren't believed any more.
  expect(times(rows, [...sure, ...['x', 'y', 'z'].map((key) => file(key, late))])).toMatchObject({
    0: { ts: NOON, src: 'day' },
    x: { ts: NOON, src: 'day' },
  });
});

test('of two readings of the stamps the one that fits more files holds', () => {
  const files = [0, 10_000].map((at, i) =>
    file(`${i}`, 0, { stamps: { wall: NOON + at, abs: NOON + at + 3_600_000 } }),
  );
  expect(matchMemories([row(NOON + 500), row(NOON + 10_500)], files)).toMatchObject({
    interp: 'wall',
    stats: { hitsBy: { wall: 2, abs: 0 }, exact: 2 },
  });
});

test('a time is given only when no other memory could claim its row', () => {
  const [a, b] = [file('a', NOON), file('b', NOON)];
  // Three rows for two memories: both have the time, and one memory is missing.
  expect(matchMemories([row(NOON), row(NOON), row(NOON)], [a, b])).toMatchObject({
    stats: { exact: 2, missing: 0, missingInAmbiguous: 1 },
    missingAmbiguous: [0],
    attached: [0, 1],
  });
  // Two memories and one row.
  expect(times([row(NOON)], [a, b]).a).toEqual({ ts: NOON, src: 'file', ambiguous: true });
  // Two copies of one memory.
  expect(
    times(
      [row(NOON)],
      [
        { ...a, mem: 'm' },
        { ...b, mem: 'm' },
      ],
    ).b,
  ).toEqual({ ts: NOON, src: 'json' });
  // A photo and a clip of the same millisecond.
  expect(times([row(NOON), row(NOON, 'video')], [a, { ...b, type: 'video' }]).a).toMatchObject({
    ambiguous: true,
  });
  // Rows of two times.
  expect(times([row(NOON), row(NOON + 1000)], [a]).a).toEqual({ ts: NOON, src: 'file', ambiguous: true });
});

test('photos taken a second apart aren’t missing when all are there', () => {
  const rows = [3, 2, 1, 0].map((second) => row(NOON + second * 1000));
  const files = [0, 1, 2, 3].map((second) => file(`${second}`, NOON + second * 1000));
  expect(matchMemories(rows, files).missingAmbiguous).toEqual([]);
  expect(matchMemories(rows, files.slice(0, 3)).missingAmbiguous).toEqual([0]);
});

test('without a list the day of the name remains, and without a believable stamp rows are counted by day', () => {
  expect(times(null, [file('a', NOON + 5), file('b', NOON, { fileDate: null })])).toEqual({
    a: { ts: NOON, src: 'day' },
    b: { ts: null, src: 'day' },
  });
  const rows = [row(NOON), row(NOON + 10_000), row(NOON + 20_000, 'video')];
  const elsewhere = [file('a', NOON + 3_600_000, { mem: 'm' }), file('b', NOON + 3_600_000, { mem: 'm' })];
  expect(matchMemories(rows, elsewhere)).toMatchObject({
    missing: [1, 2],
    stats: { missingBasis: 'day-count' },
  });
  expect(matchMemories(rows, []).missing).toEqual([0, 1, 2]);
});

test('a time beyond the calendar has no day', () => {
  expect([utcDay(NOON), utcDay(9e15)]).toEqual(['2024-03-01', '']);
});
