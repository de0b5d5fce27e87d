// What the calendar costs a family with 2,000 events on it, 200 of them weekly: a month as the views ask for it, and
// one more letter in the search box.

import { _calAddDaysStr } from '../../shared/days';
import { state } from '../core/state';
import { expandCalEvents } from './occurrences';

export default async function bench(): Promise<{ name: string; value: string }[]> {
  state.calendar.events = Array.from({ length: 2000 }, (_, i) => ({
    id: `cal-${i}`,
    title: `Event ${i}`,
    date: _calAddDaysStr('2024-01-01', i % 1000),
    time: i % 3 ? '09:30' : null,
    recurring: i % 10 ? null : 'weekly',
  }));
  const month = (): unknown => expandCalEvents(new Date(2026, 5, 1), new Date(2026, 6, 12, 23, 59, 59));
  const search = (): unknown =>
    expandCalEvents(new Date(2025, 5, 15), new Date(2027, 5, 15), ({ title }) => !!title?.includes('t 1'));
  return [
    { name: 'a month of 2,000 events', value: `${median(month).toFixed(1)} ms` },
    { name: 'a search through two years of them', value: `${median(search).toFixed(1)} ms` },
  ];
}

function median(run: () => unknown): number {
  const times = Array.from({ length: 25 }, () => {
    const start = performance.now();
    run();
    return performance.now() - start;
  });
  return times.toSorted((a, b) => a - b)[12] ?? 0;
}
