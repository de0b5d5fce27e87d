// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { PushAnswer } from '../../shared/bridge/relay-mailbox';
import type { Moment, QueuedOp } from '../../shared/document';
import type { Answers } from '../core/fake-bridge';

// Each test gets a page of its own: what a pass leaves undone lasts as long as the page.
async function page(answers: Answers = {}, relay: object = {}) {
  vi.resetModules();
  document.body.innerHTML = '<i id="toast"></i><i id="syncStatus"></i><i id="syncPill"></i>';
  const [
    { fakeBridge },
    { state },
    hooks,
    { syncNow },
    { ensureLists, ensureLettersCards },
    sharing,
    latest,
  ] = await Promise.all([
    import('../core/fake-bridge'),
    import('../core/state'),
    import('../core/hooks'),
    import('./cycle'),
    import('../core/state'),
    import('../sharing/once-shared'),
    import('../sharing/latest'),
  ]);
  hooks.provide({ stampChange: latest.stampChange });
  const disk = { takes: true, stores: new Map<string, unknown>() };
  /** What the relay delivers with the next pulls. */
  const inbox: object[][] = [];
  const status = { ok: true, url: 'https://r', account: 'a', paired: true, authLost: null, ...relay };
  const bridge = fakeBridge({
    'sync:status': () => ({
      ok: true,
      paired: true,
      deviceId: 'd',
      folder: '',
      lastPush: null,
      lastPull: null,
    }),
    'relay:status': () => status as never,
    'storage:set': (key, value) => disk.takes && !!disk.stores.set(key, structuredClone(value)),
    'storage:damaged': () => [],
    'relay:unsent': ({ keys }) => ({ ok: true, keys: [...keys] }),
    'relay:push': () => ({ ok: true, count: 0 }),
    'relay:pull': () => {
      const events = (inbox.shift() ?? []) as Record<string, unknown>[];
      return {
        ok: true,
        events,
        ackIds: events.length ? ['b'] : [],
        pulled: events.length,
        undecryptable: 0,
      };
    },
    'relay:ack': ({ ids }) => ({ ok: true, acked: ids.length }),
    'relay:snapshot-read': () => ({ ok: true, snapshot: null }),
    'relay:hub-snapshot': () => ({ ok: true, changed: false }),
    'relay:devices': () => ({ ok: true, devices: {}, roster: {}, self: 'd' }),
    'snap:run-resume': () => ({ ok: true, runs: [] }),
    'archive:moment-flush': () => ({ ok: true, sent: [], parked: [], pending: 0 }),
    'import:cloud-resume': () => ({ ok: true, runs: [] }),
    ...answers,
  });
  Object.assign(state, { config: { _namesOpV: 1 }, events: [], people: [], family: [], listOps: [] });
  ensureLists();
  ensureLettersCards();
  const asked = (channel: string) => bridge.calls.filter((call) => call.channel === channel);
  const said = () => document.getElementById('toast')?.textContent;
  const { tellOfMoment } = sharing;
  return { state, disk, inbox, hooks, syncNow, asked, said, tellOfMoment, calls: bridge.calls };
}

beforeEach(() => {
  vi.useFakeTimers({
    now: Date.UTC(2026, 4, 20, 10),
    toFake: ['setTimeout', 'clearTimeout', 'Date'],
    shouldAdvanceTime: true,
  });
  return () => void vi.useRealTimers();
});

test('what arrived is on disk before the relay lets go of it, however often the disk refuses', async () => {
  const { state, disk, inbox, syncNow, asked, said } = await page();
  const moment = { id: 'm1', text: 'First steps', _role: 'coparent' };
  disk.takes = false;
  inbox.push([moment]);
  await syncNow(true);
  expect([asked('relay:ack'), said()]).toEqual([[], expect.stringContaining('couldn’t be saved')]);
  const pill = () => document.getElementById('syncPill')?.textContent;
  expect(pill()).toBe('not in step');

  // Delivered again, it changes nothing any more, and must be saved all the same.
  disk.takes = true;
  inbox.push([moment]);
  await syncNow(true);
  expect([disk.stores.get('events'), state.events.length]).toEqual([[moment], 1]);
  expect(asked('relay:ack').map(({ args }) => args)).toEqual([[{ ids: ['b'] }]]);
  expect([said(), pill()]).toEqual(['Up to date ✓', 'synced · relay']);
});

