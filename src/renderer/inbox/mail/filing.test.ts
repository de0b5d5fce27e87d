// Filing e-mails with a real relay between two parents' computers.

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { FamilyDocument, FileEmailOp, Moment, Suggestion } from '../../../shared/document';
import type { IncomingMail } from '../../../../tools/relay/mail';
import { openFamily, startComputer, type Disk, type TestFamily } from '../fake-computer';

let family: TestFamily;
let disk: Disk;
let home: Awaited<ReturnType<typeof start>>;

const records = (): Partial<FamilyDocument> => ({
  config: { folders: [{ id: 'f_school', name: 'School', type: 'custom', icon: '🎓' }] },
});

beforeAll(async () => {
  family = await openFamily();
});
afterAll(() => {
  vi.unstubAllGlobals();
  return family.relay.close();
});
beforeEach(async () => {
  family.relay.behave();
  family.relay.account().mail.clear();
  family.said.length = 0;
  disk = { records: records() };
  home = await start(disk);
});

/** With the files that its archive got, by their names. */
async function start(on: Disk) {
  const archive: string[] = [];
  const computer = await startComputer(family, on, {
    'attachment:save': ({ name, category }) => {
      if (on.full) return { ok: false, error: 'ENOSPC' };
      archive.push(name);
      return { ok: true, path: `/archive/${category}/${name}` };
    },
    'calendar:add-event': (event) => ({ id: `e${archive.length}-${event.title}`, ...event }) as never,
    'calendar:upsert-event': (event) => event as never,
  });
  const { state } = computer;
  const { events = [] } = structuredClone(on.records);
  Object.assign(state, {
    events,
    family: [
      { id: 'ava', name: 'Ava' },
      { id: 'theo', name: 'Theo' },
    ],
    calendar: { events: [], deleted: [] },
    memory: { senderRules: {} },
    lettersCards: { folders: {}, items: {}, _migrated: true },
  });
  const [filing, late, replay] = await Promise.all([
    import('./file-email'),
    import('./late-files'),
    import('./replay'),
  ]);
  const { provide } = await import('../../core/hooks');
  provide({ fetchLateFiles: late.fetchLateFiles });
  return { ...computer, ...filing, ...late, ...replay, archive };
}

const file = (name: string, type = 'application/pdf', bytes = Buffer.from(name)) => ({ name, type, bytes });
const slip = file('slip.pdf');
const garden = file('garden.jpg', 'image/jpeg');

async function arrives(mail: Partial<IncomingMail> = {}, computer = home) {
  await family.relay.receive({ from: 'office@oakfield.example', text: 'Hello', trusted: true, ...mail });
  await computer.checkEmail(true);
  return computer.state.inbox[0]!;
}
/** Into the school's folder, unless it says otherwise. */
async function fileIt(
  item = home.state.inbox[0]!,
  { dates, ...suggestion }: Suggestion = {},
  computer = home,
) {
  computer.use();
  item.suggestion = { folder: 'School', ...suggestion };
  if (dates) item.proposals = dates;
  await computer.fileEmailInKinhaven(item.id);
  await settled();
}
const settled = () => new Promise((done) => setTimeout(done, 30));
const onRelay = () => [...family.relay.account().mail.values()].filter(({ deleted }) => !deleted).length;
const downloads = () => family.relay.calls.filter(({ path }) => path.includes('/attachment/')).length;
const moments = (on = home) => on.state.events.map(({ text, photo }) => photo ?? text);
const filings = () =>
  home.state.listOps.filter(({ kind }) => kind === 'file-email-op') as unknown as FileEmailOp[];

