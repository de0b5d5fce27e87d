// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { ScheduledEmail } from '../../shared/bridge/relay-rail';
import type { FamilyOp, PeopleOp, Person, QueuedOp } from '../../shared/document';
import { applyOp } from '../../shared/ops-reducer';
import type { Fields } from '../../shared/ops-reducer/foreign';
import { wholeChild } from '../../shared/ops-reducer/shared-records';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { NOT_SAVED } from '../sharing/change';
import { personDob } from './birthdays';
import { addChild, changeChild, removeChild } from './children';
import { emitPersonDelete, emitPersonUpsert } from './contacts';
import { watchReceivers } from './left-newsletter';
import {
  addNewsletterSubscriber,
  migrateSubscribersToContacts,
  toggleNewsletterSubscriber,
} from './subscribers';

const refused = new Set<string>();
const disk: Record<string, unknown> = {};
let jobs: ScheduledEmail[];

beforeEach(() => {
  refused.clear();
  for (const key of Object.keys(disk)) delete disk[key];
  document.body.innerHTML = '<div id="toast"></div>';
  fakeBridge({
    'storage:set': (key, value) => {
      if (refused.has(key)) return false;
      disk[key] = structuredClone(value);
      return true;
    },
    'relay:newsletter-scheduled': () => ({ ok: true, jobs }),
  });
  jobs = [];
  Object.assign(state, { config: {}, people: [], family: [], events: [], listOps: [], view: 'today' });
});

const said = () => document.querySelector('#toast')?.textContent;
const nan = (fields: Partial<Person> = {}): Person => ({ id: 'nan', name: 'Nan', ...fields });

/** Another device of the family, which folds what this one told. */
function other(people: Person[], deletedPeople = {}) {
  const held = { people: structuredClone(people), config: { deletedPeople } };
  const context = { now: Date.now, uid: () => 'new', myRole: 'coparent', mediaLockMs: 0 } as const;
  return {
    held,
    fold(ops: readonly QueuedOp[]) {
      for (const op of ops) applyOp(held as never, structuredClone(op) as unknown as Fields, context);
      return held;
    },
  };
}

test('a change wins over a device whose clock is ahead, a deletion over older copies, and a later change over both', () => {
  const ahead = Date.now() + 3_600_000;
  const there = other([nan({ updatedAt: ahead })]);
  const held = nan({ updatedAt: ahead, mobile: '1' });
  state.people = [held];
  emitPersonUpsert(held);
  expect(there.fold(state.listOps).people).toMatchObject([{ mobile: '1' }]);

  emitPersonDelete('nan');
  state.people = [];
  expect(there.fold(state.listOps.slice(1)).people).toEqual([]);
  const seed = { kind: 'people-op', id: 'seed-ppl-nan', ts: Date.now(), person: { ...held } } as const;
  expect(there.fold([seed]).people).toEqual([]);

  const back = nan();
  emitPersonUpsert(back);
  expect(there.fold(state.listOps.slice(2)).people).toMatchObject([{ name: 'Nan' }]);
  expect([state.config.deletedPeople, there.held.config.deletedPeople]).toEqual([{}, {}]);
});

test('an address joins the newsletter as the contact who has it, in any case, else as a new one', async () => {
  state.people = [nan({ email: 'Nan@Mail.example', relationship: 'grandparent' })];
  await addNewsletterSubscriber(' nan@mail.example ', 'Somebody');
  expect(state.people).toMatchObject([{ name: 'Nan', canReceive: true, relationship: 'grandparent' }]);
  expect(said()).toBe('Added Nan to your contacts + newsletter');

  await addNewsletterSubscriber('pete@mail.example');
  expect(disk['people']).toMatchObject([
    { id: 'nan' },
    {
      name: 'pete@mail.example',
      email: 'pete@mail.example',
      relationship: 'friend',
      canReceive: true,
      canContribute: false,
    },
  ]);
  expect(state.listOps.map((op) => (op as PeopleOp).person.name)).toEqual(['Nan', 'pete@mail.example']);
});

test('an address that is taken off gets nothing more, also when two contacts share it', async () => {
  const home = { email: 'home@mail.example', canReceive: true };
  state.people = [nan(home), { id: 'pop', name: 'Pop', ...home, email: 'HOME@mail.example' }];
  await toggleNewsletterSubscriber('home@mail.example', false);
  expect(state.people.map(({ canReceive }) => canReceive)).toEqual([false, false]);
  expect(said()).toBe('Off the newsletter');

  refused.add('people');
  await toggleNewsletterSubscriber('home@mail.example', true);
  expect(said()).toBe(NOT_SAVED);
});

