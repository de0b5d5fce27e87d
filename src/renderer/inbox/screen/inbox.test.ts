// @vitest-environment happy-dom
import { afterEach, beforeAll, beforeEach, expect, onTestFinished, test, vi } from 'vitest';
import type { CalendarEvent, EmailTriageOp, InboxItem, Proposal } from '../../../shared/document';
import { COMMENT_HINT } from '../../../shared/mail-text';
import { occurrencesInRange } from '../../../shared/recur';
import { listenForActions } from '../../core/actions';
import { $, uid } from '../../core/basics';
import { answerQuestions } from '../../core/fake-answers';
import { fakeBridge } from '../../core/fake-bridge';
import { provide } from '../../core/hooks';
import { forgetSenderRule, learnSenderFolder } from '../../core/family/sender-rules';
import { ensureLettersCards, ensureLists, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { switchView } from '../../core/views';
import { _inboxHousekeep, _inboxStaleIds } from './housekeeping';
import { onCalendar } from '../entries';
import { inboxScreen } from './index';
import { _isPastDateDesk } from '../date-words';
import { eventNotesFrom } from './event-notes';
import { getContactName } from './contacts';
import { approveProposal } from './to-calendar';
import { renderInbox } from './view';

vi.mock('../heard', () => ({ hasHeardFamily: () => true }));

const DAY = 86_400_000;
const now = new Date(2026, 5, 15, 12).getTime();
const asked = vi.fn<(question: string) => boolean>();
/** `full`: for everything, or for one record alone. */
let disk: { full?: boolean | string; events: CalendarEvent[]; saves: string[] };
/** What the relay was asked to drop. */
let dropped: string[];
let opened: InboxItem | undefined;
/** How far the relay's clock is ahead of this computer's. */
let clock = 0;
const drawn = vi.fn<(item: InboxItem) => void>();

beforeAll(() => {
  inboxScreen();
  listenForActions();
  provide({ openInboxItem: () => opened, renderSuggestion: drawn, quickFile: () => undefined });
});

beforeEach(() => {
  vi.useFakeTimers({ now, toFake: ['Date'] });
  asked.mockReset().mockReturnValue(true);
  answerQuestions(asked);
  vi.stubGlobal('fetch', async (url: string, { method }: RequestInit) => {
    if (method === 'DELETE') dropped.push(url.split('/').at(-1) ?? '');
    return new Response('{}');
  });
  [disk, dropped, opened, clock] = [{ events: [], saves: [] }, [], undefined, 0];
  localStorage.setItem('kh-inbox-housekeep-at', String(now));
  document.body.innerHTML = '<i id="inboxBadge"></i><section id="view-inbox"></section><i id="toast"></i>';
  fakeBridge({
    'storage:set': (key) => !!disk.saves.push(key) && disk.full !== true && disk.full !== key,
    'mail-pages:keep-only': () => undefined,
    'relay:time': () => now + clock,
    'relay:get-metadata': () => ({
      ok: true,
      url: 'https://relay.example',
      token: 't',
      account: 'a',
      paired: true,
    }),
    'calendar:add-event'(event) {
      const stored = { id: uid(), ...event };
      disk.events.push(stored);
      return stored;
    },
  });
  const folders = [{ id: 'f1', name: 'School', icon: '🎓' }];
  Object.assign(state, {
    config: { folders, admin: { name: 'Hannah', email: 'Hannah@home.example' } },
    family: [{ id: 'ava', name: 'Ava' }],
    people: [{ id: 'nan', name: 'Nan', email: ' Nan@Mail.example' }],
    calendar: { events: [], deleted: [] },
    memory: { senderRules: {} },
    lettersCards: null,
    inbox: [],
    dismissedEmails: [],
    listOps: [],
    inboxFilter: undefined,
    inboxSearch: undefined,
  });
  ensureLists();
  ensureLettersCards();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

let count = 0;
function mail(item: Partial<InboxItem>): InboxItem {
  const id = `m${++count}`;
  const known = {
    kind: 'email',
    from: 'office@school.example',
    _propsV: 18,
    date: new Date(now - count).toISOString(),
  };
  state.inbox.push({ id, relayId: `r-${id}`, ...known, ...item });
  return state.inbox.at(-1)!;
}

const settled = () => new Promise((done) => setTimeout(done, 5));
const words = (element: Element | null | undefined) => element?.textContent?.replace(/\s+/g, ' ').trim();
const said = () => words($('toast'));
const rows = () => [...($('inboxFeed')?.children ?? [])].map((row) => words(row.querySelector('h3') ?? row));
const told = () => state.listOps.map((op) => (op as EmailTriageOp).act);

async function press(label: string): Promise<void> {
  const button = [...document.querySelectorAll('button')].find(
    (each) => words(each) === label || each.getAttribute('aria-label') === label,
  );
  if (!button) throw new Error(`There is no button "${label}"`);
  button.click();
  await settled();
}

function search(text: string): void {
  const field = $<HTMLInputElement>('inboxSearch')!;
  field.value = text;
  field.dispatchEvent(new Event('input', { bubbles: true }));
}

test('mail stands under what this parent hasn’t read, what they have, and what is dealt with', async () => {
  switchView('inbox');
  expect(words($('inboxFeed'))).toMatch(/^Nothing to review .* Check mail$/);
  mail({ subject: 'Fair', read: true });
  mail({ subject: 'Swim' });
  mail({ subject: 'Old', status: 'filed', folderName: 'Beach house' });
  mail({ subject: 'Undated', date: undefined });
  renderInbox();
  expect(rows()).toEqual(['2 new', 'Swim', 'Undated', 'Earlier', 'Fair']);
  expect([...document.querySelectorAll('.chip')].map(words)).toEqual([
    'Inbox 3',
    'Unread 2',
    'Filed & done 1',
  ]);
  expect($('inboxBadge')).toMatchObject({ textContent: '2', hidden: false });

  search(' BEACH');
  expect(words($('inboxFeed'))).toBe('No matches Nothing matches “beach”.');
  expect(words(document.querySelector('.chip'))).toBe('Inbox 3');
  await press('Filed & done 1');
  expect(rows()).toEqual(['Old']);
  search('');
  await press('Unread 2');
  expect(rows()).toEqual(['Swim', 'Undated']);
  for (const item of state.inbox) item.read = true;
  renderInbox();
  expect(words($('inboxFeed'))).toBe('All caught up No unread — you’re all caught up. ✓');
  await press('Inbox 3');
  expect(rows()).toEqual(['Fair', 'Swim', 'Undated']);
});

test.each([
  ['nan@mail.example ', 'Nan'],
  ['hannah@home.example', 'Hannah'],
  ['a@b.example', 'a@b.example'],
  ['', 'Unknown'],
])('an e-mail from "%s" is from %s', (address, name) => expect(getContactName(address)).toBe(name));

test('what a sender writes never becomes markup', () => {
  const evil = '"><img src=x onerror=alert(1)>';
  const proposals = [{ date: evil, time: evil, title: evil, ctx: evil, weekdayMismatch: true }];
  const from = `a@b.example${evil}`;
  mail({ from, subject: evil, text: `Venue: 1 Hall Street ${evil}`, proposals, calendarAdded: true });
  mail({ from, subject: `Re: ${evil}`, text: evil });
  mail({ from, subject: evil, status: 'filed', folderName: evil });
  for (const filter of ['inbox', 'done']) {
    state.inboxFilter = filter;
    renderInbox();
    expect($('inboxFeed')!.querySelectorAll('article').length).toBeGreaterThan(0);
    expect($('inboxFeed')!.querySelector('img')).toBeNull();
  }
});

const card = () => words($('inboxFeed')!.querySelector('article'));
const dateRows = () =>
  [...document.querySelectorAll('.mail-date')].map((row) =>
    [...row.querySelectorAll(':scope > span, :scope > .button')].map(words).join(' | '),
  );

test('each date says when it is and whether the calendar has it; those that have passed fold away', () => {
  const day = (date: string, more: Partial<Proposal> = {}): Proposal => ({ date, title: 'Swim', ...more });
  state.calendar.events = [
    { id: '1', date: '2026-06-20', title: 'swim!', time: '08:00' },
    { id: '2', date: '2026-06-21', title: 'Swim', time: '10:00' },
  ];
  mail({
    proposals: [
      day('2026-06-01'),
      day('2026-06-14', { dateEnd: '2026-06-15' }),
      day('2026-06-02', { recurring: 'weekdays', byWeekday: [2, 4], recEvery: 2 }),
      day('2026-06-20'),
      day('2026-06-21', { time: '09:00', timeEnd: '10:00', weekdayMismatch: true }),
      day('2026-06-22', { added: true }),
    ],
  });
  renderInbox();
  expect(dateRows()).toEqual([
    expect.stringMatching(/^2026-06-14 – \w.*15.* \| Swim \| Add to calendar$/),
    '↻ every 2nd Tuesday & Thursday from 2026-06-02 | Swim | Add to calendar',
    '2026-06-20 | Swim | ✓ In calendar',
    '2026-06-21 at 09:00–10:00 | Swim ⚠️ weekday | Add to calendar',
    '2026-06-22 | Swim | ✓ On calendar',
    '2026-06-01 | Swim | Add to calendar',
  ]);
  expect(words(document.querySelector('summary'))).toBe('1 date already gone · show');
  expect($(`pastd-${state.inbox[0]!.id}`)!.children).toHaveLength(1);
  for (const proposal of state.inbox[0]!.proposals!) proposal.dismissed = true;
  renderInbox();
  expect(card()).not.toContain('found');
});

test('a calendar file is left to the phone, which reads it', () => {
  mail({
    text: 'Our term',
    attachments: [{ id: 'a', name: 'Term 1.ICS', type: 'text/calendar', size: 900 }],
  });
  renderInbox();
  expect(words($('inboxFeed'))).toMatch(/Our term 📅 Open this email on your phone/);
});

test('what is on tonight isn’t gone in the evening', () => {
  onTestFinished(() => void vi.unstubAllEnvs());
  vi.stubEnv('TZ', 'America/New_York');
  expect(_isPastDateDesk({ date: '2026-06-15' }, new Date(2026, 5, 15, 21))).toBe(false);
});

const swim = { title: 'Swim', source: 'email', scope: 'shared', kidId: 'ava' };
test.each<[string, Partial<Proposal>, Parameters<typeof approveProposal>[2], Partial<CalendarEvent>]>([
  ['without a time', {}, undefined, { time: '08:00', type: 'school', notes: 'Bring a hat' }],
  ['with a time', { time: '09:30' }, undefined, { time: '09:30', type: 'appointment' }],
  [
    'corrected',
    { time: '09:30' },
    { date: '2026-07-02', time: null },
    { date: '2026-07-02', time: '08:00', type: 'school' },
  ],
  [
    'over several days',
    { dateEnd: '2026-07-03' },
    undefined,
    { notes: expect.stringMatching(/^Bring a hat · Runs until .*3/) as string },
  ],
  [
    'moved behind its last day',
    { dateEnd: '2026-07-03' },
    { date: '2026-07-09' },
    { date: '2026-07-09', notes: 'Bring a hat' },
  ],
  [
    'of a series',
    { recurring: 'weekdays', byWeekday: [3] },
    undefined,
    { recurring: 'weekdays', byWeekday: [3], recEvery: 1, dayOfWeek: 'Wednesday', startDate: '2026-07-01' },
  ],
])('a date %s goes onto the calendar, and the e-mail stays new', async (_, found, corrected, event) => {
  const proposal = { date: '2026-07-01', title: 'Swim', ...found };
  const item = mail({ proposals: [proposal], text: 'Bring a hat.' });
  const before = { ...proposal };
  // A double click.
  await Promise.all([approveProposal(item.id, 0, corrected), approveProposal(item.id, 0, corrected)]);
  expect(disk.events).toEqual([expect.objectContaining({ ...swim, date: '2026-07-01', ...event })]);
  expect(proposal).toEqual({ ...before, added: true, ...(corrected && { written: corrected }) });
  expect([item.read, item.calendarAdded, said()]).toEqual([undefined, true, '✓ Saved to your calendar']);
});

test('"every other Saturday and Sunday" is one weekend on the calendar, and one event each where both parents add it', async () => {
  const series = { recurring: 'weekdays', byWeekday: [0, 6], recEvery: 2 };
  const stay = { date: '2026-07-04', time: '10:00', title: 'At Ben’s', ...series };
  const concert = { date: '2026-07-19', time: '10:00', title: 'Concert' };
  const item = mail({ relayId: 'r', proposals: [stay, concert] });
  await approveProposal(item.id, 0);
  const hers = disk.events;
  const days = hers.flatMap((each) => occurrencesInRange(each, '2026-07-01', '2026-07-31'));
  expect(days.toSorted()).toEqual(['2026-07-04', '2026-07-05', '2026-07-18', '2026-07-19']);
  expect(onCalendar(item, concert)).toBeNull();
  // His computer hasn't heard of hers yet.
  state.calendar.events = [];
  disk.events = [];
  await approveProposal(item.id, 0);
  expect(disk.events.map(({ id }) => id)).toEqual(hers.map(({ id }) => id));
});

test('a date that is on the calendar is added again only when the parent says so', async () => {
  const held = { id: 'x', date: '2026-07-01', title: 'Swim', time: '08:00' };
  state.calendar.events = [held];
  const proposals = [1, 2].map(() => ({ date: '2026-07-01', title: 'Swim' }));
  const item = mail({ proposals });
  asked.mockReturnValueOnce(false);
  await approveProposal(item.id, 0);
  expect([disk.events.length, said()]).toEqual([0, '✓ Already on your calendar']);
  await approveProposal(item.id, 1);
  expect([disk.events.length, said()]).toEqual([1, '✓ Saved to your calendar']);
  expect(proposals).toMatchObject([{ added: true }, { added: true }]);
});

test('what a parent is writing over a date outlives a redraw, and is what gets saved', async () => {
  const item = mail({ subject: 'Camp', proposals: [{ date: '2026-07-01', time: '09:00', title: 'Camp' }] });
  switchView('inbox');
  await press('Tweak before saving: Camp');
  const field = (part: string) => $<HTMLInputElement>(`dedit-${item.id}-0-${part}`)!;
  field('title').value = ' School camp ';
  field('time').value = '';
  mail({ subject: 'Fair' });
  renderInbox();
  expect($(`dedit-${item.id}-0`)!.hidden).toBe(false);
  await press('Save to calendar');
  expect(disk.events).toMatchObject([{ title: 'School camp', time: '08:00' }]);
  expect(card()).toContain('✓ On calendar');
});

test('after that the card offers what comes next: the sender as a contact, a folder, or nothing', async () => {
  const text = 'From: Priya Raman <priya@mail.example>\nVenue: Rivertown Hall. Bring socks. Cost: $18';
  const item = mail({ subject: 'Party', text, calendarAdded: true });
  switchView('inbox');
  expect(card()).toContain('📍 Rivertown Hall · 📝 Bring socks · 💲 $18');
  expect(eventNotesFrom({ text })).toBe('📍 Rivertown Hall · Bring socks · 💲 $18');
  await press('➕ Save Priya as contact');
  expect(state.people.at(-1)).toMatchObject({
    name: 'Priya Raman',
    email: 'priya@mail.example',
    // Nobody has put her on the newsletter.
    canReceive: false,
  });
  expect(said()).toBe('✓ Saved Priya Raman to contacts');
  expect(state.listOps.at(-1)).toMatchObject({ kind: 'people-op', person: { name: 'Priya Raman' } });
  expect(card()).not.toContain('as contact');
  await press('Leave it here');
  expect(item.calendarBannerDismissed).toBe(true);
  expect(card()).not.toContain('What next?');
});

test('mail from a sender whose mail always goes into one folder can go there at once', () => {
  const sender = 'office@school.example';
  mail({ subject: 'Fair' });
  switchView('inbox');
  learnSenderFolder(sender, 'f1', 'School');
  expect(card()).not.toContain('File in');
  learnSenderFolder(sender, 'f1', 'School');
  expect(card()).toContain('📥 File in 🎓 School');
  void forgetSenderRule(sender);
  expect(card()).not.toContain('File in');
});

test('suggested dates go onto the calendar for their child, are set aside, and come back', async () => {
  state.family.push({ id: 'theo', name: 'Theo' });
  const dates = [
    { date: '2026-07-01', title: 'Swim for Ava' },
    { date: '2026-07-02', title: 'Fair' },
  ];
  const item = mail({ proposals: dates });
  const control = (name: string, at = '') => {
    document.body.insertAdjacentHTML(
      'beforeend',
      `<p data-id="${item.id}" data-at="${at}"><button data-do="${name}" data-id="${item.id}">${name}</button></p>`,
    );
    return press(name);
  };
  opened = item;
  await control('approveProposal', '0');
  expect(disk.events).toMatchObject([{ title: 'Swim for Ava', kidId: 'ava' }]);
  await control('dismissSuggestionDate', '1');
  expect(dates).toMatchObject([{ added: true }, { dismissed: true }]);
  await control('restoreSuggestionDates');
  expect(dates[1]).not.toHaveProperty('dismissed');
  expect(drawn).toHaveBeenCalledTimes(3);
});

test('a reply is kept as a letter, and only then does the relay let it go', async () => {
  const { date = '' } = mail({
    subject: 'RE [3]: Lovely photos',
    from: 'nan@mail.example',
    html: '<p>Dear all',
    relayId: 'r1',
  });
  mail({ subject: 'Re: With a photo', attachments: [{ id: 'a' }] });
  switchView('inbox');
  expect([...document.querySelectorAll('.mail .tag')].map(words)).toEqual(['💌 reply', '📧 email']);
  // It may be longer than its card shows.
  expect(document.querySelector('.reply [data-deed="openEmailModal"]')).not.toBe(null);
  document.querySelector<HTMLSelectElement>('.reply select')!.value = 'ava';
  disk.full = 'lettersCards';
  await press('💌 Save to Letters & Cards');
  expect(said()).toMatch('Couldn’t write to this computer’s disk');
  expect([dropped, card()]).toEqual([[], expect.stringContaining('Dear all')]);

  disk.full = false;
  // A double click.
  await Promise.all([press('💌 Save to Letters & Cards'), press('💌 Save to Letters & Cards')]);
  expect([dropped, said()]).toEqual([['r1'], '💌 Saved to Letters & Cards']);
  expect(Object.values(state.lettersCards.items)).toMatchObject([
    {
      kind: 'letter',
      from: 'Nan',
      kidId: 'ava',
      subject: 'Lovely photos',
      text: 'Dear all',
      scope: 'shared',
      createdAt: Date.parse(date),
    },
  ]);
  await press('Filed & done 1');
  expect(card()).toContain('Filed in Letters & Cards');

  // Taken back and saved once more, it is there once, as the family has written it since.
  const [letter] = Object.values(state.lettersCards.items);
  letter!.text = 'Dear Ava';
  await press('↩ Reopen');
  await press('Inbox 2');
  const child = document.querySelector<HTMLSelectElement>('.reply select')!;
  expect(child.value).toBe('ava');
  child.value = '';
  await press('💌 Save to Letters & Cards');
  expect(Object.values(state.lettersCards.items)).toMatchObject([{ text: 'Dear Ava', kidId: null }]);
});

test('done, reopened and deleted mail: what the family’s devices and the relay hear of it', async () => {
  const item = mail({ subject: 'Fair', relayId: 'r1', messageId: 'm1' });
  switchView('inbox');
  await press('Done');
  expect([item.status, item.read, dropped, told()]).toEqual(['actioned', true, ['r1'], []]);
  await press('Filed & done 1');
  expect(card()).toContain('Marked done — no longer in your active inbox');
  await press('↩ Reopen');
  expect([told(), said()]).toEqual([[], 'Back in your inbox']);

  // The folder had another name then.
  Object.assign(item, { filed: true, status: 'filed', folderId: 'f1', folderName: 'Kindergarten' });
  search('school');
  expect(card()).toMatch(/^✓ filed.*Filed in 🎓 School 📂 Open folder/);
  search('');
  await press('↩ Reopen');
  expect([item.filed, told()]).toEqual([false, ['reopen']]);
  await press('Inbox 1');
  asked.mockReturnValueOnce(false);
  await press('Delete');
  expect(state.inbox).toHaveLength(1);
  await press('Delete');
  expect([state.inbox, state.dismissedEmails, told().at(-1), said()]).toEqual([
    [],
    ['m1'],
    'delete',
    'Email deleted',
  ]);
});

test('an archive computer says so when what is done with its mail stays there', () => {
  onTestFinished(() => void Object.assign(_sync.relay, { archiveOnly: false, coParent: false }));
  const roles = [{}, { archiveOnly: true }, { archiveOnly: true, coParent: true }];
  const isTold = roles.map((role) => {
    Object.assign(_sync.relay, role);
    renderInbox();
    return words($('view-inbox'))!.includes('stays in everyone else’s inbox');
  });
  expect(isTold).toEqual([false, true, true]);
});

test('once a day, mail that nobody dealt with for 30 days is tidied away', async () => {
  const dated = (age: number) => new Date(now - age).toISOString();
  mail({ subject: 'Just 30 days', date: dated(30 * DAY), text: `${COMMENT_HINT}\n\nWhat hats!` });
  mail({ subject: 'Old', date: dated(30 * DAY + 1), relayId: 'r-old' });
  mail({ subject: 'Filed', date: dated(400 * DAY), filed: true });
  state.people[0]!.canReceive = true;
  const nans = { date: dated(31 * DAY), from: 'nan@mail.example', relayId: 'r-nan' };
  mail({ ...nans, subject: 'Fwd: Sale', text: 'From: Shop <shop@mail.example>', relayId: 'r-older' });
  const letters = [
    mail({ ...nans, subject: 'Hello from the lake' }),
    mail({ date: nans.date, relayId: 'r-answer', isReply: true, attachments: [{ id: 'lake' }] }),
  ];
  mail({ subject: 'Undated', date: 'soon' });
  mail({ subject: 'Taken back', date: dated(90 * DAY), reopenedAt: now - DAY });
  expect(await _inboxHousekeep(now)).toBe(0);
  // A child has set this computer's clock a month ahead for a game.
  clock = -DAY;
  expect(await _inboxHousekeep(now + 31 * DAY)).toBe(0);
  [clock, disk.saves] = [0, []];
  switchView('inbox');
  await settled();
  expect(state.inbox.map(({ subject }) => subject)).not.toContain('Old');
  expect([state.inbox.length, dropped, told()]).toEqual([6, ['r-old', 'r-older'], ['delete', 'delete']]);
  expect(said()).toBe('2 old emails tidied away — the inbox keeps mail for 30 days');
  // What relatives wrote is done, and each parent keeps a copy.
  expect(letters.map(({ status }) => status)).toEqual(['actioned', 'actioned']);
  expect($('inboxBadge')!.textContent).toBe('3');
  expect([...document.querySelectorAll('.excerpt')].map(words)).toContain('What hats!');
  expect(disk.saves.toSorted()).toEqual(['config', 'dismissedEmails', 'inbox', 'listOps']);
  expect(_inboxStaleIds(state.inbox, now + 31 * DAY)).toHaveLength(2);
});

test('dates are read again with a newer reading, and those on the calendar stay marked so', () => {
  const text = 'The fair is on 3 July 2026. Swimming is on 4 July 2026 at 9am.';
  const proposals = [
    { date: '2026-07-03', title: 'Fair', added: true },
    { date: '2026-07-04', time: '10:00', title: 'Swim', added: true },
  ];
  const item = mail({ text, proposals, _propsV: 8 });
  const reply = mail({ text, isReply: true, _propsV: 8 });
  renderInbox();
  expect(item.proposals?.map(({ date, time, added }) => [date, time, !!added])).toEqual([
    ['2026-07-03', null, true],
    ['2026-07-04', '09:00', false],
  ]);
  expect([reply._propsV, reply.proposals]).toEqual([8, undefined]);
});

test('who is done with an e-mail by keyboard goes on with the next', async () => {
  mail({ subject: 'First' });
  const next = mail({ subject: 'Second' });
  switchView('inbox');
  document.querySelector<HTMLElement>('[data-do=dismissInbox]')!.focus();
  await press('Done');
  expect(document.activeElement?.getAttribute('data-key')).toBe(next.id);
});

test('a long feed is drawn in steps', () => {
  for (let i = 0; i < 300; i++) mail({ subject: `Number ${i}`, status: 'actioned' });
  state.inboxFilter = 'done';
  renderInbox();
  expect(rows().length).toBeLessThan(100);
});