test('a folder that is made for an e-mail is both parents’ from the start, and one that is there stays as it is', async () => {
  const sees = ({ state }: typeof home, id: string) => state.config.folderVisibility?.[id]?.visibility;
  home.state.config.folderVisibility = { f_school: { visibility: 'custom' } };
  await fileIt(await arrives());
  await fileIt(await arrives({ subject: 'Regatta' }), { folder: 'Rowing' });
  expect(family.said.at(-1)).toBe(
    '✓ Filed in 📁 Rowing. Both parents see this new folder and all that you put there.',
  );
  const { id } = home.state.config.folders!.find(({ name }) => name === 'Rowing')!;
  expect([sees(home, id), sees(home, 'f_school')]).toEqual(['family', 'custom']);
  expect(home.state.listOps).toContainEqual(
    expect.objectContaining({
      kind: 'folder-op',
      folder: expect.objectContaining({ id, visibility: 'family' }),
    }),
  );
  // Another computer of hers has never heard of the folder that she keeps to herself. A phone names none by its id.
  const [kept, { folderId: _id, ...phones }] = structuredClone(filings()) as [FileEmailOp, FileEmailOp];
  const second = await start({ records: {} });
  await second.applyFileEmailOp(kept);
  await second.applyFileEmailOp({ ...phones, relayId: 'another' });
  const { folders, folderVisibility } = second.state.config;
  const seen = folders!.flatMap((each) => [[each.name, folderVisibility?.[each.id]?.visibility]]).slice(4);
  expect(seen).toEqual([
    ['School', 'custom'],
    ['Rowing', 'family'],
  ]);
});

test('of an e-mail in a folder that is kept from him the other parent gets the e-mail, and not what the folder is called', async () => {
  home.state.config.folderVisibility = { f_school: { visibility: 'custom' } };
  const item = await arrives();
  await fileIt(item);
  await home.checkEmail(true);
  await settled();
  expect(onRelay()).toBe(1);
  const { opMayLeave } = await import('../../sharing/kinds');
  const told = home.state.listOps.filter(opMayLeave);
  expect(told).toMatchObject([{ act: 'file', folderName: 'a folder' }]);

  // A phone of hers files one that this computer hasn't fetched yet.
  family.relay.account().mail.clear();
  await family.relay.receive({ from: 'office@oakfield.example', text: 'Fees', trusted: true });
  const [relayId = ''] = family.relay.account().mail.keys();
  await home.applyFileEmailOp({ kind: 'file-email-op', relayId, folderId: 'f_school' } as FileEmailOp);
  await settled();
  expect(onRelay()).toBe(1);
  expect(JSON.stringify(told)).not.toMatch(/school/i);
  home._applyTriageToInboxDesk();
  expect(item.folderName).toBe('School');
});

test('both parents’ computers make the same moments of an e-mail, once each', async () => {
  const item = await arrives({ subject: 'Excursion', attachments: [slip, garden] });
  // A double click.
  await Promise.all([
    fileIt(item, { relatedTo: 'THEO', tldr: 'To the museum' }),
    home.fileEmailInKinhaven(item.id),
  ]);
  expect(disk.records.events).toMatchObject([
    {
      type: 'document',
      text: 'To the museum (slip.pdf)',
      kidId: 'theo',
      folderId: 'f_school',
      folderOnly: true,
    },
    { type: 'photo', photo: '/archive/folders/f_school/garden.jpg', from: 'office', emailId: item.relayId },
  ]);
  expect(disk.records.inbox).toMatchObject([{ status: 'filed', folderId: 'f_school', folderName: 'School' }]);
  expect(family.said.at(-1)).toBe('✓ Filed in 🎓 School — find it under “Filed & done”');
  await vi.waitFor(() => expect(onRelay()).toBe(0));
  expect(home.state.memory.senderRules).toMatchObject({ 'office@oakfield.example': { child: 'Theo' } });

  const [op, ...more] = filings();
  expect([op, more]).toMatchObject([{ childName: 'Theo', folderName: 'School', dates: [] }, []]);
  const hers = await start({ records: { config: { isCoParent: true } } });
  for (const _ of 'ab') await hers.applyFileEmailOp(structuredClone(op!));
  expect(hers.state.events.map(({ id }) => id)).toEqual(home.state.events.map(({ id }) => id));
  // Under one id, or the family would soon have two folders of one name.
  expect(hers.state.config.folders).toContainEqual(
    expect.objectContaining({ id: 'f_school', name: 'School' }),
  );
  expect(hers.state.events[0]?.folderId).toBe('f_school');
  expect(hers.state.listOps.map(({ kind }) => kind)).not.toContain('folder-op');

  const before = downloads();
  home.use();
  await fileIt(item);
  expect([home.state.events.length, downloads()]).toEqual([2, before]);
  // Deleted on all devices, the old ids would never show again.
  home.state.config.deletedMoments = Object.fromEntries(
    home.state.events.map(({ id }) => [id, Date.now() - 1]),
  );
  home.state.events = [];
  for (const _ of 'ab') await fileIt(item);
  expect(moments()).toEqual(['/archive/folders/f_school/slip.pdf', '/archive/folders/f_school/garden.jpg']);
});

