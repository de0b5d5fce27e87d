// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { RecordPiece } from '../../../shared/bridge/storage';
import { fakeBridge } from '../fake-bridge';
import { hasShrunk, savesSettled, shrinks, watchSaves } from './saving';
import { saveEvents, savePeople, state } from '../state';

/** What reached the disk, in order: the key, how many members, and the last of them. */
let kept: [key: string, members: number, last: string | undefined][];
let coming: string;
let diskTakes: (piece: RecordPiece) => boolean;

watchSaves();

const keep = (key: string, list: { id: string }[]): boolean =>
  !!kept.push([key, list.length, list.at(-1)?.id]);
const add = (id: string): void => void state.events.push({ id, text: 'Words – and “more” of them' });

beforeEach(() => {
  [kept, coming, diskTakes] = [[], '', () => true];
  fakeBridge({
    'storage:set': (key, value) => keep(key, value as { id: string }[]),
    'storage:set-piece'(key, piece) {
      if (!diskTakes(piece)) return false;
      coming = (piece.at ? coming : '') + new TextDecoder().decode(piece.text);
      return !piece.isLast || keep(key, JSON.parse(coming) as { id: string }[]);
    },
  });
  state.events = Array.from({ length: 6000 }, (_, i) => ({ id: `m${i}`, text: 'x'.repeat(90) }));
  state.people = [{ id: 'nana', name: 'Nana' }];
});

test('a long list goes in pieces, and the saves asked for meanwhile follow as one', async () => {
  add('a');
  const first = saveEvents();
  // Still taken along.
  add('b');
  const second = saveEvents();
  diskTakes = ({ at }) => {
    if (at === 1) {
      add('c');
      void saveEvents();
      add('d');
      void saveEvents();
      void savePeople();
    }
    return true;
  };
  expect(await Promise.all([first, second])).toEqual([true, true]);
  diskTakes = () => true;
  await savesSettled();
  expect(kept).toEqual([
    ['people', 1, 'nana'],
    ['events', 6002, 'b'],
    ['events', 6004, 'd'],
  ]);
});

test('a few members go in pieces too when they are large', async () => {
  let pieces = 0;
  diskTakes = () => !!++pieces;
  state.people = [1, 2, 3].map((id) => ({ id: `p${id}`, photo: 'x'.repeat(200_000) }));
  expect([await savePeople(), pieces, kept]).toEqual([true, 2, [['people', 3, 'p3']]]);
});

test('a refused piece is a failed save, and the next one begins anew', async () => {
  diskTakes = ({ at }) => at < 2;
  const saved = saveEvents();
  await new Promise((resolve) => setTimeout(resolve, 1));
  const next = saveEvents();
  expect([await saved, kept]).toEqual([false, []]);
  diskTakes = () => true;
  expect([await next, kept.length]).toEqual([true, 1]);
});

test('a page that is about to go hands over at once what is still on its way', async () => {
  add('last');
  const saved = saveEvents();
  diskTakes = () => false;
  const leaving = new Event('beforeunload', { cancelable: true });
  dispatchEvent(leaving);
  expect([leaving.defaultPrevented, kept]).toEqual([true, [['events', 6001, 'last']]]);
  // It may stay for as long as the host takes.
  add('later');
  const more = saveEvents();
  expect(kept[1]).toEqual(['events', 6002, 'later']);
  expect([await saved, await more]).toEqual([true, true]);
  const later = new Event('beforeunload', { cancelable: true });
  dispatchEvent(later);
  expect(later.defaultPrevented).toBe(false);
});

test('what changes while a record gets shorter is saved once, after that or when the page is about to go', async () => {
  shrinks('people');
  const first = savePeople();
  await new Promise((resolve) => setTimeout(resolve, 100));
  state.people.push({ id: 'opa', name: 'Opa' });
  const second = savePeople();
  expect(kept).toEqual([]);
  hasShrunk('people');
  expect([await first, await second, kept]).toEqual([true, true, [['people', 2, 'opa']]]);

  shrinks('people');
  const last = savePeople();
  dispatchEvent(new Event('beforeunload', { cancelable: true }));
  expect([kept.length, await last, kept.length]).toEqual([2, true, 2]);
});
