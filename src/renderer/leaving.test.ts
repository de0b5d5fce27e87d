// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { areas, type Kinhaven } from '../shared/bridge/index';
import type { Moment, Newsletter } from '../shared/document';
import type { Leaving, Reader } from '../shared/leaving';
import { $ } from './core/basics';
import { answerQuestions } from './core/fake-answers';
import { fakeBridge } from './core/fake-bridge';
import { ensureLettersCards, ensureLists, ensureMemory, state } from './core/state';
import { _sync } from './core/sync-state';
import { _setFolderReach, createCustomFolder, deleteFolder, setFolderVisibility } from './folders/actions';
import { deleteEventConfirm } from './moments/delete';
import { sendArchivedNewsletter } from './newsletter/archived';
import { birthdayMemory } from './newsletter/birthday-card';
import { takeDraft, type DraftItem } from './newsletter/draft';
import { exportNewsletter } from './newsletter/export';
import { renderNewsletterHTML } from './newsletter/page';
import { doPublish, openPublish, pubSetWhen } from './newsletter/publish';
import { saveShareImage } from './newsletter/share';
import { setSnapDirty } from './sharing/ask-for-pass';
import { byHand } from './sharing/door';
import { beAuthor } from './sharing/fake-author';
import { syncNow } from './sync/cycle';
import { publishRequestedThumbs } from './sync/media/pictures';
import { publishRecentMedia } from './sync/media/recent';
import { maybeSeedCoParents } from './sync/returned/seeding';
import { runFlip } from './sync/snapshot/flip';
import { snapshotStep } from './sync/snapshot/push';

type Args<Method> = Method extends (...args: infer Given) => unknown ? Given[number] : never;
/** What can hold no record of the family. */
type Plain =
  | (string | number | boolean | null | undefined | readonly string[])
  | ((...args: never[]) => unknown);
type Held<Given> = Exclude<Given, Plain> | Extract<Given, Leaving<unknown>>;
/** The calls of an area that could take a record of the family. */
type Taking<A extends keyof typeof areas> = {
  [M in keyof Kinhaven[A]]: [Held<Args<Kinhaven[A][M]>>] extends [never] ? never : M;
}[keyof Kinhaven[A]];
/** Those that take something out, and in the areas that reach others all that could. */
type WaysOf<A extends keyof typeof areas> = {
  [M in Taking<A>]: [Extract<Args<Kinhaven[A][M]>, Leaving<unknown>>] extends [never]
    ? A extends 'relay' | 'sync' | 'newsletter' | 'email'
      ? M
      : never
    : M;
}[Taking<A>];
/** An area or a call that is missing below doesn't compile. Of an area without any way out it says what becomes of a record. */
type Ways = {
  [A in keyof typeof areas as [Taking<A>] extends [never] ? never : A]: [WaysOf<A>] extends [never]
    ? string
    : { [M in WaysOf<A> & string]: Way };
};
/** Who gets it, and what a parent or a pass does that sends it; or why no moment can be in it. */
type Way = [Reader, ...(() => unknown)[]] | string;

/** What stands in the words, the picture and the file name of each moment. */
const MARKS = {
  here: 'MarkComputerOnly',
  lost: 'MarkInDeletedFolder',
  gone: 'MarkDeleted',
  record: 'MarkPrivateRecord',
  health: 'MarkSharedHealth',
  fine: 'MarkFine',
};
const GOES: Record<Reader, (keyof typeof MARKS)[]> = {
  'own devices': ['record', 'health', 'fine'],
  'both parents': ['health', 'fine'],
  relatives: ['fine'],
  anyone: ['fine'],
};
const ids = Object.keys(MARKS) as (keyof typeof MARKS)[];
const draft = (): DraftItem[] =>
  ids.map((id) => {
    const img = `data:image/jpeg;base64,${MARKS[id]}`;
    return { id, kid: 'Ava', when: new Date(), text: MARKS[id], img, imgs: [img], files: [] };
  });
const issue: Newsletter = { id: 'nl-1', title: 'May', items: draft().map((item) => ({ ...item, when: '' })) };
const publish = async (when: string) => {
  openPublish();
  pubSetWhen(when);
  // What it offers by itself is too soon in the last minute of an hour.
  $<HTMLInputElement>('pubAt')!.value = '2099-06-21T09:00';
  await doPublish();
};

