// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import type { Roster } from '../../../shared/bridge/relay-mailbox';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, ensureLists, state } from '../../core/state';
import { _saveDrainLedger } from '../../moments/drain-ledger';
import { isNewsletterReady } from '../../moments/readiness';
import { becomesAuthor } from '../../sharing/author';
import { mayLeave } from '../../sharing/push-set';
import { noArrivals } from '../arrivals';
import { foldOp } from '../fold';
import { updateMachineSeen } from '../sheet/roster-lines';
import { seedSometimes } from '../returned/seeding';

const DAY = 86_400_000;
const ago = (days: number) => Date.now() - days * DAY;

test.each<[string, Roster['roster'], isLost: boolean]>([
  ['there is no other computer', {}, true],
  ['the other computer was off as well', { his: { joinedAt: ago(600), stale: true } }, true],
  ['the other parent’s computer was in use', { his: { joinedAt: ago(600) } }, false],
  [
    'it stands in for one that broke',
    { me: { joinedAt: ago(2) }, old: { joinedAt: ago(600), stale: true } },
    true,
  ],
])(
  'photos that a phone sent while this one was off for a summer show where %s',
  async (_, others, isLost) => {
    const ids = ['beach', 'known', 'deleted', 'lc-1', 'sent since', 'added here'];
    const sent = (id: string) =>
      ({ origin: id === 'added here' ? 'desktop' : 'phone', createdAt: ago(20) }) as const;
    const items = ids.map((eventId) => ({
      eventId,
      ...sent(eventId),
      ...(eventId === 'sent since' && { createdAt: ago(1) }),
    }));
    fakeBridge({
      'storage:set': () => true,
      'relay:device-seeded': () => ({ ok: true }),
      'relay:snapshot-read': () => ({ ok: true, snapshot: null }),
      'relay:media-list': () => ({ ok: true, eventIds: ids, items }),
    });
    _saveDrainLedger(Object.fromEntries(ids.map((id) => [id, `/phone-${id}.jpg`])));
    // She has shared an earlier one since.
    const folders = [{ id: 'f1', name: 'From your phone' }];
    const config = {
      folders,
      folderVisibility: { f1: { visibility: 'family' } },
      deletedMoments: { deleted: 1 },
    };
    Object.assign(state, {
      config,
      events: [{ id: 'known' }],
      family: [],
      people: [],
      newsletters: [],
      listOps: [],
    });
    ensureLists();
    ensureLettersCards();
    document.body.innerHTML =
      '<p id="syncMachine"></p><p id="syncResync"><i id="syncResyncText"></i><i id="syncResyncButton"></i></p>';
    const me = { joinedAt: ago(500), rejoinedAt: ago(2), seedDue: { at: ago(2) } };
    const devices = {
      me: { role: 'admin', at: Date.now() },
      his: { role: 'coparent' },
      'phone-1': { role: 'admin' },
      old: { role: 'admin', at: ago(50) },
    };
    const answer = { ok: true, self: 'me', devices, roster: { me, ...others } } as const;
    await becomesAuthor(answer);
    await seedSometimes(answer);
    updateMachineSeen(answer);
    // Of what is private he knows nothing.
    const said = document.getElementById('syncMachine')!.textContent;
    expect(said).toContain(
      isLost ? 'notes, dates and lists may be missing' : 'What is private may be missing',
    );
    // Nobody promises a copy from one that may have broken.
    expect(document.getElementById('syncResync')!.hidden).toBe(isLost);
    expect(state.events.slice(1).map(({ id }) => id)).toEqual(isLost ? ['beach'] : []);
    if (!isLost) return;
    const beach = state.events[1]!;
    expect([mayLeave(beach, 'both parents'), isNewsletterReady({ ...beach, text: 'At last' })]).toEqual([
      false,
      false,
    ]);
    // The phone tells of it all the same.
    await foldOp({ id: 'beach', text: 'First swim', photo: 1, _role: 'admin' }, noArrivals('admin'));
    expect(beach).toMatchObject({ text: 'First swim', photo: '/phone-beach.jpg' });
  },
);
