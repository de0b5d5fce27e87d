// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent, Moment } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { view } from '../core/views';
import { asFarAsNew } from '../sharing/latest';
import { _healthDefaultScope } from '../sharing/scopes';
import { openHealthRecord } from './form';
import { health } from './index';
import { setHealthKid, whoseMoment } from './people';
import { _healthExtraSummary, dueRecords, growthOf } from './records';
import { _sparkline, renderHealth } from './view';

health();
view('settings', () => undefined);
listenForActions();
listenForDialogs();

let disk: boolean;
let calendar: Partial<CalendarEvent>[] | null;
let picked: { path: string; name: string; mime: string; isImage: boolean };
let copied: Promise<void>;

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 5, 15, 18) });
  document.body.innerHTML = '<section id="view-health"></section><i id="toast"></i>';
  disk = true;
  calendar = [];
  copied = Promise.resolve();
  fakeBridge({
    'storage:set': () => disk,
    'calendar:upsert-event'(event) {
      if (!calendar) throw new Error('The disk is full');
      calendar.push(event);
      return event as CalendarEvent;
    },
    'health:pick-attachment': () => copied.then(() => ({ ok: true, ...picked })),
    'image:data-url': () => ({ ok: true, dataUrl: 'data:image/png;base64,AA' }),
  });
  Object.assign(state, {
    config: { parentNames: { admin: ' Hannah ' } },
    view: 'health',
    family: [{ id: 'ava', name: 'Ava' }],
    events: [],
    calendar: { events: [], deleted: [] },
  });
  _sync.relay.paired = false;
  renderHealth();
  press('Family');
});
afterEach(() => vi.useRealTimers());

const at = (id: string) => document.getElementById(id) as HTMLInputElement;
const toast = () => at('toast').textContent;
const text = (selector: string) =>
  [...document.querySelectorAll(selector)].map((each) => each.textContent?.replace(/\s+/g, ' ').trim());
/** Local noon, so many days from today. */
const noon = (days: number) => new Date(2026, 5, 15 + days, 12).toISOString();

function press(label: string): void {
  const buttons = [...document.querySelectorAll('button')].toReversed();
  const button = buttons.find((each) => each.textContent?.includes(label));
  if (!button) throw new Error(`There is no button "${label}"`);
  button.click();
}

function open(id: string | undefined): void {
  openHealthRecord(id);
  // This test's page takes no notice of `selected` in markup, which every browser does.
  for (const option of document.querySelectorAll<HTMLOptionElement>('option[selected]'))
    option.selected = true;
}

/** Lets what a press has begun come to its end. */
const settled = () => vi.advanceTimersByTimeAsync(0);

function record(id: string, fields: Partial<Moment> = {}): Moment {
  return { id, type: 'health-record', hkind: 'other', kidId: 'ava', ts: noon(0), scope: 'shared', ...fields };
}

test('a record is written, changed into another kind, and read back', async () => {
  press('Add a health record');
  press('Save record');
  await settled();
  expect([toast(), state.events]).toEqual(['Add a title or a note first', []]);
  // The parent comes first in the list, and keeps her own health to herself.
  expect([at('hrKid').value, text('#hrScopes .on')]).toEqual(['adult:admin', ['🔒 Private to me']]);
  at('hrKid').value = 'ava';
  at('hrKid').dispatchEvent(new Event('change', { bubbles: true }));
  expect(text('#hrScopes .on')).toEqual(['👪 Share with co-parent']);
  at('hrTitle').value = ' 6-week immunisations ';
  at('hrDate').value = '2026-06-01';
  at('hrVaccine').value = 'MMR';
  at('hrNext').value = '2026-07-01';
  press('Save record');
  press('Save record');
  await settled();
  const written = {
    type: 'health-record',
    hkind: 'immunisation',
    kidId: 'ava',
    ts: noon(-14),
    title: '6-week immunisations',
    text: '',
    photo: '',
    attachment: null,
    folderId: 'health',
    newsletterExclude: true,
    scope: 'shared',
  };
  const [kept] = state.events;
  const { id, addedAt } = kept!;
  expect(state.events).toEqual([{ ...written, id, addedAt, vaccine: 'MMR', nextDue: noon(16) }]);
  expect([toast(), text('.health-row .facts')]).toEqual([
    'Health record saved ✓ for Ava',
    ['💉 MMR · 📅 next: 1 July 2026'],
  ]);

  open(id);
  expect([at('hrTitle').value, at('hrDate').value, at('hrNext').value]).toEqual([
    '6-week immunisations',
    '2026-06-01',
    '2026-07-01',
  ]);
  kept!.growth = { height: '58 cm' };
  press('Growth');
  at('hrWeight').value = '4,3';
  disk = false;
  press('Save record');
  await settled();
  const { _at, _untold, ...changed } = state.events[0]!;
  expect(changed).toEqual({
    ...written,
    id,
    addedAt,
    hkind: 'growth',
    growth: { weight: '4.3', height: '58', head: '' },
  });
  expect(toast()).toContain('Couldn’t write to this computer’s disk');
});

