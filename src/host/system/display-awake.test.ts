import { expect, test } from 'vitest';
import { fakeShell } from '../../shell/fake';
import { _inBusinessHours, powerChannels } from './display-awake';

test('business hours begin at their first minute and end before their last', () => {
  const cases: [hours: { start?: string; end?: string }, time: string, isInside: boolean][] = [
    [{}, '07:59', false],
    [{}, '08:00', true],
    [{}, '17:59', true],
    [{}, '18:00', false],
    [{ start: '22:00', end: '06:00' }, '23:00', false],
    [{ start: '8' }, '12:00', false],
    [{ start: '06:30' }, '06:30', true],
  ];
  for (const [hours, time, isInside] of cases)
    expect([hours, time, _inBusinessHours(hours, new Date(`2026-03-01T${time}`))]).toEqual([
      hours,
      time,
      isInside,
    ]);
});

test('the display is held awake once within the hours, and let go outside them and when switched off', async () => {
  const held = new Set<object>();
  let now = new Date('2026-03-01T12:00').getTime();
  const checks = new Set<() => void>();
  const power = {
    keepAwake(what: string) {
      const hold = { what };
      held.add(hold);
      return () => void held.delete(hold);
    },
  };
  const ask = powerChannels({ shell: fakeShell({ power }), now: () => now }, (_, check) => {
    checks.add(check);
    return () => void checks.delete(check);
  });
  const set = ask['power:business-hours'];
  const runChecks = () => checks.forEach((check) => check());

  await set({ enabled: true, start: '08:00', end: '18:00' });
  await set({ enabled: true, start: '08:00', end: '18:00' });
  runChecks();
  expect([[...held], checks.size]).toEqual([[{ what: 'display' }], 1]);
  now = new Date('2026-03-01T18:00').getTime();
  runChecks();
  expect(held.size).toBe(0);
  now = new Date('2026-03-02T09:00').getTime();
  runChecks();
  expect(held.size).toBe(1);
  expect(await set({ enabled: false })).toEqual({ ok: true });
  expect([held.size, checks.size]).toEqual([0, 0]);
  expect(await set(undefined)).toEqual({ ok: true });
});
