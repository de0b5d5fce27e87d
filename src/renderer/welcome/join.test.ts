// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import { listenForActions } from '../core/actions';
import { $ } from '../core/basics';
import { listenForDialogs, openDialog } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { html } from '../core/markup';
import { state } from '../core/state';
import { _inviteIdIn, joinExistingFamily } from './join';
import { _fmtAccessCode, openJoinDoor } from './join-screen';
import { followLink, followLinkSoon } from './links';

const id = '0123456789abcdef0123456789abcdef';
const opened: string[] = [];

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  provide({
    openLetterModal: (kid) => void opened.push(`letter ${kid}`),
    openReplyModal: (month, kid) => void opened.push(`reply ${month} ${kid}`),
    toggleNewsletterSubscriber: (email, receives) => void opened.push(`${email} ${receives}`),
  });
});
beforeEach(() => {
  document.body.innerHTML = `<i id="toast"></i><i id="s-main" class="screen"></i><div id="s-join-family" class="screen"></div>`;
  state.config = {};
  state.family = [];
  opened.length = 0;
});

test.each([
  [` ${id} `, id],
  [id.toUpperCase(), id],
  [`https://relay.example/join/${id}`, id],
  [`https://relay.example/#join=${id}`, id],
  [`kinhaven://join?invite=${id}&from=mail`, id],
  [`1234 ${'f'.repeat(6)}${'a'.repeat(64)}`, 'a'.repeat(64)],
  [id.slice(0, 15), null],
])('the invite in %j', (pasted, found) => expect(_inviteIdIn(pasted)).toBe(found));

test('a code is folded as the invite’s seal reads it, and the caret stays where somebody is mending', () => {
  const field = document.createElement('input');
  const typed = (text: string, caret = text.length) => {
    field.value = text;
    field.setSelectionRange(caret, caret);
    _fmtAccessCode(field);
    return [field.value, field.selectionStart];
  };
  expect([typed('abcd'), typed('oil9e'), typed(' ab cd.efg hij k'), typed('ABCD-EXG-HJK', 6)]).toEqual([
    ['ABCD', 4],
    ['0119-E', 6],
    ['ABCD-EFG-H1J', 12],
    ['ABCD-EXG-HJK', 6],
  ]);
});

test('links open a screen or a form; what lacks its parts does nothing', () => {
  for (const link of [
    'kinhaven://write-letter/k1',
    'KINHAVEN://write-letter/all',
    'kinhaven://write-letter/',
    'kinhaven://reply-newsletter/2026-03/k1',
    'kinhaven://reply-newsletter/2026-03',
    `kinhaven://join?invite=${id.slice(0, 15)}`,
    'kinhaven://constructor/x',
  ])
    followLink(link);
  expect(opened.splice(0)).toEqual(['letter k1', 'letter all', 'reply 2026-03 k1']);
  expect(document.querySelector('.screen.active')).toBeNull();

  state.config.archiveMachine = true;
  followLink(`https://any.example/#join=${'ab'.repeat(35)}`);
  expect([$('joinKicker')?.textContent, $<HTMLInputElement>('joinInviteId')?.value]).toEqual([
    'Your own computer',
    'ab'.repeat(32),
  ]);
});

test('a link waits until no dialog is open', async () => {
  vi.useFakeTimers();
  onTestFinished(() => void vi.useRealTimers());
  const { close } = openDialog(html`<h2>A letter</h2>`);
  followLinkSoon('kinhaven://write-letter/k1');
  await vi.advanceTimersByTimeAsync(0);
  expect($('toast')?.textContent).toBe('That link opens as soon as this is closed');
  close();
  const second = openDialog(html`<p>Send it?</p>`);
  await vi.advanceTimersByTimeAsync(60_000);
  expect(opened).toEqual([]);
  second.close();
  await vi.advanceTimersByTimeAsync(1000);
  expect(opened).toEqual(['letter k1']);
});

test('stopping the newsletter is asked first, and a damaged address stops nothing', () => {
  expect(() => followLink('kinhaven://unsubscribe/%E0%A4%A')).toThrow(URIError);
  const answer = (button: string) => {
    followLink('kinhaven://unsubscribe/nana%40example.com');
    expect(document.querySelector('.question')?.textContent).toContain('nana@example.com');
    document.querySelector<HTMLElement>(`.dialog ${button}`)?.click();
  };
  answer('[data-no]');
  expect(opened).toEqual([]);
  answer('[data-ok]');
  expect(opened).toEqual(['nana@example.com false']);
});

test('a spent invite is kept whatever its list of children and folders holds, and not called kept while the disk refuses', async () => {
  let full = true;
  const saved: string[] = [];
  fakeBridge({
    'storage:set': (key) => !full && !!saved.push(key),
    'archive:count': () => ({ ok: true, count: 0 }),
    'relay:invite-accept': () => ({
      ok: true,
      account: 'feedfacefeedface',
      kids: [null, { id: 'k1', name: 'Ava', dob: '2019-03-02' }] as never,
      access: { folders: [null, { id: 'beach', icon: 7 }] },
      archiveOnly: false,
    }),
  });
  state.config = { coParentSeeded: { phone: 5 } };
  openJoinDoor('coparent');
  $<HTMLInputElement>('joinInviteId')!.value = id;
  $<HTMLInputElement>('joinAccessCode')!.value = 'ABCD-EFG-HJK';
  const joined = joinExistingFamily();
  await expect.poll(() => document.querySelector('.question')?.textContent).toMatch(/couldn’t save/);
  expect([$('toast')?.textContent, $<HTMLButtonElement>('joinSubmitBtn')?.disabled]).toEqual(['', true]);
  // Its invite is spent: there is no way back.
  expect(document.querySelector('[data-do=joinBack]')).toBeNull();
  full = false;
  document.querySelector<HTMLElement>('[data-ok]')?.click();
  await joined;
  expect(saved.slice(0, 2)).toEqual(['config', 'family']);
  expect(state.family).toEqual([{ id: 'k1', name: 'Ava' }]);
  expect(state.config.folders?.at(-1)).toMatchObject({
    id: 'beach',
    name: 'Folder',
    type: 'custom',
    icon: '📁',
  });
  // What another account's computers were sent is no copy in this one.
  expect(state.config.coParentSeeded).toBeUndefined();
  expect([$('toast')?.textContent, $<HTMLButtonElement>('joinSubmitBtn')?.disabled]).toEqual([
    "✓ You're in — welcome to the family account",
    false,
  ]);
});