test('a record has a photo or a document, and none is lost on its way', async () => {
  state.events = [record('r', { photo: 1, title: 'Rash' })];
  renderHealth();
  expect(text('.health-row .acts')[0]).toContain('📷 photo on its way');
  open('r');
  press('Save record');
  await settled();
  expect(state.events[0]?.photo).toBe(1);
  open('r');
  state.events[0]!.photo = '/archive/home.jpg';
  press('Save record');
  await settled();
  expect(state.events[0]?.photo).toBe('/archive/home.jpg');

  open('r');
  const scan = { path: '/archive/health/ava/scan.pdf', name: 'scan.pdf', mime: 'application/pdf' };
  for (const [isImage, shown] of [
    [true, 'Attached photo'],
    [false, '📄 scan.pdf'],
  ] as const) {
    picked = { ...scan, isImage };
    press('Attach a photo');
    await settled();
    expect(at('hrAttachPrev').innerHTML).toContain(shown);
  }
  press('Save record');
  await settled();
  expect(state.events[0]).toMatchObject({ photo: '', attachment: scan });
  expect(text('.health-row .acts button')[0]).toBe('📄 scan.pdf');

  open('r');
  let isCopied = (): void => undefined;
  copied = new Promise((resolve) => (isCopied = resolve));
  picked = { ...scan, path: '/archive/photos/big.jpg', isImage: true };
  press('Attach a photo');
  press('Save record');
  await settled();
  expect(toast()).toContain('The attachment isn’t here yet');
  isCopied();
  await settled();
  press('Save record');
  await settled();
  expect(state.events[0]).toMatchObject({ photo: picked.path, attachment: null });
});

test('a parent changes only what she has written, and loses nothing of it by a hasty word', async () => {
  const [his] = (state.events = [
    record('r', { hkind: 'growth', title: 'Check-up', growth: { weight: '9' } }),
  ]) as [Moment];
  _sync.relay.coParent = false;
  open('r');
  press('Save record');
  await settled();
  expect(his).not.toHaveProperty('_at');

  open('r');
  Object.assign(his, { title: 'Twelve months', growth: { weight: '9.6' } });
  at('hrHeight').value = '74';
  at('hrNotes').value = 'All well';
  // She thinks better of deleting it, and of closing the form.
  answerQuestions(() => false);
  press('Delete');
  press('Cancel');
  document.querySelector<HTMLElement>('.veil')?.click();
  vi.unstubAllGlobals();
  press('Save record');
  await settled();
  expect(his).toMatchObject({
    title: 'Twelve months',
    text: 'All well',
    growth: { weight: '9.6', height: '74' },
  });
});

