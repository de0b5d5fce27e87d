// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { PushAnswer, Roster } from '../../../shared/bridge/relay-mailbox';
import type { Moment } from '../../../shared/document';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, ensureLists, ensureMemory, state } from '../../core/state';
import { _setFolderReach } from '../../folders/actions';
import { _bgWork } from '../../notices/background-work';
import { tellWhatBecameShared } from '../../sharing/once-shared';
import { cpResendFullCopy, maybeSeedCoParents, seedSometimes } from './seeding';

const now = Date.UTC(2026, 4, 20);
let sent: Record<string, any>[] | null;
let answer: PushAnswer;
let copies: number;
let told: string[];
let damaged: string[];
let isOnline: boolean;
const said = () => document.getElementById('toast')?.textContent;

const rosterOf = (roster: Roster['roster']) =>
  ({ ok: true, self: 'me', devices: {}, roster: { me: { joinedAt: 100 }, ...roster } }) as const;

beforeEach(() => {
  vi.useFakeTimers({ now });
  [sent, copies, told, damaged, isOnline] = [null, 0, [], [], true];
  answer = { ok: true, count: 12, blobs: 1 };
  document.body.innerHTML = '<i id="toast"></i><i id="syncStatus"></i>';
  fakeBridge({
    'storage:set': () => true,
    'storage:damaged': () => damaged,
    'photo:thumb': ({ path }) => ({ ok: true, dataUrl: `data:${path}` }),
    'relay:devices': () =>
      isOnline ? rosterOf({ other: { joinedAt: 50 } }) : { ok: false, error: 'No internet.' },
    'relay:push-full': ({ events }) => {
      sent = events as Record<string, any>[];
      copies++;
      return answer;
    },
    'relay:device-seeded': ({ deviceId }) => (told.push(deviceId), { ok: true }),
  });
  Object.assign(state, { config: {}, family: [], people: [], events: [], listOps: [] });
  Object.assign(state, { lists: null, lettersCards: null, memory: null });
  ensureLists();
  ensureLettersCards();
  ensureMemory();
  return () => void vi.useRealTimers();
});

test.each<[string, Roster['roster'], { [id: string]: number }, boolean]>([
  ['joined before this one', { other: { joinedAt: 50 } }, {}, false],
  ['joined later', { other: { joinedAt: 200 } }, {}, true],
  ['joined later and has its copy', { other: { joinedAt: 200 } }, { other: 300 }, false],
  ['was away since its last copy', { other: { joinedAt: 50, seedDue: { at: 400 } } }, { other: 300 }, true],
  ['was away before its last copy', { other: { joinedAt: 50, seedDue: { at: 200 } } }, { other: 300 }, false],
  ['is a phone', { 'phone-1': { joinedAt: 200 }, p2: { joinedAt: 200, kind: 'phone' } }, {}, false],
])('a device that %s', async (_, roster, coParentSeeded, isNeedy) => {
  state.config.coParentSeeded = { ...coParentSeeded };
  expect([await maybeSeedCoParents(false, rosterOf(roster)), !!sent]).toEqual([isNeedy, isNeedy]);
  expect(state.config.coParentSeeded).toEqual(isNeedy ? { other: now } : coParentSeeded);
  expect(told).toEqual(isNeedy && roster['other']?.seedDue ? ['other'] : []);
  expect(_bgWork.seeding).toBe(false);
});

const DAY = 86_400_000;

test.each<[string, { [id: string]: [role: string, joined: number, seen: number] }, boolean]>([
  ['begins anew', { lost: ['admin', 1, 4], hers: ['admin', 5, 7] }, true],
  ['came in just now', { lost: ['admin', 1, 4], hers: ['admin', 6.5, 7] }, false],
  ['has another one of hers beside it', { first: ['admin', 1, 6], hers: ['admin', 5, 7] }, false],
  ['isn’t hers', { lost: ['admin', 1, 4], his: ['coparent', 5, 7] }, false],
])('on the other parent’s computer: one that %s', async (_, others, isNeedy) => {
  const members = Object.entries({ me: ['coparent', 2, 7] as const, ...others });
  const answer = {
    ...rosterOf(Object.fromEntries(members.map(([id, [, joined]]) => [id, { joinedAt: joined * DAY }]))),
    devices: Object.fromEntries(members.map(([id, [role, , seen]]) => [id, { role, at: seen * DAY }])),
  };
  state.events = [{ id: 'of her old one', _role: 'admin' }];
  expect([await maybeSeedCoParents(false, answer), await maybeSeedCoParents(false, answer)]).toEqual([
    isNeedy,
    false,
  ]);
  if (isNeedy) expect(sent?.at(-1)).toMatchObject({ id: 'of her old one', _made: 'admin' });
});

