// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test } from 'vitest';
import type { Config, PeopleOp, Person } from '../../shared/document';
import { _ymdLocal } from '../../shared/days';
import { listenForActions } from '../core/actions';
import { $ } from '../core/basics';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { switchView } from '../core/views';
import { changeWriters, letWritersIn } from '../inbox/mail/trusted';
import { openChildEditor } from './child-editor';
import { namesOf } from './contacts';
import { people } from './index';
import { openPeople } from './people-dialog';
import { openPhone } from './phone';
import { openPerson } from './profile';
import { getNewsletterSubscribers } from './recipients';

const opened: string[] = [];
const disk: { people?: Person[]; config?: Config } = {};

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  people();
});
beforeEach(() => {
  document.body.innerHTML = '<div id="toast"></div><div id="sideKids"></div><div id="view-family"></div>';
  opened.length = 0;
  fakeBridge({
    'storage:set': (key, value) => !!Object.assign(disk, { [key]: structuredClone(value) }),
    'shell:open': async (url) => void opened.push(url),
    'relay:newsletter-scheduled': () => ({ ok: true, jobs: [] }),
  });
  Object.assign(state, { config: {}, people: [], family: [], events: [], listOps: [], view: 'today' });
});

const settled = () => new Promise((done) => setTimeout(done));
const said = () => $('toast')?.textContent;
const words = (element: Element | null | undefined) => element?.textContent?.replace(/\s+/g, ' ').trim();
const dayFrom = (days: number, years: number) => {
  const now = new Date();
  return _ymdLocal(new Date(now.getFullYear() - years, now.getMonth(), now.getDate() + days, 12));
};

function press(label: string, within: ParentNode = document): void {
  const button = [...within.querySelectorAll('button')].findLast((each) => words(each) === label);
  if (!button) throw new Error(`There is no button "${label}"`);
  button.click();
}

function write(value: string, into: string | Element | null | undefined): void {
  (typeof into === 'string' ? $<HTMLInputElement>(into) : (into as HTMLInputElement))!.value = value;
}

const row = (id: string) => document.querySelector(`#pmPeople [data-id="${id}"]`)!;
const told = () => state.listOps.map((op) => (op as PeopleOp).person);

test('saving all contacts deletes those taken off the list, and none that arrived while it was open', async () => {
  state.people = [
    { id: 'nan', name: 'Nan', relationship: 'grandparent', address: '3 Fig Lane', mobile: '1', phone: '9' },
    { id: 'sam', name: 'Sam', mobile: '7', phone: '7' },
    // Nobody touches him here: what the other parent has changed about him, and not sent yet, is later than this.
    {
      id: 'pete',
      name: 'Pete',
      relationship: 'family',
      canReceive: true,
      canContribute: false,
      updatedAt: 5,
    },
    { id: 'old', name: 'Old friend' },
    { id: 'gone', name: 'Gone' },
    { id: 'coach', name: 'Coach', email: 'coach@mail.example', canReceive: true },
  ];
  openPeople();
  // Nobody has said how he belongs to the family.
  expect(words(row('sam').querySelector('[selected]'))).toBe('Other');
  write('nan@mail.example', row('nan').querySelector('[name="email"]'));
  write('8', row('sam').querySelector('[name="mobile"]'));
  write(' ', row('old').querySelector('[name="name"]'));
  press('×', row('gone'));
  press('+ add a person');
  write('Lena', document.querySelector('#pmPeople > :last-child [name="name"]'));
  press('+ add a person');
  write('bo@mail.example', document.querySelector('#pmPeople > :last-child [name="email"]'));
  const relate = (relationship: string) => {
    const list = document.querySelector('#pmPeople > :last-child select');
    write(relationship, list);
    list!.dispatchEvent(new Event('change', { bubbles: true }));
  };
  press('📬 Gets the newsletter', document.querySelector('#pmPeople > :last-child')!);
  relate('cousin');
  press('+ add a person');
  write('Ms Okafor', document.querySelector('#pmPeople > :last-child [name="name"]'));
  relate('teacher');
  press('Weekly');
  // Meanwhile the other parent deletes the coach, and a phone adds somebody and changes a number that nobody touches here.
  state.people = state.people.filter(({ id }) => id !== 'coach');
  state.people.push({ id: 'new', name: 'New teacher' });
  state.people[0]!.mobile = '2';
  press('Save');
  await settled();

  expect(disk.people).toMatchObject([
    { id: 'nan', email: 'nan@mail.example', mobile: '2', phone: '9', address: '3 Fig Lane' },
    // Phones read a field of their own.
    { id: 'sam', mobile: '8', phone: '8' },
    { id: 'pete', relationship: 'family', updatedAt: 5 },
    { name: 'Lena', relationship: 'grandparent', canReceive: true, canContribute: false },
    { name: 'bo@mail.example', relationship: 'cousin', canReceive: false },
    { name: 'Ms Okafor', relationship: 'teacher', canReceive: false },
    { id: 'new' },
  ]);
  expect(disk.config).toMatchObject({
    newsletterCadence: 'weekly',
    deletedPeople: { old: expect.any(Number), gone: expect.any(Number) },
  });
  expect(told().map(({ id, name, _deleted }) => (_deleted ? `-${id}` : name))).toEqual([
    '-old',
    '-gone',
    'Nan',
    'Sam',
    'Pete',
    'Lena',
    'bo@mail.example',
    'Ms Okafor',
  ]);
  expect([said(), $('peopleVeil')]).toEqual(['Saved ✓', null]);
});

