// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent, FamilyDocument, Moment } from '../../shared/document';
import { $ } from '../core/basics';
import { fakeBridge } from '../core/fake-bridge';
import { provide, type Hooks } from '../core/hooks';
import { ensureLettersCards, ensureLists, state } from '../core/state';
import { takeDraft, type DraftItem, type DraftMeta } from '../newsletter/draft';
import { briefing, showWakeUpNudge } from './briefing';
import { showFeatureNudge } from './feature-suggestion';
import { _dismissedNudges, dismissNudge, followNudge, hideBar } from './nudge-bar';
import { showNudge } from './view-suggestions';

const now = new Date(2026, 5, 1, 7, 30);
const DAY = 86_400_000;
const done: unknown[][] = [];
const leads = (...names: (keyof Hooks)[]) =>
  provide(
    Object.fromEntries(names.map((name) => [name, (...args: unknown[]) => void done.push([name, ...args])])),
  );

leads('startPhotoContext', 'openComposer', 'openLetterModal', 'openFolderManager', 'openCalEventModal');
leads('buildNewsletter', 'birthdayMemory', 'openHealthMed', 'openPeople', 'addDrawings', 'openDrawing');

beforeEach(() => {
  vi.useFakeTimers({ now });
  document.body.innerHTML = '<div id="nudge" hidden></div>';
  hold({});
  _dismissedNudges.clear();
  hideBar();
  done.length = 0;
});
afterEach(() => vi.useRealTimers());

function hold(records: Partial<FamilyDocument>): void {
  const family = ['Ava', 'Theo', 'June'].map((name) => ({ id: name, name }));
  const calendar = { events: [], deleted: [] };
  Object.assign(state, {
    config: {},
    family,
    events: [],
    people: [],
    calendar,
    lettersCards: null,
    view: 'timeline',
  });
  Object.assign(state, records);
  ensureLettersCards();
  ensureLists();
}

const said = () =>
  $('nudge')?.hidden ? null : $('nudge')?.querySelector('p')?.textContent?.replace(/\s+/g, ' ');
const entry = (title: string, fields: Partial<CalendarEvent> = {}): CalendarEvent => ({
  id: title,
  title,
  date: '2026-06-01',
  ...fields,
});
const photo = (id: string, text = '', fields: Partial<Moment> = {}): Moment => ({
  id,
  type: 'moment',
  photo: `/a/${id}.jpg`,
  text,
  ...fields,
});

test('the briefing names who is at school, then the first entries of the day, then a late newsletter', () => {
  expect(briefing(now)).toBe('Good Mon! Quiet day ahead.');
  const school = { type: 'school', recurring: 'weekly' };
  const events = [
    entry('Kindy', { ...school, type: 'School', who: 'kid:June' }),
    entry('School', { type: 'school', kidId: 'Ava' }),
    entry('Swimming', { ...school, who: 'kid:Theo', kidId: 'Ava' }),
    entry('Parents’ evening', { ...school, who: 'admin', time: '18:00' }),
    entry('Tomorrow', { date: '2026-06-02' }),
    entry('Bins'),
    // As out of an e-mail that names no hour.
    entry('Pupil-free day', { type: 'school', kidId: 'Theo', time: '08:00' }),
    entry('Late', { time: '21:00' }),
    // Over, or called off: a tick is all that takes one day out of a series.
    entry('Soccer', { recurring: 'weekly', doneDates: ['2026-06-01'] }),
  ];
  hold({
    calendar: { events, deleted: [] },
    config: { lastNewsletterAt: now.getTime() - 30 * DAY },
  });
  expect(briefing(now)).toBe(
    'Good Mon! Ava and June are at school today · Bins · Pupil-free day at 08:00 · Parents’ evening at 18:00 · 📧 Newsletter is due — capture some moments?',
  );
  // The weekly entries go on through a public holiday.
  hold({ calendar: { events: events.slice(0, 3), deleted: [] }, config: { holidayRegion: 'AU-WA' } });
  expect(briefing(now)).toBe('Good Mon! 🎉 Western Australia Day');
  // Where the app knows no holidays, a family enters its own for each year.
  const own = entry('Whit Monday', { type: 'holiday', recurring: 'yearly' });
  hold({ calendar: { events: [...events.slice(0, 3), own], deleted: [] } });
  expect(briefing(now)).toBe('Good Mon! Whit Monday');
  hold({ config: { lastNewsletterAt: now.getTime() - 40 * DAY, newsletterCadence: 'off' } });
  expect(briefing(now)).toBe('Good Mon! Quiet day ahead.');
});

