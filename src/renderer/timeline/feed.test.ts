import { beforeEach, expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { state } from '../core/state';
import { listed, newestFirst, readyThisMonth } from './feed';
import { importantTodos } from './focus';

beforeEach(() => {
  state.config = { folders: [{ id: 'f1' }] };
});

const ids = (moments: readonly { id: string }[]): string => moments.map(({ id }) => id).join(' ');

test('the timeline leaves out what lives elsewhere', () => {
  const events: Moment[] = [
    { id: 'moment', kidId: 'ava' },
    { id: 'family' },
    { id: 'dose', type: 'medicine' },
    { id: '-record', type: 'health-record' },
    { id: '-drawing', type: 'drawing', photo: '/a.jpg' },
    { id: '-drawing-on-its-way', type: 'drawing', photo: 1 },
    { id: 'drawing-in-words', type: 'drawing', text: 'A dragon' },
    { id: 'sent-drawing', type: 'drawing', dest: 'timeline', kidId: 'ava' },
    { id: 'also-in-folder', folderId: 'f1' },
    { id: '-only-in-folder', folderId: 'f1', folderOnly: true },
    { id: 'folder-is-gone', folderId: 'f2', folderOnly: true },
  ];
  expect(ids(listed(events, { count: 99 }))).toBe(ids(events.filter(({ id }) => !id.startsWith('-'))));
  expect(ids(listed(events, { count: 99, kidId: 'ava' }))).toBe('moment sent-drawing');
  expect(ids(listed(events, { from: 4, count: 2, back: true }))).toBe('family dose');
});

test('what came in last leads, also when moments come late, go, or come many at once', () => {
  const at = (id: string, addedAt?: number, ts?: string): Moment => ({
    id,
    ...(addedAt && { addedAt }),
    ...(ts && { ts }),
  });
  const events = [at('b', 20), at('old', 0, '1970-01-01T00:00:00.005Z'), at('a', 10), at('b2', 20)];
  expect(ids(newestFirst(events))).toBe('b b2 a old');
  events.push(at('c', 30, '1999-01-01T00:00:00Z'), at('late', 15), at('b3', 20));
  expect(ids(newestFirst(events))).toBe('c b b2 b3 late a old');
  events.splice(0, 1);
  expect(ids(newestFirst(events))).toBe('c b2 b3 late a old');
  for (let i = 0; i < 60; i++) events.push(at(`n${i}`, 100 + i));
  expect(ids(newestFirst(events).slice(0, 2))).toBe('n59 n58');
});

test('a newsletter’s month is the family’s own', () => {
  const now = new Date(2026, 5, 15);
  const ready = (date: Date, more: Partial<Moment> = {}): Moment => ({
    id: 'm',
    ts: date.toISOString(),
    photo: 1,
    text: 'Words',
    ...more,
  });
  const events = [
    ready(new Date(2026, 5, 1, 0, 0)),
    ready(new Date(2026, 5, 30, 23, 59)),
    ready(now, { text: '  ' }),
    ready(new Date(2026, 4, 31, 23, 59)),
    ready(new Date(2026, 6, 1)),
    ready(new Date(2025, 5, 15)),
  ];
  expect(readyThisMonth(events, now)).toBe(2);
});

test('at most six important to-dos: what presses first, the rest as it stands in the lists', () => {
  const todo = (id: string, due?: string, more = {}) => ({ id, color: 'red', ...(due && { due }), ...more });
  const items = [
    todo('tomorrow', '2026-06-02'),
    todo('someday'),
    todo('done', '2026-06-01', { done: true }),
    todo('yellow', '2026-06-01', { color: 'yellow' }),
    todo('today', '2026-06-01T09:00'),
    todo('overdue', '2026-05-01'),
    ...['5', '6', '7'].map((id) => todo(id)),
  ];
  expect(ids(importantTodos(items, '2026-06-01'))).toBe('today overdue tomorrow someday 5 6');
});
