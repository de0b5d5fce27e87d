// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { EmailPayload } from '../../shared/bridge/relay-rail';
import type { Config } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge, type Answers } from '../core/fake-bridge';
import { state } from '../core/state';
import { coParent } from '.';
import { openCoParentInvite } from './invite';
import { inviteMail } from './invite-mail';

const joinUrl = 'https://relay.example/join/0123456789abcdef';
const accessCode = 'E2S6-NDH-6VW';
const made = { ok: true, inviteId: '0123456789abcdef', accessCode, joinUrl, expiresAt: null } as const;
const system = ['health', 'gallery', 'timeline', 'letters'];

let granted: { model: number; folders: { id: string }[] }[];
let mails: EmailPayload[];

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  coParent();
});
beforeEach(() => {
  document.body.innerHTML = '<main id="mainview"></main><p id="toast"></p>';
  granted = [];
  mails = [];
  state.listOps = [];
  state.people = [];
  state.family = [
    { id: 'k1', name: 'Ava' },
    { id: 'k2', name: 'Theo' },
  ];
});

function open(config: Config, answers: Answers = {}): void {
  fakeBridge({
    'storage:set': () => true,
    'relay:coparent-status': () => ({ ok: false, error: 'offline' }),
    'relay:invite-generate': ({ access }) => {
      granted.push(access as (typeof granted)[0]);
      return made;
    },
    'relay:newsletter-send': (mail) => {
      mails.push(mail);
      return { ok: true, sent: 1, failed: 0 };
    },
    ...answers,
  });
  state.config = config;
  openCoParentInvite();
}

const text = (selector: string): string =>
  document.querySelector(selector)?.textContent.replace(/\s+/g, ' ').trim() ?? '';
const button = (label: string): HTMLButtonElement => {
  const found = [...document.querySelectorAll('button')].find((each) => each.textContent.trim() === label);
  if (!found) throw new Error(`No button "${label}" in: ${text('.dialog')}`);
  return found;
};
async function send(address = ' Ben@Mail.example '): Promise<void> {
  document.querySelector<HTMLInputElement>('#cpInviteEmail')!.value = address;
  button('Create secure invite').click();
  await vi.waitFor(() => expect(document.querySelector('#cpCompose:disabled')).toBeNull());
}

test.each([
  [[], 'NO folders yet:', '0 folders'],
  [['health'], 'these folder:', '1 folder'],
  [['health', 'f1'], 'these 2 folders:', '2 folders'],
])('shares %j, says so before, and hands over just these', async (shared, head, counted) => {
  const kept = [...system, 'f1'].filter((id) => !shared.includes(id));
  open({
    folders: [{ id: 'f1', name: 'School' }],
    folderReach: { f1: 'local' },
    folderVisibility: Object.fromEntries(kept.map((id) => [id, { visibility: 'custom' as const }])),
  });
  expect(text('#cpReviewHead')).toBe(`Check before you send — they will see ${head}`);
  expect(text('#cpReview').startsWith('Nothing shared — they’d get the calendar')).toBe(!shared.length);
  expect(text('#cpReview').includes('they get just the name: School')).toBe(shared.includes('f1'));
  await send();
  expect(granted).toMatchObject([{ model: 2 }]);
  expect(granted[0]!.folders.map(({ id }) => id).toSorted()).toEqual([...shared].toSorted());
  expect(text('#toast')).toBe(`✓ Invite ready · sharing ${counted}`);
});

test('a folder flips at a tap, is told to the other computer, and keeps the focus', async () => {
  open({ folders: [{ id: 'f1', name: '<School>' }], folderVisibility: { f1: { visibility: 'custom' } } });
  const chip = (): HTMLElement => document.querySelector<HTMLElement>('[data-id="f1"]')!;
  chip().focus();
  chip().click();
  expect([chip().title, chip().textContent.trim(), document.activeElement === chip()]).toEqual([
    'Tap to make Admin only',
    '📁 <School>',
    true,
  ]);
  expect(state.listOps).toMatchObject([
    { kind: 'folder-vis-op', visibility: 'family' },
    { kind: 'folder-op' },
  ]);
  chip().click();
  expect(state.config.folderVisibility).toEqual({ f1: { visibility: 'custom' } });
});

test('the link goes by mail and the code never does; only its own buttons close what is shown once', async () => {
  open({ parentNames: { admin: 'Hannah' } });
  await send();
  expect(mails).toMatchObject([
    {
      to: ['ben@mail.example'],
      fromName: 'Hannah via Kinhaven',
      subject: "Hannah would like to share Ava, Theo's family archive with you",
    },
  ]);
  expect(mails[0]!.text).toContain(joinUrl);
  expect(JSON.stringify(mails)).not.toContain(accessCode);
  expect(text('.sent')).toContain('Invite emailed to ben@mail.example');
  document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' }));
  document.querySelector<HTMLElement>('.modal-veil')!.click();
  expect(text('#cpCode')).toBe(accessCode);
  button('Done').click();
  expect(document.querySelector('.dialog')).toBeNull();
  expect(state.config.onboard).toEqual({ coparent: 'invited' });
});

test.each<[Answers['relay:newsletter-send'], string]>([
  [() => ({ ok: false, error: 'No <access>' }), "didn't send (No <access>). No problem"],
  [() => ({ ok: true, sent: 0, failed: 1 }), "didn't send. No problem"],
  [() => Promise.reject(new Error('host gone')), "didn't send (host gone). No problem"],
])('an invite whose mail fails still shows its code', async (answer, words) => {
  open({ onboard: { coparent: 'skipped' } }, { 'relay:newsletter-send': answer });
  await send();
  expect([text('#cpCode'), state.config.onboard]).toEqual([accessCode, { coparent: 'skipped' }]);
  expect(text('.sent')).toContain(words);
});

test('what is refused leaves everything as it was typed', async () => {
  const error = 'A co-parent has already joined this family.';
  open({}, { 'relay:invite-generate': () => ({ ok: false, error }) });
  await send('ben');
  expect(text('#toast')).toBe('Enter a valid email address');
  await send('ben@mail.example');
  expect(text('#toast')).toBe(`Could not create invite: ${error}`);
  expect(document.querySelector<HTMLInputElement>('#cpInviteEmail')!.value).toBe('ben@mail.example');
  expect([button('Create secure invite').matches(':disabled'), state.config.onboard]).toEqual([
    false,
    undefined,
  ]);
});

test('names in the mail are text, whatever they hold', () => {
  const { html } = inviteMail('<b>Eve</b>', '"Ava"', 'https://relay.example/join/1?a="&b');
  expect(html).not.toMatch(/<b>Eve|"Ava"|a="/);
  expect(html).not.toContain('<img');
});
