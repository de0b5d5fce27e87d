// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { isSecondPress } from './second-press';

test('a grave deed takes a second press, after a look at the warning and before it is forgotten', () => {
  vi.useFakeTimers();
  const button = document.createElement('button');
  button.textContent = 'Restore…';
  const press = () => isSecondPress(button, { label: 'Replace everything' });
  expect([press(), button.textContent]).toEqual([false, 'Replace everything']);
  // A double click.
  vi.advanceTimersByTime(200);
  expect(press()).toBe(false);
  // Now 600 ms after the first press, past the 500 in which a second is refused; the refused one
  // at 200 didn't start the count anew.
  vi.advanceTimersByTime(400);
  expect([press(), button.textContent]).toEqual([true, 'Restore…']);

  expect(press()).toBe(false);
  vi.advanceTimersByTime(8000);
  // The text is read before the press, which arms the button again and changes it.
  expect([button.textContent, press()]).toEqual(['Restore…', false]);
  vi.useRealTimers();
});
