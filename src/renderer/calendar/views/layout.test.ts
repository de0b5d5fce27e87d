import { expect, test } from 'vitest';
import type { Occurrence } from '../occurrences';
import { _layoutTimed } from './lanes';
import { _addMin } from './times';
import { layOutTimetable } from './timetable';

/** `A 09:00-10:00` */
function timed(...entries: string[]): Occurrence[] {
  return entries.map((entry) => {
    const [title = '', times = ''] = entry.split(' ');
    const [time, timeEnd] = times.split('-');
    return { id: title, title, date: '2026-01-13', time: time ?? null, timeEnd: timeEnd ?? null };
  });
}

test.each([
  ['overlapping', ['A 09:00-10:00', 'B 09:30-10:30', 'C 11:00-12:00'], 'A 0/2, B 1/2, C 0/1'],
  ['touching', ['A 09:00-10:00', 'B 10:00-11:00'], 'A 0/1, B 0/1'],
  ['one beside two', ['A 09:00-12:00', 'B 09:00-10:00', 'C 11:00-12:00'], 'A 0/2, B 1/2, C 1/2'],
  ['the longer one first', ['A 09:00-10:00', 'B 09:00-11:00'], 'B 0/2, A 1/2'],
  ['without an end', ['A 09:00', 'B 09:45-10:30', 'C 10:30'], 'A 0/2, B 1/2, C 0/1'],
])('events of a week stand side by side: %s', (_, entries, lanes) => {
  const items = _layoutTimed(timed(...entries));
  expect(items.map(({ occurrence, col, cols }) => `${occurrence.id} ${col}/${cols}`).join(', ')).toBe(lanes);
});

test('a block of the week is high enough to be read and clicked', () => {
  const heights = _layoutTimed(timed('A 09:00', 'B 11:00-10:00', 'C 13:00-13:05', 'D 15:30-17:00'));
  expect(heights.map(({ top, bottom }) => [top, bottom - top])).toEqual([
    [414, 38],
    [506, 20],
    [598, 20],
    [713, 69],
  ]);
});

test.each([
  {
    entries: ['A 09:00-10:00'],
    rows: '8: 0+46, 9: 46+46, 10: 92+46',
    blocks: 'A 46+44',
    height: 138,
  },
  {
    // Two in one hour: it grows, and neither hides the other.
    entries: ['A 15:00-16:00', 'B 15:00-15:30'],
    rows: '14: 0+46, 15: 46+90, 16: 136+46',
    blocks: 'A 46+40, B 88+40',
    height: 182,
  },
  {
    // Without an end it lasts an hour, and the next one cuts it short.
    entries: ['B 10:45-12:00', 'A 10:00'],
    rows: '9: 0+46, 10: 46+90, 11: 136+46, 12: 182+46',
    blocks: 'A 46+65.5, B 113.5+66.5',
    height: 228,
  },
  {
    entries: ['A 23:30', `${'L'.repeat(100)} 00:10-00:20`],
    rows: `0: 0+78, ${Array.from({ length: 23 }, (_, i) => `${i + 1}: ${78 + i * 46}+46`).join(', ')}`,
    blocks: `${'L'.repeat(100)} 13+72, A 1113+40`,
    height: 1157,
  },
])('the hours of a day make room for $entries', ({ entries, ...wanted }) => {
  const { rows, blocks, height } = layOutTimetable(timed(...entries));
  expect({
    rows: rows.map((row) => `${row.hour}: ${row.top}+${row.height}`).join(', '),
    blocks: blocks.map((block) => `${block.occurrence.id} ${block.top}+${block.height}`).join(', '),
    height,
  }).toEqual(wanted);
});

test('an event that is moved late ends before midnight', () => {
  expect([_addMin('22:45', 90), _addMin('09:05', -600), _addMin('14:00', 90)]).toEqual([
    '23:59',
    '00:00',
    '15:30',
  ]);
});