test('a calendar change counts as saved once the host has it', async () => {
  let takes = false;
  const stored = { events: [] as object[], deleted: [] as object[] };
  const { state, inbox, syncNow, asked } = await page({
    'calendar:upsert-event': (event) => {
      if (!takes) throw new Error('The disk is full');
      if (event.id === 'gone') return null;
      stored.events.push(event);
      return event as never;
    },
    'calendar:delete-event': (id, at) => {
      const tombstone = { id, at: at ?? 0 };
      stored.deleted.push(tombstone);
      return { ok: true, tombstone };
    },
  });
  state.calendar = { events: [{ id: 'kept', title: 'Changed since', updatedAt: 9 }], deleted: [] };
  const ops = [
    { kind: 'calendar', id: 'e1', title: 'Swimming', updatedAt: 5, _role: 'coparent' },
    { kind: 'calendar', id: 'gone', title: 'Deleted here', updatedAt: 5, _role: 'coparent' },
    { kind: 'calendar', id: 'kept', _deleted: true, updatedAt: 8, _role: 'coparent' },
    { kind: 'calendar', id: 'not here yet', _deleted: true, updatedAt: 8, _role: 'coparent' },
  ];
  inbox.push(ops);
  await syncNow();
  expect(asked('relay:ack')).toEqual([]);
  takes = true;
  inbox.push(ops);
  await syncNow();
  expect(asked('relay:ack')).toHaveLength(1);
  expect(stored).toEqual({
    events: [{ id: 'e1', title: 'Swimming', updatedAt: 5 }],
    deleted: [{ id: 'not here yet', at: 8 }],
  });
  expect(state.calendar.events.map(({ id }) => id)).toEqual(['kept', 'e1']);
});

test('a push that fails is told, and keeps nothing else from happening', async () => {
  let answer: PushAnswer = { ok: false, error: 'the line broke' };
  const { state, inbox, syncNow, asked, said } = await page({ 'relay:push': () => answer });
  inbox.push([{ id: 'm1', _role: 'coparent' }]);
  await syncNow(true);
  expect([state.events.length, asked('relay:ack').length]).toEqual([1, 1]);
  expect(said()).toBe('1 new from your family ✓ · Push: the line broke');
  expect(document.getElementById('syncStatus')?.textContent).toBe('Push: the line broke');
  answer = { ok: true, count: 4, tooLarge: 1 };
  await syncNow(true);
  expect(said()).toContain('too large for your family’s relay and stays on this computer');
});

test('only a pass that a parent asked for says that a pull failed, and a 401 asks whether access is lost', async () => {
  const { hooks, syncNow, asked, said } = await page(
    { 'relay:pull': () => ({ ok: false, error: 'pull 401' }) },
    { authLost: 'denied' },
  );
  const looked: string[] = [];
  hooks.provide({ maybeShowDisconnected: async () => void looked.push('looked') });
  await syncNow();
  expect(said()).toBe('');
  await syncNow(true);
  expect([said(), looked.length, asked('relay:devices')]).toEqual(['Pull: pull 401', 2, []]);
  // Nothing goes out by itself there.
  expect(document.getElementById('syncStatus')?.textContent).toContain('lost access to your family');
});

test('a computer without a connection doesn’t call itself synced, until it has one again', async () => {
  const answer = { ok: true, events: [], ackIds: [], pulled: 0, undecryptable: 0 };
  let line = true;
  const { syncNow } = await page({
    'relay:pull': () => (line ? answer : { ok: false, error: 'Your family’s relay can’t be reached.' }),
  });
  const shown = () => ['syncPill', 'syncStatus'].map((id) => document.getElementById(id)?.textContent);
  line = false;
  await syncNow();
  expect(shown()).toEqual([
    'no connection',
    expect.stringMatching('^No connection to your family. Nothing is lost'),
  ]);
  line = true;
  await syncNow();
  expect(shown()).toEqual(['synced · relay', 'Synced ✓ (relay)  · up to date']);
});

