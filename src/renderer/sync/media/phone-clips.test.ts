// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import { _drainPendingVideos, watchPhoneClips } from './phone-clips';

const now = Date.parse('2026-06-01T12:00:00Z');
let arrived: Record<string, string | null>;
let asked: string[];
let saved: Moment[];
let purged: string[];

beforeEach(() => {
  vi.useFakeTimers({ now });
  localStorage.clear();
  [arrived, asked, saved, purged] = [{}, [], [], []];
  fakeBridge({
    'storage:set': (_, value) => ((saved = structuredClone(value as Moment[])), true),
    'media:purge-deleted': ({ paths }) => {
      purged.push(...paths);
      return { ok: true, removed: paths, kept: [] };
    },
    'videos:try-assemble': ({ mediaId, n, name }) => {
      asked.push(`${mediaId} ${n} ${name}`);
      const poster = arrived[mediaId];
      if (poster === undefined) return { ok: false, pending: true, have: 0, n };
      // A parent deletes it in the meantime.
      if (mediaId === 'gone') state.events = state.events.filter(({ id }) => id !== 'gone');
      return { ok: true, path: `/${mediaId}.mp4`, poster };
    },
  });
  Object.assign(state, { config: {}, view: 'settings', events: [] });
});
afterEach(() => void vi.useRealTimers());

function clip(id: string, fields: Partial<Moment> = {}): Moment {
  return { id, _videoRef: { mediaId: id, n: 3, name: 'a.mp4' }, _videoPending: true, ...fields };
}

test('a clip becomes its moment’s film once all its parts are here', async () => {
  arrived = { whole: null, still: '/still.jpg', gone: '/gone.jpg' };
  const waits = clip('waits');
  state.events = [
    clip('whole', { type: 'moment', photo: '/phone-whole-px.jpg' }),
    waits,
    clip('gone'),
    clip('still'),
    { id: 'other', video: '/other.mp4' },
  ];
  await Promise.all([_drainPendingVideos(), _drainPendingVideos()]);
  expect(asked).toEqual(['whole', 'waits', 'gone', 'still'].map((id) => `${id} 3 a.mp4`));
  expect(saved).toEqual([
    // The phone's still came before the film and is no photo of its own.
    { id: 'whole', type: 'moment', video: '/whole.mp4', poster: '/phone-whole-px.jpg' },
    waits,
    { id: 'still', type: 'video', video: '/still.mp4', poster: '/still.jpg' },
    { id: 'other', video: '/other.mp4' },
  ]);
  await vi.runAllTimersAsync();
  expect(purged).toEqual(['/gone.mp4', '/gone.jpg']);
});

test('the page looks every few seconds, as long as a clip is fresh', async () => {
  watchPhoneClips();
  const minute = 60_000;
  state.events = [clip('old', { addedAt: now - 20 * minute })];
  await vi.advanceTimersByTimeAsync(20_000);
  expect(asked).toEqual([]);
  state.events = [clip('new', { ts: new Date(now).toISOString() })];
  await vi.advanceTimersByTimeAsync(8_000);
  expect(asked).toHaveLength(1);
  await vi.advanceTimersByTimeAsync(20 * minute);
  expect(asked).toHaveLength(Math.floor((15 * minute) / 8_000) - 2);
});
