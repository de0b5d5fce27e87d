// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Roster } from '../../../shared/bridge/relay-mailbox';
import { listenForActions } from '../../core/actions';
import { listenForDialogs } from '../../core/forms/dialogs';
import { fakeBridge } from '../../core/fake-bridge';
import { provide } from '../../core/hooks';
import { state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { sync } from '..';
import { updatePhoneSeen } from './roster-lines';
import { openSync } from './sheet';
import { refreshSyncStatus } from '../status';

const DAY = 86_400_000;
const now = new Date(2026, 4, 20, 19, 42).getTime();
const unpaired = {
  paired: false,
  url: '',
  account: '',
  defaultUrl: 'https://relay',
  lastPull: null as unknown,
};
let relay: Partial<typeof unpaired> & { [more: string]: unknown };
let folder: { paired: boolean; folder: string };
let seat: { joined: boolean; hasSecret: boolean } | null;
let asked: string[];
let keys: { service: string; username: string }[];

const $ = (id: string) => document.getElementById(id)!;
const pill = () => [$('syncPill').textContent, $('syncPill').classList.contains('on')];

beforeAll(() => {
  document.body.innerHTML = '<i id="toast"></i><button id="syncPill" class="pill">not synced</button>';
  listenForActions();
  listenForDialogs();
  sync();
  provide({ _cpSeatDesk: () => seat });
});
beforeEach(() => {
  vi.useFakeTimers({ now, toFake: ['Date'] });
  [relay, folder, seat, asked, keys] = [{}, { paired: false, folder: '' }, null, [], []];
  fakeBridge({
    'storage:set': () => true,
    'relay:status': () => ({ ok: true, ...unpaired, ...relay }) as never,
    'sync:status': () => ({ ok: true, deviceId: 'me', lastPush: null, lastPull: null, ...folder }),
    'secrets:list': () => keys as never,
    'relay:register': () => (asked.push('register'), { ok: false, error: 'no' }),
    'relay:devices': () => ({ ok: false }),
    'relay:unpair': () => (asked.push('relay'), { ok: true }),
    'sync:unpair': () => (asked.push('key'), { ok: true }),
  });
  state.config = {};
  return () => void vi.useRealTimers();
});

test.each([
  [{}, {}, ['not synced', false], 'Not connected yet.'],
  [{ url: 'https://r' }, {}, ['finish pairing', true], 'Not connected yet.'],
  [{}, { paired: true }, ['finish pairing', true], 'Not connected yet.'],
  [{}, { paired: true, folder: '/drive' }, ['synced · folder', true], 'Connected via folder ✓'],
  [
    { paired: true, url: 'https://r', lastPull: new Date(now - 60_000).toISOString() },
    { paired: true },
    ['synced · relay', true],
    'Connected via relay ✓  · checking on a timer  · last synced today 7:41 pm',
  ],
  [
    { paired: true, url: 'https://r', realtime: true },
    { paired: true },
    ['synced · relay · live', true],
    'Connected via relay ✓  · real-time ⚡',
  ],
])('with the relay %j and the folder %j', async (ownRelay, ownFolder, look, words) => {
  relay = ownRelay;
  folder = { ...folder, ...ownFolder };
  await openSync();
  expect([pill(), $('syncStatus').textContent, $('syncUnpair').hidden]).toEqual([
    look,
    words,
    !('paired' in ownRelay || 'paired' in ownFolder),
  ]);
  expect($('syncFolderPane').hidden).toBe(!('paired' in ownFolder) || 'url' in ownRelay);
});

test('an archive computer says what travels from it', async () => {
  for (const archiveOnly of [true, false]) {
    relay = { paired: true, url: 'https://r', archiveOnly };
    await openSync();
    expect($('syncArchive').hidden).toBe(!archiveOnly);
  }
});

test('a family whose keystore is closed is offered the one thing that opens it, and nothing to begin', async () => {
  for (const [keystore, why, button] of [
    ['locked', 'is locked', 'Unlock it'],
    ['refused', 'stayed locked', 'Ask me again'],
    ['none', 'has no keychain', 'Link it up again'],
  ]) {
    relay = { url: 'https://r', keystore };
    await openSync();
    expect([$('syncKeystore').textContent, $('syncKeystore').querySelector('button')!.textContent]).toEqual([
      expect.stringContaining(why!),
      button,
    ]);
    expect([$('syncTitle').textContent, $('syncStatus').textContent]).toEqual(['Sync is waiting', '']);
  }
  // One that only shares a folder has no account to be linked with.
  $('syncKeystore').querySelector('button')!.click();
  await vi.waitFor(() =>
    expect([$('syncFolderPane').hidden, $('syncFolderEnter').hidden]).toEqual([false, false]),
  );
  relay = { paired: true, url: 'https://r' };
  await openSync();
  expect([$('syncKeystore').hidden, $('syncTitle').textContent]).toEqual([true, 'Turn on Sync']);
});

test('the family’s mail follows the account that is in use', async () => {
  relay = { paired: true, url: 'https://r', account: 'abcdef0123' };
  await refreshSyncStatus();
  expect(state.config).toEqual({
    accountId: 'abcdef0123',
    inboxAddress: expect.stringContaining('kinhaven-abcdef0123@'),
  });
});

const member = { joinedAt: now - 30 * DAY };
test.each<[string, Partial<Roster>, lines: string[], typeof seat?]>([
  [
    'a phone that is behind',
    {
      devices: {
        'phone-1': { at: now - DAY / 2, lastPush: now - 25 * 3_600_000 },
        'phone-0': { at: now - 3 * DAY },
      },
    },
    [
      '📱 Phone: last sent yesterday 6:42 pm · last active today 7:42 am — open Kinhaven on the phone to send anything waiting',
      '',
      '',
    ],
  ],
  ['a phone that has sent nothing', { devices: { 'phone-1': {} } }, ['📱 Phone: nothing sent yet', '', '']],
  ['nothing that makes no sense', { devices: { 'phone-1': null as never } }, ['', '', '']],
  [
    'a computer that lost its access',
    {
      devices: { b: { at: now - 3 * DAY, deniedAt: now, role: 'coparent' } as object },
      roster: { b: member },
    },
    ['', '🔒 The other family computer lost access ~3 days ago', ''],
  ],
  [
    'a co-parent who was removed',
    {
      devices: { b: { at: now - 3 * DAY, deniedAt: now, role: 'coparent' } as object },
      roster: { b: member },
    },
    ['', '', ''],
    { joined: false, hasSecret: false },
  ],
  [
    'one that is away',
    { roster: { b: { ...member, stale: true } } },
    ['', '🖥 The other family computer hasn’t synced in 30+ days', ''],
  ],
  ['one that this one has replaced', { roster: { old: { ...member, stale: true } } }, ['', '', '']],
  [
    'that one, back from its repair',
    { devices: { old: { at: now } }, roster: { old: { seedDue: { at: 1 } } } },
    ['', '👋 The other family computer is back', ''],
  ],
  [
    'one that is back',
    { roster: { b: { seedDue: { at: 1 } } } },
    ['', '👋 The other family computer is back', ''],
  ],
  [
    'this one, catching up',
    { roster: { me: { seedDue: { at: 1 } }, b: member } },
    ['', '', '⏳ Catching up'],
  ],
  ['this one, with nobody to send it anything', { roster: { me: { seedDue: { at: 1 } } } }, ['', '', '']],
  [
    'this one, out of a backup',
    { roster: { me: { joinedAt: now - DAY } } },
    ['', '💤 This computer came out of a backup', ''],
  ],
  [
    'this one, long away',
    { roster: { me: { stale: true } } },
    ['', '', '💤 This computer has been away a while — re-sync'],
  ],
])('the sheet tells of %s', async (_, roster, lines, taken = null) => {
  seat = taken;
  Object.assign(_sync.relay, { lastPull: null, replaces: 'old' });
  await updatePhoneSeen({ self: 'me', devices: {}, roster: {}, ...roster });
  const shown = ['syncPhone', 'syncMachine'].map((id) => $(id).textContent);
  const resync = $('syncResync').hidden ? '' : $('syncResyncText').textContent;
  expect([...shown, resync]).toEqual(lines.map((line) => (line ? expect.stringContaining(line) : '')));
});

test('leaving the family asks first, then forgets relay and key', async () => {
  relay = { paired: true, url: 'https://r' };
  folder.paired = true;
  await openSync();
  $('syncMachine').textContent = '🟢 Healthy';
  $('syncUnpair').click();
  expect(asked).toEqual([]);
  relay = {};
  folder.paired = false;
  document.querySelector<HTMLElement>('.veil [data-ok]')!.click();
  await vi.waitFor(() => expect($('toast').textContent).toBe('Disconnected — sharing stopped'));
  expect([asked, pill(), $('syncUnpair').hidden]).toEqual([['relay', 'key'], ['not synced', false], true]);
  expect([$('syncStatus').textContent, $('syncMachine').textContent]).toEqual(['Not connected yet.', '']);
});

test('without a built-in relay, turning sync on asks for an address', async () => {
  relay = { defaultUrl: '' };
  await openSync();
  expect($('syncRelayField').hidden).toBe(true);
  document.querySelector<HTMLElement>('[data-do="relayEnable"]')!.click();
  await vi.waitFor(() => expect($('syncRelayField').hidden).toBe(false));
  expect($('toast').textContent).toContain('connect your relay below');
});

test.each([
  [{ account: 'a1' }, [], true],
  [{ account: 'a1' }, [{ service: 'relay-token', username: 'a1' }], false],
  [{}, [], false],
])('of an account %o with the keys %o no second family begins unasked', async (account, held, asks) => {
  [relay, keys] = [account, held];
  const press = (action: string) => document.querySelector<HTMLElement>(`[data-do="${action}"]`)!.click();
  await openSync();
  press('relayEnable');
  if (asks) {
    await vi.waitFor(() => press('enterFamilyCode'));
    await vi.waitFor(() => expect($('syncRelayEnter').hidden).toBe(false));
    expect(asked).toEqual([]);
    press('relayEnable');
    await vi.waitFor(() => press('syncAnew'));
  }
  await vi.waitFor(() => expect(asked).toEqual(['register']));
});

test('where a phone leads, her computer promises no copy to one that is back', async () => {
  const back = { self: 'me', devices: {}, roster: { b: { seedDue: { at: 1 } } } };
  const shown = async () => (await updatePhoneSeen(back), $('syncMachine').textContent);
  expect(await shown()).toContain('so the fresh full copy can send');
  _sync.phoneLeads = true;
  expect(await shown()).toBe('');
  delete _sync.phoneLeads;
});
