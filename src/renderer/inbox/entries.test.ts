import { expect, test } from 'vitest';
import type { CalendarEvent, InboxItem } from '../../shared/document';
import { markOf } from '../core/text-mark';
import { state } from '../core/state';
import { newEntryId, onCalendar } from './entries';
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