test('a photo that came without a word isn’t called “(no subject)” in its folder either', async () => {
  await fileIt(await arrives({ subject: '', text: '', attachments: [garden] }));
  expect(home.state.events).toMatchObject([{ text: 'Filed from email (garden.jpg)' }]);
});

test('an e-mail that was taken back and is filed elsewhere takes along what it has left, also on the calendar', async () => {
  const item = await arrives({ subject: 'Swimming', attachments: [slip] });
  const lesson = { date: '2099-06-12', time: '16:00', title: 'Lesson' };
  const dates = [lesson, { date: '2099-06-13', title: 'Carnival' }];
  await fileIt(item, { relatedTo: 'Ava', dates });
  const { events, calendar, config } = home.state;
  events[0]!.text = 'The slip';
  const [first, carnival] = calendar.events;
  Object.assign(first!, { title: 'Swimming, lane 2' });
  // A parent has given this one to both.
  Object.assign(carnival!, { kidId: null, who: 'both' });

  home.markReopened(item);
  home.state.listOps = [];
  await fileIt(item, { folder: 'Sport', relatedTo: 'Theo', dates });
  const sport = config.folders!.find(({ name }) => name === 'Sport')!.id;
  expect(home.state.events).toMatchObject([{ text: 'The slip', folderId: sport, kidId: 'theo' }]);
  expect(calendar.events).toMatchObject([
    { title: 'Swimming, lane 2', kidId: 'theo' },
    { title: 'Carnival', kidId: null },
  ]);
  expect(home.state.listOps).toContainEqual(
    expect.objectContaining({ kind: 'event-folder', folderId: sport, meta: { kidId: 'theo' } }),
  );

  // What a parent has deleted stays so.
  calendar.deleted = [{ id: calendar.events.pop()!.id, at: 1 }];
  await fileIt(item, { relatedTo: 'Theo', dates });
  expect(calendar.events).toHaveLength(1);

  // The same lesson, by another e-mail, for her sister.
  await fileIt(await arrives({ subject: 'Swimming' }), {
    relatedTo: 'Ava',
    dates: [{ ...lesson, title: 'Swimming, lane 2' }],
  });
  expect(calendar.events.map(({ kidId }) => kidId)).toEqual(['theo', 'ava']);
});

test('a file that can’t be fetched holds the relay’s copy until it is here; one that is gone is told', async () => {
  const item = await arrives({
    subject: 'Excursion',
    attachments: [slip, garden, file('empty.txt', '', Buffer.alloc(0))],
  });
  family.relay.next('GET /v1/email/attachment/*', { status: 503 });
  await fileIt(item);
  expect(family.said.at(-1)).toBe(
    '✓ Filed in 🎓 School. “slip.pdf” couldn’t be fetched yet and will follow by itself.',
  );
  expect([moments(), onRelay()]).toEqual([['/archive/folders/f_school/garden.jpg'], 1]);

  // The app is closed meanwhile.
  home = await start(disk);
  await home.checkEmail(true);
  await vi.waitFor(() => expect(home.archive).toEqual(['slip.pdf']));
  await vi.waitFor(() => expect(onRelay()).toBe(0));
  expect(disk.records.events).toHaveLength(2);
  expect(disk.records.config?._lateMailFiles).toEqual([]);

  const other = await arrives({ subject: 'Other', text: 'Words', attachments: [slip, garden] });
  family.relay.next('GET /v1/email/attachment/*', { status: 404 }, 2);
  await fileIt(other);
  expect(moments().at(-1)).toBe(
    "Other\n\nWords\n\n(Couldn't retrieve 2 attachments — re-forward the email if you need the file.)",
  );
  expect(onRelay()).toBe(0);
});

