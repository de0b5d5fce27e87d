// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { pickFirst } from '../../../shared/first-moments';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../fake-bridge';
import { firstMoments, momentsRead, setFirstMoments } from './long-timeline';
import { saveEvents, state } from '../state';

const stored = Array.from({ length: 3000 }, (_, i) =>
  i % 700 === 5
    ? null
    : { id: `m${i}`, addedAt: i % 1000, text: i % 3 ? `“Words” ${i}` : 7, photo: '/a.jpg' },
);
const whole = stored.flatMap((moment) => (moment ? [{ ...moment, text: String(moment.text) }] : []));

function begin(list: unknown[] = stored): void {
  const { look, picked } = pickFirst(new Date());
  look(stored);
  const first = JSON.parse(JSON.stringify(picked())) as ReturnType<typeof picked>;
  setFirstMoments(first, new TextEncoder().encode(JSON.stringify(list, null, 2)));
}

test('who asks early gets all moments', async () => {
  begin();
  const shown = firstMoments()!.newest;
  expect(shown.slice(0, 4).map(({ id }) => id)).toEqual(['m999', 'm1999', 'm2999', 'm998']);
  expect(state.events).toEqual(whole);

  begin();
  await momentsRead();
  expect([firstMoments(), state.events]).toEqual([null, whole]);
});

test('a part of the moments is never taken for all of them, nor saved', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const { calls } = fakeBridge();
  begin(stored.slice(0, 2000));
  for (let i = 0; i < 2; i++) expect(() => state.events).toThrow('can’t be read to their end');
  await expect(Promise.resolve().then(saveEvents)).rejects.toThrow('can’t be read');
  expect(calls).toEqual([]);
  state.events = [] as Moment[];
});
