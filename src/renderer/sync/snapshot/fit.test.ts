import { beforeEach, expect, test, vi } from 'vitest';
import { state } from '../../core/state';
import { _snapBytes, _snapFit, SNAP_PLAIN_CAP } from './fit';

const warn = vi.spyOn(console, 'warn').mockReturnValue();
beforeEach(() => {
  state.config = {};
  warn.mockClear();
});

/** Three issues of a million characters, newest first, and two pictures of each other kind, filled up with words. */
function document(size: number) {
  const million = 'x'.repeat(1_000_000);
  const newsletters: { html?: string }[] = [{ html: million }, { html: million }, { html: million }];
  const made = {
    newsletters,
    newsletter: newsletters[0]!,
    lists: { letters: { items: [{ photo: '' }, { photo: million }, { photo: million }] } },
    health: [{ thumb: million }, { thumb: million }],
    words: '',
  };
  made.words = 'x'.repeat(size - _snapBytes(made));
  return made;
}

const left = ({ newsletters, lists, health }: ReturnType<typeof document>) => [
  newsletters.filter(({ html }) => html).length,
  lists.letters.items.filter(({ photo }) => photo).length,
  health.filter(({ thumb }) => thumb).length,
];

test('a snapshot within the limit stays whole', () => {
  expect(SNAP_PLAIN_CAP).toBe(19_375_860);
  const snapshot = document(SNAP_PLAIN_CAP);
  expect([left(_snapFit(snapshot)), state.config]).toEqual([[3, 2, 2], {}]);
});

test('what is missed least goes first, and only as much as it takes', () => {
  const cases: [over: number, left: number[], counts: object][] = [
    [1, [2, 2, 2], { 'newsletter html': 1 }],
    [2_000_001, [0, 2, 2], { 'newsletter html': 3 }],
    [3_000_001, [0, 1, 2], { 'newsletter html': 3, 'letter photo': 1 }],
    [9_000_000, [0, 0, 0], { 'newsletter html': 3, 'letter photo': 2, 'health thumb': 2 }],
  ];
  for (const [over, rest, counts] of cases) {
    const snapshot = document(SNAP_PLAIN_CAP + over);
    expect(_snapFit(snapshot)).toBe(snapshot);
    expect([left(snapshot), snapshot.newsletter === snapshot.newsletters[0]]).toEqual([rest, true]);
    const bytes = SNAP_PLAIN_CAP + over - 1e6 * (7 - rest.reduce((sum, count) => sum + count, 0));
    expect(state.config._snapShed).toEqual({ at: expect.any(Number) as number, counts, bytes });
    expect(warn).toHaveBeenLastCalledWith(
      `[snapshot] over budget — shed ${JSON.stringify(counts)} → ${Math.round(bytes / 1024)}KB`,
    );
  }
});
