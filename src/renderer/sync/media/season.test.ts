import { basename } from 'node:path';
import { afterEach, expect, test, vi } from 'vitest';
import { createFamily } from '../../../../tools/phone';
import { startRelay, type LocalRelay } from '../../../../tools/relay/server';
import { mediaComputer } from '../../../host/relay/media/test-media';
import type { Moment } from '../../../shared/document';
import { mediaBaseId } from '../../../shared/media-objects';
import { fakeBridge } from '../../core/fake-bridge';
import { call } from '../../core/hooks';
import { ensureLettersCards, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { _photoEditRefresh } from '../../photo-editor/moment-photo';
import { beAuthor } from '../../sharing/fake-author';
import { noteGone } from '../../sharing/gone';
import { _momentOpMayTravel } from '../../sharing/push-set';
import { mediaPublishing } from '.';

const HOUR = 60 * 60 * 1000;
const DAY = 24 * HOUR;
const FOLDERS = ['beach', 'school', 'lake'];

mediaPublishing();
let relay: LocalRelay;
afterEach(async () => {
  await relay.close();
  vi.useRealTimers();
});

/** Rolls the same at every run. */
function dice(seed: number) {
  let at = seed;
  const chance = () => {
    at = (at + 0x6d2b79f5) | 0;
    let t = Math.imul(at ^ (at >>> 15), 1 | at);
    t = (t + Math.imul(t ^ (t >>> 7), 61 | t)) ^ t;
    return ((t ^ (t >>> 14)) >>> 0) / 2 ** 32;
  };
  return { chance, pick: <T>(from: readonly T[]): T => from[Math.floor(chance() * from.length)]! };
}

test.each([1, 2])('after a season of changes the relay holds what the family shares (%i)', async (seed) => {
  vi.useFakeTimers({ toFake: ['Date'], now: Date.UTC(2026, 2, 1) + seed * 365 * DAY });
  relay = await startRelay({ now: () => Date.now() });
  const phone = await createFamily(relay, { now: () => Date.now() });
  const { ask, photo: file } = await mediaComputer(relay, phone, { now: () => Date.now() });
  fakeBridge({
    ...ask,
    'storage:set': () => true,
    'relay:snapshot-read': () => ({ ok: true, snapshot: null }),
    'relay:devices': () => ({ ok: true, self: 'me', roster: {}, devices: {} }),
    'photo:thumb': ({ path, max }) => {
      const dataUrl = `data:image/jpeg;base64,${Buffer.from(`${max} ${basename(path)}`).toString('base64')}`;
      return { ok: true, dataUrl };
    },
  });
  Object.assign(_sync.relay, { paired: true, coParent: false, archiveOnly: false });
  state.config = {
    folders: FOLDERS.map((id) => ({ id, name: id })),
    folderReach: {},
    folderVisibility: {},
  };
  state.events = [];
  ensureLettersCards();
  await beAuthor();

  const { chance, pick } = dice(seed);
  let made = 0;
  const wait = (ms: number) => void vi.setSystemTime(Date.now() + ms);
  const pass = () =>
    Promise.all([
      call('_mediaVisReconcileDesk', false),
      call('publishRecentMedia'),
      call('backfillArchiveProxies'),
      call('backfillArchiveOriginals'),
    ]);

  const add = () => {
    const id = `m${seed}-${++made}`;
    const isClip = chance() < 0.3;
    const moment: Moment = {
      id,
      ts: new Date(Date.now() - chance() * 60 * DAY).toISOString(),
      folderId: pick([null, ...FOLDERS]),
      ...(isClip
        ? { video: file(`${id}.mp4`), poster: file(`${id}-still.jpg`) }
        : { photo: file(`${id}.jpg`) }),
      ...(chance() < 0.1 && { scope: 'private' }),
      ...(chance() < 0.1 && { type: 'health-record' }),
    };
    state.events.push(moment);
  };
  const tellOfEdit = (moment: Moment) => _momentOpMayTravel(moment) && _photoEditRefresh([moment.id]);
  const edit = (moment: Moment) => {
    if (!moment.photo) return undefined;
    moment.origPhoto ||= moment.photo;
    const photo = file(`${moment.id}-edit-${++made}.jpg`);
    Object.assign(moment, { photo, photoEdited: true, photoEditedAt: Date.now() });
    return tellOfEdit(moment);
  };
  const revert = (moment: Moment) => {
    if (!moment.origPhoto) return undefined;
    Object.assign(moment, { photo: moment.origPhoto, photoEdited: false, photoEditedAt: Date.now() });
    delete moment.origPhoto;
    return tellOfEdit(moment);
  };
  const change = (): unknown => {
    const moment = pick(state.events);
    const folder = pick(FOLDERS);
    const { folderReach = {}, folderVisibility = {} } = state.config;
    return pick([
      add,
      add,
      () => edit(moment),
      () => revert(moment),
      () => (moment.folderId = pick([null, ...FOLDERS])),
      () => {
        state.events = state.events.filter((each) => each !== moment);
        noteGone(moment.id, Date.now(), { kind: 'event-del' });
      },
      () => {
        folderVisibility[folder] = { visibility: pick(['custom', 'family']) };
      },
      () => {
        if (folderReach[folder]) delete folderReach[folder];
        else folderReach[folder] = 'local';
        call('mediaReachChanged');
      },
      () => ((state.config.mediaRequests ??= {})[moment.id] = Date.now()),
      () => moment.type !== 'health-record' && call('publishRequestedThumbs', [moment.id]),
      () => relay.next(pick(['PUT /v1/media/*', 'POST /v1/media/vis', 'GET /v1/media']), { status: 500 }, 3),
      () => relay.next('PUT /v1/media/*', { cutAnswerAt: 0 }, 2),
      () => relay.next('DELETE /v1/media/*', { status: 500 }),
    ])();
  };

  const keptHere = () => state.events.filter((moment) => place(moment) === 'kept here').map(({ id }) => id);
  for (let day = 0; day < 90; day++) {
    while (state.events.length < 20) add();
    await change();
    const before = keptHere();
    const seen = relay.calls.length;
    const running = pass();
    // The family doesn't wait for it.
    await new Promise((resolve) => setTimeout(resolve, chance() * 10));
    await Promise.all([running, change()]);
    const stayed = keptHere().filter((id) => before.includes(id));
    const left = relay.calls.slice(seen).filter(({ method }) => method === 'PUT');
    const keys = left.map(({ path }) => mediaBaseId(path.split('/')[3]!));
    expect(keys.filter((id) => stayed.includes(id))).toEqual([]);
    wait(chance() * 2 * DAY);
  }
  relay.behave();
  for (let i = 0; i < 20; i++) {
    await pass();
    wait(HOUR);
  }

  const held: Record<string, string> = {};
  for (const { eventId, vis } of (await phone.listMedia()).items)
    held[eventId] = `${vis} ${String((await phone.getMedia(eventId)).bytes)}`;
  const expected: Record<string, string> = {};
  const mayStay = new Set(Object.keys(held).filter((key) => !momentOf(key)));
  for (const moment of state.events) {
    const { id, photo, video, poster, origPhoto, photoEdited } = moment;
    const isOpen = place(moment) === 'open' && moment.scope !== 'private';
    const name = basename(String(photo ?? poster));
    const pictures = { [`t-${id}`]: `256 ${name}`, ...(photo && { [`${id}-px`]: `1600 ${name}` }) };
    const originals = {
      [id]: basename(String(video ?? origPhoto ?? photo)),
      ...(photoEdited && { [`${id}-ed`]: name }),
    };
    const isKept = place(moment) === 'kept here';
    // Of a health record the relay has at most what a phone asked for.
    if (moment.type === 'health-record') {
      if (!isKept) mayStay.add(id);
      continue;
    }
    for (const [key, content] of Object.entries(pictures)) {
      if (isKept) mayStay.add(key);
      else expected[key] = `${isOpen ? 'shared' : 'private'} ${content}`;
    }
    for (const [key, content] of Object.entries(originals)) {
      if (isOpen) expected[key] = `shared ${content}`;
      else if (!isKept) mayStay.add(key);
    }
  }
  // What was shared once and isn't any more: whatever is left of it, the other parent can't read it.
  for (const key of mayStay) {
    if (held[key]?.startsWith('private ')) delete held[key];
  }
  expect(held).toEqual(expected);
  expect(Object.keys(expected).length).toBeGreaterThan(10);
});

function place({ folderId }: Moment): 'open' | 'hidden' | 'kept here' {
  const { folderReach = {}, folderVisibility = {} } = state.config;
  if (!folderId) return 'open';
  if (folderReach[folderId]) return 'kept here';
  return folderVisibility[folderId]?.visibility === 'custom' ? 'hidden' : 'open';
}

function momentOf(key: string): Moment | undefined {
  return state.events.find(({ id }) => id === mediaBaseId(key));
}
