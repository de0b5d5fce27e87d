import { expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { _folderYM, folderNewestFirst, type Drill } from './order';

const top: Drill = { y: null, m: null };

/** As many moments in the middle of each month as `count` says, newest first. */
function filed(...months: [count: number, month: string][]): Moment[] {
  return months.flatMap(([count, month]) =>
    Array.from({ length: count }, (_, i) => ({
      id: `${month} ${i}`,
      ...(month && { ts: new Date(`${month}-15T12:00`).toISOString() }),
    })),
  );
}

function shown(items: Moment[], drill = top) {
  const { mode, items: listed, tiles, y, m, oneYear } = _folderYM(items, drill);
  return { mode, listed: listed.length, tiles: tiles.map((tile) => [tile.y, tile.m, tile.n]), y, m, oneYear };
}

test('a folder opens on tiles once it is big and spread over time', () => {
  const flat = { mode: 'flat', tiles: [], y: null, m: null, oneYear: false };
  expect(shown(filed([50, '2025-06'], [50, '2024-06'], [49, '2023-06']))).toEqual({ ...flat, listed: 149 });
  expect(shown(filed([150, '2025-06']))).toEqual({ ...flat, listed: 150 });
  expect(shown(filed([150, '']))).toEqual({ ...flat, listed: 150 });
  // A camera without a clock begins in 1970, and a family before.
  expect(shown(filed([80, '2025-03'], [70, '1970-01'], [3, '1962-06'], [5, ''])).tiles).toEqual([
    [2025, null, 80],
    [1970, null, 70],
    [1962, null, 3],
    ['u', null, 5],
  ]);
  expect(shown(filed([60, '2025-12'], [90, '2025-01']))).toEqual({
    mode: 'months',
    listed: 0,
    tiles: [
      [2025, 11, 60],
      [2025, 0, 90],
    ],
    y: 2025,
    m: null,
    oneYear: true,
  });
  expect(shown(filed([80, '2025-03'], [20, '2024-07'], [100, '2024-02'], [5, ''])).tiles).toEqual([
    [2025, null, 80],
    [2024, null, 120],
    ['u', null, 5],
  ]);
});

test('a year or month opens, and one that has lost its moments falls back', () => {
  const items = filed([80, '2025-03'], [20, '2024-07'], [100, '2024-02'], [5, '']);
  const at = (y: Drill['y'], m: number | null = null) => {
    const level = shown(items, { y, m });
    return [level.mode, level.listed, level.y, level.m];
  };
  expect(at('u')).toEqual(['items', 5, 'u', null]);
  expect(at(2024)).toEqual(['months', 0, 2024, null]);
  expect(at(2024, 1)).toEqual(['items', 100, 2024, 1]);
  expect(at(2024, 5)).toEqual(['months', 0, 2024, null]);
  expect(at(2025)).toEqual(['items', 80, 2025, 2]);
  expect(at(2019, 1)).toEqual(['years', 0, null, null]);
});

test('the order kept between draws is the order that sorting gives, whatever happened since', () => {
  const moments: Moment[] = [];
  let drawn = 7;
  const random = (below: number) => (drawn = (drawn * 48_271) % 2_147_483_647) % below;
  for (let step = 0; step < 250; step++) {
    const at = random(moments.length + 1);
    const what = random(10);
    const ts = [undefined, 'no date', new Date(random(50) * 1e10).toISOString()][random(20) ? 2 : random(2)];
    const folderId = random(4) ? 'kept' : 'other';
    if (what < 7) moments.push({ id: `m${step}`, folderId, ...(ts && { ts }) });
    else if (what === 7) moments.splice(at, 1);
    else if (what === 8 && moments[at]) moments[at].ts = ts ?? '';
    else if (moments[at]) moments[at].folderId = folderId;
    const time = (moment: Moment) => Math.max(Date.parse(moment.ts ?? '') || 0, 0);
    const sorted = moments
      .filter((moment) => moment.folderId === 'kept')
      .toSorted((a, b) => time(b) - time(a));
    expect(folderNewestFirst('kept', moments).map(({ id }) => id)).toEqual(sorted.map(({ id }) => id));
  }
});
