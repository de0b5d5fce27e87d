import { expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { state } from '../core/state';
import { missingMedia } from './missing-media';

test('a card says what isn’t on this computer, and why', () => {
  state.config = {};
  const addedAt = Date.now();
  const cases: [Omit<Moment, 'id'>, says: string][] = [
    [{ photo: '/a.jpg' }, ''],
    [{ text: 'Words' }, ''],
    [{ type: 'video', video: '/a.mp4' }, ''],
    [{ photo: 1, addedAt }, 'photo on its way'],
    [{ _photoRef: { mediaId: 'm' }, addedAt }, 'photo on its way'],
    [{ photo: 1, ts: '2026-01-01' }, 'not on this computer yet'],
    [{ type: 'video', poster: '/still.jpg' }, 'the film is on the computer that added it'],
    [{ type: 'video', _videoRef: { mediaId: 'm', n: 1 }, addedAt }, 'arriving from the phone'],
  ];
  for (const [fields, says] of cases) {
    const text = missingMedia({ id: 'm', ...fields })?.markup ?? '';
    expect([fields, text ? text.includes(says) : says === '']).toEqual([fields, true]);
  }
});
