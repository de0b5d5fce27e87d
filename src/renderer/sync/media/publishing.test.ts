import { beforeEach, expect, test, vi } from 'vitest';
import type { PublishEntry } from '../../../shared/bridge/relay-media';
import type { Moment } from '../../../shared/document';
import type { MediaEntry } from '../../../shared/media-objects';
import { fakeBridge } from '../../core/fake-bridge';
import { ensureLettersCards, state } from '../../core/state';
import { _sync } from '../../core/sync-state';
import { beAuthor } from '../../sharing/fake-author';
import {
  _origBackfill,
  _pxBackfill,
  backfillArchiveOriginals,
  backfillArchiveProxies,
  backfillSoon,
  cloudBacklog,
} from './backfill';
import { publishRequestedThumbs } from './pictures';
import { mediaReachChanged, publishRecentMedia } from './recent';

const MINUTE = 60_000;
const DAY = 24 * 60 * MINUTE;

let now = Date.UTC(2026, 0, 1);
let sent: { desired: string[]; noPrune: boolean; withdrawn: string; overwrite: boolean }[];
let failing: string[];
let pictures: string[];
let unreadable: string[];
let refused: string[];
let onRelay: MediaEntry[];
let forgotten: string[];
let saves: number;
/** Happens while files are on their way. */
let meanwhile: () => void;

beforeEach(async () => {
  now += DAY;
  vi.useFakeTimers({ toFake: ['Date'], now });
  [sent, failing, pictures, unreadable, refused, onRelay, forgotten] = [[], [], [], [], [], [], []];
  saves = 0;
  meanwhile = () => undefined;
  fakeBridge({
    'storage:set': () => !!++saves,
    'relay:media-list': () => ({ ok: true, eventIds: onRelay.map(({ eventId }) => eventId), items: onRelay }),
    'relay:snapshot-read': () => ({ ok: true, snapshot: null }),
    'relay:media-sync': ({ desired, noPrune, withdrawn, overwrite }) => {
      const named = withdrawn.map(({ eventId, path = 'deleted' }) => `${eventId} ${path}`);
      sent.push({ desired: desired.map(told), noPrune, withdrawn: named.join(), overwrite });
      meanwhile();
      const failed = desired.map(({ eventId }) => eventId).filter((id) => failing.includes(id));
      const done = desired.map(({ eventId }) => eventId).filter((id) => !failing.includes(id));
      return { ok: true, pushed: done.length, kept: desired.length, done, failed };
    },
    'relay:media-refresh': ({ eventId }) => {
      forgotten.push(eventId);
      return { ok: true };
    },
    'relay:thumb-put': ({ eventId, dataUrl, proxy, priv }) => {
      if (refused.includes(`${eventId}${proxy ? '-px' : ''}`)) return { ok: false };
      pictures.push(`${proxy ? '' : 't-'}${eventId}${proxy ? '-px' : ''} ${dataUrl} ${priv}`);
      return { ok: true };
    },
    'photo:thumb': ({ path, max }) =>
      unreadable.includes(path) ? { ok: false, error: 'missing' } : { ok: true, dataUrl: `${path}@${max}` },
  });
  _sync.relay = { paired: true, url: '', account: '' };
  state.config = {
    folderVisibility: { hidden: { visibility: 'custom' } },
    folderReach: { here: 'local' },
  };
  ensureLettersCards();
  await beAuthor();
});

const told = ({ eventId, path, video, priv }: PublishEntry) =>
  [eventId, path, video ? 'clip' : video === false ? 'photo' : '?', priv].join(' ');
const ago = (days: number) => new Date(now - days * DAY).toISOString();

