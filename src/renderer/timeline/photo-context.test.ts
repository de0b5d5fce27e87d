// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { pcSave, pcSkip, pickPcKid, startPhotoContext } from './photo-context';

beforeEach(() => {
  document.body.innerHTML = '<i id="toast"></i>';
  const photos = ['/used.jpg', '/taken.jpg', '/stray.jpg'].map((path) => ({
    path,
    ts: Date.UTC(2014, 1, 2),
  }));
  fakeBridge({ 'storage:set': () => true, 'archive:list': () => ({ ok: true, photos }) });
  Object.assign(state, {
    config: {},
    view: 'settings',
    listOps: [],
    family: [
      { id: 'ava', name: 'Ava' },
      { id: 'theo', name: 'Theo' },
    ],
    events: [
      { id: 'wordless', photo: '/used.jpg', text: ' ', kidId: 'theo', scope: 'shared' },
      { id: 'on the relay', photo: 1 },
      { id: 'told', photo: '/edited.jpg', origPhoto: '/taken.jpg', text: 'Words' },
      { id: 'letter', type: 'document', photo: '/letter.pdf' },
      { id: 'next', photo: 'data:image/png;base64,AA' },
    ],
  });
});

const shown = (): string => document.getElementById('pcPosition')?.textContent ?? 'closed';

async function write(text: string): Promise<void> {
  (document.getElementById('pcText') as HTMLTextAreaElement).value = text;
  await pcSave();
}

test('moments get their caption in place, and a photo that is no moment becomes one', async () => {
  await startPhotoContext();
  expect(shown()).toBe('1 of 3');
  pickPcKid('ava');
  await write('First slide');
  expect(state.events[0]).toMatchObject({ text: 'First slide', kidId: 'ava', updatedAt: expect.any(Number) });
  expect(state.listOps).toMatchObject([
    { kind: 'event-folder', eventId: 'wordless', folderId: null, meta: { kidId: 'ava' } },
    { kind: 'event-cap', eventId: 'wordless', text: 'First slide' },
  ]);
  await write('   ');
  expect([shown(), state.events[4]]).toEqual(['3 of 3', { id: 'next', photo: 'data:image/png;base64,AA' }]);
  await write('Found in the archive');
  expect(state.events.slice(5)).toEqual([
    expect.objectContaining({
      photo: '/stray.jpg',
      text: 'Found in the archive',
      type: 'moment',
      kidId: 'ava',
      ts: '2014-02-02T00:00:00.000Z',
    }),
  ]);
  expect(state.events[5]!.addedAt).toBeGreaterThan(Date.UTC(2026, 0));
  expect([shown(), document.getElementById('toast')?.textContent]).toEqual([
    'closed',
    'All caught up — lovely work 💛',
  ]);

  await startPhotoContext();
  expect(shown()).toBe('1 of 1');
  pcSkip();
  state.events = state.events.filter(({ id }) => id !== 'next');
  await startPhotoContext();
  expect(document.querySelector('h2')?.textContent).toBe('Capture the moment');
});

test('what another device has told or deleted since the walk began is passed over', async () => {
  const [first, , , , next] = state.events;
  await startPhotoContext();
  state.events = state.events.filter((moment) => moment !== first);
  await write('Nobody’s words');
  expect([shown(), document.getElementById('toast')?.textContent]).toEqual([
    '1 of 3',
    'This moment was deleted while you were writing about it',
  ]);
  next!.text = 'From the other parent';
  pcSkip();
  expect([shown(), next!.text]).toEqual(['3 of 3', 'From the other parent']);
});