test('whoever is taken off hears nothing more, but for a newsletter that waits already: the parent is told', async () => {
  const asked = vi.fn<(question: string) => boolean>(() => false);
  answerQuestions(asked);
  state.people = [nan({ email: 'nan@mail.example', canReceive: true })];
  jobs = [{ jobId: 'june', sendAt: new Date(2030, 5, 1, 9).getTime(), recipients: 4 }];
  await toggleNewsletterSubscriber('nan@mail.example', false);
  expect(asked).toHaveBeenCalledExactlyOnceWith(
    expect.stringMatching(/^Nan may still get the newsletter that is scheduled for 1 June 2030, 9:00 am/),
  );
  await toggleNewsletterSubscriber('nan@mail.example', true);
  expect(asked).toHaveBeenCalledOnce();
  jobs.push({ jobId: 'july', sendAt: new Date(2030, 6, 1, 9).getTime(), recipients: 4 });
  await toggleNewsletterSubscriber('nan@mail.example', false);
  expect(asked).toHaveBeenLastCalledWith(
    expect.stringMatching(/the newsletters that are scheduled for 1 June .* and 1 July /),
  );

  // An address that is put right doesn't call back what goes to the wrong one.
  await toggleNewsletterSubscriber('nan@mail.example', true);
  const tellWhoLeft = watchReceivers();
  state.people[0]!.email = 'nan@post.example';
  await tellWhoLeft();
  expect(asked).toHaveBeenLastCalledWith(expect.stringMatching(/^nan@mail.example may still get /));
});

test('the retired list of subscribers becomes contacts once, and stays until they are on disk', async () => {
  const retired = [
    { email: 'NAN@mail.example', subscribed: false },
    { email: 'pete@mail.example', name: 'Pete', subscribed: true },
    { email: 'lena@mail.example', subscribed: false },
    { name: 'Nobody' },
  ];
  state.config.newsletterSubscribers = retired;
  state.people = [
    nan({ email: 'nan@mail.example', canReceive: true }),
    { id: 'pete', name: 'Uncle Pete', email: 'pete@mail.example' },
  ];
  refused.add('people');
  await migrateSubscribersToContacts();
  expect(state.config.newsletterSubscribers).toEqual(retired);

  refused.clear();
  state.people.pop();
  state.people[1]!.canReceive = false;
  await migrateSubscribersToContacts();
  expect(disk['people']).toMatchObject([
    { name: 'Nan', canReceive: true },
    { name: 'Uncle Pete', canReceive: true },
    { name: 'lena@mail.example', canReceive: false, relationship: 'friend' },
  ]);
  expect(disk['config']).toMatchObject({ newsletterSubscribers: [] });
});

test('a birthday is read from whichever field a device wrote', () => {
  expect(
    [{ dob: null, birthday: '' }, { birthday: '1950-03-09' }, { dob: '1951-01-01' }].map((each) =>
      personDob(nan(each)),
    ),
  ).toEqual(['', '1950-03-09', '1951-01-01']);
});

test('a child keeps its picture when none is chosen, and the other parent hears of each change', async () => {
  vi.setSystemTime(1_800_000_000_000);
  const { id: _, ...blank } = wholeChild({ id: '' });
  await addChild({ ...blank, name: 'June', photoData: 'data:image/png;base64,AA' });
  vi.useRealTimers();
  const [june] = state.family;
  expect(june?.id).toMatch(/^kid-1800000000000-[0-9a-z]{5}$/);
  await changeChild(june!, { ...blank, name: 'Juni', dob: '2023-01-02', notes: 'Grey rabbit' });
  expect(disk['family']).toMatchObject([
    { name: 'Juni', dob: '2023-01-02', notes: 'Grey rabbit', photoData: 'data:image/png;base64,AA' },
  ]);
  await removeChild(june!.id);
  expect([disk['family'], said()]).toEqual([[], 'Removed']);
  expect(state.listOps.map((op) => (op as FamilyOp).child)).toMatchObject([
    { id: june!.id, name: 'June', photoData: 'data:image/png;base64,AA' },
    { id: june!.id, name: 'Juni', dob: '2023-01-02', notes: 'Grey rabbit' },
    { id: june!.id, _deleted: true },
  ]);
});