test('the last weeks go up, clips first, and what phones asked for, but nothing that stays here', async () => {
  state.events = [
    { id: 'photo', ts: ago(1), photo: '/a.jpg' },
    { id: 'edited', ts: ago(2), photo: '/e.jpg', origPhoto: '/o.jpg', photoEdited: true },
    { id: 'clip', ts: ago(29), video: '/c.mp4', photo: '/still.jpg' },
    { id: 'old', ts: ago(31), photo: '/old.jpg' },
    { id: 'hidden', ts: ago(1), photo: '/h.jpg', folderId: 'hidden' },
    { id: 'here', ts: ago(1), photo: '/here.jpg', folderId: 'here' },
    { id: 'private', ts: ago(1), photo: '/p.jpg', scope: 'private' },
    { id: 'unknown folder', ts: ago(1), photo: '/u.jpg', folderId: 'lost' },
    { id: 'elsewhere and hidden', ts: ago(1), video: 1, folderId: 'hidden' },
    { id: 'waiting', ts: ago(1), photo: '/phone-waiting-px.jpg', _videoPending: true },
    { id: 'elsewhere', ts: ago(1), photo: 1 },
    { id: 'lean', _photoRef: { mediaId: 'lean' } },
    { id: 'words', ts: ago(1), text: 'Hello' },
    // None of these files is the photo as it was taken.
    { id: 'only-edit', ts: ago(1), photo: '/x.jpg', photoEdited: true, origPhoto: 1 },
    { id: 'preview', ts: ago(1), photo: '/phone-preview-px.jpg' },
    { id: 'drawn', ts: ago(1), photo: 'data:image/png;base64,AA' },
  ];
  state.config.deletedMoments = { 'taken back': now, photo: now };
  state.config.mediaRequests = {
    photo: now,
    old: now - 13 * DAY,
    hidden: now,
    here: now,
    waiting: now,
    gone: now,
    expired: now - 15 * DAY,
  };
  await publishRecentMedia();
  const requested = ['old /old.jpg photo 0', 'hidden /h.jpg photo 1'];
  expect(sent).toEqual([
    {
      desired: ['clip /c.mp4 clip 0', 'photo /a.jpg photo 0', 'edited /o.jpg photo 0', ...requested],
      noPrune: false,
      // Of folders that nobody here knows, and of files that are elsewhere, the relay keeps everything.
      withdrawn: 'taken back deleted,taken back-ed deleted,hidden /h.jpg,here /here.jpg,private /p.jpg',
      overwrite: false,
    },
  ]);
  expect([Object.keys(state.config.mediaRequests), saves]).toEqual([
    ['photo', 'old', 'hidden', 'here', 'waiting', 'gone'],
    1,
  ]);
  await publishRecentMedia();
  expect(sent).toHaveLength(1);

  // An archive machine helps out with what a phone asks for, however young it is.
  _sync.relay.archiveOnly = true;
  await publishRecentMedia();
  expect(sent[1]).toMatchObject({ desired: ['photo /a.jpg photo 0', ...requested], noPrune: true });
  state.config.mediaRequests = {};
  await publishRecentMedia();
  expect(sent).toHaveLength(2);
});

test('a folder that became computer-only is taken back, even when nothing else is left to publish', async () => {
  state.events = [{ id: 'old', ts: ago(400), photo: '/old.jpg' }];
  await publishRecentMedia();
  const before = sent.length;
  await publishRecentMedia();
  expect(sent).toHaveLength(before);

  state.events[0]!.folderId = 'here';
  mediaReachChanged();
  await publishRecentMedia();
  await publishRecentMedia();
  expect(sent.slice(before)).toEqual([expect.objectContaining({ desired: [], withdrawn: 'old /old.jpg' })]);

  // What the relay still holds then is noticed by the next walk through the archive.
  onRelay = [
    { eventId: 'old-px', origin: 'desktop' },
    { eventId: 'old', origin: 'phone' },
    { eventId: 'h-asked-for', origin: 'desktop' },
  ];
  await backfillArchiveOriginals();
  await publishRecentMedia();
  expect(sent).toHaveLength(before + 1);
  onRelay.push({ eventId: 'old', origin: 'desktop', role: 'admin' });
  vi.setSystemTime(now + 31 * MINUTE);
  await backfillArchiveOriginals();
  await publishRecentMedia();
  expect(sent).toHaveLength(before + 2);
});

test('phones get the smaller pictures that they scroll to, once, and anew after an edit', async () => {
  state.events = [
    { id: 'r1', photo: '/1.jpg' },
    { id: 'r2', video: '/2.mp4', poster: '/2.jpg' },
    { id: 'r3', text: 'Words' },
    { id: 'r4', photo: '/4.jpg', folderId: 'here' },
    { id: 'r5', photo: '/5.jpg', folderId: 'hidden' },
    { id: 'r6', photo: 1 },
  ];
  const ids = ['', 'gone', ...state.events.map(({ id }) => id)];
  refused = ['r1-px'];
  await publishRequestedThumbs(ids);
  expect(pictures.splice(0)).toEqual([
    't-r1 /1.jpg@256 0',
    't-r2 /2.jpg@256 0',
    't-r5 /5.jpg@256 1',
    'r5-px /5.jpg@1600 1',
  ]);
  refused = [];
  state.events[5]!.photo = '/phone-r6.jpg';
  await publishRequestedThumbs(ids);
  expect(pictures.splice(0)).toEqual([
    'r1-px /1.jpg@1600 0',
    't-r6 /phone-r6.jpg@256 0',
    'r6-px /phone-r6.jpg@1600 0',
  ]);
  await publishRequestedThumbs(['r1'], { refresh: true });
  expect(pictures.splice(0)).toEqual(['t-r1 /1.jpg@256 0', 'r1-px /1.jpg@1600 0']);
});

