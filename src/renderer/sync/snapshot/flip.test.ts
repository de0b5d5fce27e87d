// @vitest-environment happy-dom
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createFamily, pairPhone, type Phone } from '../../../../tools/phone';
import { startRelay, type LocalRelay } from '../../../../tools/relay/server';
import { rosterChannels } from '../../../host/relay/pull-roster';
import { snapshotChannels } from '../../../host/relay/snapshot';
import { testClient } from '../../../host/relay/test-computer';
import type { CalendarEvent, Lists, Moment } from '../../../shared/document';
import { wholeChild } from '../../../shared/ops-reducer/shared-records';
import { answerQuestions } from '../../core/fake-answers';
import { fakeBridge } from '../../core/fake-bridge';
import { provide } from '../../core/hooks';
import { ensureLettersCards, ensureLists, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { _snapDirty, setSnapDirty } from '../../sharing/ask-for-pass';
import { beAuthor } from '../../sharing/fake-author';
import { noArrivals } from '../arrivals';
import { foldOp } from '../fold';
import { runFlip, runFlipUndo } from './flip';
import { _flipViolations } from './flip-payload';

let relay: LocalRelay;
let phone: Phone;
let asked: string[];
let refusing: string;
let damaged: string[];
let calendar: CalendarEvent[];
const passes = vi.fn<(loud: boolean) => Promise<void>>(async () => undefined);

provide({ syncNow: passes });
beforeAll(async () => {
  relay = await startRelay();
});
beforeEach(async () => {
  document.body.innerHTML = '<div id="toast"></div>';
  asked = [];
  refusing = 'no question';
  damaged = [];
  answerQuestions((text: string) => {
    asked.push(text);
    return !text.includes(refusing);
  });
  phone = await createFamily(relay);
  const client = testClient(relay);
  await client.ask['relay:pair-accept']({ code: phone.pairingCode() });
  calendar = [{ id: 'swim', title: 'Swim', kidId: 'ava' }];
  fakeBridge({
    'storage:set': () => true,
    'storage:damaged': () => damaged,
    'photo:thumb': () => ({ ok: false, error: 'none' }),
    'calendar:get': () => ({ events: calendar, deleted: [{ id: 'gone', at: 5 }] }),
    ...rosterChannels(client.binding),
    ...snapshotChannels({ ...client, platform: 'linux' }),
  });
  Object.assign(_sync.relay, { paired: true, coParent: false, archiveOnly: false });
  Object.assign(state, { events: [], people: [], newsletters: [], lists: null, lettersCards: null });
  state.family = [{ id: 'ava', name: 'Ava', photo: '/ava.jpg' }];
  state.config = { referralCode: 'A', parentNames: { admin: 'Hannah' }, admin: { name: 'Hannah Old' } };
  ensureLists();
  ensureLettersCards();
  await beAuthor();
});
afterAll(() => relay.close());

const toast = () => document.getElementById('toast')?.textContent;

const stateOf = async () => {
  const { at, ...document } = (await phone.readState()) ?? {};
  return { at: typeof at, ...document };
};

test('the phones get the whole family, and no file of this computer', async () => {
  state.events = [
    {
      id: 'm1',
      caption: 'Beach',
      kidId: 'ava',
      photo: '/home/a.jpg',
      origPhoto: '/home/o.jpg',
      poster: '/home/p.jpg',
      thumb: 'data:image/jpeg,x',
    } as Moment,
    {
      id: 'm2',
      text: 'Film',
      video: 'C:\\film.mp4',
      photo: '/home/a.jpg',
      origPhoto: '/home/o.jpg',
      photoEdited: true,
    },
    {
      id: 'h1',
      type: 'health-record',
      scope: 'private',
      attachment: { path: '/home/x.pdf', name: 'x.pdf', mime: '' },
    },
    { id: 'kept here', text: 'SECRET', folderId: 'f2' },
  ];
  state.config.folders = [{ id: 'f1', name: 'School' }];
  state.config.folderReach = { f2: 'local' };
  state.config.deletedPeople = { pete: 3 };
  state.lists.notes.items = [{ id: 'n1', scope: 'private', photo: '/home/n.jpg' }];
  state.lettersCards = {
    folders: { lf: { id: 'lf', scope: 'private' } },
    items: { l1: { id: 'l1', photo: '/home/l.jpg' }, l2: { id: 'l2', photo: '' } },
  };
  state.newsletters = [{ id: 'i1', html: 'data:image/png,x' }];
  state.people = [{ id: 'ben', name: 'Ben', relationship: 'partner' }, { name: 'nobody' } as never];

  const button = document.createElement('button');
  await runFlip(button);
  expect(asked).toEqual([
    `Hand the family to the phones?\n\nYour phone becomes the family’s copy — photos and changes go phone-to-phone in seconds, with no computer in the middle. This computer becomes the family archive: it keeps bringing every photo home, but stops running the account.\n\nPhones on this account:\n· ${phone.deviceId} — kinhaven-v320 ✓\n\nAfter your phone takes over, this cannot be undone from this computer.`,
    'Done — the handover is published. ✓\n\nNow open Kinhaven on BOTH phones (yours first). Each phone picks the change up within seconds of opening; yours becomes the family’s copy and says so in Settings.\n\nThis computer is the family archive from here on.',
  ]);
  expect([button.disabled, button.textContent]).toEqual([false, 'Hand the family to the phones…']);
  const flip = (await phone.readSnapshot())?.['flip'];
  const parentNames = { admin: 'Hannah', coparent: 'Ben' };
  const empty = { lists: [], items: [] };
  const { photoData: _, ...child } = wholeChild({ id: '' });
  expect(await stateOf()).toEqual({
    v: 2,
    flip,
    at: 'number',
    fs: {
      events: [
        { id: 'm1', kidId: 'ava', kidName: 'Ava', text: 'Beach', photo: 1 },
        { id: 'm2', text: 'Film', video: 1, photo: 1, origPhoto: 1, photoEdited: true },
        { id: 'h1', type: 'health-record', scope: 'private', text: '', hasDoc: true, docName: 'x.pdf' },
      ],
      calendar: {
        events: [{ id: 'swim', title: 'Swim', kidId: 'ava', kidName: 'Ava' }],
        deleted: { gone: 5 },
      },
      family: [{ ...child, id: 'ava', name: 'Ava', photo: '' }],
      lists: {},
      people: [{ id: 'ben', name: 'Ben', relationship: 'partner' }],
      newsletters: [{ id: 'i1', title: 'Family newsletter', month: '', year: '', sentAt: 0, sent: true }],
      lettersCards: {
        folders: { lf: { id: 'lf', scope: 'private' } },
        items: { l1: { id: 'l1', photo: 1 }, l2: { id: 'l2', photo: '' } },
      },
      memory: { senderRules: {} },
      config: {
        parentNames,
        familyName: '',
        emailTriage: {},
        healthShare: {},
        folders: [{ id: 'f1', name: 'School', icon: '📁', created_ts: null }],
        folderVisibility: {},
        deletedFolders: {},
        deletedPeople: { pete: 3 },
        mediaRequests: {},
        _pendingFolderFiles: {},
      },
    },
    lists: {
      todo: empty,
      shopping: { cats: [], items: [] },
      notes: { items: [{ id: 'n1', scope: 'private', photo: '' }] },
      recipes: empty,
      wishlist: empty,
    },
    parentNames,
    kids: [{ id: 'ava', name: 'Ava', dob: '' }],
    setupComplete: true,
  });
  // What is stored here stays as it was.
  expect([state.lettersCards.items['l1']?.photo, state.events[0]?.photo]).toEqual([
    '/home/l.jpg',
    '/home/a.jpg',
  ]);

  expect([state.config.archiveMachine, _sync.relay.archiveOnly]).toEqual([true, true]);
  await runFlip();
  expect(toast()).toBe('Only the family’s own computer can do this');
  setSnapDirty(false);
  await runFlipUndo(button);
  expect([state.config.archiveMachine, _sync.relay.archiveOnly]).toEqual([false, false]);
  expect([_snapDirty, passes.mock.lastCall]).toEqual([true, [false]]);
  expect([toast(), button.textContent]).toEqual([
    'Handover undone — this computer runs the family again ✓',
    'Undo the handover',
  ]);
  expect(await stateOf()).toEqual({ v: 2, at: 'number', flipCancelled: true });
  await runFlipUndo();
  expect(asked.at(-1)).toBe('Nothing to undo on this machine');
});

test('a word that a phone corrects after the handover costs a recipe no photo here', async () => {
  const photo = 'data:full';
  state.lists.recipes = { lists: [{ id: 'rl' }], items: [{ id: 'r1', listId: 'rl', photo }] } as never;
  await runFlip();
  const { lists } = (await phone.readState()) as { lists: Lists };
  const item = { ...lists.recipes.items[0]!, text: 'Corrected', updatedAt: Date.now() };
  expect(item.photo).toBe('');
  await foldOp({ kind: 'list-op', domain: 'recipes', op: 'item', item, _role: 'admin' }, noArrivals('admin'));
  expect(state.lists.recipes.items).toMatchObject([{ text: 'Corrected', photo }]);
});

test('nothing is handed over with a file, a picture or a path in it', async () => {
  const plain: { [field: string]: unknown }[] = [];
  const items = (photo: unknown) => ({ items: { l1: { photo } } });
  const path = 'an absolute path in events/calendar/letters';
  const picture = 'embedded image bytes in events/calendar/letters';
  const cases: [
    events: typeof plain,
    calendar: object,
    letters: ReturnType<typeof items>,
    findings: string[],
  ][] = [
    [[{ id: 'm', photo: 1, text: 'at /home/us, 3:/4' }], {}, items('1'), []],
    [
      [{ id: 'm', video: 'b', photo: 'a', origPhoto: 'c' }],
      {},
      items(''),
      ['photo', 'video', 'origPhoto'].map((field) => `event m carries a ${field} string`),
    ],
    [plain, {}, items('a.jpg'), ['letter item l1 carries photo bytes/path']],
    [plain, { notes: 'see data:image/png' }, items(1), [picture]],
    [[{ tile: 'C:\\Users\\us\\a.jpg' }], {}, items(1), [path]],
    [plain, { notes: 'D:/photos/a.jpg' }, items(1), [path]],
    ...['Users', 'home', 'var', 'private'].map((root): (typeof cases)[number] => [
      [{ deep: [{ file: `/${root}/us/a.jpg` }] }],
      {},
      items(1),
      [path],
    ]),
    [plain, { size: 1n }, items(1), ['document does not serialise: Do not know how to serialize a BigInt']],
  ];
  for (const [events, calendar, lettersCards, findings] of cases)
    expect(_flipViolations({ events, calendar, lettersCards })).toEqual(findings);
});

test('a handover that a parent, a phone or the family’s records stand against changes nothing', async () => {
  const untouched = async () => [
    await phone.readState(),
    state.config.archiveMachine,
    _sync.relay.archiveOnly,
  ];
  const nothing = [null, undefined, false];
  const old = await pairPhone(phone.pairingCode(), relay.certificate);
  await old.call('GET', '/v1/devices', undefined, { 'x-app-version': 'kinhaven-v317' });
  refusing = 'Continue anyway?';
  await runFlip();
  expect(asked).toEqual([
    '⚠️ A phone on this account is missing or not on the flip-ready build (v318+). The flip will WAIT silently until the phones update.\n\nContinue anyway?',
  ]);
  refusing = 'Hand the family';
  await runFlip();
  expect(asked.at(-1)).toContain(`\n· ${old.deviceId} — kinhaven-v317 ⚠️ needs v318+\n`);
  expect(await untouched()).toEqual(nothing);

  refusing = 'no question';
  calendar.push({ id: 'x', notes: '/home/us/plan.pdf' });
  await runFlip();
  expect(asked.at(-1)).toBe(
    'The handover document failed its own audit: an absolute path in events/calendar/letters',
  );
  calendar.pop();
  damaged = ['events'];
  await runFlip();
  expect(asked.at(-1)).toBe(
    'The flip didn’t complete — nothing changed.\n\nSome of your family’s records are missing on this computer.',
  );
  damaged = [];
  setSnapDirty(false);
  relay.next('PUT /v1/state', { status: 403, body: '{"error":"full"}' });
  await runFlip();
  expect(_snapDirty).toBe(true);
  expect(asked.at(-1)).toBe('The flip didn’t complete — nothing changed.\n\nfull');
  expect(await untouched()).toEqual(nothing);
  _sync.relay.paired = false;
  await runFlip();
  expect(toast()).toBe('Connect this computer to the relay first');
});