test('a card’s “File in” goes by what it says, also for a recipe whose sender’s mail went elsewhere', async () => {
  const recipe = { subject: 'Scones', text: 'Ingredients:\n2 cups flour\nMethod:\nStir.' };
  await home.quickFile((await arrives(recipe)).id, 'f_school');
  expect([moments(), home.state.events[0]?.folderId]).toEqual([
    [expect.stringContaining('Stir')],
    'f_school',
  ]);
});

test('what this disk has lost of an e-mail comes from the relay again before it lets go', async () => {
  const loses = async (subject: string) => {
    const html = `<p>Dear all, the fair is on 3 July 2026. ${'See you soon! '.repeat(200)}</p>`;
    const item = await arrives({ subject, text: '', html });
    delete item.html;
    return Object.assign(item, { apart: ['html'] });
  };
  const letter = await loses('Letter');
  family.relay.next('GET /v1/email/inbox', { cutAnswerAt: 0 });
  await fileIt(letter);
  expect([moments(), onRelay(), family.said.at(-1)]).toEqual([[], 1, expect.stringMatching(/Go online/)]);
  await fileIt(letter);
  expect([moments(), onRelay()]).toEqual([[expect.stringContaining('Dear all')], 0]);

  const notice = await loses('Notice');
  Object.assign(notice.proposals![0]!, { dismissed: true });
  home.markDone(notice);
  await home.keepMail({ handled: [notice] });
  await settled();
  expect(onRelay()).toBe(1);
  await home.checkEmail(true);
  expect([notice.html, onRelay()]).toEqual([expect.stringContaining('Dear all'), 1]);
  expect(notice.proposals).toMatchObject([{ date: '2026-07-03', dismissed: true }]);
  await home.checkEmail(true);
  await vi.waitFor(() => expect(onRelay()).toBe(0));
});

test.each([[true], [['events']]] as [Disk['full']][])(
  'a full disk leaves the e-mail where it was: %o',
  async (full) => {
    const item = await arrives({ subject: 'Excursion', attachments: [garden] });
    disk.full = full;
    await fileIt(item);
    expect(family.said.at(-1)).toMatch(/this computer’s disk/);
    expect(onRelay()).toBe(1);

    disk.full = false;
    home = await start(disk);
    await home.checkEmail(true);
    expect(home.state.inbox.map(home._inboxHandled)).toEqual([false]);
    await fileIt();
    expect([moments(), onRelay()]).toEqual([['/archive/folders/f_school/garden.jpg'], 0]);
  },
);

