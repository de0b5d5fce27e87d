import { readFileSync, readdirSync } from 'node:fs';
import { join } from 'node:path';
import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { readMail } from '../../../tools/relay/raw-mail';
import type { IncomingMail } from '../../../tools/relay/mail';
import { openFamily, startComputer, type Computer, type Disk, type TestFamily } from './fake-computer';

let family: TestFamily;
let disk: Disk;
let home: Computer;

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
  disk = { records: {} };
  home = await startComputer(family, disk);
});

const arrives = (mail: Partial<IncomingMail> = {}) =>
  family.relay.receive({ from: 'office@oakfield.example', text: 'Hello', trusted: true, ...mail });
const subjects = () => home.state.inbox.map(({ subject }) => String(subject)).toSorted();
const onRelay = () =>
  [...family.relay.account().mail.values()].filter(({ deleted }) => !deleted).map(({ subject }) => subject);
const settled = () => new Promise((done) => setTimeout(done, 50));

test('an e-mail comes with the dates that it and its attachments name', async () => {
  const slip = {
    name: 'slip.txt',
    type: 'text/plain',
    bytes: Buffer.from('Sports day: 19 June 2099, 9:00 am'),
  };
  await arrives({ subject: 'Newsletter', text: 'School photos are on 12 June 2099.', attachments: [slip] });
  await home.checkEmail();
  expect(disk.records.inbox).toMatchObject([
    {
      kind: 'email',
      fromName: 'office',
      subject: 'Newsletter',
      attText: '\n\n[Attachment: slip.txt]\nSports day: 19 June 2099, 9:00 am',
      proposals: [
        { date: '2099-06-12', time: null },
        { date: '2099-06-19', time: '09:00' },
      ],
    },
  ]);
  expect(family.said).toEqual(['1 new email ready to review']);
});

test('each e-mail comes once, also without a Message-ID or with that of another', async () => {
  await arrives({ subject: 'One', text: 'One' });
  await arrives({ subject: 'Two', text: 'Two' });
  for (const subject of ['Scan 1', 'Scan 2']) await arrives({ subject, text: subject, messageId: '<scan>' });
  // Both parents forward it.
  for (const _ of 'ab') await arrives({ subject: 'Fair', text: 'The fair', messageId: '<fair>' });
  await home.checkEmail();
  await home.checkEmail();
  expect(subjects()).toEqual(['Fair', 'One', 'Scan 1', 'Scan 2', 'Two']);
  expect(family.said).toEqual(['5 new emails ready to review', 'No new emails']);
  expect(onRelay()).toHaveLength(6);
});

test('what is dealt with leaves the relay, also when it couldn’t be reached at first', async () => {
  await arrives({ subject: 'Gone', messageId: '<gone>' });
  await arrives({ subject: 'Done' });
  await arrives({ subject: 'Waits' });
  await home.checkEmail();
  family.relay.next('DELETE *', { cutRequestAt: 0 }, 2);
  const [gone, done] = ['Gone', 'Done'].map((name) =>
    home.state.inbox.find(({ subject }) => subject === name)!,
  );
  home.dismissEmail(gone!);
  home.state.inbox = home.state.inbox.filter((item) => item !== gone);
  home.markDone(done!);
  await home.keepMail({ handled: [gone!, done!] });
  await settled();
  expect(onRelay()).toHaveLength(3);
  await home.checkEmail();
  await vi.waitFor(() => expect(onRelay()).toEqual(['Waits']));
  expect(subjects()).toEqual(['Done', 'Waits']);

  // Newer mail hides it from the check.
  family.relay.next('DELETE *', { cutRequestAt: 0 });
  home.markDone(home.state.inbox.find(({ subject }) => subject === 'Waits')!);
  await home.keepMail({ handled: home.state.inbox.filter(({ subject }) => subject === 'Waits') });
  for (let more = 0; more < 50; more++) await arrives({ subject: `More ${more}` });
  await home.checkEmail();
  await vi.waitFor(() => expect(onRelay()).not.toContain('Waits'));
});

test('what is dealt with on an archive computer stays with everybody else, until the handover is undone', async () => {
  for (const subject of ['Filed', 'Done', 'Deleted', 'Filed by a phone']) await arrives({ subject });
  await home.checkEmail();
  home.keepArchive(true);
  const named = (name: string) => home.state.inbox.find(({ subject }) => subject === name)!;
  const [filed, done, deleted, byPhone] = [
    named('Filed'),
    named('Done'),
    named('Deleted'),
    named('Filed by a phone'),
  ];
  for (const item of [filed, byPhone]) home.markFiled(item, { folderName: 'School' });
  byPhone.filedElsewhere = true;
  home.markDone(done);
  home.dismissEmail(deleted);
  home.state.inbox = home.state.inbox.filter((item) => item !== deleted);
  await home.keepMail({ handled: [filed, done, deleted, byPhone] });
  for (let check = 0; check < 2; check++) await home.checkEmail();
  await vi.waitFor(() => expect(onRelay()).toEqual(['Filed', 'Done', 'Deleted']));
  expect(subjects()).toEqual(['Done', 'Filed', 'Filed by a phone']);

  home.keepArchive(false);
  await home.checkEmail();
  await vi.waitFor(() => expect(onRelay()).toEqual([]));
});

