// @vitest-environment happy-dom
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { createFamily } from '../../../tools/phone';
import { startRelay, type LocalRelay } from '../../../tools/relay/server';
import { trustingFetch } from '../../../tools/relay/trust';
import { listenForActions } from '../core/actions';
import { $ } from '../core/basics';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { blockedSenders, fetchInboxBlockedDesk } from './blocked-view';

let relay: LocalRelay;
let access: { account: string; token: string };

beforeAll(async () => {
  relay = await startRelay();
  access = await createFamily(relay);
  vi.stubGlobal('fetch', trustingFetch(relay.certificate));
  listenForActions();
  listenForDialogs();
  blockedSenders();
});
afterAll(() => {
  vi.unstubAllGlobals();
  return relay.close();
});
beforeEach(() => {
  document.body.innerHTML = '<i id="toast"></i><div id="inboxBlockedTop" hidden></div>';
  relay.account().turnedAway.clear();
  state.config = {};
  fakeBridge({
    'storage:set': () => true,
    'relay:get-metadata': () => ({ ok: true, url: relay.url, paired: true, ...access }),
  });
});

const words = (element: Element | null) => element?.textContent?.replace(/\s+/g, ' ').trim();
const card = () => words($('inboxBlockedTop'));
const dialog = () => words($('inboxBlockedVeil'));
const press = (label: string) =>
  [...document.querySelectorAll('button')].findLast((each) => words(each) === label)!.click();

test('a parent says whom the family knows, and is asked about nobody twice', async () => {
  const grandad = { from: 'arthur@club.example', name: '<b>Grandad</b>', subject: 'The lake' };
  for (const mail of [grandad, grandad, { from: 'Offers@sunny.example' }]) await relay.receive(mail);
  await fetchInboxBlockedDesk();
  expect(card()).toMatch(/^📨 2 people tried .*Do you know any of them\? Have a look$/);
  press('Have a look');
  expect(dialog()).toContain('<b>Grandad</b> arthur@club.example “The lake” 2 emails · last tried');
  expect(dialog()).toContain('offers@sunny.example last tried');

  relay.next('POST /v1/email/blocked', { status: 500 });
  press('Not them');
  await vi.waitFor(() => expect(words($('toast'))).toBe('Could not save — try again'));
  press('Not them');
  await vi.waitFor(() => expect(dialog()).not.toContain('sunny'));
  expect(card()).toMatch(/^📨 <b>Grandad<\/b> tried .*Do you know them\? Have a look$/);
  press('✓ I know them — allow');
  await vi.waitFor(() => expect(dialog()).toBe('All done ✓ Nobody is waiting on an answer. Close'));
  expect(words($('toast'))).toBe('✓ <b>Grandad</b> can email your inbox now');
  expect(state.config.emailAllowlist).toEqual(['arthur@club.example']);
  expect($('inboxBlockedTop')).toMatchObject({ hidden: true, textContent: '' });
});

test('whom the other parent has answered for already is asked about no more', async () => {
  for (const from of ['pete@lake.example', 'shop@sun.example']) await relay.receive({ from });
  await fetchInboxBlockedDesk();
  press('Have a look');
  relay.account().turnedAway.clear();
  press('Not them');
  await vi.waitFor(() => expect(dialog()).toMatch(/^All done/));
  expect([card(), words($('toast'))]).toEqual(['', '']);
});

test('a relay that can’t be asked leaves the card as it was', async () => {
  for (let sender = 0; sender < 50; sender++) await relay.receive({ from: `${sender}@x.example` });
  await fetchInboxBlockedDesk();
  relay.next('GET /v1/email/blocked', { status: 503 });
  await fetchInboxBlockedDesk();
  expect(card()).toContain('50 people');
  expect(card()).not.toContain('full');
  press('Have a look');
  expect(dialog()).toContain('⚠️ This list is full');
});
