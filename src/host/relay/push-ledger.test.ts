import { expect, test } from 'vitest';
import { _pushKey } from '../../shared/push-key';
import { _trimPushLedger, PUSH_LEDGER_CAP } from './push-ledger';

test('each item travels once, and a calendar entry once a revision', () => {
  const items = [
    { id: 'm1', updatedAt: 5 },
    { id: 'c1', kind: 'calendar', updatedAt: 5 },
    { id: 'c1', kind: 'calendar', _deleted: true },
    { text: 'no id' },
  ];
  expect(items.map(_pushKey)).toEqual(['m1', 'c1@5', 'c1@0', null]);
});

test('forgets the oldest of what is no longer offered, and never what is', () => {
  const offered = (count: number) => Array.from({ length: count }, (_, i) => `live${i}`);
  const ledger = (live: number, dead: number) => [
    ...Array.from({ length: dead }, (_, i) => `dead${i}`),
    ...offered(live),
  ];
  const table = [
    [PUSH_LEDGER_CAP + 5000, 500, 0],
    [PUSH_LEDGER_CAP - 1000, 3000, 1000],
    [10, 20, 20],
  ] as const;
  for (const [live, dead, kept] of table)
    expect(_trimPushLedger(ledger(live, dead), offered(live))).toEqual(ledger(live, dead).slice(dead - kept));
});
