// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import { fakeBridge } from '../../core/fake-bridge';
import { provide } from '../../core/hooks';
import { ensureLists, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { noArrivals } from '../arrivals';
import { foldOp } from '../fold';
import { mailForPhones } from './newsletter-work';

const DAY = 86_400_000;
const now = Date.now();
let mailed: string[];
let told: unknown[];
/** Another computer of hers, which joined first: when it was seen last, and what it told the phones. With `cp` one of these leads. */
let other: { seen: number; issues: object[]; cp?: 1 };

provide({
  sendArchivedNewsletter: async ({ id }) => (mailed.push(id), { ok: true, sent: 3 }),
  renderNewsletterHTML: ({ items }) => `<p>${items.map(({ img }) => img).join()}`,
});

beforeEach(() => {
  [mailed, told] = [[], []];
  other = { seen: now - 20 * DAY, issues: [] };
  document.body.innerHTML = '<i id="toast"></i>';
  fakeBridge({
    'storage:set': () => true,
    'photo:thumb': ({ path }) => ({ ok: true, dataUrl: `data:${path}` }),
    'relay:push-full': ({ events }) => (told.push(...events), { ok: true, count: 1 }),
    'relay:snapshot-read': () => ({ ok: true, snapshot: { cp: other.cp, newsletters: other.issues } }),
    'relay:devices': () => ({
      ok: true,
      self: 'own',
      devices: { own: { at: now, role: 'admin' }, other: { at: other.seen, role: 'admin' } },
      roster: { own: { joinedAt: now - 10 * DAY }, other: { joinedAt: now - 99 * DAY } },
    }),
  });
  _sync.relay = { paired: true, url: '', account: 'a' };
  Object.assign(state, { config: {}, newsletters: [], listOps: [], people: [], family: [] });
  state.events = [{ id: 'm1', photo: '/big.jpg' }];
  ensureLists();
});

/** One pass. */
async function arrive(...ops: object[]): Promise<string[]> {
  const arrivals = noArrivals('admin');
  for (const op of ops) await foldOp({ _role: 'admin', ...op }, arrivals);
  await mailForPhones(arrivals, ops as never);
  return mailed;
}
const about = { kind: 'newsletter-op', id: 'n1', ts: now };
const items = [{ eventId: 'm1', text: 'Sea', img: 'data:small' }, { text: 'Hello' }];
const save = { ...about, op: 'save', newsletter: { id: 'n1', items }, send: true };
const send = { ...about, op: 'send' };
const sent = { ...about, op: 'mark-sent' };

test('a phone’s newsletter is laid out with full-size photos and mailed once, and all others hear of it', async () => {
  expect(await arrive(save, save, send, send)).toEqual(['n1']);
  expect(state.newsletters).toMatchObject([{ sent: true, html: '<p>data:/big.jpg,' }]);
  expect(state.events).toMatchObject([{ newsletterPublished: true }]);
  expect(told).toMatchObject([{ op: 'mark-sent', id: 'n1' }]);
  expect(await arrive(send)).toEqual(['n1']);
  expect(await arrive({ ...send, ts: Date.now() + 60_000 })).toEqual(['n1', 'n1']);
});

test('another family’s newsletter and one that is here keep their pages when a phone files or saves them', async () => {
  const page = { html: '<p>Theirs' };
  const filed = { ...save, id: 'n2', newsletter: { ...page, id: 'n2', received: true }, send: false };
  const own = {
    id: 'n1',
    title: 'May',
    html: '<p>/big.jpg',
    items: [{ id: 'm1' }],
    publishedEventIds: ['m1'],
  };
  state.newsletters = [own];
  const small = { id: 'n1', title: 'Our May', html: '<p>data:small' };
  await arrive(filed, filed, { ...save, newsletter: small, alreadySent: true });
  expect(state.newsletters).toMatchObject([
    { ...own, title: 'Our May', sent: true },
    { ...page, received: true, sent: true },
  ]);
  expect(state.events).toMatchObject([{ newsletterPublished: true }]);
});

test('what another computer has mailed isn’t mailed again, and what none has mailed still goes out', async () => {
  // This one was off meanwhile: the phones’ copy tells, or what arrives further on.
  other.issues = [{ id: 'n1', sent: true, sentAt: now }];
  expect(await arrive(save)).toEqual([]);
  expect(state.newsletters).toMatchObject([{ sent: true }]);
  other.issues = [];
  state.newsletters = [];
  expect(await arrive(save, sent)).toEqual([]);

  // The other one goes first, and mails it or never comes back.
  other.seen = now - DAY;
  state.newsletters = [];
  expect([await arrive(save), Object.keys(state.config._toMail!)]).toEqual([[], ['n1']]);
  expect([await arrive(sent), state.config._toMail]).toEqual([[], {}]);
  const again = now + 60_000;
  await arrive({ ...send, ts: again });
  expect([await arrive({ ...sent, ts: again }), state.config._toMail]).toEqual([[], {}]);
  state.newsletters = [];
  await arrive(save);
  other.seen = now - 14 * DAY;
  expect(await arrive()).toEqual(['n1']);
});

test('while a phone leads, her other computer may be the archive, and an hour later this one mails in its place', async () => {
  _sync.relay.account = 'led by a phone';
  other = { seen: now, issues: [], cp: 1 };
  expect([await arrive(save), await arrive()]).toEqual([[], []]);
  state.config._toMail!['n1']!.heardAt -= 3_600_000;
  expect(await arrive()).toEqual(['n1']);
});