test('a new record is left without a question until something was written in it', () => {
  const leaves = () => {
    press('Cancel');
    return !document.querySelector('.health-form');
  };
  open(undefined);
  press('Growth');
  press('Private to me');
  expect(leaves()).toBe(true);
  open(undefined);
  press('Growth');
  at('hrWeight').value = '9.6';
  expect(leaves()).toBe(false);
  press('Cancel');
  press('Illness');
  expect(leaves()).toBe(false);
  press('Don’t save');

  state.events = [record('r', { hkind: 'growth', kidId: '', growth: { weight: '9' } })];
  open('r');
  press('Illness');
  press('Growth');
  expect(leaves()).toBe(true);
  open('r');
  press('Immunisation');
  at('hrVaccine').value = 'MMR';
  press('Growth');
  expect(leaves()).toBe(false);
});

test('what was recorded of a child who was removed is nobody else’s', () => {
  state.events = [record('r', { title: 'Fever' }), record('all', { kidId: '', title: 'Flu' })];
  press('Ava');
  state.family = [{ id: 'tom', name: 'Tom' }];
  renderHealth();
  expect(text('#view-health .chip.on')).toEqual(['👪 Family']);
  expect(text('.health-row .when').map((line) => /Family|Somebody else|Ava/.exec(line!)?.[0])).toEqual([
    'Somebody else',
    'Family',
  ]);
  // Elsewhere too. Her photos are the family's.
  const whose = (type: string) => whoseMoment({ id: 'm', kidId: 'ava', type });
  expect(['medicine', 'photo'].map(whose)).toEqual(['Somebody else', 'Family']);
  press('Quick-log a dose');
  expect(text('#medKid option')).toEqual(['Hannah', 'Tom']);
});

test('nobody to write about leads to the settings', () => {
  state.config = { parentNames: { admin: ' ' } };
  state.family = [];
  for (const button of ['Add a health record', 'Quick-log a dose']) {
    state.view = 'health';
    press(button);
    expect([toast(), state.view, document.querySelector('.dialog')]).toEqual([
      'Add your name or a child first',
      'settings',
      null,
    ]);
  }
});

test('what is due is told in days, and kept for a little over a year', () => {
  const due = (days: number) => record(`${days}`, { nextDue: noon(days) });
  const items = [
    due(9),
    due(1),
    due(0),
    due(-1),
    due(-400),
    due(-401),
    record('none'),
    record('odd', { nextDue: 'soon' }),
  ];
  expect(dueRecords(items).map(({ when, isOverdue }) => [when, isOverdue])).toEqual([
    ['overdue · 11 May 2025', true],
    ['overdue · 14 June 2026', true],
    ['today', false],
    ['tomorrow', false],
    ['in 9 days · 24 June 2026', false],
  ]);
  const many = [...Array.from({ length: 12 }, (_, i) => due(-200 + i)), due(6)];
  expect(dueRecords(many).map(({ record: { id } }) => Number(id))).toEqual([
    ...Array.from({ length: 9 }, (_, i) => -197 + i),
    6,
  ]);
});

test('a visit that was kept is overdue no more, and one that was missed stays', () => {
  const visit = (title: string, day: number, next?: number, more: Partial<Moment> = {}) =>
    record(`${title}${day}`, {
      ts: noon(day),
      title,
      hkind: 'appointment',
      ...more,
      ...(next && { nextDue: noon(next) }),
    });
  const items = [
    visit('Dentist', -380, -198),
    visit('dentist ', -190, -10),
    visit('Dentist', -8, 174),
    // Another child's, another matter, and one that is only planned.
    visit('Dentist', -191, -11, { kidId: 'leo' }),
    visit('Eyes', -190, -9),
    visit('Hearing', -190, -7),
    visit('Hearing', 3),
    // Back for pain soon after the check-up, which is still to come about the day that it named.
    visit('Feet', -185, -5),
    visit('Feet', -180),
    visit('', -100, -4),
    visit('', -3),
    // There with a cough meanwhile: the check-up is still to come.
    visit('Doctor', -30, 20),
    visit('Doctor', -2),
  ];
  expect(dueRecords(items).map(({ record: { id } }) => id)).toEqual([
    'Dentist-191',
    'Eyes-190',
    'Hearing-190',
    'Feet-185',
    '-100',
    'Doctor-30',
    'Dentist-8',
  ]);
  // Written down at breakfast, before the noon that the record bears.
  const morning = new Date(noon(0));
  morning.setHours(8);
  expect(dueRecords([visit('Eyes', -190, -9), visit('Eyes', 0)], morning)).toEqual([]);
});