test('a mistyped address isn’t taken for one, and who had one before is on no newsletter', async () => {
  const nan = { id: 'nan', name: 'Nan', email: 'nan at example', canReceive: true };
  const sam = { id: 'sam', name: 'Sam', email: 'sam@mail.example', canReceive: true };
  state.people = [nan, sam];
  expect(getNewsletterSubscribers()).toEqual(['sam@mail.example']);
  openPeople();
  write('sam.mail.example', row('sam').querySelector('[name="email"]'));
  press('Save');
  expect([said(), $('peopleVeil') !== null]).toEqual(['Enter a valid email', true]);
  write('s@mail.example', row('sam').querySelector('[name="email"]'));
  press('Save');
  await settled();
  openPerson('nan');
  write('nan', 'ppEmail');
  press('Save');
  expect([said(), $('personVeil') !== null]).toEqual(['Enter a valid email', true]);
  expect(disk.people).toMatchObject([nan, { email: 's@mail.example' }]);
  write('', 'ppEmail');
  press('Save');
});

test('a child’s form saves what was changed in it, and nothing that another device changed meanwhile', async () => {
  state.family = [{ id: 'ava', name: 'Ava', notes: 'Allergic to nuts' }];
  openChildEditor('ava');
  state.family[0]!.notes = 'Allergic to nuts and eggs';
  write('2019-03-02', 'childDob');
  press('Save');
  await settled();
  expect(state.family).toMatchObject([
    { name: 'Ava', dob: '2019-03-02', notes: 'Allergic to nuts and eggs' },
  ]);
});

test('leaving a dialog with something written in it asks first', () => {
  state.people = [{ id: 'nan', name: 'Nan' }];
  for (const leave of [
    () => press('Done'),
    () => document.dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape' })),
  ]) {
    openPeople();
    leave();
    expect($('peopleVeil')).toBeNull();

    openPeople();
    press('📬 Gets the newsletter');
    leave();
    expect($('peopleVeil')).not.toBeNull();
    press('Don’t save');
    expect([$('peopleVeil'), state.people]).toEqual([null, [{ id: 'nan', name: 'Nan' }]]);
  }
});

test('a profile writes a phone’s birthday into both fields and keeps a relationship that it doesn’t know', async () => {
  state.people = [
    { id: 'nan', name: 'Nan', relationship: 'partner', birthday: dayFrom(20, 60), phone: '04 1' },
  ];
  openPerson('nan');
  expect(words($('personVeil')?.querySelector('.fam-head p'))).toMatch(
    /^Contact · turns 60 on \d+ [A-Z][a-z]+$/,
  );
  write('', 'ppNameInput');
  press('✉️ can reply by email');
  press('Save');
  await settled();
  const dob = dayFrom(20, 60);
  expect(disk.people).toMatchObject([
    { name: 'Nan', relationship: 'partner', dob, birthday: dob, canContribute: true, canReceive: false },
  ]);

  openPerson('nan');
  write('', 'ppDob');
  write('04 2', 'ppMobile');
  press('Save');
  await settled();
  expect(disk.people).toMatchObject([{ dob: null, birthday: '', phone: '04 2' }]);

  // Nothing was changed: what another device has changed, and not sent yet, stays later than this.
  const { updatedAt } = state.people[0]!;
  openPerson('nan');
  press('Save');
  await settled();
  expect(told().at(-1)?.updatedAt).toBe(updatedAt);

  openPerson('nan');
  press('Delete');
  press('Remove');
  await settled();
  expect([disk.people, told().at(-1)?._deleted, said()]).toEqual([[], true, 'Removed']);
  expect(namesOf(['nan'])).toEqual(['Nan']);
});

