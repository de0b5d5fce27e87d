// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { CalendarEvent, InboxItem, Moment } from '../../shared/document';
import { provide } from '../core/hooks';
import type { Html } from '../core/markup';
import { state } from '../core/state';
import { view } from '../core/views';
import { renderHomeInboxCards } from './mail';
import { dayOf } from './view';

const now = new Date(2026, 5, 1, 7, 30);
const HOUR = 3_600_000;

view('newsletter', () => undefined);
provide({ openEmailModal: () => undefined });

beforeEach(() => {
  const calendar = { events: [], deleted: [] };
  Object.assign(state, { config: { newsletterCadence: 'off' }, events: [], people: [], inbox: [], calendar });
  state.family = [{ id: 'k1', name: 'Ava' }];
});

/** The texts of headings, rows and other paragraphs, in order. */
function read(markup: Html | null): string[] {
  document.body.innerHTML = String(markup ?? '');
  const parts = [...document.querySelectorAll('h2, li, p, .row')];
  return parts.map((part) => (part.textContent ?? '').replace(/\s+/g, ' ').trim());
}

const dose = (hours: number, name = 'Panadol', kidId = 'k1'): Moment => ({
  id: `d${hours}`,
  type: 'medicine',
  kidId,
  med: { name, dose: '5 mL' },
  ts: new Date(now.getTime() - hours * HOUR).toISOString(),
});

test('the day’s appointments follow the local day, whatever the day is in London', () => {
  expect(read(dayOf(now))).toEqual(['No appointments scheduled for today', 'Quiet day ahead!']);
  const at = (id: string, hour: number, date = 1): Moment => ({
    id,
    type: 'appointment',
    text: id,
    ts: new Date(2026, 5, date, hour).toISOString(),
  });
  state.events = [
    at('Early', 0),
    { ...at('Late', 23), time: '23:00', kidId: 'k1' },
    at('Gone', 23, 0),
    at('Next', 0, 2),
  ];
  const dentist: CalendarEvent = {
    id: 'c1',
    title: 'Dentist',
    date: '2026-06-01',
    time: '15:15',
    who: 'kid:k1',
  };
  const swim = { ...dentist, id: 'c3', title: 'Swim', time: '16:00', who: 'kid:removed' };
  state.calendar.events = [dentist, swim, { id: 'c2', title: 'Bins', date: '2026-06-02' }];
  expect(read(dayOf(now))).toEqual([
    '🗓️ Today',
    'Earlyfamily',
    'Dentist at 15:15Ava',
    'Swim at 16:00Somebody else',
    'Late at 23:00Ava',
  ]);
});

test('the last dose, when 6 to 24 hours ago, and a near newsletter stand under one heading', () => {
  state.events = [
    dose(8),
    dose(7),
    dose(9),
    // Given again since, or too long ago.
    dose(7, 'Nurofen'),
    dose(5, 'nurofen '),
    dose(6, 'Syrup'),
    dose(24, 'Drops'),
    dose(10, 'Panadol', 'adult:admin'),
  ];
  const lastNewsletterAt = now.getTime() - 27 * 24 * HOUR;
  state.config = { lastNewsletterAt };
  expect(read(dayOf(now))).toEqual([
    '⏰ Reminders',
    'Ava: Panadol — last today 12:30 am · nurofen today 2:30 am · Syrup today 1:30 am',
    'Admin: Panadol — last yesterday 9:30 pm',
    'Newsletter due in 3 days · 0 moments ready View',
  ]);
  state.events = [];
  for (const [days, said] of [
    [26, 'No appointments scheduled for today'],
    [29, 'Newsletter due in 1 day · 0 moments ready View'],
    [30, 'Newsletter due in 0 days · 0 moments ready View'],
    [31, 'No appointments scheduled for today'],
  ] as const) {
    state.config = { lastNewsletterAt: now.getTime() - days * 24 * HOUR };
    expect(read(dayOf(now))).toContain(said);
  }
});

test('mail that waits shows what was read in it and what can be done with it', () => {
  const mail = (subject: string, fields: Partial<InboxItem> = {}): InboxItem => ({
    id: subject,
    kind: 'email',
    from: 'school@mail.example',
    subject,
    read: true,
    ...fields,
  });
  const dates = [{ date: '2026-06-03', title: 'Excursion' }];
  state.inbox = [
    mail('filed', { filed: true }),
    mail('done', { status: 'actioned' }),
    mail('letter', { kind: 'letter' }),
    mail('old', { date: new Date(Date.now() - 31 * 24 * HOUR).toISOString() }),
    mail('b', { suggestion: { safeToDelete: true } }),
    mail('c', { suggestion: { tldr: 'Form', safeToDelete: true }, attachments: [{ id: 'x' }] }),
    mail('', { suggestion: { empty: true }, from: '' }),
    mail('e'),
    mail('f'),
    mail('g'),
    mail('newest', {
      date: new Date().toISOString(),
      read: false,
      proposals: dates,
      suggestion: { tldr: '<i>Hats</i>', safeToDelete: true },
    }),
  ];
  const cards = [
    ['📬 Needs you (7)', '✉️ school@mail.example ● 📅 1 date', '<i>Hats</i>', 'View 📥 File'],
    ['✉️ school@mail.example', 'b', 'View 🗑️ Delete'],
    ['✉️ school@mail.example', 'Form', 'View 📥 File'],
    ['✉️ Unknown', '(no text)', 'View'],
    ['✉️ school@mail.example', 'Kinhaven is reading this…', 'View'],
  ];
  expect(read(renderHomeInboxCards())).toEqual(cards.flat());

  // An earlier version called it safe.
  state.inbox = [mail('h', { text: 'Theo has 38.5', suggestion: { _v: 12, safeToDelete: true } })];
  expect(read(renderHomeInboxCards())).toContain('View 📥 File');
});