test('a shared folder brings everything on each pass, and undoes nothing with it', async () => {
  const events = [
    { id: 'm1', text: 'Frist steps' },
    { kind: 'event-cap', id: 'o1', ts: 1, eventId: 'm1', text: 'First steps' },
    { kind: 'list-op', id: 'o2', ts: 1, domain: 'notes', op: 'item', item: { id: 'n1', updatedAt: 1 } },
    { kind: 'people-op', id: 'o3', ts: 1, person: { id: 'p1', name: 'Nana', updatedAt: 1 } },
  ];
  const { state, syncNow, calls } = await page(
    {
      'sync:status': () => ({
        ok: true,
        paired: true,
        deviceId: 'd',
        folder: '/drive',
        lastPush: null,
        lastPull: null,
      }),
      'sync:push': () => ({ ok: true, count: 0 }),
      'sync:pull': () => ({ ok: true, events: structuredClone(events), peers: 1, undecryptable: 0 }),
    },
    { paired: false, url: '', account: '' },
  );
  await syncNow();
  expect(state.events[0]?.text).toBe('First steps');
  state.events[0]!.text = 'His first steps';
  state.listOps.push({ kind: 'event-cap', id: 'o9', ts: 9, eventId: 'm1', text: 'His first steps' });
  calls.length = 0;
  await syncNow();
  expect(state.events[0]?.text).toBe('His first steps');
  expect(calls.map(({ channel }) => channel).filter((channel) => !channel.endsWith(':status'))).toEqual([
    'sync:push',
    'sync:pull',
  ]);
  expect(document.getElementById('syncStatus')?.textContent).toBe('Synced ✓ (folder)  · up to date');
});

test('a computer whose shared folder takes or brings nothing doesn’t call itself synced', async () => {
  const folder = { isFull: true, isAlone: true };
  const relay = { paired: false };
  const arriving = [{ id: 'm1', _role: 'coparent' }];
  const { disk, syncNow } = await page(
    {
      'sync:status': () => ({ ok: true, paired: true, folder: '/drive' }) as never,
      'sync:push': () => (folder.isFull ? { ok: false, error: 'The disk is full.' } : { ok: true, count: 0 }),
      'sync:pull': () => ({
        ok: true,
        events: arriving.splice(0),
        peers: 1,
        undecryptable: 0,
        isAlone: folder.isAlone,
      }),
    },
    relay,
  );
  const shown = async () => {
    await syncNow();
    const { textContent, title } = document.getElementById('syncPill')!;
    return `${textContent}: ${title}`;
  };
  disk.takes = false;
  expect(await shown()).toMatch(/^not in step: ⚠️ What arrived/);
  disk.takes = true;
  expect(await shown()).toMatch(/^not in step: Not all that is here .* The disk is full\.$/);
  expect(document.getElementById('syncStatus')!.textContent).toMatch(/^Not all that is here/);
  folder.isFull = false;
  expect(await shown()).toMatch(/^not in step: Nothing comes from your partner’s computer/);
  folder.isAlone = false;
  expect(await shown()).toBe('synced · folder: ');
});

test('who asks during a pass gets one more right after it', async () => {
  const { syncNow, asked } = await page();
  await Promise.all([syncNow(), syncNow(), syncNow()]);
  await vi.waitFor(() => expect(asked('relay:pull')).toHaveLength(2));
  await vi.advanceTimersByTimeAsync(10_000);
  expect(asked('relay:pull')).toHaveLength(2);
});

test('only what the mailbox lacks is handed over, as it may leave by then, and again when the push failed', async () => {
  const family = { hide: () => {} };
  let answer: PushAnswer = { ok: true, count: 1 };
  const { state, syncNow, asked } = await page({
    'relay:unsent': ({ keys }) => {
      family.hide();
      return { ok: true, keys: keys.filter((key) => key !== 'old') };
    },
    'relay:push': () => answer,
  });
  const handed = () =>
    asked('relay:push').map(({ args }) => (args[0] as { events: Moment[] }).events.map(({ id }) => id));
  state.config.folders = [{ id: 'f1' }];
  state.events = [{ id: 'old' }, { id: 'new' }, { id: 'hidden', folderId: 'f1' }];
  family.hide = () => void (state.config.folderVisibility = { f1: { visibility: 'custom' } });
  await syncNow();
  answer = { ok: false, error: 'the line broke' };
  state.events.push({ id: 'newer' });
  // Written before the folder was hidden, and not sent yet.
  state.listOps = [{ id: 'cap', kind: 'event-cap', eventId: 'hidden', text: '', ts: 5 }];
  await syncNow();
  answer = { ok: true, count: 1 };
  await syncNow();
  await syncNow();
  expect(handed()).toEqual([['new'], ['newer'], ['newer']]);
  // Long ago something else was done.
  state.listOps = [];
  state.config.folderVisibility = {};
  await syncNow();
  expect(handed().at(-1)).toEqual(['hidden', expect.stringMatching(/^op-/)]);
});