test('the family screen sorts contacts by how they belong to the family, and shows no name as markup', () => {
  state.family = [{ id: 'k1', name: 'Ava', dob: dayFrom(-400, 2) }];
  state.events = [{ id: 'm1', tags: ['bob'] }];
  state.people = [
    { id: 'bob', name: '<i>Bob</i>', relationship: 'family', dob: dayFrom(40, 30), phone: '04 1' },
    { id: 'coach', name: 'Coach', relationship: 'coach' },
    {
      id: 'nan',
      name: 'Nan',
      relationship: 'grandparent',
      email: 'n@m.example',
      canReceive: true,
      dob: dayFrom(0, 68),
    },
    { id: 'pete', name: 'Pete', relationship: 'teacher', email: 'p@m.example' },
  ];
  switchView('family');
  expect([...document.querySelectorAll('.fam-tier')].map(words)).toEqual([
    'Grandparents N NanGrandparent · 🎂 today 🎂 ✉ Email 📰 On View',
    'Teachers & Coaches C CoachCoach View P PeteTeacher ✉ Email 📰 Add View',
    'Others < <i>Bob</i>Contact 🖼 in 1 moment 💬 Text View',
  ]);
  expect([...document.querySelectorAll('#famBirthdays li')].map(words)).toEqual([
    expect.stringMatching(/^Nan turns 68 · \d+ \w+ · today 🎂 /),
    expect.stringMatching(/^<i>Bob<\/i> turns 30 · \d+ \w+ /),
  ]);
  provide({ birthdayMemory: (id) => void opened.push(id) });
  press('Send a memory');
  expect(opened).toEqual(['bob']);
  expect(words(document.querySelector('#famNews h2'))).toBe('📰 Newsletter Subscribers (1)');
});

test('what a contact’s record holds can’t add receivers or orders to the address that opens', async () => {
  state.people = [
    {
      id: 'a',
      name: 'A',
      relationship: 'friend',
      email: 'a@m.example?bcc=x@y.example',
      mobile: '+44 (0)20 79&body=hi',
    },
  ];
  switchView('family');
  press('✉ Email');
  press('💬 Text');
  openPeople();
  press('✉ invite');
  await settled();
  const [mail, text, invite] = opened;
  expect([mail, text]).toEqual(['mailto:a%40m.example%3Fbcc%3Dx%40y.example', 'sms:+442079']);
  const { searchParams } = new URL(invite!);
  expect([...searchParams.keys()]).toEqual(['subject', 'body']);
  expect(searchParams.get('body')).toMatch(/^Hi A,\n\n[^]+\?ref=FAM\d{4}\n\nLove,\nour family$/);
});

test('an archive computer makes no code for a phone, and says who does', async () => {
  _sync.relay.archiveOnly = true;
  await openPhone();
  _sync.relay.archiveOnly = false;
  expect([$('phoneVeil'), words(document.querySelector('.dialog .question'))]).toEqual([
    null,
    expect.stringMatching(/^This computer is your family's archive/),
  ]);
});

test('the relay lets in whoever may write by what stands here, once, and nobody any longer who may not', async () => {
  let relay: string[] | null = null;
  fakeBridge({
    'storage:set': () => true,
    'relay:newsletter-scheduled': () => ({ ok: true, jobs: [] }),
    'relay:allowlist': () => relay && { allow: relay },
    'relay:allowlist-set': (allow) => ({ allow: (relay = [...allow]) }),
  });
  provide({ letWritersIn, changeWriters });
  state.config.inboxAddress = 'kinhaven-1@in.example';
  state.people = [
    { id: 'nan', name: 'Nan', email: 'Nan@mail.example', canContribute: true },
    { id: 'sam', name: 'Sam', email: 'sam at example', canContribute: true },
  ];
  // Offline.
  openPeople();
  write('jo@mail.example', 'pmEmail');
  press('Save');
  await settled();
  relay = ['school@mail.example'];
  await letWritersIn();
  expect(relay).toEqual(['school@mail.example', 'jo@mail.example', 'nan@mail.example']);

  // On a phone.
  relay = ['club@mail.example', 'nan@mail.example'];
  await letWritersIn();
  expect(relay).toEqual(['club@mail.example', 'nan@mail.example']);

  const switchNan = () => {
    openPerson('nan');
    press('✉️ can reply by email');
    press('Save');
  };
  switchNan();
  await expect.poll(() => relay).toEqual(['club@mail.example']);
  // She still gets the newsletter.
  await letWritersIn(['nan@mail.example', 'ed@mail.example']);
  expect(relay).toEqual(['club@mail.example', 'ed@mail.example']);
  switchNan();
  await expect.poll(() => relay).toEqual(['club@mail.example', 'ed@mail.example', 'nan@mail.example']);
});