test('the briefing types itself out, holds and hides; what takes its place is left alone', async () => {
  const text = 'Good Mon! Quiet day ahead.';
  let over = false;
  void showWakeUpNudge().then(() => (over = true));
  await vi.advanceTimersByTimeAsync(2000 + 9 * 20);
  expect($('nudge')?.querySelector('.unsaid')?.textContent).toBe(' Quiet day ahead.');
  await vi.advanceTimersByTimeAsync((text.length - 9) * 20 + 9999);
  expect([said(), over]).toEqual([text, false]);
  await vi.advanceTimersByTimeAsync(1);
  expect([said(), over]).toEqual([null, true]);
  await vi.advanceTimersByTimeAsync(1000);
  expect(said()).toMatch(/letters|folders|soccer/);
  fakeBridge({ 'archive:count': () => ({ ok: true, count: 0 }) });
  provide({ showNudge });
  await vi.advanceTimersByTimeAsync(12_000);
  // No empty strip stays behind: the view suggests something again.
  expect(said()).toMatch(/^Capture the small things/);

  void showWakeUpNudge();
  await vi.advanceTimersByTimeAsync(2100);
  state.view = 'family';
  await showNudge('family');
  const replaced = said();
  await vi.advanceTimersByTimeAsync(text.length * 20 + 10_000);
  expect([replaced, said()]).toEqual([expect.stringMatching(/^Add the grandparents/), replaced]);
});

test('a suggestion that was followed rests for a week', async () => {
  const saved = vi.fn(() => true);
  fakeBridge({ 'storage:set': saved });
  const ready = Array.from({ length: 1204 }, (_, i) => photo(`m${i}`, 'Words'));
  hold({
    events: ready,
    config: { folders: [{ id: 'f1' }] },
    calendar: { events: [entry('Bins')], deleted: [] },
  });
  const offered = (at: number): (string | null | undefined)[] =>
    [0, 0.99].map((random) => {
      hideBar();
      showFeatureNudge(at, () => random);
      return said()?.split(' ')[0];
    });
  expect(offered(Date.now())).toEqual(['✉️', '📰']);
  expect(said()).toContain('You have 1,204 moments ready');
  followNudge();
  await vi.advanceTimersByTimeAsync(0);
  expect([done, saved.mock.calls.length, state.config.dismissedNudges]).toEqual([
    [['buildNewsletter']],
    1,
    { newsletter: now.toISOString() },
  ]);
  expect(offered(now.getTime() + 7 * DAY - 1)).toEqual(['✉️', '✉️']);
  expect(offered(now.getTime() + 7 * DAY)).toEqual(['✉️', '📰']);
  const reply = { id: 'l1', subject: 'RE: May 2026 Newsletter' };
  state.lettersCards.items = { l1: reply };
  expect(offered(now.getTime() + 7 * DAY)).toEqual([undefined, undefined]);
});

const ready = photo('r', 'Words');
const drawing = (id: string, text = ''): Moment => ({ ...photo(id, text), type: 'drawing' });
const nana = { id: 'p1', name: '<Nana>', dob: '1960-06-08' };
const late = { lastNewsletterAt: 1 };

