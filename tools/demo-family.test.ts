import { expect, onTestFinished, test } from 'vitest';
import { KinhavenOps } from '../src/shared/ops-reducer';
import { createDemoFamily, inviteFrom, phoneOf, sendCopy } from './demo-family';
import { joinFamily } from './phone';
import { startRelay } from './relay/server';
import { sampleFamily } from './sample-family';

test('the second parent’s computer gets the whole family, but not what the first keeps to herself', async () => {
  const relay = await startRelay();
  onTestFinished(() => relay.close());
  const now = new Date();
  const family = await createDemoFamily(relay, now, 20);
  const phone = phoneOf(family, relay.certificate);
  const computer = await joinFamily(relay, await inviteFrom(phone, 'coparent', family));
  await sendCopy(phone, family);

  const { items } = await computer.pull();
  const state = { config: {} } as ReturnType<typeof sampleFamily>;
  for (const item of items) KinhavenOps.applyOp(state, item, { myRole: 'coparent' });
  const whole = sampleFamily(now, 20);
  const ids = (records: readonly { id: string }[]) => records.map(({ id }) => id).toSorted();
  const shared = <Item extends { scope?: string }>(records: readonly Item[]) =>
    records.filter(({ scope }) => scope !== 'private');
  expect(state.family).toEqual(whole.family);
  expect(ids(state.people)).toEqual(ids(whole.people));
  expect(ids(state.events)).toEqual(
    ids(shared(whole.events).filter(({ folderId }) => folderId !== 'f_later')),
  );
  expect(ids(state.calendar.events)).toEqual(ids(shared(whole.calendar.events)));
  expect(ids(state.lists.recipes.items)).toEqual(ids(whole.lists.recipes.items));
  expect(ids(Object.values(state.lettersCards.items))).toEqual(
    ids(shared(Object.values(whole.lettersCards.items))),
  );
  expect(state.config.folders?.map(({ name }) => name)).toEqual(['Beach house', 'First words', 'School']);
  expect(JSON.stringify(items)).not.toMatch(/blue mug|swimming teacher|present/);
  for (const { _photoRef, _videoRef } of state.events) {
    const media = _photoRef ?? _videoRef;
    if (media) expect((await computer.getMedia(media.mediaId)).bytes.length).toBeGreaterThan(1000);
  }
});
