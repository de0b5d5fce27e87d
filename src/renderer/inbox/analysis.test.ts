import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { InboxItem } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { ensureLists, state } from '../core/state';
import { analyzeEmail, needsAnalysis } from './analysis';
import { rememberChildFact } from './child-facts';
import { processInboxAnalysisQueue } from './queue';

let saved: string[];

beforeEach(() => {
  vi.useFakeTimers({ now: new Date('2026-06-10T02:00:00Z') });
  vi.stubGlobal('document', { getElementById: () => null });
  saved = [];
  fakeBridge({
    'storage:set': (key) => !!saved.push(key),
    'mail-pages:keep-only': () => undefined,
  });
  Object.assign(state, {
    config: { folders: [{ id: 'f1', name: 'School stuff' }] },
    family: [{ id: 'ava', name: 'Ava' }],
    people: [{ id: 'nana', email: 'Nana@mail.example' }],
    memory: { senderRules: {} },
    lists: {},
    inbox: [],
    view: 'calendar',
  });
  ensureLists();
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
  vi.unstubAllEnvs();
  vi.restoreAllMocks();
});

const mail = (fields: Partial<InboxItem>): InboxItem => ({
  id: 'm1',
  kind: 'email',
  from: 'office@oakfield.example',
  date: '2026-06-10T01:00:00Z',
  ...fields,
});
const excursion = () =>
  mail({
    subject: 'Excursion',
    text: 'The school excursion to the zoo is on 19 June 2026 at 9:00 am. Cost: $12',
  });
const RECIPE = 'Ingredients\n2 cups flour\n1 egg\n\nMethod\nWhisk and bake until golden.';

function rule(child: string | null = null): void {
  state.memory.senderRules['office@oakfield.example'] = {
    id: 'r',
    email: 'office@oakfield.example',
    folderId: 'f1',
    folderName: 'School stuff',
    child,
    hitCount: 1,
    source: 'learned',
    createdAt: 1,
    updatedAt: 1,
    lastUsed: 1,
  };
}

test.each([
  ['US', 'Australia/Sydney', '2026-09-10'],
  ['AU-NSW', 'America/New_York', '2026-10-09'],
  ['', 'America/New_York', '2026-09-10'],
  ['none', 'Australia/Sydney', '2026-10-09'],
])('with the holidays of "%s", in %s, 9/10/2026 is %s', async (holidayRegion, zone, date) => {
  vi.stubEnv('TZ', zone);
  state.config.holidayRegion = holidayRegion;
  const item = mail({ subject: 'Check-up', text: 'Your appointment: 9/10/2026 2:30 pm' });
  await analyzeEmail(item);
  expect(item.proposals).toMatchObject([{ date, time: '14:30' }]);
});

test('an e-mail gets its dates, its folder and the details that a parent looks for', async () => {
  const it = excursion();
  expect(await analyzeEmail(it)).toMatchObject({
    tldr: expect.stringContaining('at 09:00'),
    relatedTo: 'family',
    folder: 'School stuff',
    folderReason: '',
    cost: expect.stringContaining('12'),
    learn: [],
    keepWorthwhile: true,
    safeToDelete: false,
    _v: 17,
  });
  expect(it.proposals).toMatchObject([
    { date: '2026-06-19', time: '09:00', ctx: expect.stringContaining('zoo') },
  ]);
});

test.each<[string, Partial<InboxItem>, object]>([
  ['nothing but a signature', { text: 'Sent from my iPhone' }, { empty: true }],
  ['only a file', { text: '', attachments: [{ id: 'a' }] }, { keepWorthwhile: true, safeToDelete: false }],
  [
    'a few words',
    { text: 'Hello there' },
    { folder: 'Letters & Cards', keepWorthwhile: false, safeToDelete: true },
  ],
  [
    'a relative’s reply',
    { isReply: true, text: 'Lovely! See you on 19 June 2026.' },
    { keepWorthwhile: false, safeToDelete: false },
  ],
  ['a letter from a contact', { from: 'nana@mail.example', text: 'Hello there' }, { safeToDelete: false }],
  ['a recipe', { text: RECIPE }, { safeToDelete: false }],
  ['a question', { text: 'RSVP to Priya' }, { rsvp: 'RSVP to Priya', safeToDelete: false }],
  [
    'a day in another language',
    { text: 'Donnerstag, den 14. Januar ist Elternabend' },
    { safeToDelete: false },
  ],
  [
    'a request',
    { text: 'Theo is unwell.', html: '<p>Theo is unwell. Please collect him' },
    { safeToDelete: false },
  ],
  ['a time behind its sign', { text: 'Training is @7 now' }, { safeToDelete: false }],
  ['numbers of links', { text: 'a7@b.example www.b7.example http://c/7' }, { safeToDelete: true }],
  ['a request in French', { text: 'Veuillez venir le chercher.' }, { safeToDelete: false }],
  [
    'numbers that nobody needs',
    { text: 'All good here.\nhttps://news.example/?id=42\n© 2026 Hillview' },
    { safeToDelete: true },
  ],
])('an e-mail with %s', async (_, fields, suggestion) => {
  const it = mail(fields);
  expect(await analyzeEmail(it)).toMatchObject(suggestion);
  expect(needsAnalysis(it)).toBe(false);
});

