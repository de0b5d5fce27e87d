import { expect, test } from 'vitest';
import { bytesInSlices, inSlices } from './breath';

test('work in slices comes to the same as at once, and others get a turn meanwhile', async () => {
  let turns = 0;
  let isOver = false;
  const others = (): void => {
    turns++;
    if (!isOver) setTimeout(others);
  };
  others();
  const rows = Array.from({ length: 1700 }, (_, id) => ({ id, text: id % 3 ? '„Hello“' : undefined }));
  const slow = (row: { id: number }): number[] => {
    for (const end = performance.now() + 0.05; performance.now() < end;);
    return row.id % 2 ? [row.id, -row.id] : [];
  };
  expect(await inSlices(rows, slow)).toEqual(rows.flatMap(slow));
  isOver = true;
  expect(turns).toBeGreaterThan(2);

  for (const document of [{}, { rows, none: undefined, few: [1, undefined], more: { rows } }]) {
    const bytes = await bytesInSlices(document);
    expect(new TextDecoder().decode(bytes)).toBe(JSON.stringify(document));
  }
});