const HERE = 'stays on this computer';
const WAYS: Ways = {
  api: { call: 'nothing of this page' },
  archive: HERE,
  asr: HERE,
  backup: HERE,
  calendar: HERE,
  clipboard: HERE,
  fs: HERE,
  importCloud: HERE,
  importData: HERE,
  mailPages: HERE,
  pdf: HERE,
  power: HERE,
  photos: HERE,
  secrets: HERE,
  snapRun: HERE,
  storage: HERE,
  system: { openUrl: 'an address, written by hand' },
  email: {
    check: 'the parent’s own mailbox',
    saveConfig: 'the parent’s own mailbox',
    smtpSettings: 'the parent’s own address',
    send: 'written by hand',
  },
  sync: {
    push: ['both parents', () => Object.assign(_sync.relay, { paired: false }), () => syncNow()],
  },
  relay: {
    push: ['both parents', () => syncNow()],
    pushFull: ['both parents', () => maybeSeedCoParents(true)],
    snapshotPush: ['own devices', () => setSnapDirty(true), snapshotStep],
    flip: ['own devices', () => runFlip()],
    mediaSync: ['both parents', () => publishRecentMedia()],
    thumbPut: ['own devices', () => publishRequestedThumbs(ids)],
    newsletterSend: ['relatives', () => publish('now'), () => sendArchivedNewsletter(issue)],
    newsletterSchedule: ['relatives', () => publish('later')],
    archiveMomentEnqueue: 'the host asks when it goes',
    archiveMomentMoved: 'the host asks when it goes',
    mediaDrain: 'names of what is here already',
    startOwn: 'what stays on this computer',
    hubSnapshot: 'whether to look again',
    inviteGenerate: 'names of shared folders',
    shareCreate: 'a recipe, sent by hand',
    supportReport: 'the error log, sent by hand',
  },
  newsletter: {
    export: ['relatives', () => exportNewsletter('pdf')],
    image: ['anyone', () => birthdayMemory('nana'), saveShareImage],
  },
};

test.each(
  Object.entries(WAYS).flatMap(([area, methods]) =>
    Object.entries(typeof methods === 'string' ? {} : methods).flatMap(([method, way]: [string, Way]) =>
      typeof way === 'string' ? [] : [[`${area}.${method}`, way] as const],
    ),
  ),
)('by %s goes only what may', async (name, [to, ...steps]) => {
  const { calls } = await family();
  const [area, method] = name.split('.') as ['relay', 'push'];
  const { channel } = areas[area].rows[method];
  for (const step of steps) await step();
  await expect.poll(() => calls.some((call) => call.channel === channel)).toBe(true);
  const out = calls.filter((call) => call.channel === channel).map(({ args }) => textOf(args[0]));
  const went = ids.filter((id) => out.some((text) => text.includes(MARKS[id])));
  expect(went).toEqual(GOES[to as Reader]);
});

test('a list of records is never sent by hand', () => {
  // @ts-expect-error Nobody has asked of each whether it may go.
  const send = () => kinhaven.relay.push(byHand(state.events));
  expect(send).toBeTypeOf('function');
});

function textOf(sent: unknown): string {
  // What the relay is to let go of isn't sent.
  const { withdrawn: _withdrawn, snapshot, ...rest } = sent as { withdrawn?: unknown; snapshot?: unknown };
  return snapshot instanceof Uint8Array
    ? new TextDecoder().decode(snapshot)
    : JSON.stringify({ snapshot, ...rest });
}

