/*
 * Times how long occurrencesInRange takes to find the days of 2026 for 2,000 repeating events,
 * once for series begun in 2025 and once for series begun in 2015. Both lists are built alike but
 * for the first year, so a gap between the two medians shows what the age of a series costs.
 */
import { _calAddDaysStr } from './days';
import { occurrencesInRange } from './recur';
import type { Recurrence } from './document/calendar';

const repeats: Recurrence[] = [
  { recurring: 'daily' },
  { recurring: 'weekly' },
  { recurring: 'every-other-week' },
  { recurring: 'monthly' },
  { recurring: 'yearly' },
  { recurring: 'weekdays', byWeekday: [1, 3, 5], recEvery: 2 },
  { recurring: 'monthly-weekday' },
  { recurring: 'monthly-weekday-last' },
];

/** A family's year: 2,000 events, begun in the year before it or ten years earlier. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const young = events('2025-01-01');
  const old = events('2015-01-01');
  // These two runs go unrecorded, so that the timed ones meet code that has already run.
  year(young);
  year(old);
  const [youngTime, oldTime] = [young, old].map((list) =>
    median(Array.from({ length: 15 }, () => year(list))),
  );
  return [
    { name: 'a year of 2,000 events begun last year', value: `${youngTime?.toFixed(1)} ms` },
    { name: 'a year of 2,000 events begun eleven years ago', value: `${oldTime?.toFixed(1)} ms` },
  ];
}

function events(from: string): Recurrence[] {
  // Eight cadences against 365 first days: no pairing comes twice before index 2,920.
  return Array.from({ length: 2000 }, (_, index) => ({
    ...repeats[index % repeats.length],
    date: _calAddDaysStr(from, index % 365),
  }));
}

function year(list: Recurrence[]): number {
  const start = performance.now();
  for (const event of list) occurrencesInRange(event, '2026-01-01', '2026-12-31');
  return performance.now() - start;
}

function median(times: number[]): number {
  return times.toSorted((a, b) => a - b)[Math.floor(times.length / 2)] ?? 0;
}