test.each<[string, Partial<FamilyDocument>, string | null, unknown[]?]>([
  [
    'timeline',
    { events: [photo('a'), photo('b', ' '), photo('c', 'Words')] },
    '2 photos here have no story',
    ['startPhotoContext'],
  ],
  ['timeline', { events: [{ ...photo('a'), photo: 1 }] }, "I'm watching 12,480 photos in your archive."],
  [
    'search',
    { people: [nana], config: late },
    "🎂 It's <Nana>'s birthday in 7 days — they turn 66. Want to send a memory of them and Ava?",
    ['birthdayMemory', 'p1'],
  ],
  [
    'search',
    { people: [{ ...nana, dob: '1960-06-09' }], events: [ready], config: late },
    'Your monthly newsletter is due — 1 moment is captioned',
    ['buildNewsletter'],
  ],
  ['search', {}, null],
  ['health', {}, "Next time someone's poorly", ['openHealthMed']],
  ['health', { events: [{ id: 'd', type: 'medicine' }] }, null],
  ['newsletter', { events: [ready] }, '1 moment is captioned', ['buildNewsletter']],
  ['newsletter', { events: [ready, photo('s', 'Words')] }, '2 moments are captioned', ['buildNewsletter']],
  ['family', {}, 'Add the grandparents'],
  ['family', { people: [nana] }, "No one's set to receive", ['openPeople']],
  ['family', { people: [{ ...nana, canReceive: true }] }, null],
  ['gallery', {}, 'Drowning in fridge art?', ['addDrawings']],
  [
    'gallery',
    { events: [drawing('a', 'Our house'), drawing('b')] },
    '1 drawing has no title yet',
    ['openDrawing', 'b'],
  ],
  ['settings', {}, null],
])('the view %s with %j says %s', async (view, records, text, leadsTo) => {
  fakeBridge({ 'archive:count': () => ({ ok: true, count: 12_480 }) });
  hold({ ...records, view } as Partial<FamilyDocument>);
  await showNudge(view);
  expect(said()?.slice(0, text?.length) ?? null).toBe(text);
  if (leadsTo) followNudge();
  expect([done, leadsTo ? said() : null]).toEqual([leadsTo ? [leadsTo] : [], null]);
});

test('a closed suggestion stays away from its view alone, and a slow answer from the next one', async () => {
  let answer: (count: number) => void = () => undefined;
  fakeBridge({
    'archive:count': () => new Promise((resolve) => (answer = (count) => resolve({ ok: true, count }))),
  });
  const timeline = showNudge('timeline');
  state.view = 'gallery';
  await showNudge('gallery');
  answer(5);
  await timeline;
  expect(said()).toMatch(/^Drowning/);
  dismissNudge();
  await showNudge('gallery');
  expect(said()).toBeNull();
  state.view = 'health';
  await showNudge('health');
  expect(said()).toMatch(/^Next time/);
});

test('moments that are laid out already are suggested for no newsletter, and the next one is again', async () => {
  state.view = 'newsletter';
  state.events = [photo('r', 'Words')];
  takeDraft(
    [{ id: 'r', text: 'Words', when: now, imgs: [], files: [] } as unknown as DraftItem],
    {} as DraftMeta,
  );
  await showNudge('newsletter');
  expect(said()).toBeNull();
  state.events.push(photo('s', 'Words'));
  await showNudge('newsletter');
  expect(said()).toMatch(/captioned and ready/);
  takeDraft([], {} as DraftMeta);
});

test('the inbox offers to connect a mailbox until one is', async () => {
  leads('openEmailSetup');
  const mailbox = { configured: false };
  vi.stubGlobal('kinhaven', { email: { getConfig: () => Promise.resolve(mailbox) } });
  state.view = 'inbox';
  await showNudge('inbox');
  expect(said()).toMatch(/^Connect your email and I'll catch the school dates you forward/);
  followNudge();
  expect(done).toEqual([['openEmailSetup']]);

  state.inbox = [{ id: 'm' }];
  await showNudge('inbox');
  expect(said()).toBe(null);
  state.inbox = [];
  mailbox.configured = true;
  await showNudge('inbox');
  expect(said()).toBe(null);
  vi.unstubAllGlobals();
});