test('after weeks off all mail comes: the newest first, and the rest also when the line broke in between', async () => {
  const asked = () => family.relay.calls.flatMap(({ path }) => /limit=(\d+)$/.exec(path)?.[1] ?? []);
  for (let i = 1; i <= 84; i++) await arrives({ subject: `${i}`, receivedAt: Date.now() - 100_000 + i });
  family.relay.calls.length = 0;
  // The first list gets through, the whole one doesn’t.
  for (const effect of [{ delay: 0 }, { status: 503 }]) family.relay.next('GET /v1/email/inbox', effect);
  await home.checkEmail();
  expect([home.state.inbox.length, family.said]).toEqual([50, ['Email check failed (503)']]);
  home = await startComputer(family, disk);
  await home.checkEmail();
  expect(new Set(subjects())).toEqual(new Set(Array.from({ length: 84 }, (_, i) => `${i + 1}`)));
  expect(family.said.at(-1)).toBe('34 new emails ready to review');
  // All of it is left lying, and one more comes.
  await arrives({ subject: '85' });
  await home.checkEmail();
  expect([subjects().length, asked()]).toEqual([85, ['50', '84', '50', '84', '50']]);
});

test('what another device dealt with goes, except a parent’s own record and what came back into the inbox', async () => {
  for (const subject of ['Active', 'Filed', 'Back']) await arrives({ subject });
  await home.checkEmail();
  const named = (name: string) => home.state.inbox.find(({ subject }) => subject === name)!;
  home.markFiled(named('Filed'), { folderName: 'School' });
  home.markDone(named('Back'));
  home.markReopened(named('Back'));
  for (const mail of family.relay.account().mail.values()) mail.deleted = true;
  family.said.length = 0;
  await home.checkEmail();
  expect(subjects()).toEqual(['Back', 'Filed']);
  expect(family.said).toEqual(['No new emails (check relay address)']);
  // The relay keeps no e-mail for longer than a month.
  family.relay.account().mail.clear();
  await home.checkEmail();
  expect(subjects()).toHaveLength(2);
});

test('what was done after a backup stands as done once that is put back, and what was deleted stays away', async () => {
  for (const subject of ['Done', 'Deleted', 'Waits']) await arrives({ subject });
  await home.checkEmail();
  const backup = structuredClone(disk.records);
  const named = (name: string) => home.state.inbox.find(({ subject }) => subject === name)!;
  const deleted = named('Deleted').relayId!;
  home.markDone(named('Done'));
  await home.keepMail({ handled: [named('Done'), named('Deleted')] });
  await vi.waitFor(() => expect(onRelay()).toEqual(['Waits']));

  // The family's other devices have told it by then.
  const config = { _isPutBack: true, emailTriage: { [deleted]: { d: Date.now() } } };
  home = await startComputer(family, { records: { ...backup, config } });
  await home.checkEmail();
  expect([subjects(), home._inboxHandled(named('Done')), home._inboxHandled(named('Waits'))]).toEqual([
    ['Done', 'Waits'],
    true,
    false,
  ]);
  expect(home.state.config).not.toHaveProperty('_isPutBack');
});

test('no full disk and no kill loses an e-mail: until all of it is saved, the relay keeps it', async () => {
  await arrives({ subject: 'Excursion' });
  disk.full = true;
  await home.checkEmail();
  expect(family.said).toEqual([expect.stringContaining('Couldn’t write to this computer’s disk')]);
  home.markDone(home.state.inbox[0]!);
  expect(await home.keepMail({ handled: home.state.inbox })).toBe(false);
  await settled();
  expect(onRelay()).toEqual(['Excursion']);

  disk.full = false;
  home = await startComputer(family, disk);
  await home.checkEmail(true);
  expect(home.state.inbox.map(home._inboxHandled)).toEqual([false]);

  // A file of it is still to be fetched.
  home.markFiled(home.state.inbox[0]!, { folderName: 'School' });
  home.state.inbox[0]!.keepOnRelay = true;
  await home.keepMail({ handled: home.state.inbox });
  await home.checkEmail(true);
  await settled();
  expect(onRelay()).toEqual(['Excursion']);
});