test('the shared part of the family goes out with the outbox, whose ops count as sent', async () => {
  const { state, syncNow, asked } = await page();
  const op = { id: 'o1', ts: 1, kind: 'event-del', eventId: 'x' } as QueuedOp;
  Object.assign(state, {
    config: { folderVisibility: { f1: { visibility: 'custom' } }, folderReach: { f2: 'local' } },
    events: [{ id: 'm1' }, { id: 'm2', folderId: 'f1' }, { id: 'm3', folderId: 'f2' }],
    people: [{ id: 'p', name: 'Ben', relationship: 'partner' }],
    listOps: [op],
  });
  await syncNow();
  // Not handed over again for nothing.
  await syncNow();
  expect(asked('relay:push')).toHaveLength(1);
  expect(asked('relay:push')[0]?.args).toEqual([
    {
      events: [
        { id: 'm1', _sentAt: expect.any(Number) },
        op,
        expect.objectContaining({ kind: 'names-op', admin: '', coparent: 'Ben' }),
      ],
    },
  ]);
});

const machines = {
  'authoring desktop': { coParent: false, archiveOnly: false },
  'co-parent’s computer': { coParent: true, archiveOnly: false },
  'archive machine': { coParent: true, archiveOnly: true },
  'handed over': { coParent: false, archiveOnly: true },
};
test.each([
  ['authoring desktop', ['recent', 'proxies', 'originals', 'drain', 'snapshot']],
  ['co-parent’s computer', ['drain']],
  ['archive machine', ['recent', 'drain']],
  ['handed over', ['recent', 'drain']],
] as const)('the media steps of the %s', async (machine, steps) => {
  const { hooks, syncNow } = await page({}, machines[machine]);
  const done: string[] = [];
  const step = (name: string) => async () => void done.push(name);
  hooks.provide({
    snapshotStep: step('snapshot'),
    publishRecentMedia: step('recent'),
    backfillArchiveProxies: step('proxies'),
    backfillArchiveOriginals: step('originals'),
    drainPhoneMedia: step('drain'),
  });
  await syncNow();
  // They go on beside each other.
  await vi.waitFor(() => expect(done.toSorted()).toEqual([...steps].toSorted()));
});

test('nothing is written over what the phones have while a pass takes it in', async () => {
  const gate = () => {
    let open = () => {};
    return { opened: new Promise<void>((resolve) => (open = resolve)), open: () => open() };
  };
  const [slowList, slowPicture] = [gate(), gate()];
  const roster = { ok: true as const, devices: {}, roster: {}, self: 'd' };
  let looks = 0;
  const { state, hooks, syncNow, asked } = await page({
    'relay:devices': () => (++looks === 1 ? slowList.opened.then(() => roster) : roster) as typeof roster,
    'relay:snapshot-read': () => ({
      ok: true,
      snapshot: { updatedAt: 5, timeline: [{ id: 'diary', caption: 'Corrected on the other one' }] },
    }),
    'photo:thumb': () => slowPicture.opened.then(() => ({ ok: true, dataUrl: 'data:small' })) as never,
  });
  state.family = [{ id: 'ava', name: 'Ava', photo: '/ava.jpg' }];
  state.events = [{ id: 'diary', text: 'Written here' }];
  const written: unknown[] = [];
  hooks.provide({ snapshotStep: async () => void written.push(state.events[0]!.text) });
  // What follows on the first pass takes longer than the second one.
  await syncNow();
  await vi.waitFor(() => expect(looks).toBe(1));
  await syncNow();
  await vi.waitFor(() => expect(asked('relay:snapshot-read')).toHaveLength(1));
  const taking = syncNow();
  await vi.waitFor(() => expect(asked('photo:thumb')).toHaveLength(1));
  slowList.open();
  await new Promise((resolve) => setTimeout(resolve, 100));
  slowPicture.open();
  await taking;
  await vi.waitFor(() => expect(written).toContain('Corrected on the other one'));
  expect(written).not.toContain('Written here');
});

test('nothing is written over what the phones have until the disk has it, and no pass chases the other for that', async () => {
  const { state, disk, hooks, syncNow, asked } = await page({
    'relay:snapshot-read': () => ({
      ok: true,
      snapshot: { updatedAt: 5, timeline: [{ id: 'diary', caption: 'Corrected on the other one' }] },
    }),
  });
  state.events = [{ id: 'diary', text: 'Written here' }];
  const onDisk: unknown[] = [];
  hooks.provide({ syncNow, snapshotStep: async () => void onDisk.push(disk.stores.get('events')) });
  disk.takes = false;
  await syncNow();
  await vi.waitFor(() => expect(state.events[0]!.text).toBe('Corrected on the other one'), 10_000);
  await vi.advanceTimersByTimeAsync(10_000);
  const passes = asked('relay:pull').length;
  await vi.advanceTimersByTimeAsync(60_000);
  expect([asked('relay:pull').length, onDisk]).toEqual([passes, []]);
  disk.takes = true;
  await syncNow();
  await vi.waitFor(() => expect(onDisk).toMatchObject([[{ text: 'Corrected on the other one' }]]));
});