test('one that came out of a backup says so, and gets its copy in the pass that hears of it', async () => {
  const devices = { me: { role: 'coparent', at: 7 * DAY }, hers: { role: 'admin', at: 7 * DAY } };
  const hers = { joinedAt: 6.9 * DAY, seedDue: { at: 6.9 * DAY } };
  state.events = [{ id: 'of her old one', _role: 'admin' }];
  await seedSometimes({ ...rosterOf({}), devices });
  expect(sent).toBe(null);
  const sending = seedSometimes({ ...rosterOf({ hers }), devices });
  // The next look is due, and it is still on its way.
  vi.setSystemTime(now + 3_600_000);
  await Promise.all([sending, seedSometimes({ ...rosterOf({ hers }), devices })]);
  expect(copies).toBe(1);
  expect([sent!.map(({ id }) => id), told]).toEqual([['of her old one'], expect.arrayContaining(['hers'])]);
});

test.each([
  ['speaks for the family', 1, true],
  ['is beside the one that does', 3, false],
])('her second computer fills one of hers that has lost records and %s', async (_, joinedAt, isFilled) => {
  const devices = { me: { role: 'admin', at: 7 * DAY }, hers: { role: 'admin', at: 7 * DAY } };
  // Each at a time of its own: of what is known already nothing is looked at again.
  const hers = { joinedAt: joinedAt * DAY, seedDue: { at: 5 * DAY + joinedAt } };
  const me = { joinedAt: 2 * DAY };
  state.lists.notes.items = [{ id: 'n1' }];
  state.config._heardUntil = { hers: 7 * DAY };
  await seedSometimes({ ...rosterOf({ hers, me }), devices });
  expect([!!sent, told]).toEqual(isFilled ? [true, ['hers']] : [false, []]);
});

test('a copy that didn’t get through is sent again; one of damaged records isn’t sent at all', async () => {
  answer = { ok: false, error: 'the line broke' };
  const button = document.createElement('button');
  await cpResendFullCopy(button);
  expect([state.config.coParentSeeded, said(), button.disabled, button.textContent]).toEqual([
    undefined,
    "Full family copy didn't finish (the line broke) — retrying on the next sync",
    false,
    'Send full copy',
  ]);
  isOnline = false;
  await cpResendFullCopy(button);
  expect(said()).toBe('The full copy wasn’t sent: No internet.');
  [sent, damaged, isOnline] = [null, ['people'], true];
  expect([await maybeSeedCoParents(true), sent]).toEqual([false, null]);
});

