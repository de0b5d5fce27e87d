// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { InboxItem } from '../../../shared/document';
import { listenForActions } from '../../core/actions';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLists, state } from '../../core/state';
import { choicesFor } from './filing-controls';
import { openedMail } from './index';
import { _currentEmailId, closeEmailModal, openEmailModal } from './opened';
import { allowKinhavenSuggest } from './suggestion';

openedMail();
listenForActions();

const mail = (id: string, more: Partial<InboxItem> = {}): InboxItem => ({
  id,
  relayId: `r-${id}`,
  kind: 'email',
  from: 'office@oakfield.example',
  fromName: 'office',
  subject: 'Fair',
  date: '2026-01-02T03:04:05.000Z',
  text: 'Come!',
  ...more,
});
const suggestion = { _v: 13, tldr: 'The fair', relatedTo: 'ava' };

beforeEach(() => {
  fakeBridge({ 'storage:set': () => true });
  closeEmailModal();
  Object.assign(state, {
    config: { folders: [{ id: 'f1', name: 'School', icon: '🎓' }] },
    family: [{ id: 'ava', name: 'Ava' }],
    people: [{ id: 'p', name: 'Oakfield School', email: 'Office@Oakfield.example' }],
    calendar: { events: [], deleted: [] },
    memory: { senderRules: {} },
    listOps: [],
  });
  ensureLists();
  state.lists.recipes.lists = [{ id: 'rl-1', name: 'Ours' }];
});

const $ = (selector: string) => document.querySelector<HTMLElement>(selector)!;
const words = (selector: string) => $(selector).textContent.replace(/\s+/g, ' ').trim();
const picker = () => $('#fileFolderSelect') as HTMLSelectElement;
function choose(value: string): void {
  picker().value = value;
  picker().dispatchEvent(new Event('change', { bubbles: true }));
}

test('an e-mail is read once, and shows whom the family knows by its address', async () => {
  state.inbox = [mail('a'), mail('b', { from: 'office@oakfield.example.bad', subject: '', text: ' ' })];
  for (const _ of 'ab') await openEmailModal('a');
  expect(state.listOps).toMatchObject([{ kind: 'email-triage-op', relayId: 'r-a', act: 'read' }]);
  expect([words('#emailViewSubject'), words('#emailViewFrom')]).toEqual(['Fair', 'Oakfield School']);
  await openEmailModal('b');
  expect(words('.opened header')).toContain('(no subject) From: office@oakfield.example.bad');
  expect(words('#emailViewText')).toBe('(no text body)');
  closeEmailModal();
  expect(_currentEmailId).toBe(null);
});

test('the pickers begin with the suggestion, and hold for the open e-mail alone', async () => {
  state.inbox = [
    mail('a', { suggestion: { ...suggestion, folder: 'School/Term 3', keepWorthwhile: true } }),
    mail('b', { suggestion: { ...suggestion, folder: 'rcp:rl-1' } }),
  ];
  await allowKinhavenSuggest('a');
  expect(choicesFor('a')).toEqual({ child: 'Ava', folder: 'Term 3', remember: true });
  expect(picker().options[0]?.textContent.trim()).toMatch(/Term 3 \(new\)$/);
  expect(words('#fileBtn')).toBe('📥 File under Ava');
  expect(choicesFor('b')).toEqual({ remember: true });

  choose('__newfolder__');
  const form = $('.veil.show .dialog');
  form.querySelector('input')!.value = ' school ';
  form.querySelector<HTMLElement>('[data-ok]')!.click();
  expect(picker().value).toBe('School');

  await allowKinhavenSuggest('b');
  expect(choicesFor('b').folder).toBe('rcp:rl-1');
  expect([...picker().options].filter(({ textContent }) => textContent.includes('(new)'))).toEqual([]);
});

test.each([
  [null, 'From: Oakfield School office@oakfield.example'],
  [
    { name: 'Nana', email: 'nana@mail.example' },
    'From: Nana nana@mail.example — forwarded by Oakfield School ➕ Save as contact',
  ],
  [{ name: 'Jane Roe', email: '' }, 'From: Jane Roe — forwarded by Oakfield School'],
])('whoever an e-mail says it is from, its sender is named: %o', async (origSender, line) => {
  state.inbox = [mail('a', { suggestion: { ...suggestion, origSender } })];
  await allowKinhavenSuggest('a');
  expect(words('.suggested .details')).toBe(line);
});

test('a date that was set aside counts, and its row is gone', async () => {
  const dates = ['12', '13', '14'].map((day) => ({ date: `2099-06-${day}`, title: `On the ${day}th` }));
  Object.assign(dates[1]!, { dismissed: true });
  Object.assign(dates[2]!, { added: true });
  state.inbox = [mail('a', { suggestion: { ...suggestion, dates } })];
  state.calendar.events = [{ id: 'e', date: '2099-06-12', time: '08:00', title: 'on the 12th' }];
  await allowKinhavenSuggest('a');
  const rows = [...document.querySelectorAll('.suggested .mail-date')].map((row) => row.textContent);
  expect(rows).toEqual([expect.stringContaining('✓ In calendar'), expect.stringContaining('✓ On calendar')]);
  expect(words('.suggested')).toContain('1 suggestion dismissed · restore');
});
