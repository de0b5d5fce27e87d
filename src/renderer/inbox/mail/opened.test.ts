// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { InboxItem } from '../../../shared/document';
import { listenForActions } from '../../core/actions';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLists, state } from '../../core/state';
import { NO_SUBJECT } from '../item';
import { inboxScreen } from '../screen';
import { takeWritten } from '../screen/date-row';
import { choicesFor } from './filing-controls';
import { openedMail } from './index';
import { _currentEmailId, closeEmailModal, openEmailModal } from './opened';
import { allowKinhavenSuggest } from './suggestion';

openedMail();
inboxScreen();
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
const suggestion = { _v: 17, tldr: 'The fair', relatedTo: 'ava' };

beforeEach(() => {
  fakeBridge({ 'storage:set': () => true, 'calendar:add-event': (event) => ({ id: 'e', ...event }) });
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

test('a photo that Nana sends without a word is from her, and not called “(no subject)” in the newsletter', async () => {
  const photo = { filename: 'a.jpg', contentType: 'image/jpeg', path: '/pending/a.jpg' };
  fakeBridge({ 'storage:set': () => true, 'attachment:save': () => ({ ok: true, path: '/archive/a.jpg' }) });
  state.events = [];
  // The relay tells her address alone.
  state.people = [{ id: 'n', name: 'Nana', email: 'M.Hill52@mail.example' }];
  const from = { from: 'm.hill52@mail.example', fromName: 'm.hill52' };
  state.inbox = [mail('a', { ...from, subject: NO_SUBJECT, attachments: [photo] })];
  await openEmailModal('a');
  $('[data-do=addAttachmentToTimeline]').click();
  await expect.poll(() => state.events).toMatchObject([{ text: 'From Nana', photo: '/archive/a.jpg' }]);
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
  expect(choicesFor('b')).toEqual({});

  choose('__newfolder__');
  const form = $('.veil.show .dialog');
  form.querySelector('input')!.value = ' school ';
  form.querySelector<HTMLElement>('[data-ok]')!.click();
  expect(picker().value).toBe('School');

  await allowKinhavenSuggest('b');
  expect(choicesFor('b').folder).toBe('rcp:rl-1');
  expect([...picker().options].filter(({ textContent }) => textContent.includes('(new)'))).toEqual([]);
});

test('what was chosen and written beside an e-mail outlasts a press of its other buttons, and decides', async () => {
  const date = (day: number, title: string) => ({ date: `2099-06-${day}`, time: '09:00', title });
  state.family.push({ id: 'theo', name: 'Theo' });
  state.inbox = [
    mail('a', { suggestion, proposals: [date(12, 'Fair'), date(13, 'Choir'), date(14, 'Camp')] }),
  ];
  await allowKinhavenSuggest('a');
  const press = async (label: string) => {
    $(`.suggested [aria-label="${label}"]`).click();
    await new Promise((done) => setTimeout(done, 5));
  };
  ($('#fileChildSelect') as HTMLSelectElement).value = 'Theo';
  $('#fileChildSelect').dispatchEvent(new Event('change', { bubbles: true }));
  choose('School');
  ($('#fileRemember') as HTMLInputElement).checked = false;
  await press('Tweak before saving: Fair');
  ($('#sugEdit-a-0-title') as HTMLInputElement).value = 'School fair';
  await press('Not needed: Choir');
  await press('Add to calendar: Camp');
  expect(choicesFor('a')).toEqual({ child: 'Theo', folder: 'School', remember: false });
  expect([words('#fileBtn'), state.calendar.events.length]).toEqual(['📥 File under Theo', 1]);
  expect(takeWritten(state.inbox[0]!, $('.suggested'))).toBe(true);
  expect(state.inbox[0]!.proposals).toEqual([
    { ...date(12, 'Fair'), written: { title: 'School fair' } },
    { ...date(13, 'Choir'), dismissed: true },
    { ...date(14, 'Camp'), added: true },
  ]);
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
  state.inbox = [mail('a', { suggestion, proposals: dates })];
  state.calendar.events = [{ id: 'e', date: '2099-06-12', time: '08:00', title: 'on the 12th' }];
  await allowKinhavenSuggest('a');
  const rows = [...document.querySelectorAll('.suggested .mail-date')].map((row) => row.textContent);
  expect(rows).toEqual([expect.stringContaining('✓ In calendar'), expect.stringContaining('✓ On calendar')]);
  expect(words('.suggested')).toContain('1 suggestion dismissed · restore');
});