test('the copy holds what is shared, small things first, and no film', async () => {
  const at = (scope?: string) => ({ updatedAt: 1, ...(scope && { scope }) });
  Object.assign(state, {
    config: {
      parentNames: { admin: 'Hannah' },
      folders: [{ id: 'f1', name: 'School' }, { id: 'mine' }],
      folderVisibility: { mine: { visibility: 'custom' } },
      // Both were shared until then.
      _at: { 'who sees mine': 3, 'shut n2': 5, 'reach f1': 4 },
      deletedPeople: { gone: 1, lawyer: 1 },
      _formerNames: { gone: 'Nana Rose', lawyer: 'Kern & Kern' },
      // Somebody wrote on it before that was heard of. It can come back.
      _gone: { 'tl-old': 8 },
      _goneAs: { 'tl-old': 'todo delContainer' },
    },
    family: [{ id: 'ava', name: 'Ava', notes: '', photo: '/ava.jpg' }],
    people: [
      { id: 'ben', name: 'Ben', relationship: 'partner' },
      { id: 'gone' },
      { id: 'gran', email: 'gran@mail.example', updatedAt: 9, _at: { rest: 4, canReceive: 9 } },
    ],
    events: [
      { id: 'film', video: '/a.mp4', poster: '/still.jpg', tags: ['gone'] },
      { id: 'secret', folderId: 'mine', tags: ['lawyer'] },
    ],
    calendar: { events: [{ id: 'e1', title: 'Swim' }], deleted: [{ id: 'e2', at: 5 }] },
  });
  state.lists.todo = {
    lists: [{ id: 'ours' }, { id: 'hers', scope: 'private' }],
    items: [
      { id: 't1', listId: 'ours' },
      { id: 't2', listId: 'hers' },
      { id: 't3', listId: 'tl-old', updatedAt: 9 },
    ],
  };
  state.lists.notes.items = [{ id: 'n1' }, { id: 'n2', scope: 'private' }];
  state.lists.wishlist = { lists: [{ id: 'wl' }], items: [{ id: 'w1', listId: 'wl' }] };
  state.lettersCards = {
    folders: { open: { id: 'open' }, shut: { id: 'shut', ...at('private') } as never },
    items: { l1: { id: 'l1', photo: '/card.jpg' }, l2: { id: 'l2', folderId: 'shut' } },
  };
  state.memory.senderRules = { 'a@b.c': { folderId: 'f1' } as never };
  Object.assign(state.config, { holidayRegion: 'AU-QLD', holidayRegionAt: 7 });
  await maybeSeedCoParents(true);
  expect(sent?.map(({ id }) => id).join(' ')).toBe(
    [
      'seed-vis-mine seed-reach-f1 seed-del-gone seed-del-lawyer seed-del-tl-old seed-del-n2',
      'seed-fam-ava seed-ppl-ben seed-ppl-gran seed-nl-gran seed-names seed-region seed-fld-f1',
      'seed-c-todo-ours seed-i-todo-t1 seed-i-todo-t3 seed-i-notes-n1 seed-c-wishlist-wl seed-i-wishlist-w1',
      'seed-lcf-open seed-lci-l1 seed-mem-a@b.c e1 e2 film',
    ].join(' '),
  );
  expect(sent?.at(-1)).toEqual({ id: 'film', photo: '/still.jpg', tags: ['gone'] });
  const by = (id: string) => sent?.find((op) => op['id'] === id);
  // Her notes were cleared. Of her birthday nothing is known here, and phones keep the one that they have.
  expect([by('seed-fam-ava')?.['child'], by('seed-lci-l1')?.['item'].photo]).toEqual([
    { id: 'ava', name: 'Ava', notes: '', photoData: 'data:/ava.jpg' },
    'data:/card.jpg',
  ]);
  // A phone has just turned the newsletter off, and knows nothing of the rest.
  expect([by('seed-ppl-gran')?.['person'].updatedAt, by('seed-nl-gran')?.['ts']]).toEqual([4, 9]);
  // She is still on photos.
  expect(by('seed-del-gone')?.['person']).toMatchObject({ _deleted: true, name: 'Nana Rose' });
  expect(JSON.stringify(by('seed-del-lawyer'))).not.toContain('Kern');
  expect(by('seed-names')).toMatchObject({ kind: 'names-op', admin: 'Hannah', coparent: 'Ben' });
});

test('who got a copy while something was hidden gets it once it is shown, and hears where it was filed', async () => {
  const rash: Moment = { id: 'rash', type: 'health-record', scope: 'private', _at: { folderId: 5 } };
  state.config.folders = [{ id: 'f1', name: 'School' }];
  state.events = [{ id: 'm1', folderId: 'f1' }, rash];
  _setFolderReach('f1', 'local');
  await maybeSeedCoParents(true);
  expect(sent?.filter(({ id }) => ['m1', 'rash'].includes(id))).toEqual([]);
  expect(tellWhatBecameShared()).toEqual([]);
  _setFolderReach('f1', 'cloud');
  rash.scope = 'shared';
  state.listOps = [];
  expect(tellWhatBecameShared()).toMatchObject([{ id: 'm1' }, { id: 'rash' }]);
  expect(state.listOps).toMatchObject([{ kind: 'event-folder', eventId: 'rash' }]);
});
