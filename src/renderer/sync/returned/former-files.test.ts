// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import { newMoments, takeUpFormerFiles } from './former-files';

const former = { photo: '/edit.jpg', origPhoto: '/own.jpg', photoEdited: true, photoEditedAt: 5 };

test.each<[string, Partial<Moment>, Partial<Moment>]>([
  ['takes up its files', { photo: 1 as never, photoEditedAt: 5 }, former],
  [
    'keeps an edit that another device has made since',
    { photo: '/new.jpg', photoEditedAt: 9 },
    { photo: '/new.jpg' },
  ],
  ['stays without the picture that was taken out of it', { type: 'health-record', photoEditedAt: 5 }, {}],
])('a moment that comes back %s', async (_what, back, expected) => {
  fakeBridge({ 'media:former-files': ({ ids }) => ids.map((id) => [id, former]) });
  state.config = {};
  state.events = [{ id: 'here', photo: '/here.jpg' }];
  const coming = newMoments([{ id: 'here' }, { id: 'back' }, { kind: 'event-cap', id: 'op' }]);
  state.events.push({ id: 'back', ...back });
  await takeUpFormerFiles(coming);
  expect(state.events).toEqual([
    { id: 'here', photo: '/here.jpg' },
    { id: 'back', ...back, ...expected },
  ]);
});
