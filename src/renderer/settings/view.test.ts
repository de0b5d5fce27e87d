// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { Config, Person } from '../../shared/document';
import type { Seat } from '../co-parent/seat';
import { listenForActions } from '../core/actions';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync, type RelayState } from '../core/sync-state';
import { settings } from '.';
import { changePhotoFolder } from './cards/photos';
import { answers } from './fake-answers';
import { renderDesktopSettings } from './view';

beforeAll(() => {
  listenForActions();
  settings();
});
beforeEach(() => {
  document.body.innerHTML = '<section id="view-settings"></section><p id="toast"></p>';
  Object.assign(state, { view: 'settings', family: [], people: [], config: {}, listOps: [] });
  _sync.relay = { paired: true, url: '', account: '' };
});

const card = (title: string): string =>
  document.querySelector(`[aria-label="${title}"]`)?.textContent.replace(/\s+/g, ' ').trim() ?? '';

let seat: Seat | null = null;

/** As it stands once the relay has answered. */
async function draw(config: Config, relay: Partial<RelayState> = {}): Promise<void> {
  fakeBridge({
    ...answers,
    'relay:coparent-status': () =>
      seat ? { ok: true, ...seat, joinedAt: null } : { ok: false, error: 'offline' },
  });
  state.config = config;
  Object.assign(_sync.relay, relay);
  renderDesktopSettings();
  await new Promise((done) => setTimeout(done));
}

test('a new family, and one with everybody in it', async () => {
  await draw({});
  expect([card('Children'), card('Contacts & people'), card('Newsletter')]).toEqual([
    expect.stringContaining('No children added yet.'),
    expect.stringContaining('No contacts yet — grandparents, teachers, friends…'),
    expect.stringContaining('0 subscribers will receive it'),
  ]);
  state.family = [
    { id: 'k1', name: '' },
    { id: 'k2', name: 'Theo', photoData: 'data:x', photo: '/a.jpg' },
  ];
  state.people = [
    { id: 'p1', name: 'Ben', relationship: 'partner' },
    { id: 'p2', name: 'Nana', relationship: 'grandparent', email: 'nana@mail.example', canReceive: true },
    { id: 'p3', name: 'Jo', relationship: 'neighbour' } as Person,
  ];
  renderDesktopSettings();
  expect(card('Children')).toContain('? no birthday set Edit');
  expect(document.querySelector('.avatar img')?.getAttribute('src')).toBe('data:x');
  expect(card('Contacts & people')).toMatch(
    /manage Nana ?Grandparent · nana@mail.example Edit Jo ?Contact Edit$/,
  );
  expect(card('Newsletter')).toContain('1 subscriber will receive it');
});

const rows = {
  invite: 'Invite co-parent',
  again: 'Send another invite',
  copy: 'Send full copy',
  remove: 'Remove access…',
  code: 'Change access code…',
  join: 'Join a family…',
  reenter: 'Enter new invite',
};

// The relay's last answer stays for as long as the page lives: the cases without one come first.
test.each<{
  what: string;
  config?: Config;
  relay?: Partial<RelayState>;
  seat?: Seat;
  says: string;
  offers: (keyof typeof rows)[];
}>([
  { what: 'nothing noted', says: 'Not set up yet.', offers: ['invite', 'code', 'join'] },
  {
    what: 'an invite noted, offline',
    config: { onboard: { coparent: 'invited' } },
    says: 'Invite sent — waiting for them to join',
    offers: ['again', 'code', 'join'],
  },
  {
    what: 'a device noted, offline',
    config: { onboard: { coparent: 'auto' } },
    says: 'Connected ✓ — folders marked',
    offers: ['copy', 'remove', 'code', 'join'],
  },
  {
    what: 'the co-parent’s own',
    config: { isCoParent: true },
    says: 'Connected ✓ — this computer is joined to the family account as co-parent.',
    offers: ['reenter'],
  },
  {
    what: 'the archive',
    config: { archiveMachine: true },
    relay: { archiveOnly: true },
    says: "Backing up ✓ — this computer is your family's archive.",
    offers: ['reenter'],
  },
  {
    what: 'a free place, whatever was noted',
    config: { onboard: { coparent: 'auto' } },
    seat: { joined: false, hasSecret: false },
    says: 'No co-parent has access right now.',
    offers: ['invite', 'code', 'join'],
  },
  {
    what: 'a place that was freed, while its computer still holds the code',
    config: { cpKeyExposed: true },
    seat: { joined: false, hasSecret: false },
    says: 'The co-parent place is free.',
    offers: ['invite', 'remove', 'code', 'join'],
  },
  {
    what: 'a taken place',
    seat: { joined: true, hasSecret: true },
    says: 'Connected ✓ — Your co-parent’s computer has joined this family.',
    offers: ['copy', 'remove', 'code', 'join'],
  },
  {
    what: 'a computer that has left its family',
    config: { onboard: { coparent: 'auto' } },
    relay: { paired: false },
    seat: { joined: true, hasSecret: true },
    says: 'Not set up yet.',
    offers: ['invite', 'code', 'join'],
  },
  {
    what: 'a co-parent who has left the family',
    config: { isCoParent: true },
    relay: { paired: false },
    says: 'Not connected right now — this computer has left the family account',
    offers: ['reenter'],
  },
  {
    what: 'lost access',
    relay: { authLost: '2026-01-02' },
    seat: { joined: true, hasSecret: true },
    says: 'Not connected right now — this computer has lost access',
    offers: ['copy', 'remove', 'code', 'join'],
  },
])('the co-parent card with $what', async ({ config = {}, relay, seat: answer = null, says, offers }) => {
  seat = answer;
  await draw(config, relay);
  const text = card('Co-parent');
  expect(text).toContain(says);
  const buttons = [...document.querySelectorAll('[aria-label="Co-parent"] button')];
  expect(buttons.map((each) => each.textContent.trim())).toEqual(offers.map((name) => rows[name]));
});

test.each<[Config, Partial<RelayState>, string, string]>([
  [{}, {}, 'Delete my family account', 'The archive on this computer is NOT deleted.'],
  [{ isCoParent: true }, {}, 'Leaving Kinhaven', 'only be done by the parent who set it up'],
  [
    { isCoParent: true },
    { archiveOnly: true },
    'Leaving Kinhaven',
    'an archival copy, not the family account',
  ],
])('who may delete the account: %j %j', async (config, relay, title, words) => {
  await draw(config, relay);
  expect(card(title)).toContain(words);
});

test('a folder of photos is chosen, copied from at once, and left alone when the picker is closed', async () => {
  const picks = [
    { ok: false, canceled: true },
    { ok: true, folder: '/photos', imageCount: 7 },
  ];
  const { calls } = fakeBridge({
    ...answers,
    'dialog:pick-folder': () => picks.shift() as { ok: false },
    'archive:count': () => ({ ok: true, count: 0 }),
    'archive:index-folder': () => ({ ok: true, total: 7, copied: 7, skipped: 0, archived: 7 }),
  });
  await changePhotoFolder();
  expect([state.config, calls.length]).toEqual([{}, 1]);
  await changePhotoFolder();
  expect(state.config).toMatchObject({ photoFolder: '/photos', photoCount: 7 });
  expect(document.querySelector('#toast')?.textContent).toBe('Photo folder updated ✓');
  expect(card('Photos & storage')).toMatch(/\/photos They are kept as files/);
});
