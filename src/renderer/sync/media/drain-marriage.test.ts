// @vitest-environment happy-dom
import { beforeEach, expect, test, vi } from 'vitest';
import type { LettersItem, Moment } from '../../../shared/document';
import { ensureLettersCards, state } from '../../core/state';
import { _drainedItemPath, _drainLedger, _saveDrainLedger } from '../../moments/drain-ledger';
import { _attachDrained } from './drain-marriage';
import { planDrain } from './drain-request';

const NOW = 1_780_000_000_000;

beforeEach(() => {
  vi.spyOn(Date, 'now').mockReturnValue(NOW);
  localStorage.clear();
  Object.assign(state, { config: {}, events: [], lettersCards: null });
  ensureLettersCards();
});

/** The file that the host stores for an object. */
const fileOf = (key: string, extension = 'jpg') => `/archive/phone-${key}.${extension}`;

function orders<T>(all: readonly T[]): T[][] {
  return all.length
    ? all.flatMap((one) => orders(all.filter((each) => each !== one)).map((rest) => [one, ...rest]))
    : [[]];
}

test('an edited photo ends the same in whatever order it, its original and their previews come', () => {
  const arrivals = orders(['m', 'm-px', 'm-ed', 'm-ed-px']);
  for (const known of [{}, { photo: 1, photoEdited: true, photoEditedAt: NOW } as const])
    for (const order of arrivals) {
      state.events = [{ id: 'm', ...known }];
      for (const key of order) _attachDrained(key, fileOf(key), 'image/jpeg');
      expect(state.events[0], order.join()).toMatchObject({
        photo: fileOf('m-ed'),
        origPhoto: fileOf('m'),
        photoEdited: true,
        photoEditedAt: NOW,
      });
    }
});

test('what each file does to its record', () => {
  const mov = fileOf('m', 'mov');
  const cases: [
    what: string,
    before: Partial<Moment>,
    key: string,
    file: string,
    after: Partial<Moment> | null,
  ][] = [
    [
      'a film gets its still',
      { _videoPending: true, photo: fileOf('m-px') },
      'm',
      mov,
      { video: mov, poster: fileOf('m-px') },
    ],
    [
      'and keeps the one it has',
      { photo: fileOf('m-px', 'jpeg'), poster: '/p' },
      'm',
      mov,
      { video: mov, poster: '/p' },
    ],
    [
      'a photo of its own stays',
      { _videoPending: true, photo: '/own.jpg' },
      'm',
      mov,
      { video: mov, photo: '/own.jpg' },
    ],
    ['a film that is here', { video: '/own.mov' }, 'm', mov, null],
    ['no picture for a film', { video: '/own.mov' }, 'm-px', fileOf('m-px'), null],
    ['a flag is no picture', { photo: 1 }, 'm', fileOf('m'), { photo: fileOf('m') }],
    ['a picture that is here', { photo: 'data:image/png,x' }, 'm', fileOf('m'), null],
    [
      'an edit made here',
      { photo: '/edit.jpg', origPhoto: '/own.jpg', photoEdited: true },
      'm-ed',
      fileOf('m-ed'),
      null,
    ],
    [
      'the original of one',
      { photo: '/edit.jpg', photoEdited: true },
      'm',
      fileOf('m'),
      { photo: '/edit.jpg', origPhoto: fileOf('m'), photoEdited: true },
    ],
    [
      'an edit that was taken back',
      { photo: '/own.jpg', photoEdited: false, photoEditedAt: 5 },
      'm-ed',
      fileOf('m-ed'),
      null,
    ],
    ['a preview never replaces', { photo: fileOf('m-1') }, 'm-px', fileOf('m-px'), null],
    ['a photo that a parent took out', { photo: '', type: 'health-record' }, 'm', fileOf('m'), null],
  ];
  const results = cases.map(([what, before, key, file]) => {
    state.events = [{ id: 'm', ...before }];
    const changed = _attachDrained(key, file);
    const { id: _, ...after } = state.events[0]!;
    return [what, changed ? after : null];
  });
  expect(results).toEqual(cases.map(([what, , , , after]) => [what, after]));
  expect(_attachDrained('stranger', '/a.jpg')).toBe('');
});

