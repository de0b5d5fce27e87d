// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { state } from '../core/state';
import { _calMatchDesk } from './match';

test('a date of an e-mail is found on the calendar, and a damaged calendar stops nobody from adding it', () => {
  const parade = { id: 'e', date: '2026-08-21', title: 'Book Week parade', time: '08:00' };
  const proposal = { date: '2026-08-21', title: 'Book week parade', time: null };
  state.calendar.events = [parade];
  expect(_calMatchDesk(proposal)).toEqual({ event: parade, confidence: 'same' });

  const warn = vi.spyOn(console, 'warn').mockReturnValue();
  state.calendar.events = {} as never;
  expect(_calMatchDesk(proposal)).toBeNull();
  expect(warn).toHaveBeenCalledOnce();
});