test('where an e-mail without files shows, and which of its dates go onto the calendar', async () => {
  const item = await arrives({ subject: 'Fair', text: 'Bring a hat.' });
  const dates = [
    { date: '2099-06-12', title: 'Fair' },
    { date: '2099-06-13', time: '10:00', title: 'Reading for Theo', written: { title: 'Reading' } },
    { date: '2099-06-14', title: 'Set aside', dismissed: true },
    { date: '2099-06-15', title: 'There', added: true },
    { date: '2020-06-01', title: 'Period' },
  ];
  await fileIt(item, { folder: 'School/Term 3', dates });
  expect(home.state.events).toMatchObject([{ type: 'note', text: 'Fair\n\nBring a hat.', kidId: null }]);
  expect(home.state.config.folders?.at(-1)?.name).toBe('Term 3');
  expect(home.state.calendar.events).toMatchObject([
    { title: 'Fair', time: '08:00', type: 'school', kidId: null, notes: 'Bring a hat' },
    { title: 'Reading', time: '10:00', type: 'appointment', kidId: 'theo' },
  ]);

  // An earlier version read it with other hours, and a parent has moved the second one since.
  const misread = (date: string) => ({
    date,
    time: '12:00',
    title: 'Party',
    formerly: { time: '14:00', title: 'Party' },
  });
  const party = await arrives({ subject: 'Party' });
  const { newEntryId } = await import('../entries');
  for (const [date, time] of [
    ['2099-06-20', '14:00'],
    ['2099-06-21', '15:00'],
  ] as const) {
    const { id = '' } = newEntryId(party, { date, time: '14:00', title: 'Party' });
    home.state.calendar.events.push({ id, date, time, title: 'Party', source: 'email' });
  }
  await fileIt(party, { dates: ['2099-06-20', '2099-06-21'].map(misread) });
  expect(home.state.calendar.events.slice(2)).toMatchObject([{ time: '12:00' }, { time: '15:00' }]);

  const places = ['Letters & Cards', 'Timeline', 'Gallery'];
  const filed: Partial<Moment>[] = [];
  for (const folder of places) {
    await fileIt(await arrives({ subject: folder }), { folder });
    filed.push(home.state.events.at(-1)!);
  }
  expect(filed).toMatchObject([
    { folderId: 'letters', folderOnly: true },
    { folderId: null, folderOnly: false },
    { folderId: 'gallery', folderOnly: false },
  ]);
  expect(Object.values(home.state.lettersCards.items)).toMatchObject([{ kind: 'card', from: 'office' }]);

  // Its words come as a page alone.
  const page = await arrives({
    subject: 'Page',
    text: '',
    html: '<p>Dear all,</p><p>Venue: 12 Hall Street</p>',
  });
  await fileIt(page, { dates: [{ date: '2099-07-01', title: 'Play' }] });
  expect(home.state.events.at(-1)?.text).toBe('Page\n\nDear all,\nVenue: 12 Hall Street');
  expect(home.state.calendar.events.at(-1)).toMatchObject({ title: 'Play', notes: '📍 12 Hall Street' });
  expect(filings().at(-1)?.fullBody).toContain('Dear all');

  // Nothing of such a folder leaves this computer.
  const told = filings().length;
  home.state.config.folderReach = { f_school: 'local' };
  await fileIt(await arrives({ subject: 'Ours alone' }));
  expect(filings()).toHaveLength(told);
});

test('what another device filed is taken as it is, dates and all, and nonsense in it is left out', async () => {
  const item = await arrives({ subject: 'Fair', attachments: [garden] });
  const op = {
    kind: 'file-email-op',
    relayId: item.relayId!,
    folderName: ' Fairs ',
    summary: 'The fair',
    attachments: item.attachments,
    dates: [{ date: '2099-06-12', time: '10:00', title: 'Fair' }, { date: '<b>' }, null, 7],
    senderEmail: 'office@oakfield.example',
    updatedAt: Date.now() - 5000,
  } as FileEmailOp;
  family.relay.next('GET /v1/email/attachment/*', { cutAnswerAt: 0 });
  await home.applyFileEmailOp(op);
  expect(home.state.inbox[0]).toMatchObject({
    folderName: 'Fairs',
    filedAt: op.updatedAt,
    keepOnRelay: true,
  });
  expect(moments()).toEqual(['The fair']);
  // The other parent's computer adds the same.
  expect(home.state.calendar.events).toMatchObject([
    { id: `cal-fe-${item.relayId}-d0`, title: 'Fair', date: '2099-06-12', scope: 'shared' },
  ]);
  expect(home.state.listOps.map(({ kind }) => kind)).toEqual(['list-op']);
  expect(onRelay()).toBe(1);
  await home.fetchLateFiles();
  await settled();
  expect([moments().length, onRelay()]).toEqual([2, 0]);

  // Taken back here, it takes along what the phone has put on the calendar.
  const { events } = home.state.calendar;
  home.markReopened(item);
  await fileIt(item, { relatedTo: 'Ava', dates: [{ date: '2099-06-12', time: '10:00', title: 'Fair' }] });
  expect(events.map(({ kidId }) => kidId)).toEqual(['ava']);

  await home.applyFileEmailOp({
    kind: 'file-email-op',
    relayId: '../x',
    attachments: 7,
    dates: 'x',
  } as never);
  expect(home.state.events.at(-1)).toMatchObject({ id: 'fe-x-note', text: 'Filed from email', kidId: null });
});
