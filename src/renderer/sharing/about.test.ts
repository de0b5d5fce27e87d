import { expect, test } from 'vitest';
import { state } from '../core/state';
import { pickMoments } from './about';

test('moments are picked as they are once a long timeline has been gone through', async () => {
  state.events = Array.from({ length: 1500 }, (_, i) => ({ id: `${i}`, text: i % 300 ? '' : 'wanted' }));
  setTimeout(() => {
    state.events.splice(300, 1);
    state.events.push({ id: 'new', text: 'wanted' }, { id: 'other' });
    state.events[0]!.text = 'hidden';
  });
  const picked = await pickMoments(({ text }) => text === 'wanted');
  expect(picked.map(({ id }) => id)).toEqual(['0', '600', '900', '1200', 'new']);
  // The records themselves, to be judged as they are now.
  expect(picked[0]!.text).toBe('hidden');
});
