// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { markNewsletterSent, toggleNewsletterReady } from './newsletter';
import { cadenceLabel, isNewsletterReady, newsletterDue } from './readiness';

const day = 86_400_000;
let saved: Record<string, unknown>;

beforeEach(() => {
  document.body.innerHTML = '<i id="toast"></i>';
  saved = {};
  fakeBridge({ 'storage:set': (key, value) => ((saved[key] = structuredClone(value)), true) });
  Object.assign(state, { config: {}, listOps: [], newsletters: [], view: 'settings' });
});

const ready: Moment = { id: 'a', photo: 1, text: 'Words', scope: 'shared' };
const toast = (): string | null | undefined => document.getElementById('toast')?.textContent;

test('an issue is due by its cadence, and only when there is something to show', () => {
  const now = 100 * day;
  const due = (
    newsletterCadence: string | undefined,
    sinceDays: number | null,
    events = [ready],
  ): boolean => {
    Object.assign(state, {
      events,
      config: { newsletterCadence, ...(sinceDays !== null && { lastNewsletterAt: now - sinceDays * day }) },
    });
    return newsletterDue(now);
  };
  expect([
    due('weekly', 6.99),
    due('weekly', 7),
    due('fortnightly', 13),
    due(undefined, 30),
    due('odd', 29),
  ]).toEqual([false, true, false, true, false]);
  expect([due('monthly', null), due('monthly', null, []), due('off', null), cadenceLabel()]).toEqual([
    true,
    false,
    false,
    'not yet',
  ]);
  const unready: Partial<Moment>[] = [
    { photo: null },
    { text: ' ' },
    { folderOnly: true },
    { newsletterExclude: true },
    { newsletterPublished: true },
    // Shared with the other parent, it is still nobody else's.
    { type: 'health-record' },
    // After damaged settings nobody knows that it was to stay on this computer.
    { folderId: 'passports' },
  ];
  expect(unready.filter((fields) => isNewsletterReady({ ...ready, ...fields }))).toEqual([]);
});

test('leaving a photo out is told to the family, and impossible choices are explained', async () => {
  state.events = [
    { ...ready },
    { id: 'no photo', text: 'x' },
    { id: 'no words', photo: 1 },
    { ...ready, id: 'sent', newsletterPublished: true },
    { ...ready, id: 'private', scope: 'private' },
  ];
  const said = [];
  for (const id of ['no photo', 'no words', 'sent', 'private', 'a']) {
    await toggleNewsletterReady(id);
    said.push(toast());
  }
  expect(said).toEqual([
    'Need a photo for the newsletter',
    "Add a caption first — that's what goes in the newsletter",
    'This already went out in a newsletter',
    'Left out of the newsletter',
    'Left out of the newsletter',
  ]);
  await toggleNewsletterReady('a');
  expect([toast(), state.listOps]).toEqual([
    'Back in the newsletter ✓',
    [true, false].map((exclude) => expect.objectContaining({ kind: 'event-nl', eventId: 'a', exclude })),
  ]);
});

test('a sent issue uses up its moments, restarts the clock and stays in the archive', async () => {
  vi.useFakeTimers({ now: 5000 });
  state.events = [{ ...ready }, { ...ready, id: 'b' }];
  const items = [{ id: 'a', when: new Date(0) }, { text: 'a block of its own' }];
  await markNewsletterSent({ items });
  await markNewsletterSent({ items, html: '<p>', meta: { title: 'Us', month: 'June', year: 2026 } });
  vi.useRealTimers();
  expect(saved).toMatchObject({
    events: [
      { id: 'a', newsletterPublished: true },
      { ...ready, id: 'b' },
    ],
    config: { lastNewsletterAt: 5000 },
    newsletters: [
      {
        id: 'nl-5000',
        sentAt: 5000,
        title: 'Us',
        month: 'June',
        year: 2026,
        publishedEventIds: ['a'],
        html: '<p>',
        items: [{ id: 'a', when: '1970-01-01T00:00:00.000Z' }, { text: 'a block of its own' }],
        sent: true,
      },
    ],
  });
  expect(state.newsletters).toHaveLength(1);
});
