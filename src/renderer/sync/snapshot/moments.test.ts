import { expect, test, vi } from 'vitest';
import type { Moment } from '../../../shared/document';
import { indexRows, shedFiled, timelineRows } from './moments';
import { bytesOf } from './pictures';

test('where filed moments are too many, those go that the short list tells whole, and then the oldest', async () => {
  vi.spyOn(console, 'warn').mockReturnValue(undefined);
  const letter = 'Für Ömer: '.repeat(20);
  const moments = Array.from({ length: 460 }, (_, i): Moment => ({
    id: `m${i}`,
    folderId: 'f',
    text: i % 2 ? 'At the sea' : letter,
    ts: '2020-01-01',
  }));
  const copy = { timeline: await timelineRows(moments, 0), index: await indexRows(moments, 0) };
  const size = bytesOf(JSON.stringify(copy));
  const cases: [over: number, gone: string[]][] = [
    [0, []],
    [1, ['m459']],
    [1200, ['m459', 'm457', 'm455', 'm453', 'm451', 'm458']],
    [99_999, ['m459', 'm457', 'm455', 'm453', 'm451', 'm458', 'm456', 'm454', 'm452', 'm450']],
  ];
  for (const [over, gone] of cases) {
    const shed = { ...copy };
    const left = await shedFiled(shed, size, size - over);
    expect(moments.flatMap(({ id }) => (shed.timeline.some((row) => row.id === id) ? [] : id))).toEqual(
      gone.toSorted(),
    );
    expect(left).toBe(bytesOf(JSON.stringify(shed)));
  }
});
