import { expect, test } from 'vitest';
import { readTuning } from './tuning';

const MIB = 1024 * 1024;

test('what is derived from the cap follows it', () => {
  expect(readTuning({})).toMatchObject({
    SNAP_BUFFER_MAX: 1_500_000_000,
    SR_BUF_MARGIN: 64 * MIB,
    SR_OV_HOLD_MAX: 64 * MIB,
    SR_OV_DISK_MAX: 32 * MIB,
    SR_KA_BUDGET: 32 * MIB,
    SR_COOL_MS: [120_000, 300_000, 600_000],
  });
  expect(readTuning({ KINHAVEN_SNAP_BUFFER_MAX: ' 4e8 ' })).toMatchObject({
    SR_BUF_MARGIN: 50_000_000,
    SR_OV_HOLD_MAX: 50_000_000,
    SR_OV_DISK_MAX: 25_000_000,
    SR_KA_BUDGET: 25_000_000,
  });
});

test.each([
  ['BUFFER_MAX', '0', 'SNAP_BUFFER_MAX', 1_500_000_000],
  ['BUFFER_MAX', '', 'SNAP_BUFFER_MAX', 1_500_000_000],
  ['BUFFER_MAX', 'much', 'SNAP_BUFFER_MAX', 1_500_000_000],
  ['BUFFER_MAX', '5.9', 'SNAP_BUFFER_MAX', 5],
  ['FULL_HEADROOM', '', 'SR_FULL_HEADROOM', 0],
  ['FULL_HEADROOM', '-1', 'SR_FULL_HEADROOM', 3 * 1024 * MIB],
  ['STALL_MS', '0.5', 'SR_STALL_MS', 0.5],
  ['COOL_MS', '', 'SR_COOL_MS', [120_000, 300_000, 600_000]],
  ['COOL_MS', 'soon', 'SR_COOL_MS', [120_000, 300_000, 600_000]],
  ['COOL_MS', '0', 'SR_COOL_MS', [0]],
  ['COOL_MS', '60000,-1,120000', 'SR_COOL_MS', [60_000, 120_000]],
  ['UP_CONC', '20', 'SNAP_UP_CONC', 8],
  ['UP_CONC', '2.5', 'SNAP_UP_CONC', 3],
] as const)('%s set to "%s"', (name, written, value, expected) => {
  expect(readTuning({ [`KINHAVEN_SNAP_${name}`]: written })[value]).toEqual(expected);
});

test('a switch is off only when it says 0, and may change while the app runs', () => {
  const env: Record<string, string> = {};
  const { SR_TAIL_ON } = readTuning(env);
  const answers = ['1', '', 'false', '0'].map((written) => {
    env.KINHAVEN_SNAP_TAIL = written;
    return SR_TAIL_ON();
  });
  expect(answers).toEqual([true, true, true, false]);
});
