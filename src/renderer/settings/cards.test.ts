// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { UpdaterStatus } from '../../shared/bridge/updater';
import type { Config } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge, type Answers } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { NOT_SAVED } from '../sharing/change';
import { settings, watchUpdates } from '.';
import { _folderVisLabel } from '../folders/rules';
import { _updStatusText } from './cards/updates';
import { deviceLines } from './devices';
import { answers as usual, diagInfo } from './fake-answers';
import { renderDesktopSettings } from './view';

const alert = vi.fn<(message: string) => void>();
const backlog = {
  previews: { remaining: 1200, unreadable: 0 },
  originals: { remaining: 0, unreadable: 0, keptHere: 1 },
};

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  settings();
  provide({ cloudBacklog: () => backlog });
});
beforeEach(() => {
  answerQuestions(() => false, alert.mockReset());
  document.body.innerHTML = '<section id="view-settings"></section><p id="toast"></p>';
  const memory = { senderRules: {} };
  Object.assign(state, { view: 'settings', family: [], people: [], listOps: [], memory });
  _sync.relay = { paired: true, url: '', account: '' };
});

const $ = <E extends HTMLElement = HTMLInputElement>(selector: string): E =>
  document.querySelector<E>(selector)!;
const text = (selector: string): string => $(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const card = (title: string): string => text(`[aria-label="${title}"]`);
const said = (words: string) => vi.waitFor(() => expect(text('#toast')).toBe(words));
const change = (control: HTMLElement): boolean =>
  control.dispatchEvent(new Event('change', { bubbles: true }));

function open(config: Config = {}, answers: Answers = {}) {
  const bridge = fakeBridge({ ...usual, ...answers });
  state.config = config;
  renderDesktopSettings();
  return bridge;
}

const parentNames = { admin: 'Hannah', coparent: 'Ben' };

test.each<{ what: string; config: Config; typed: Record<string, string>; kept: Config; told: object }>([
  {
    what: 'one word each, from what is known already',
    config: { admin: { name: 'Hannah Marlow' } },
    typed: { pnTheirs: ' Ben Marlow ' },
    kept: { parentNames },
    told: parentNames,
  },
  {
    what: 'on the second parent’s computer the other way round; a blank one stays',
    config: { isCoParent: true, parentNames },
    typed: { pnMine: 'Benno', pnTheirs: '' },
    kept: { parentNames: { admin: 'Hannah', coparent: 'Benno' } },
    told: { coparent: 'Benno' },
  },
  {
    what: 'a long name of the family',
    config: { parentNames },
    typed: { pnFamily: 'M'.repeat(70) },
    kept: { parentNames, familyName: 'M'.repeat(60) },
    told: { familyName: 'M'.repeat(70) },
  },
  {
    what: 'a blank one takes it away',
    config: { parentNames, familyName: 'The Marlows' },
    typed: { pnFamily: ' ' },
    kept: { parentNames },
    told: { familyName: '' },
  },
  {
    what: 'once more as they are',
    config: { parentNames },
    typed: {},
    kept: { parentNames },
    told: parentNames,
  },
])('names: $what', async ({ config, typed, kept, told }) => {
  open(config);
  for (const [id, value] of Object.entries(typed)) $(`#${id}`).value = value;
  $('[data-do="saveParentNames"]').click();
  await said('Names saved ✓');
  const { parentNames: held, familyName } = state.config;
  expect({ parentNames: held, ...(familyName && { familyName }) }).toEqual(kept);
  const { id: _id, ts: _ts, ...op } = state.listOps[0]!;
  expect(op).toEqual({ kind: 'names-op', ...told });
});

test('a name that was typed but not saved outlives a sync pass, and is asked about when a parent comes back', async () => {
  open({ parentNames });
  $('#pnMine').value = 'Hanna';
  state.config.parentNames = { ...parentNames, coparent: 'Benno' };
  renderDesktopSettings();
  expect([$('#pnMine').value, $('#pnTheirs').value]).toEqual(['Hanna', 'Benno']);
  renderDesktopSettings(true);
  expect($('#pnMine').value).toBe('Hanna');
  await vi.waitFor(() => expect($('#pnMine').value).toBe('Hannah'));
});

test('nothing counts as saved that the disk refused', async () => {
  const rule = { email: 'office@school.example', folderId: 'gone', folderName: 'School', hitCount: 3 };
  const lines = ['Allergic to nuts', 'Allergic to nuts', 'Size 31'];
  const facts = lines.map((line) => ({ text: line, source: 'email', ts: '' }));
  Object.assign(state, {
    family: [{ id: 'k1', name: 'Ava' }],
    memory: { senderRules: { [rule.email]: rule } },
  });
  open({ childProfiles: { k1: { facts } } }, { 'storage:set': () => false });
  expect(card('What Kinhaven has learned')).toMatch(
    /office@school.example ?→ 📁 School · used 3× Forget Facts about the children Ava Allergic/,
  );
  for (const control of [
    '[data-do="saveParentNames"]',
    '[data-region]',
    '[data-do="forgetLearnedRule"]',
    '[data-do="forgetChildFact"]',
    '[role="switch"]',
  ]) {
    $('#toast').textContent = '';
    $(control).click();
    await said(NOT_SAVED);
  }
  expect(state.memory.senderRules).toEqual({});
  expect(state.config.childProfiles!['k1']!.facts).toEqual([facts[2]]);
});

test.each<[string, (() => object) | null, string]>([
  [
    'no answer',
    null,
    "Couldn't check just now — no connection. It'll try again next time you open Settings.",
  ],
  ['a refusal', () => ({ ok: false, error: 'Too busy.' }), "Couldn't check just now — Too busy. It'll"],
  ['an address', () => ({ ok: true, email: 'a@b.example', has: true }), 'a@b.example'],
  [
    'one that fails',
    () => ({ ok: true, email: 'a@b.example', bounced: true }),
    'message to this address came back',
  ],
  ['one that only the admin sees', () => ({ ok: true, email: null, has: true }), 'Set by the family admin.'],
  ['none', () => ({ ok: true, email: null, has: false }), 'No address on file. Add an address'],
])('the account’s e-mail: %s', async (_what, answer, words) => {
  const read = answer ?? (() => Promise.reject(new Error('The host is gone')));
  open({}, { 'relay:account-email': read as () => { ok: false; error: string } });
  await vi.waitFor(() => expect(text('#acctEmailBox')).toContain(words));
});

test('a new address for the account is checked, sent as the relay writes it, and a refusal is told', async () => {
  const sent: string[] = [];
  const refused = 'Only the parent who set up this family can change its e-mail address.';
  open(
    {},
    {
      'relay:account-email'(...[asked]) {
        if (!asked) return { ok: true, email: 'old@b.example', has: true, bounced: false };
        sent.push(asked.email);
        return sent.length > 1 ? { ok: false, error: refused } : { ok: true, email: asked.email };
      },
    },
  );
  const type = async (address: string) => {
    $('[data-do="editAccountEmail"]').click();
    await vi.waitFor(() => expect($('.dialog input').value).toBe('old@b.example'));
    $('.dialog input').value = address;
    $('.dialog [data-ok]').click();
  };
  for (const address of ['hannah@home', 'a b@c.example', `${'a'.repeat(250)}@b.example`]) {
    await type(address);
    await vi.waitFor(() =>
      expect(alert).toHaveBeenLastCalledWith(expect.stringContaining("doesn't look like")),
    );
    alert.mockReset();
  }
  await type(' Hannah@Mail.example ');
  await said('Account email saved');
  await type('ben@mail.example');
  await vi.waitFor(() => expect(alert).toHaveBeenCalledWith(refused));
  expect(sent).toEqual(['hannah@mail.example', 'ben@mail.example']);
});

test.each<[Config, string]>([
  [{}, '👪 Both parents'],
  [{ folderVisibility: { f: { visibility: 'custom' } } }, '🔒 Just you'],
  [{ folderVisibility: { f: { visibility: 'custom' } }, isCoParent: true, parentNames }, '🔒 Just Hannah'],
  [{ folderVisibility: { f: { visibility: 'custom', parentIds: ['a'] } } }, '🔒 1 person'],
  [{ folderVisibility: { f: { visibility: 'custom', parentIds: ['a', 'b'] } } }, '🔒 2 people'],
  [{ folderReach: { f: 'local' } }, '💻 On this computer only'],
])('who sees a folder: %j', (config, words) => {
  state.config = config;
  expect(_folderVisLabel({ id: 'f' })).toBe(words);
});

test('the holidays’ region is the whole family’s, and an archive only shows it', async () => {
  open();
  const picker = () => $<HTMLSelectElement>('select');
  expect([picker().selectedOptions[0]!.text, card('Public holidays')]).toEqual([
    'Choose your region…',
    expect.stringContaining('Not shown. Pick your region'),
  ]);
  picker().value = 'AU-QLD';
  change(picker());
  await said('🎉 Queensland, Australia holidays are on the calendar');
  expect(card('Public holidays')).toContain('Showing Queensland, Australia on the family calendar');
  $('[data-region="none"]').click();
  await said('Public holidays turned off');
  expect(picker().value).toBe('');
  const at = state.config.holidayRegionAt;
  expect(state.listOps).toMatchObject([
    { kind: 'holiday-region-op', region: 'AU-QLD' },
    { kind: 'holiday-region-op', region: 'none', updatedAt: at },
  ]);

  open({ archiveMachine: true, holidayRegion: 'NZ' });
  expect([card('Public holidays'), picker()]).toEqual([expect.stringContaining('follows it.'), null]);
});

test('notifications: all on at first, kept while they are off, and quiet hours always have times', async () => {
  open();
  const control = (id: string) => $(`[data-id="${id}"]`);
  const rest = () => $<HTMLFieldSetElement>('fieldset');
  expect([control('ownUploads').checked, control('quiet').checked, control('quietStart').disabled]).toEqual([
    true,
    false,
    true,
  ]);
  control('todos').click();
  control('master').click();
  expect(rest().disabled).toBe(true);
  control('master').click();
  expect([rest().disabled, control('todos').checked, control('moments').checked]).toEqual([
    false,
    false,
    true,
  ]);
  control('quiet').click();
  control('quietStart').value = '';
  change(control('quietStart'));
  control('quietStart').dispatchEvent(new Event('focusout', { bubbles: true }));
  expect([state.config.notify, control('quietStart').value]).toEqual([
    expect.objectContaining({ todos: false, quiet: true, quietStart: '', quietEnd: '07:00' }),
    '21:00',
  ]);
});

test('a test banner counts as sent once the desktop has shown it', async () => {
  const shown = [{ ok: false as const, error: 'Notifications not supported' }, { ok: true as const }];
  const { calls } = open({ notify: { master: false } as Config['notify'] }, { notify: () => shown.shift()! });
  const button = () => $<HTMLButtonElement>('#notifyTestBtn');
  button().click();
  await vi.waitFor(() => expect(text('#toast')).toMatch(/^No banner was shown/));
  expect([text('#notifyTestBtn'), button().disabled]).toEqual(['Send test notification', false]);
  button().click();
  await vi.waitFor(() => expect([text('#notifyTestBtn'), button().disabled]).toEqual(['Sent ✓', true]));
  expect(calls.at(-1)!.args).toMatchObject([{ title: 'Your co-parent added 3 new moments' }]);
});

test('diagnostics: this computer and the others, and a report that names nobody', async () => {
  vi.useFakeTimers({ toFake: ['Date'], now: 1_800_000_000_000 });
  const reports: object[] = [];
  const copied: string[] = [];
  state.family = [{ id: 'k1', name: 'Ava' }];
  const logTail = "[2026-10-20T08:15:30.123Z] import: Ava: can't open '/home/hannah/Ava.jpg'";
  const devices = {
    '3fa94c07d1e2': { v: '0.1.38', at: Date.now() },
    'phone-77c0ad15': { v: 'kinhaven-v299', at: Date.now() - 1_200_000 },
    b81d20ee0000: {},
  };
  open(
    { accountId: 'account-of-the-family' },
    {
      'diag:info': () => ({ ...diagInfo, errorCount: 1, logTail, wsState: 'connecting' }),
      'relay:devices': () => ({ ok: true, devices, roster: {}, self: diagInfo.deviceId }),
      'relay:support-report': (report) => ({ ok: reports.push(report) > 1, error: 'Relay busy.' }),
      'clipboard:write': (copy) => (copied.push(copy.text), { ok: true }),
    },
  );
  await vi.waitFor(() =>
    expect(text('#diagOrigBackfill')).toContain('1 that you keep to yourself is on this'),
  );
  expect(text('#diagMeta')).toBe('Kinhaven v0.1.38 · Linux (6.1) · this computer 3fa94c07 · 1 error logged');
  expect(text('#diagPxBackfill')).toContain(`${(1200).toLocaleString()} photos to go`);

  const press = () => $('#diagSendBtn').click();
  for (const words of ["Couldn't send: Relay busy", '✓ Report sent — thank you']) {
    press();
    expect(text('#diagSendBtn')).toBe('Send 1 error line + app info?');
    vi.setSystemTime(Date.now() + 600);
    press();
    await said(words);
  }
  expect(reports[1]).toEqual({
    summary:
      'Kinhaven 0.1.38 · linux x64 · linux 6.1 · device 3fa94c07 · account account- · polling (ws:connecting) · 1 errors logged',
    log: `Family devices:
💻 This computer 3fa94c07 — v0.1.38 · active just now
📱 Phone phone-77 — v299 · active 20 min ago
❔ Device b81d20ee — version unknown (older build) · active never

[2026-10-20T08:15:30.123Z] import: …: can't open '…'`,
  });
  $('[data-do="diagCopy"]').click();
  await said('✓ Diagnostics copied');
  expect(copied).toEqual([Object.values(reports[1]!).join('\n\n')]);
  vi.useRealTimers();
});

test('a device is what the relay has it as, else what its version looks like', () => {
  const versions = { a: '0.1.35', b: 299, c: '299', d: '<b>1.0</b>', e: 'v1.2.3' };
  const devices = Object.fromEntries(Object.entries(versions).map(([id, v]) => [id, { v }]));
  const lines = deviceLines({ devices, roster: { c: { kind: 'desktop' } }, self: '' });
  expect(lines.map(({ who, state: how }) => `${who} ${how.split(' · ')[0]}`)).toEqual([
    '💻 Family computer v0.1.35',
    '📱 Phone v299',
    '💻 Family computer v299',
    '❔ Device version unknown (older build)',
    '💻 Family computer v1.2.3',
  ]);
});

test.each<[UpdaterStatus | null, string]>([
  [{ state: 'downloading', percent: 37 }, 'Downloading — 37%'],
  [
    { state: 'downloading', percent: 37, version: '1.4.2', bps: 2.5 * 2 ** 20 },
    'Downloading v1.4.2 — 37% (2.5 MB/s)',
  ],
  [
    { state: 'error', message: '' },
    'Update failed: no connection to the update server — it retries automatically.',
  ],
  [null, ''],
])('the updater in words: %j', (status, words) => expect(_updStatusText(status)).toBe(words));

test('a download that is stuck can be tried again, also when it began before the settings were opened', async () => {
  const retries = [{ ok: false as const, error: 'No connection' }, { ok: true as const }];
  const bridge = fakeBridge({
    ...usual,
    'updater:retry': () => retries.shift()!,
    'updater:check': () => ({ ok: false, error: 'Not now' }),
  });
  watchUpdates();
  state.config = {};
  bridge.emit('updater:status', { state: 'stalled', percent: 40 });
  renderDesktopSettings();
  const button = $<HTMLButtonElement>('#updCheckBtn');
  const look = () => [text('#updCheckBtn'), button.disabled];
  expect([text('#updStatus'), ...look()]).toEqual([expect.stringContaining('stuck at 40%'), 'Retry', false]);
  button.click();
  expect(look()).toEqual(['Retry', true]);
  await vi.waitFor(() =>
    expect(text('#updStatus')).toMatch(/^No connection — Quit Kinhaven and open it again/),
  );
  expect(look()).toEqual(['Retry', false]);
  bridge.emit('updater:status', { state: 'downloading', percent: 41 });
  expect([text('#updStatus'), ...look()]).toEqual(['Downloading — 41%', 'Check for updates now', true]);
  bridge.emit('updater:status', { state: 'current' });
  button.click();
  await vi.waitFor(() =>
    expect([text('#updStatus'), ...look()]).toEqual(['Not now', 'Check for updates now', false]),
  );
});