test('what a parent forwards goes where the mail of its writer went, and not where she forwarded other mail', async () => {
  const forwards = (from: string) =>
    mail({ from: 'hannah@mail.example', subject: 'Fwd: News', text: `> From: ${from}\n> Hello there` });
  rule('Ava');
  const { 'office@oakfield.example': ofSchool } = state.memory.senderRules;
  state.memory.senderRules['hannah@mail.example'] = { ...ofSchool!, child: 'Theo' };
  const asked = ['Oakfield <office@oakfield.example>', 'Dental <dr@teeth.example>', 'Dr Lindqvist'];
  const said = await Promise.all(asked.map((from) => analyzeEmail(forwards(from))));
  expect(
    said.map(({ folderReason, relatedTo, origSender }) => [folderReason, relatedTo, origSender?.name]),
  ).toEqual([
    ["you've filed mail from office@oakfield.example here before", 'Ava', 'Oakfield'],
    ['', 'family', 'Dental'],
    ['', 'family', 'Dr Lindqvist'],
  ]);
});

test.each([
  ['Date: Fri, 5 Jun 2026 at 16:10', '2026-06-06'],
  ['*Sent:* Friday, June 5, 2026 4:10 PM', '2026-06-06'],
  // By day or by month first? And that of an older e-mail is another day.
  ['Sent: 05/06/2026 16:10\nDate: Mon, 1 Jun 2026', '2026-06-11'],
  // That of the party, which stands below.
  ['Date: Saturday 20 June 2026', '2026-06-11'],
])('"tomorrow" in an e-mail that is forwarded days later, with "%s"', async (header, date) => {
  const headers = ['From: Oakfield <office@oakfield.example>', header, 'Subject: Pool'];
  for (const lines of [headers, headers.toReversed()]) {
    const text = `${lines.join('\n')}\n\nSwimming starts tomorrow at 9 am.`;
    const item = mail({ subject: 'Fwd: Pool', text, date: '2026-06-10T12:00:00Z' });
    await analyzeEmail(item);
    expect(item.proposals).toContainEqual(expect.objectContaining({ date, time: '09:00' }));
  }
});

test('a lesson each week goes on when it is forwarded, and who forwards it means their own "tomorrow"', async () => {
  const text = (said: string): string =>
    `${said}\n\nFrom: Oakfield\nDate: Fri, 5 Jun 2026\nSubject: Choir\n\nChoir is every Tuesday at 4 pm.`;
  const dates = ['Our new choir.', 'Can you take her tomorrow at 3 pm?'].map(async (said) => {
    const item = mail({ subject: 'Fwd: Choir', text: text(said) });
    await analyzeEmail(item);
    return item.proposals?.map(({ date, time, recurring }) => [date, time, !!recurring]);
  });
  // An earlier version has put this day onto the calendar, which then has it once.
  const choir = ['2026-06-16', '16:00', true];
  expect(await Promise.all(dates)).toEqual([[choir], [['2026-06-11', '15:00', false], choir]]);
});

