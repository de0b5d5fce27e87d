// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { answerQuestions } from '../core/fake-answers';
import { state } from '../core/state';
import { _calDupConfirmDesk, _calMatchDesk } from './match';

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

test('before a date is added again, the parent sees the one that is there', async () => {
  const asked = vi.fn<(question: string) => boolean>(() => true);
  answerQuestions(asked);
  const event = { id: 'e', date: '2026-08-21', time: '08:00', title: 'Book Week parade' };
  expect(await _calDupConfirmDesk({ event, confidence: 'same' })).toBe(true);
  expect(asked.mock.lastCall).toEqual([
    `Already on your calendar:

    Fri, 21 Aug 2026 08:00 — Book Week parade

Your co-parent may have added it from the same email.

OK = add it again anyway · Cancel = it's the same, don't add`,
  ]);

  asked.mockReturnValue(false);
  const { time: _time, ...allDay } = event;
  expect(await _calDupConfirmDesk({ event: allDay, confidence: 'similar' })).toBe(false);
  expect(asked.mock.lastCall?.[0]).toMatch(
    /^This might already be on your calendar:\n\n {4}Fri, 21 Aug 2026 — Book/,
  );
});