test('attachments that couldn’t be read when they came are read later, and none of them again and again', async () => {
  const file = (name: string, text = `${name} is on 1 July 2099`) => ({
    name,
    type: '',
    bytes: Buffer.from(text),
  });
  await arrives({ subject: 'Both', attachments: [file('a.txt'), file('b.TXT')] });
  await arrives({ subject: 'Scan', attachments: [file('scan.pdf', '')] });
  await arrives({ subject: 'Invitation', attachments: [file('party.ics')] });
  family.relay.next('GET /v1/email/attachment/*', { status: 503 }, 2);
  await home.checkEmail();
  const item = (name: string) => home.state.inbox.find(({ subject }) => subject === name)!;
  expect(item('Both')).toMatchObject({ attText: expect.not.stringContaining('a.txt') });
  item('Both').proposals![0]!.added = true;

  family.relay.next('GET /v1/email/attachment/*', { status: 401 }, 2);
  await home._backfillAttText();
  expect(home.state.inbox.map(({ _attTried }) => _attTried)).not.toContain(1);
  await home._backfillAttText();
  expect(item('Both')).toMatchObject({ _attTried: 1, attText: expect.stringMatching(/a\.txt[^]*b\.TXT/) });
  expect(item('Both').proposals).toContainEqual(expect.objectContaining({ date: '2099-07-01', added: true }));
  expect(item('Scan')).toMatchObject({ _attTried: 1, attText: '' });

  const asked = family.relay.calls.length;
  await home._backfillAttText();
  expect(family.relay.calls).toHaveLength(asked);
});

test('a look every ten seconds leads to a check only when something has changed', async () => {
  await arrives();
  const checks = () => family.relay.calls.filter(({ path }) => path.endsWith('limit=50')).length;
  const before = checks();
  await home._inboxTickDesk();
  await home._inboxTickDesk();
  expect(checks() - before).toBe(1);
  await arrives({ subject: 'New' });
  home.state.view = 'today';
  await home._inboxTickDesk();
  expect(subjects()).not.toContain('New');
  home.state.view = 'inbox';
  await home._inboxTickDesk();
  expect(subjects()).toContain('New');

  // Dealt with elsewhere, while this computer has long heard nothing of the family.
  vi.useFakeTimers({ toFake: ['Date'], now: Date.now() + 3_600_000 });
  for (const mail of family.relay.account().mail.values()) mail.deleted = true;
  const earlier = checks();
  for (const _ of 'abc') await home._inboxTickDesk();
  expect([checks() - earlier, subjects().length]).toEqual([1, 2]);
  home.hear();
  await home._inboxTickDesk();
  expect(subjects()).toEqual([]);
  vi.useRealTimers();
  // At the start of the app, without a line and with one.
  await arrives({ subject: 'Of last week' });
  family.relay.next('GET /v1/email/inbox', { cutAnswerAt: 0 });
  await home.checkMailAtStart();
  expect(subjects()).toEqual([]);
  await home.checkMailAtStart();
  expect(subjects()).toEqual(['Of last week']);
  // Nobody asked for it.
  expect(family.said).toEqual([]);
});

test.each([
  [{ status: 500 }, 'Email check failed (500)'],
  [{ status: 200, body: '<html>' }, 'Email format error'],
  [{ cutAnswerAt: 0 }, 'Network error: fetch failed'],
])('a check that fails says why and changes nothing: %o', async (effect, message) => {
  await arrives();
  await home.checkEmail(true);
  family.relay.next('GET /v1/email/inbox*', effect);
  await Promise.all([home.checkEmail(), home.checkEmail()]);
  expect(family.said).toEqual([message]);
  expect(subjects()).toHaveLength(1);
  await home.checkEmail();
  expect(family.said.at(-1)).toBe('No new emails');
});

/** A folder of mail files, to try the app on mail that nobody here wrote. */
const samples = process.env['MAIL_SAMPLES'] ?? '';

test.runIf(samples)('every mail of a folder comes in', async () => {
  const sent = new Set<string>();
  for (const name of readdirSync(samples).filter((each) => /\.(?:eml|txt)$/.test(each))) {
    const mail = await readMail(readFileSync(join(samples, name)));
    sent.add(mail.text ?? '');
    await arrives(mail);
    // One check brings no more than fifty.
    if (sent.size % 40 === 0) await home.checkEmail();
  }
  await home.checkEmail();
  expect(new Set(home.state.inbox.map(({ text }) => text))).toEqual(sent);
  expect(home.state.inbox.every(({ subject, fromName, date }) => subject && fromName && date)).toBe(true);
  expect(disk.records.inbox).toHaveLength(home.state.inbox.length);
});