test('growth is drawn from what reads as a number', () => {
  const grown = (days: number, growth: Moment['growth']) =>
    record(`${days}`, { hkind: 'growth', ts: noon(days), growth });
  expect(growthOf([record('x')])).toBeNull();
  expect(growthOf([grown(0, { weight: 'heavy' })])).toEqual([]);
  const metrics = growthOf([
    grown(0, { weight: '5', height: '1.35 m' }),
    grown(-9, { weight: '4.5 kg', head: '36' }),
  ]);
  expect(metrics?.map(({ label, points }) => [label, points.map(([, value]) => value)])).toEqual([
    ['Weight', [4.5, 5]],
    ['Head circ.', [36]],
  ]);
  const line = (...points: [number, number][]) =>
    /points="(.*?)"/.exec(_sparkline(points, 'red').markup)?.[1];
  expect([line([0, 1], [1, 3], [4, 2]), line([0, 7], [9, 7]), line([0, 1])]).toEqual([
    '5.0,41.0 42.5,5.0 155.0,23.0',
    '5.0,23.0 155.0,23.0',
    undefined,
  ]);
  const summary = (growth: Moment['growth']) => _healthExtraSummary(grown(0, growth));
  expect(summary({ weight: '5', head: '36' })).toBe('5 kg · head 36 cm');
  expect(summary({ weight: '4,5 kg', height: '1.35 m' })).toBe('4.5 kg · 1.35 m');
});

test('a dose is logged now, and the last of each medicine is shown until the next may be given', async () => {
  press('Quick-log a dose');
  press('Log dose — now');
  expect(toast()).toBe('Which medicine?');
  at('medKid').value = 'ava';
  press('Nurofen');
  press('Log dose — now');
  await settled();
  expect(state.events).toEqual([
    expect.objectContaining({
      type: 'medicine',
      kidId: 'ava',
      med: { name: 'Nurofen', dose: '' },
      text: 'Nurofen given',
      ts: new Date().toISOString(),
      scope: 'shared',
    }),
  ]);
  expect(toast()).toBe('Dose logged ✓ for Ava');

  const dose = (minutes: number, name: string, kidId = 'ava'): Moment => ({
    id: `${minutes}`,
    type: 'medicine',
    kidId,
    med: { name, dose: '5 mL' },
    ts: new Date(Date.now() - minutes * 60_000).toISOString(),
  });
  state.events = [
    { ...dose(0, 'Nurofen'), ts: '' },
    dose(240, 'nurofen'),
    dose(500, 'Nurofen'),
    dose(239, 'Nurofen', 'adult:admin'),
  ];
  renderHealth();
  expect(text('#healthDoses li')).toEqual([
    '💊 Nurofen · 5 mL Hannah · ⚠️ 3h 59m ago — today 2:01 pm',
    '💊 nurofen · 5 mL Ava · 4h 0m ago — today 2:00 pm',
  ]);
  state.events = Array.from({ length: 7 }, (_, i) => dose(i, `Medicine ${i}`));
  renderHealth();
  expect(text('#healthDoses b')).toEqual([0, 1, 2, 3, 4, 5].map((i) => `Medicine ${i} · 5 mL`));
});

