import { beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../shared/document';
import { state } from '../core/state';
import { changeRecord, takeRecord } from './health-records';

const START = Date.UTC(2026, 4, 20);

beforeEach(() => {
  vi.useFakeTimers({ now: START });
  state.config = {};
  return () => void vi.useRealTimers();
});

const written = { id: 'nuts', type: 'health-record', scope: 'shared', title: 'Nuts', severity: 'mild' };

/** A parent's copy, an hour after the last change. */
function change(record: Moment, fields: Partial<Moment>): Moment {
  vi.setSystemTime(Date.now() + 3_600_000);
  changeRecord(record, fields);
  return record;
}

function arrivesAt(held: Moment, record: Moment): Moment {
  state.events = [held];
  takeRecord(structuredClone(record) as object as Record<string, unknown>);
  return held;
}

test('two parents change a health record, and both end with the later change of each field', () => {
  const [hers, his] = [{ ...written }, { ...written }] as [Moment, Moment];
  change(hers, { severity: 'severe', title: 'Nuts' });
  change(his, { text: 'Carries a pen', severity: undefined, growth: { height: '98' } });
  change(hers, { title: 'Peanuts' });
  const sent = structuredClone(his);
  arrivesAt(his, hers);
  arrivesAt(hers, sent);
  for (const record of [hers, his])
    expect(record).toMatchObject({ title: 'Peanuts', text: 'Carries a pen', growth: { height: '98' } });
  expect([hers.severity, his.severity]).toEqual([undefined, undefined]);
  // Who sees it is each parent's own to say. An old copy takes nothing back, and its sender hears of all that is newer.
  delete hers._untold;
  expect(takeRecord({ ...written, scope: 'private' })).toBe(true);
  expect(hers).toMatchObject({ title: 'Peanuts', scope: 'shared', _untold: ['all'] });
  expect(takeRecord(structuredClone(hers) as object as Record<string, unknown>)).toBe(false);
});

test('a phone writes all of a record, and a picture that was too large to come along isn’t lost', () => {
  const held = change({ ...written, photo: '/rash.jpg' } as Moment, { title: 'Peanuts' });
  const [before, after] = [START, Date.now() + 1].map((at) => ({ ...written, _healthUpdatedAt: at }));
  expect(arrivesAt(held, before as Moment).title).toBe('Peanuts');
  expect(arrivesAt(held, { ...after, photo: null } as object as Moment)).toMatchObject({
    title: 'Nuts',
    photo: '/rash.jpg',
  });
});

test('the other parent’s edit of a photo leaves the untouched one here, and another photo takes its place', () => {
  const [hers, his] = ['/hers.jpg', '/his.jpg'].map((photo) => ({ ...written, photo }) as Moment);
  change(his!, { photo: '/archive/edited-nuts-1779235200000.jpg' });
  expect(arrivesAt(hers!, his!)).toMatchObject({ photo: his!.photo, origPhoto: '/hers.jpg' });
  change(his!, { photo: '/archive/edited-nuts-1779235300000.jpg' });
  expect(arrivesAt(hers!, his!).origPhoto).toBe('/hers.jpg');
  change(his!, { photo: '/other.jpg' });
  expect(arrivesAt(hers!, his!)).not.toHaveProperty('origPhoto');
});