/** All of them could go once. Then one of each kind was hidden or deleted, as a parent does it. */
async function family() {
  answerQuestions(() => true);
  vi.stubGlobal('alert', () => undefined);
  document.body.innerHTML = '<i id="toast"></i>';
  const ok = { ok: true } as const;
  const status = { ...ok, paired: true, deviceId: 'me', lastPush: null, lastPull: null };
  const bridge = fakeBridge({
    'storage:get': () => null,
    'storage:set': () => true,
    'storage:damaged': () => [],
    'media:purge-deleted': () => ({ ok: true, removed: [], kept: [] }),
    'calendar:get': () => ({ events: [], deleted: [] }),
    'qr:make': () => ({ ok: false, error: 'none' }),
    'shell:open-path': () => '',
    'shell:show-in-folder': () => ok,
    'sync:status': () => ({ ...status, folder: '/shared' }),
    'sync:push': () => ({ ...ok, count: 0 }),
    'sync:pull': () => ({ ...ok, events: [], peers: 0, undecryptable: 0 }),
    'relay:status': () => ({ ...status, ..._sync.relay }) as never,
    'relay:snapshot-read': () => ({ ...ok, snapshot: null }),
    'relay:time': () => Date.now(),
    'relay:devices': () => ({
      ...ok,
      self: 'me',
      devices: {},
      roster: { me: { joinedAt: 1 }, his: { joinedAt: 2 } },
    }),
    'relay:unsent': ({ keys }) => ({ ...ok, keys: [...keys] }),
    'relay:push': () => ({ ...ok, count: 0 }),
    'relay:push-full': () => ({ ...ok, count: 0 }),
    'relay:pull': () => ({ ...ok, events: [], ackIds: [], pulled: 0, undecryptable: 0 }),
    'relay:device-seeded': () => ok,
    'relay:snapshot-push': () => ok,
    'relay:flip': ({ flipAt }) => ({ ...ok, flippedAt: flipAt }),
    'relay:media-list': () => ({ ...ok, eventIds: [], items: [] }),
    'relay:media-sync': () => ({ ...ok, pushed: 0, kept: 0, done: [], failed: [] }),
    'relay:media-vis': () => ok,
    'relay:media-vis-ratchet': () => ok,
    'relay:thumb-put': () => ok,
    'relay:newsletter-send': () => ({ ...ok, sent: 1, failed: 0 }),
    'relay:newsletter-schedule': () => ok,
    'relay:newsletter-scheduled': () => ({ ...ok, jobs: [] }),
    'newsletter:pick-place': () => ({ ...ok, filePath: '/may.pdf' }),
    'newsletter:export': () => ({ ...ok, filePath: '/may.pdf' }),
    'newsletter:image': () => ({ ...ok, filePath: '/card.png', bytes: 1 }),
    'photo:thumb': ({ path }) => ({ ok: true, dataUrl: `data:image/jpeg;base64,${path.slice(1, -4)}` }),
    'image:data-url': ({ filePath }) => ({
      ok: true,
      dataUrl: `data:image/jpeg;base64,${filePath.slice(1, -4)}`,
    }),
  });
  _sync.relay = { paired: true, url: 'https://r', account: 'abcdefghij' };
  Object.assign(state, { lists: null, lettersCards: null, memory: null, listOps: [] });
  state.config = { referralCode: 'AVA1', _namesOpV: 1 };
  // It went out while all of them could.
  const html = renderNewsletterHTML({ title: 'May', items: draft(), qr: '', code: '', commentTo: '' });
  state.newsletters = [{ ...issue, html }];
  state.family = [{ id: 'ava', name: 'Ava' }];
  state.people = [{ id: 'nana', name: 'Nana', email: 'nana@mail.example', canReceive: true }];
  state.calendar = { events: [], deleted: [] };
  ensureLists();
  ensureLettersCards();
  ensureMemory();
  const folders = await Promise.all(['Passports', 'Scans'].map((name) => createCustomFolder(name)));
  const [here, lost] = folders.map((folder) => folder!.id) as [string, string];
  const more: { [id: string]: Partial<Moment> } = {
    record: { type: 'health-record', scope: 'private' },
    health: { type: 'medicine' },
    here: { folderId: here },
    lost: { folderId: lost },
  };
  state.events = ids.map((id) => ({
    id,
    kidId: 'ava',
    ts: new Date().toISOString(),
    text: MARKS[id],
    photo: `/${MARKS[id]}.jpg`,
    tags: ['nana'],
    ...more[id],
  }));
  const now = new Date();
  takeDraft(draft(), {
    title: 'May',
    month: 'May',
    year: now.getFullYear(),
    y: now.getFullYear(),
    m: now.getMonth(),
    child: 'all',
    qr: '',
    code: '',
    commentTo: '',
  });
  for (const id of [here, lost]) {
    await setFolderVisibility(id, { visibility: 'family' });
    _setFolderReach(id, 'local');
  }
  await deleteFolder(lost);
  await deleteEventConfirm('gone');
  await beAuthor();
  return bridge;
}