test.each([
  ['Nurofen 4 mL given', 'Nurofen · 4 mL'],
  ['nurofen 6 mL given', 'Nurofen · 6 mL'],
  ['Nurofen 6 mL given, half of it spat out', 'Nurofen · 6 mL given, half of it spat out'],
  ['Only half a spoon of Nurofen', 'Nurofen · Only half a spoon of Nurofen'],
  ['Panadol 5 mL given', 'Panadol · 5 mL'],
  // No medicine that anybody takes: the last Nurofen was given now, and not in the morning.
  ['For her ear, fever 39.5', 'Nurofen · For her ear, fever 39.5'],
  ['', 'Nurofen · 4 mL'],
])('a dose that was corrected on the timeline as “%s” is “%s”', (words, shown) => {
  const given: Moment = { id: 'a', type: 'medicine', kidId: 'ava', med: { name: 'Nurofen', dose: '4 mL' } };
  const morning = { ...given, id: 'b', ts: '2026-06-01T06:00:00.000Z' };
  state.events = [morning, { ...given, ts: new Date().toISOString(), text: words, _at: { text: 1 } }];
  renderHealth();
  expect(text('#healthDoses b')).toEqual([shown, ...(shown.startsWith('Nurofen') ? [] : ['Nurofen · 4 mL'])]);
});

test('a person’s default is turned, and existing records only when the parent says so', async () => {
  expect(['ava', 'adult:admin', ''].map(_healthDefaultScope)).toEqual(['shared', 'private', 'private']);
  _sync.relay.paired = true;
  state.events = [
    record('a'),
    record('b', { kidId: '' }),
    { id: 'dose', type: 'medicine', kidId: 'ava', scope: 'shared' },
  ];
  const scopes = () => state.events.map(({ scope }) => scope);
  renderHealth();
  expect(text('.sharing')).toEqual([
    'Sharing for the family: 🔒 Private to me Ava: 👪 Shared with co-parent',
  ]);
  press('Ava');
  press('Shared with co-parent');
  await settled();
  expect([state.config.healthShare, scopes(), toast()]).toEqual([
    { ava: 'private' },
    ['shared', 'shared', 'shared'],
    '🔒 Health for this child is private',
  ]);
  // A change that a phone made before is outdated, though it arrives later.
  expect(asFarAsNew({ kind: 'health-share-op', ts: 1, kidKey: 'ava', scope: 'shared' })).toBeNull();
  expect(text('.question')).toEqual(['Make private 1 existing health record for Ava too?']);
  press('Make private');
  await settled();
  expect(scopes()).toEqual(['private', 'shared', 'shared']);
  // It went out with an earlier pass, and nothing calls it back.
  expect(toast()).toBe(
    '🔒 Health for this child is private — the other parent’s computer keeps any copy it already has',
  );
  press('🔒 Private');
  await settled();
  expect([scopes()[0], toast()]).toEqual(['shared', '👪 Shared with your co-parent']);
});

test('a due date goes to this computer’s calendar, or a parent is told that it didn’t', async () => {
  const due = { hkind: 'immunisation', vaccine: 'MMR', text: 'Left arm', nextDue: noon(3) };
  state.events = [record('a', due)];
  renderHealth();
  press('Add to calendar');
  await settled();
  const [event] = state.calendar.events;
  expect([toast(), event]).toEqual([
    'Added to your calendar ✓',
    {
      id: event?.id,
      date: '2026-06-18',
      time: '',
      title: '💉 Immunisation — Ava',
      notes: 'Left arm\nVaccine: MMR',
      kidId: 'ava',
      type: 'health',
      scope: 'private',
      updatedAt: Date.now(),
    },
  ]);
  calendar = null;
  press('Add to calendar');
  await settled();
  expect([toast(), state.calendar.events.length]).toEqual(['Could not add to calendar', 1]);
});

test('the list ends with the newest eighty, or with what a search has found, until a parent asks for older ones', () => {
  state.events = Array.from({ length: 100 }, (_, i) => ({ id: `d${i}`, type: 'medicine', ts: noon(-i) }));
  const shown = () => document.querySelectorAll('.health-row').length;
  press('Family');
  expect(shown()).toBe(80);
  // A child who was removed has no list of her own.
  for (const person of ['', 'removed']) {
    setHealthKid(person, 'd89');
    renderHealth();
    expect(shown()).toBe(90);
  }
  press('Family');
  expect(shown()).toBe(80);
  press('Show older records');
  expect([shown(), text('#healthList > button')]).toEqual([100, []]);
});
