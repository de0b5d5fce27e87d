import { expect, test } from 'vitest';
import type { CalendarEvent, InboxItem, Proposal } from '../../shared/document';
import { markOf } from '../core/text-mark';
import { state } from '../core/state';
import { isEntryDeleted, newEntryId, onCalendar } from './entries';
import { readDates } from './proposals';

test('an invitation goes by its subject, and its event is known by the title that phones and earlier versions gave it', () => {
  const item: InboxItem = {
    id: 'm',
    relayId: 'r',
    kind: 'email',
    subject: 'You’re invited!',
    text: 'When: Saturday 16th January 2027, 2-4.30pm\nWhere: 12 Ridge Road',
  };
  readDates(item);
  const [party] = item.proposals!;
  expect(item.proposals).toMatchObject([{ date: '2027-01-16', time: '14:00', title: 'You’re invited!' }]);
  const id = `cal-fe-r-${markOf('2027-01-16 14:00 when:, 2').replace(':', '-')}`;
  const isThere = (event: CalendarEvent) => {
    Object.assign(state, { calendar: { events: [event], deleted: [] }, family: [] });
    return onCalendar(item, party!)?.confidence;
  };
  expect(newEntryId(item, party!)).toEqual({ id });
  expect(isThere({ id, date: '2027-01-17', title: 'Zoe’s party' })).toBe('same');
  expect(isThere({ id: 'phone', date: '2027-01-16', time: '14:00', title: 'When:, 2' })).toBe('same');
  expect(isThere({ id: 'phone', date: '2027-01-16', time: '09:00', title: 'When' })).toBe(undefined);
});

test('a date whose hours an earlier version misread stays what the family made of it', () => {
  const item: InboxItem = {
    id: 'm',
    relayId: 'r',
    kind: 'email',
    subject: 'Lily’s party',
    text: 'Saturday, January 23 2027\nNoon to 2 pm\n\nDinner with Nana on Sunday 24 January 2027 from noon to 3 pm',
    proposals: [
      { date: '2027-01-23', time: '14:00', title: 'Lily’s party' },
      { date: '2027-01-24', time: '15:00', title: 'Dinner with Nana', dismissed: true },
    ],
    suggestion: { _v: 13, dates: [{ date: '2027-01-23', time: '14:00', title: 'Lily’s party' }] },
  };
  readDates(item);
  const [party, dinner] = item.proposals!;
  expect([party, dinner]).toMatchObject([{ time: '12:00' }, { time: '12:00', dismissed: true }]);
  // Later readings know it too, and don't take what an earlier version read for a parent's words.
  expect(item.suggestion).toEqual({ _v: 13 });
  readDates(item);
  // The other parent added it before either computer had the update.
  const id = `cal-fe-r-${markOf('2027-01-23 14:00 lily’s party').replace(':', '-')}`;
  const event: CalendarEvent = { id, date: '2027-01-23', time: '14:00', title: 'Lily’s party' };
  Object.assign(state, { calendar: { events: [event], deleted: [] }, family: [] });
  expect(onCalendar(item, item.proposals![0]!)).toEqual({ event, confidence: 'similar' });
  event.time = '12:30';
  expect(onCalendar(item, item.proposals![0]!)).toEqual({ event, confidence: 'same' });
  Object.assign(state, { calendar: { events: [], deleted: [event] } });
  expect(isEntryDeleted(item, item.proposals![0]!)).toBe(true);
  // What it makes now is known by what is read now, as on a computer that never read it otherwise.
  Object.assign(state, { calendar: { events: [], deleted: [] } });
  expect(newEntryId(item, item.proposals![0]!)).not.toEqual({ id });
});

test('the days of a term that stand on the calendar as a series aren’t offered again', () => {
  const item: InboxItem = {
    id: 'm',
    relayId: 'r',
    kind: 'email',
    date: '2027-01-01T10:00:00Z',
    subject: 'Term dates',
    text: 'Lessons: Mondays, 4 pm to 4:45 pm. First lesson 11 January, last lesson 1 February. No lesson on 25 January.',
  };
  readDates(item);
  const series = { date: '2027-01-11', time: '16:00', recurring: 'weekdays', byWeekday: [1], recEvery: 1 };
  const event: CalendarEvent = { ...series, id: 'cal-fe-r-1', title: 'First lesson' };
  const held = (events: CalendarEvent[]) => {
    const damaged = { date: '2027-01-11' };
    Object.assign(state, { calendar: { events: [damaged, ...events], deleted: [] }, family: [] });
    return item.proposals!.map((date) => `${date.date} ${onCalendar(item, date)?.confidence}`);
  };
  expect(held([event])).toEqual(['2027-01-11 same', '2027-01-18 same', '2027-02-01 same']);
  expect(held([{ ...event, id: 'cal-fe-other-1' }])).toContain('2027-01-18 undefined');
});

test('a series that an earlier version let begin a week before is the same one, and a concert at its hour is another event', () => {
  const item: InboxItem = {
    id: 'm',
    relayId: 'r',
    kind: 'email',
    date: '2027-01-01T10:00:00Z',
    subject: 'Choir',
    text: 'From next week choir is every Thursday at 4 pm.\n\nConcert: Thursday 25 March, 4 pm',
  };
  readDates(item);
  const [choir, concert] = item.proposals!;
  expect([choir, concert]).toMatchObject([
    { date: '2027-01-07', recurring: 'weekdays' },
    { date: '2027-03-25', time: '16:00' },
  ]);
  const { title, time, recurring, byWeekday, recEvery } = choir!;
  const event = { title, time, recurring, byWeekday, recEvery: recEvery ?? 1 };
  const isThere = (more: CalendarEvent, date: Proposal) => {
    Object.assign(state, { calendar: { events: [{ ...event, ...more }], deleted: [] }, family: [] });
    return onCalendar(item, date)?.confidence;
  };
  expect(isThere({ id: 'cal-fe-r-1', date: '2026-12-31', title: 'Training' }, choir!)).toBe('same');
  expect(isThere({ ...newEntryId(item, choir!), date: '2027-01-07' } as CalendarEvent, concert!)).toBe(
    undefined,
  );
  // The lessons were set aside before an attachment named it.
  item.proposals = [{ ...choir!, dismissed: true }];
  readDates(item);
  expect(item.proposals.map(({ dismissed }) => !!dismissed)).toEqual([true, false]);
});

test('what was over when the e-mail came is no date of it', () => {
  const date = new Date(2026, 0, 30, 22, 14).toISOString();
  const text =
    'Order 33 picked up 30/01/2026 22:13\nFilm on 30/01/2026 at 23:00\nCamp: 30 January - 1 February, 9am - 3pm\nWe held the drill at 7.55 this morning.\nBBQ at ours on Friday from 3.';
  const item: InboxItem = { id: 'm', kind: 'email', subject: 'Receipt', date, text };
  readDates(item);
  expect(item.proposals).toMatchObject([{ time: '23:00' }, { dateEnd: '2026-02-01', time: '09:00' }]);
});