test('the host hears what is here, what looks for its record and what may come, but never of a stand-in', async () => {
  const long = 'fe-0123456789012345678901234567890123456789012345678901234-a0';
  const cut = `/archive/phone-${long.slice(0, 54)}.jpg`;
  // Its preview is called like its original.
  const full = 'x'.repeat(54);
  _saveDrainLedger({
    late: fileOf('late'),
    'late-ed': fileOf('late-ed'),
    clip: fileOf('clip', 'mp4'),
    film: fileOf('film'),
    'small-px': fileOf('small-px'),
    [`${long}-px`]: cut,
    [`${full}-px`]: fileOf(full),
    'lc-late-px': fileOf('lc-late-px'),
    'lc-out': fileOf('lc-out'),
    constructor: '/c.jpg',
  });
  state.config.deletedMoments = { gone: 1 };
  state.config._fromPhones = { late: true, own: true };
  state.events = [
    { id: 'own', photo: '/own.jpg' },
    { id: 'late', photo: 1 },
    { id: 'clip', _videoPending: true, photo: fileOf('clip-px') },
    { id: 'film', _videoPending: true, photo: fileOf('film-px') },
    { id: 'flagged', video: 1, photo: '/still.jpg' },
    { id: 'small', photo: fileOf('small-px') },
    { id: long, photo: cut },
    { id: full, photo: fileOf(full) },
    { id: 'data', photo: 'data:image/png,x' },
    { id: 'edit', photo: fileOf('edit-ed'), photoEdited: true },
    { id: 'both', photo: '/edit.jpg', origPhoto: '/orig.jpg', photoEdited: true },
    { id: 'h-1', type: 'health-record', photo: 1 },
    { id: 'snap', source: 'import', _photoRef: { mediaId: 'snap' } },
    { id: 'archived', source: 'desktop', _photoRef: { mediaId: 'archived' } },
  ];
  const letters: LettersItem[] = [
    { id: 'lc-late', photo: 1 },
    { id: 'lc-own', photo: '/card.jpg' },
    { id: 'lc-out', photo: '' },
  ];
  state.lettersCards.items = Object.fromEntries(letters.map((each) => [each.id, each]));

  const { have, options } = await planDrain();
  expect({ ...have }).toEqual({
    own: '/own.jpg',
    late: fileOf('late'),
    'late-ed': fileOf('late-ed'),
    clip: fileOf('clip', 'mp4'),
    'clip-px': fileOf('clip-px'),
    'film-px': fileOf('film-px'),
    'small-px': fileOf('small-px'),
    [`${long}-px`]: cut,
    [`${full}-px`]: fileOf(full),
    'edit-ed': fileOf('edit-ed'),
    both: '/orig.jpg',
    'lc-late-px': fileOf('lc-late-px'),
    'lc-own': '/card.jpg',
    'lc-out': fileOf('lc-out'),
    constructor: '/c.jpg',
  });
  expect(options).toEqual({
    heal: {
      'late-ed': fileOf('late-ed'),
      late: fileOf('late'),
      clip: fileOf('clip', 'mp4'),
      'lc-late-px': fileOf('lc-late-px'),
    },
    own: ['lc-late', 'lc-own', 'lc-out', 'h-1'],
    moments: state.events.map(({ id }) => id),
    lost: ['late', 'snap', 'archived'],
    skip: ['gone'],
  });
  _saveDrainLedger({});
  expect('heal' in (await planDrain()).options).toBe(false);
});

test('the ledger keeps the rows that came last, and forgets the photo of a letter that a parent changed', () => {
  localStorage.setItem('kh-drained-media', 'no record');
  expect({ ..._drainLedger() }).toEqual({});
  const ledger = Object.fromEntries(Array.from({ length: 5001 }, (_, i) => [`m${i}`, `/${i}.jpg`]));
  ledger['m1'] = '/again.jpg';
  _saveDrainLedger(ledger);
  expect(Object.keys(_drainLedger()).length).toBe(5000);
  expect([_drainedItemPath('m0'), _drainedItemPath('m1'), _drainedItemPath('')]).toEqual([
    '',
    '/again.jpg',
    '',
  ]);

  _saveDrainLedger({ 'lc-1-px': '/home.jpg' });
  const pathFor = (photo: LettersItem['photo']) => {
    state.lettersCards.items = { 'lc-1': { id: 'lc-1', photo } };
    return _drainedItemPath('lc-1');
  };
  expect([1, '/home.jpg', '/other.jpg', ''].map((photo) => pathFor(photo as 1))).toEqual([
    '/home.jpg',
    '/home.jpg',
    '',
    '',
  ]);
});
