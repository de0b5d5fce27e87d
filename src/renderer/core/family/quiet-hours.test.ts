import { expect, test } from 'vitest';
import { _notifyQuietNow } from './quiet-hours';

const at = (time: string) => new Date(`2026-05-20T${time}:00`);

test.each([
  ['21:00', '07:00', { '20:59': false, '23:30': true, '06:59': true, '07:00': false }],
  ['13:00', '15:00', { '12:59': false, '13:00': true, '15:00': false }],
  ['', '', { '21:00': true, '06:59': true, '07:00': false }],
  ['08:00', '08:00', { '08:00': false }],
])('quiet hours from %s to %s', (quietStart, quietEnd, times) => {
  for (const [time, quiet] of Object.entries(times))
    expect([time, _notifyQuietNow({ quiet: true, quietStart, quietEnd }, at(time))]).toEqual([time, quiet]);
  expect(_notifyQuietNow({ quiet: false }, at('23:00'))).toBe(false);
});
