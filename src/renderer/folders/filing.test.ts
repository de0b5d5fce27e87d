import { beforeEach, expect, test } from 'vitest';
import type { Moment, QueuedOp } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { fileMomentToFolder } from './filing';

const card: Moment = {
  id: 'm1',
  addedAt: 1000,
  scope: 'shared',
  from: 'Nana',
  text: 'Happy birthday, my big girl!\nWith love from all of us',
  photo: '/here/card.jpg',
};

beforeEach(() => {
  fakeBridge({ 'storage:set': () => true });
  state.config = {};
  state.listOps = [];
  state.lettersCards = { folders: {}, items: {} };
});

const told = () => state.listOps.map((op) => op.kind === 'list-op' && [op.domain, op.op]);

test('a moment filed into the letters is one card there until it leaves', async () => {
  const moment = { ...card };
  await fileMomentToFolder(moment, 'letters', { received: false });
  await fileMomentToFolder(moment, 'letters', { received: false });
  expect(Object.values(state.lettersCards.items)).toEqual([
    expect.objectContaining({
      id: moment.lcItemId,
      kind: 'card',
      from: 'Nana',
      subject: 'Happy birthday, my big girl!',
      photo: '/here/card.jpg',
      scope: 'shared',
    }),
  ]);
  await fileMomentToFolder(moment, 'f_school', { received: false });
  expect([state.lettersCards.items, moment.lcItemId, moment.folderId]).toEqual([{}, undefined, 'f_school']);
  expect(told()).toEqual([
    ['letters', 'item'],
    ['letters', 'item'],
    ['letters', 'del'],
  ]);
});

test('a card of somebody’s private health is private, and one of a photo that only lay there isn’t', async () => {
  Object.assign(state, { family: [{ id: 'theo' }], config: { healthShare: { theo: 'private' } } });
  const theos = { ...card, kidId: 'theo', folderId: 'health' };
  await fileMomentToFolder({ ...theos, id: 'dose', type: 'medicine' }, 'letters', { received: false });
  await fileMomentToFolder({ ...theos, id: 'photo' }, 'letters', { received: false });
  const { items } = state.lettersCards;
  expect([items['lc-dose'], items['lc-photo']]).toMatchObject([{ scope: 'private' }, { scope: 'shared' }]);
});

test('the other computer makes the same card of it, with its own copy of the picture, and tells nobody', async () => {
  const moment = { ...card };
  await fileMomentToFolder(moment, 'letters', { received: false });
  const [op] = state.listOps;
  const edited = structuredClone(op) as QueuedOp & { item: { subject: string; updatedAt: number } };
  Object.assign(edited, { id: 'op-later' });
  Object.assign(edited.item, { subject: 'From Nana', updatedAt: edited.item.updatedAt + 1 });

  // There the card's op comes first, or, when a phone filed the moment, none at all.
  for (const ops of [[op], []]) {
    const there = { ...card, photo: '/there/card.jpg' };
    state.lettersCards = { folders: {}, items: {} };
    state.listOps = [];
    const context = { now: Date.now, uid: () => 'x', myRole: 'coparent' as const, mediaLockMs: 0 };
    for (const each of ops) applyOp(state, each!, context);
    await fileMomentToFolder(there, 'letters', { received: true });
    const only = { id: moment.lcItemId, subject: 'Happy birthday, my big girl!', photo: '/there/card.jpg' };
    expect(Object.values(state.lettersCards.items)).toEqual([expect.objectContaining(only)]);
    // A later edit holds, also where the filing arrived after it was made.
    applyOp(state, edited, context);
    expect(state.lettersCards.items[only.id!]?.subject).toBe('From Nana');
    expect(state.listOps).toEqual([]);
  }
});

test('a card that its parent has made private, or given another photo, is left to the parent', async () => {
  const moment = { ...card };
  await fileMomentToFolder(moment, 'letters', { received: false });
  const mine = state.lettersCards.items['lc-m1']!;
  Object.assign(mine, { photo: '/here/scan.jpg', photoChosen: { at: 5, by: 'admin' }, scope: 'private' });
  await fileMomentToFolder(moment, 'letters', { received: true });
  await fileMomentToFolder(moment, 'f_school', { received: true });
  expect(state.lettersCards.items).toMatchObject({ 'lc-m1': { photo: '/here/scan.jpg' } });
});

test('a card stays where it is here before its filing, and an older move still comes', async () => {
  const moment: Moment = { ...card, _at: { folderId: 5 } };
  state.lettersCards.items['lc-m1'] = { id: 'lc-m1', updatedAt: 9 };
  await fileMomentToFolder(moment, 'f_school', { received: true });
  expect(state.lettersCards.items).toHaveProperty('lc-m1');
  moment._at!['folderId'] = 10;
  await fileMomentToFolder(moment, 'f_school', { received: true });
  expect(state.lettersCards.items).toEqual({});
});

test('on a computer that keeps the archive, a photo that has yet to go out goes by its new folder', async () => {
  const { calls } = fakeBridge({
    'storage:set': () => true,
    'archive:moment-moved': () => ({ ok: true, queued: false }),
  });
  const moved = () =>
    calls.filter(({ channel }) => channel === 'archive:moment-moved').map(({ args }) => args);
  await fileMomentToFolder({ ...card }, 'f_hers', { received: false });
  expect(moved()).toEqual([]);
  state.config = { archiveMachine: true };
  await fileMomentToFolder({ ...card }, 'f_hers', { received: true });
  await fileMomentToFolder({ ...card }, 'letters', { received: false });
  await fileMomentToFolder({ ...card }, 'f_hers', { received: false });
  expect(moved()).toEqual([[{ id: 'm1', folderId: 'f_hers', folderOnly: false }]]);
});