test('where such mail was filed before decides, while that folder exists; a recipe goes to the recipes', async () => {
  rule('Ava');
  const reason = "you've filed mail from office@oakfield.example here before";
  expect(await analyzeEmail(mail({ text: 'Hello there' }))).toMatchObject({
    folder: 'School stuff',
    folderReason: reason,
    relatedTo: 'Ava',
  });
  const recipe = mail({ text: RECIPE });
  expect(await analyzeEmail(recipe)).toMatchObject({ folder: 'School stuff' });
  state.lists.recipes.lists = [
    { id: 'cakes', name: 'Cakes' },
    { id: 'rl-seed-your', name: 'Your recipes' },
  ] as never;
  expect(await analyzeEmail(recipe)).toMatchObject({
    folder: 'rcp:rl-seed-your',
    folderReason: '',
    relatedTo: 'Ava',
  });
  state.lists.recipes.lists.pop();
  expect(await analyzeEmail(recipe)).toMatchObject({ folder: 'rcp:cakes' });
  const waiting = mail({ text: 'Hello there' });
  await analyzeEmail(waiting);
  expect(needsAnalysis(waiting)).toBe(false);
  state.family = [{ id: 'ava', name: 'Eva' }];
  expect(needsAnalysis(waiting)).toBe(true);
  expect([(await analyzeEmail(waiting)).relatedTo, needsAnalysis(waiting)]).toEqual(['family', false]);
  state.config.folders = [];
  expect(needsAnalysis(waiting)).toBe(true);
  expect(await analyzeEmail(waiting)).toMatchObject({
    folderReason: '',
    relatedTo: 'family',
  });
});

test('a new reading keeps what the family made of a date, also where an earlier version noted it apart', async () => {
  const text = [
    'The zoo is on 19 June 2026 at 9:00 am.',
    'Choir is on 22 June 2026.',
    'Camp is on 23 June 2026.',
  ];
  const read = text.map((ctx, i) => ({ date: `2026-06-${[19, 22, 23][i]}`, title: 'As it was', ctx }));
  const it = mail({
    text: text.join('\n'),
    proposals: [{ ...read[0]!, time: '09:00', added: true }, ...read.slice(1)],
  });
  const dates = [
    { ...read[0]!, time: '09:00' },
    { ...read[1]!, dismissed: true },
    { ...read[2]!, date: '2026-06-24', time: '07:30', title: 'Our camp', added: true },
  ];
  it.suggestion = { _v: 13, dates };
  const marks = () =>
    it.proposals!.map(({ date, added, dismissed, written }) => ({ date, added, dismissed, written }));
  const kept = [
    { date: '2026-06-19', added: true },
    { date: '2026-06-22', dismissed: true },
    { date: '2026-06-23', added: true, written: { date: '2026-06-24', time: '07:30', title: 'Our camp' } },
  ];
  expect(needsAnalysis(it)).toBe(true);
  await analyzeEmail(it);
  expect([marks(), it.suggestion]).toEqual([kept, expect.not.objectContaining({ dates })]);
  // Another day is another date, unless the calendar has it there.
  it._propsV = 1;
  it.text = it.text!.replace('22 June', '25 June').replace('23 June 2026', '24 June 2026 at 7:30 am');
  await analyzeEmail(it);
  expect(marks()).toEqual([kept[0], { date: '2026-06-25' }, { ...kept[2], date: '2026-06-24' }]);
});

test('the queue reads all mail that waits, also what arrives meanwhile, saves once, and stops at one that fails', async () => {
  vi.spyOn(console, 'error').mockReturnValue();
  const filed = mail({ id: 'f', text: 'Hello', filed: true });
  state.inbox = [mail({ id: 'a', text: 'Hello' }), mail({ id: 'b', text: 'Hello' }), filed];
  const pass = processInboxAnalysisQueue();
  await processInboxAnalysisQueue();
  expect(state.inbox.map(needsAnalysis)).toEqual([false, true, true]);
  state.inbox.push(mail({ id: 'c', text: 'Hello' }));
  await vi.runAllTimersAsync();
  await pass;
  expect(state.inbox.filter(needsAnalysis)).toEqual([filed]);
  expect(saved.filter((key) => key === 'inbox')).toHaveLength(1);

  const broken = mail({ id: 'd', text: 'Hello' });
  Object.defineProperty(broken, 'suggestion', {
    get: () => undefined,
    set: () => {
      throw new Error('No');
    },
  });
  state.inbox = [broken, mail({ id: 'e', text: 'Hello' })];
  await processInboxAnalysisQueue();
  expect(needsAnalysis(state.inbox[1]!)).toBe(true);
  state.inbox.shift();
  const next = processInboxAnalysisQueue();
  await vi.runAllTimersAsync();
  await next;
  expect(needsAnalysis(state.inbox[0]!)).toBe(false);
});

test('a fact about a child is remembered once, whatever its letters', async () => {
  const facts = () => state.config.childProfiles?.['ava']?.facts.map(({ text }) => text);
  await rememberChildFact('ava', 'Allergic to nuts');
  await rememberChildFact('ava', 'allergic to NUTS');
  await rememberChildFact('', 'Likes owls');
  expect(facts()).toEqual(['Allergic to nuts']);
});