test('a parent who asks for a pass reads what a phone’s newsletter came to, also when the one before mailed it', async () => {
  const { state, hooks, inbox, syncNow, said } = await page();
  hooks.provide({ sendArchivedNewsletter: async () => ({ ok: false, error: 'it has no readers' }) });
  state.newsletters = [{ id: 'spring', title: 'Spring' } as never];
  inbox.push([{ kind: 'newsletter-op', op: 'send', id: 'spring', ts: Date.now(), _role: 'admin' }]);
  for (let time = 0; time < 2; time++) {
    await syncNow(true);
    expect(said()).toBe('Phone asked to email the newsletter — it has no readers');
  }
});

test('a caption that was overtaken doesn’t win when it arrives after a restart, nor over one written meanwhile', async () => {
  const cap = (id: string, ts: number, text: string) => ({ kind: 'event-cap', id, ts, eventId: 'm1', text });
  const before = await page();
  before.state.events = [{ id: 'm1', text: 'Frist' }];
  before.inbox.push([cap('late', 9, 'First steps')]);
  await before.syncNow();

  const slow = { upsert: () => {} };
  const after = await page({
    'calendar:upsert-event': (event) => (slow.upsert(), event as never),
  });
  Object.assign(after.state, {
    config: before.disk.stores.get('config'),
    events: before.disk.stores.get('events'),
  });
  after.inbox.push([cap('early', 5, 'Frist steps')]);
  await after.syncNow();
  expect(after.state.events).toMatchObject([{ text: 'First steps' }]);

  slow.upsert = () => {
    after.state.events[0]!.text = 'Her very first steps';
    after.tellOfMoment(after.state.events[0]!, 'event-cap');
  };
  after.inbox.push([{ kind: 'calendar', id: 'e1', updatedAt: 1 }, cap('his', 15, 'Steps')]);
  await after.syncNow();
  expect(after.state.events).toMatchObject([{ text: 'Her very first steps' }]);
});

test('a line written without a connection joins what the other parent ended with, and no note that he deleted', async () => {
  let whilePushing = async () => {};
  const { state, inbox, syncNow } = await page({
    'relay:push': async () => (await whilePushing(), { ok: true, count: 0 }),
  });
  const { editNote } = await import('../lists/notes');
  const later = Date.now() + 3_600_000;
  const change = (more: object, ts: number) => ({ kind: 'list-op', domain: 'notes', ts, ...more });
  const text = (id: string, words: string, ts: number) =>
    change({ op: 'item', item: { id, text: `For the sitter\n${words}`, updatedAt: ts } }, ts);
  const ids = ['n', 'gone', 'kept'];
  state.lists.notes.items = ids.map((id) => ({ id, text: 'For the sitter', updatedAt: 1 }));
  whilePushing = async () => {
    for (const id of ids) await editNote(id, 'For the sitter\nNo nuts');
  };
  await syncNow();
  whilePushing = async () => {};
  // As a damaged file may have it.
  Object.assign(state.lists._written!, { lost: null });
  vi.setSystemTime(later * 2 - Date.now());
  inbox.push([
    text('n', 'Bath at 7', later),
    text('n', 'Bath at 8', later + 9000),
    text('gone', 'Pizza', later),
    change({ op: 'del', itemId: 'gone' }, later + 900_000),
    // Deleted on one device, and written in later on another.
    text('kept', 'Pizza', later),
    change({ op: 'del', itemId: 'kept' }, later - 900_000),
  ]);
  await syncNow();
  expect(state.lists.notes.items.map((note) => note.text)).toEqual([
    'For the sitter\nBath at 8\nNo nuts',
    'For the sitter\nPizza\nNo nuts',
  ]);
});

test('a change that the disk refused is folded again after a restart', async () => {
  const stored = new Map<string, unknown>();
  const answers: Answers = {
    'storage:set': (key, value) => key !== 'events' && !!stored.set(key, structuredClone(value)),
  };
  const cap = { kind: 'event-cap', id: 'c', ts: 9, eventId: 'm1', text: 'First steps' };
  for (let start = 0; start < 2; start++) {
    const { state, inbox, syncNow } = await page(answers);
    Object.assign(state, { config: stored.get('config') ?? state.config, events: [{ id: 'm1', text: '' }] });
    inbox.push([cap]);
    await syncNow();
    expect(state.events).toMatchObject([{ text: 'First steps' }]);
  }
});
