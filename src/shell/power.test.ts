import { expect, onTestFinished, test, vi } from 'vitest';
import { createPower } from './power';

test.each(['linux', 'darwin', 'win32'] as const)('on %s each hold stands by itself', (platform) => {
  const held: string[] = [];
  const power = createPower({
    platform,
    isOnBattery: () => Promise.reject(new Error('There is no window.')),
    hold: (program, args) => {
      const name = [program, ...args].join(' ');
      held.push(name);
      return () => void held.splice(held.indexOf(name), 1);
    },
    sessionBus: () => Promise.reject(new Error('There is no bus.')),
  });
  const [computer] = ['computer', 'display'].map((what) => power.keepAwake(what as 'computer'));
  expect(held.length).toBe(2);
  computer!();
  expect(held).toEqual([expect.stringMatching(/-di|2147483651|idle/)]);
});

test('a clock that jumped tells that the computer slept', async () => {
  vi.useFakeTimers({ now: 0 });
  onTestFinished(() => void vi.useRealTimers());
  const heard: string[] = [];
  const power = createPower({
    platform: 'linux',
    isOnBattery: () => Promise.resolve(true),
    systemBus: () => Promise.reject(new Error('There is no bus.')),
  });
  power.onChange((change) => heard.push(change));
  await vi.advanceTimersByTimeAsync(120_000);
  expect(heard).toEqual([]);
  vi.setSystemTime(Date.now() + 3_600_000);
  await vi.advanceTimersByTimeAsync(20_000);
  power.tell('mains');
  expect(heard).toEqual(['wake', 'mains']);
});