test('the archive’s pictures follow twenty a minute from the oldest, and a broken file holds up none', async () => {
  const at = (i: number) => ({ id: `p${i}`, ts: new Date(i * DAY).toISOString() });
  state.events = Array.from({ length: 45 }, (_, i) => ({ ...at(44 - i), photo: `/${44 - i}.jpg` }));
  state.events.push(
    { ...at(50), video: '/50.mp4', poster: '/50.jpg' },
    { ...at(51), video: '/51.mp4' },
    { ...at(52), photo: '/52.jpg', type: 'health-record' },
    { ...at(53), photo: '/53.jpg', folderId: 'here' },
  );
  unreadable = Array.from({ length: 22 }, (_, i) => `/${i}.jpg`);
  // Only its tile is missing.
  onRelay = [{ eventId: 'p0-px' }];
  refused = ['p22-px'];
  const pass = async (minutes: number) => {
    now += minutes * MINUTE;
    vi.setSystemTime(now);
    await backfillArchiveProxies();
    return [_pxBackfill.remaining, pictures.splice(0).length];
  };
  expect(await pass(0)).toEqual([46, 0]);
  expect(await pass(0.5)).toEqual([46, 0]);
  // Two more are broken, and of the next one only the tile lands.
  expect(await pass(0.5)).toEqual([26 - 18, 2 * 17 + 1]);
  onRelay = state.events.flatMap(({ id }) => [{ eventId: `${id}-px` }, { eventId: `t-${id}` }]);
  expect(await pass(1)).toEqual([0, 0]);
  expect(cloudBacklog().previews).toEqual({ remaining: 0, unreadable: 22 });
  // The photo was edited while this computer was offline, and one of the broken files was replaced.
  const edited = state.events.find(({ id }) => id === 'p30')!;
  onRelay = onRelay.filter(({ eventId }) => eventId !== 't-p3').map((each) => ({ ...each, createdAt: now }));
  Object.assign(edited, { photo: '/edit.jpg', photoEditedAt: now + 1 });
  Object.assign(
    state.events.find(({ id }) => id === 'p3')!,
    { photo: '/3-again.jpg' },
  );
  expect(await pass(29)).toEqual([0, 0]);
  expect(await pass(1)).toEqual([0, 3]);
  // The clock was set back.
  await pass(-20);
  expect(_pxBackfill.at).toBe(now);
});

test('originals of the whole archive follow, each edit under its own key and before its original', async () => {
  const photos = Array.from({ length: 11 }, (_, i): Moment => ({
    id: `o${i}`,
    ts: ago(90 - i),
    photo: `/${i}`,
  }));
  const edit = { photo: '/edit', origPhoto: '/orig', photoEdited: true, photoEditedAt: 100 };
  state.events = [
    ...photos,
    { id: 'v', ts: ago(99), video: '/v.mp4' },
    { id: 'e', ts: ago(98), ...edit },
    { id: 'swapped', ts: ago(10), ...edit },
    { id: 'fine', ts: ago(10), ...edit },
    { id: 'stale', ts: ago(10), ...edit },
    { id: 'reverted', ts: ago(10), photo: '/r', photoEdited: false, photoEditedAt: 100 },
    { id: 'hidden', photo: '/h', folderId: 'hidden' },
  ];
  const keys = { swapped: 200, 'swapped-ed': 300, fine: 400, 'fine-ed': 300, stale: 50, 'stale-ed': 60 };
  onRelay = Object.entries({ ...keys, reverted: 40, 'reverted-ed': 50 }).map(([eventId, createdAt]) => ({
    eventId,
    createdAt,
  }));
  failing = ['e', 'o0'];
  meanwhile = () =>
    Object.assign(
      state.events.find(({ id }) => id === 'e')!,
      { photo: '/edited-again' },
    );
  now += 40 * MINUTE;
  vi.setSystemTime(now);
  await backfillArchiveOriginals();
  expect(sent.map(({ desired, noPrune, overwrite }) => [desired, noPrune, overwrite])).toEqual([
    [
      [
        'v /v.mp4 clip 0',
        'e-ed /edit photo 0',
        'e /orig photo 0',
        ...photos.slice(0, 9).map(({ id, photo }) => `${id} ${String(photo)} photo 0`),
      ],
      true,
      false,
    ],
    [['swapped /orig ? 0', 'stale-ed /edit photo 0'], true, true],
  ]);
  expect([forgotten, _origBackfill.remaining, _origBackfill.served]).toEqual([
    ['reverted-ed', 'e-ed'],
    2,
    12,
  ]);

  // The next pass leaves out what can't be read. Its clock may run ahead of the relay's: the edit isn't sent again.
  vi.setSystemTime(now + MINUTE);
  sent = [];
  onRelay = onRelay.filter(({ eventId }) => eventId !== 'swapped');
  await backfillArchiveOriginals();
  expect(sent.flatMap(({ desired }) => desired)).toEqual(
    expect.not.arrayContaining(['e /orig photo 0', 'stale-ed /edit photo 0']),
  );
  expect(cloudBacklog().originals).toMatchObject({ unreadable: 2, keptHere: 1 });
  // Another file in its place may be readable.
  Object.assign(state.events[0]!, { photo: '/0-again' });
  expect(cloudBacklog().originals.unreadable).toBe(1);
});

test('what a parent lets the phones have goes with the next pass', async () => {
  state.config.folders = [{ id: 'here', name: 'Trip' }];
  state.events = [{ id: 'trip', ts: ago(400), photo: '/trip.jpg', folderId: 'here' }];
  const pass = async () => {
    await backfillArchiveProxies();
    await backfillArchiveOriginals();
    return [pictures.length, sent.length];
  };
  expect(await pass()).toEqual([0, 0]);
  state.config.folderReach = {};
  backfillSoon();
  expect(await pass()).toEqual([2, 1]);
});
