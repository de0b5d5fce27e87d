// What the family's health records say: what is due, how a child grows, when a medicine was last given.

import { _ymdLocal, numberOfDay } from '../../shared/days';
import type { Moment } from '../../shared/document';
import { healthFacts, sizeIn } from '../../shared/health-facts';
import { toDate, writeDate } from '../core/dates';
import { state } from '../core/state';
import { wordsOf } from '../moments/moment';

export interface Due {
  record: Moment;
  when: string;
  isOverdue: boolean;
}

export interface Metric {
  label: string;
  unit: string;
  colour: string;
  /** Times and values, oldest first. */
  points: [time: number, value: number][];
}

/** What was due longer ago than this is history. */
const OVERDUE_DAYS = 400;
const DUE_SHOWN = 10;

/** Offered when a dose is logged, and known before anybody took them. */
export const COMMON_MEDICINES = ['Panadol', 'Nurofen', 'Antibiotics', 'Antihistamine'];

const METRICS = [
  { key: 'weight', label: 'Weight', unit: 'kg', colour: 'var(--gold)' },
  { key: 'height', label: 'Height', unit: 'cm', colour: 'var(--other)' },
  { key: 'head', label: 'Head circ.', unit: 'cm', colour: 'var(--good)' },
] as const;

/** All that belongs to health, newest first; of one person when given. */
export function _healthEvents(personId = ''): Moment[] {
  return newestFirst(
    state.events.filter(({ type, folderId, kidId }) => {
      const isHealth =
        folderId === 'health' || type === 'health-record' || type === 'medicine' || type === 'health-note';
      return isHealth && (!personId || kidId === personId);
    }),
  );
}

export function isRecord({ type }: Moment): boolean {
  return type === 'health-record';
}

export function medEvents(): Moment[] {
  return state.events.filter(({ type }) => type === 'medicine');
}

/** The next things to think of, soonest first, and what was missed; of many those about today, or old ones would hide the next. */
export function dueRecords(items: readonly Moment[], now = new Date()): Due[] {
  const today = numberOfDay(_ymdLocal(now));
  const records = items.filter(isRecord);
  const visits = new Map<string, number[]>();
  for (const record of records) {
    const key = visitKey(record);
    visits.set(key, [...(visits.get(key) ?? []), timeOf(record.ts)]);
  }
  // Whoever went again about that day has kept the date that the visit before it named, once it is past: before, the child may have
  // been there with a cough. A record of a day bears its noon.
  const isKept = (record: Moment): boolean => {
    const [named, due] = [timeOf(record.ts), timeOf(record.nextDue)];
    const times = visits.get(visitKey(record)) ?? [];
    const hasCome = (at: number): boolean => numberOfDay(_ymdLocal(new Date(at))) <= today;
    return times.some((at) => at > named && Math.abs(due - at) < at - named && hasCome(at));
  };
  return records
    .filter(({ nextDue }) => !Number.isNaN(timeOf(nextDue)))
    .map((record) => ({ record, days: numberOfDay(_ymdLocal(toDate(record.nextDue!))) - today }))
    .filter(({ record, days }) => days >= 0 || (days >= -OVERDUE_DAYS && !isKept(record)))
    .toSorted((a, b) => Math.abs(a.days) - Math.abs(b.days))
    .slice(0, DUE_SHOWN)
    .toSorted((a, b) => a.days - b.days)
    .map(({ record, days }) => ({ record, when: whenText(record, days), isOverdue: days < 0 }));
}

/** Alike for one person's visits for the same thing. One without a name stands alone. */
function visitKey({ id, kidId, hkind, title, vaccine }: Moment): string {
  return [kidId, hkind, (vaccine || title || id).trim().toLowerCase()].join('|');
}

/** The curves of one person; null when nothing was ever measured. */
export function growthOf(items: readonly Moment[]): Metric[] | null {
  const measured = items
    .filter((record) => isRecord(record) && record.hkind === 'growth' && record.growth)
    .map(({ ts, growth }) => ({ at: timeOf(ts), growth }))
    .filter(({ at }) => !Number.isNaN(at))
    .toSorted((a, b) => a.at - b.at);
  if (!measured.length) return null;
  return METRICS.map(({ key, ...metric }) => ({
    ...metric,
    points: measured
      .map(({ at, growth }): [number, number] => [
        at,
        Number(sizeIn(metric.unit, growth?.[key]) || Number.NaN),
      ])
      .filter(([, value]) => !Number.isNaN(value)),
  })).filter(({ points }) => points.length);
}

/**
 * The medicine and how much of it was given. A parent corrects a dose on the timeline, in its words, and whoever gives the
 * next one goes by what stands here.
 */
export function doseGiven(moment: Moment): Moment['med'] {
  const { med, editedTs, _at } = moment;
  const said = wordsOf(moment).replace(/\s+given\.?$/i, '');
  if (!med || !said || !(editedTs || _at?.['text'])) return med;
  const isNamed = (name: string): boolean =>
    !!name && said.toLowerCase().startsWith(name.toLowerCase()) && !/^\p{L}/u.test(said.slice(name.length));
  const [logged = '', ...others] = [moment, ...medEvents()].map((dose) =>
    String(dose.med?.name ?? '').trim(),
  );
  const name = [logged, ...others, ...COMMON_MEDICINES].find(isNamed);
  // Words that begin with no medicine are a remark. As one they would have an older dose count as the last.
  return name ? { name, dose: said.slice(name.length).trim() } : { name: logged, dose: said };
}

/** The last dose of each medicine that each person takes, newest first: when may the next one be given? */
export function latestDoses(personId = ''): Moment[] {
  const latest = new Map<string, Moment>();
  for (const dose of newestFirst(medEvents())) {
    const med = doseGiven(dose);
    if (!med || (personId && dose.kidId !== personId)) continue;
    const key = `${dose.kidId}::${String(med.name).trim().toLowerCase()}`;
    if (!latest.has(key)) latest.set(key, { ...dose, med });
  }
  return [...latest.values()];
}

/** The facts of a record in one line. */
export function _healthExtraSummary(record: Moment): string {
  return healthFacts(record, dateText);
}

function dateText(time: string): string {
  return writeDate(time, { day: 'numeric', month: 'short', year: 'numeric' });
}

function whenText({ nextDue }: Moment, days: number): string {
  const date = dateText(nextDue!);
  if (days < 0) return `overdue · ${date}`;
  if (days < 2) return days ? 'tomorrow' : 'today';
  return `in ${days} days · ${date}`;
}

function newestFirst(moments: readonly Moment[]): Moment[] {
  return moments
    .map((moment) => ({ moment, at: timeOf(moment.ts) || 0 }))
    .toSorted((a, b) => b.at - a.at)
    .map(({ moment }) => moment);
}

function timeOf(time: string | undefined): number {
  return time ? toDate(time).getTime() : Number.NaN;
}
