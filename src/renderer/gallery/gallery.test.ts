// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { ImportError } from '../../shared/bridge/photos';
import type { Moment } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { fakeBridge } from '../core/fake-bridge';
import { provide } from '../core/hooks';
import { state } from '../core/state';
import { gallery } from '.';
import { galleryEvents } from './rules';
import { openDrawing } from './lightbox';
import { renderGallery, showPicture } from './view';

let dropped: { photos: string[]; videos: string[]; errors?: ImportError[] };

beforeAll(() => {
  listenForActions();
  listenForDialogs();
  gallery();
});
beforeEach(() => {
  dropped = { photos: [], videos: [] };
  const stored = (name: string) => ({ path: `/archive/${name}`, name, takenAt: Date.UTC(2020, 1, 2) });
  fakeBridge({
    'storage:set': () => true,
    'photos:import-paths': () => ({
      ok: true,
      photos: dropped.photos.map(stored),
      videos: dropped.videos.map((name) => ({ ...stored(name), poster: null, kind: 'video' as const })),
      errors: dropped.errors ?? [],
    }),
  });
  document.body.innerHTML = '<section id="view-gallery"></section><p id="toast"></p>';
  state.config = { folders: [{ id: 'f_art', name: "Nana's art", kind: 'gallery' }, { id: 'f_school' }] };
  state.family = [
    { id: 'mia', name: 'Mia' },
    { id: 'leo', name: 'Leo' },
  ];
  state.events = [];
  state.view = 'gallery';
  state.galleryKid = null;
});

test('a tab shows its child’s drawings or whatever a collection holds, and only pictures that are here', () => {
  const moments: Partial<Moment>[] = [
    { id: 'old', type: 'drawing', kidId: 'mia', ts: '2020-01-01' },
    { id: 'new', type: 'drawing', kidId: 'mia', folderId: 'f_school', ts: '2021-01-01' },
    { id: 'coming', type: 'drawing', kidId: 'mia', photo: 1 },
    { id: 'painting', type: 'moment', kidId: 'mia', folderId: 'f_art', ts: '2020-06-01' },
    { id: 'lunch', type: 'moment', kidId: 'mia', folderId: 'f_school' },
  ];
  state.events = moments.map((moment) => ({ photo: '/a.jpg', ...moment }) as Moment);
  const shown = (tab: string) => galleryEvents(tab).map(({ id }) => id);
  expect(['mia', 'leo', 'f_art', 'all'].map(shown)).toEqual([
    ['new', 'old'],
    [],
    ['painting'],
    ['new', 'painting', 'old'],
  ]);
  // Whatever another device wrote into one moment, the others show.
  state.events[0]!.text = 7 as unknown as string;
  state.galleryKid = 'f_gone';
  renderGallery();
  expect([state.galleryKid, document.querySelectorAll('#galleryGrid button').length]).toEqual(['all', 3]);
});

test('a large wall grows while the page answers, and holds at once the picture that a search has found', () => {
  vi.useFakeTimers();
  state.events = Array.from({ length: 1000 }, (_, i) => ({
    id: `d${i}`,
    type: 'drawing',
    kidId: 'leo',
    photo: '/a.jpg',
    ts: new Date(i * 86_400_000).toISOString(),
  }));
  const tiles = () =>
    [...document.querySelectorAll<HTMLElement>('.photos > *')].map(({ dataset }) => dataset['key']);
  const all = state.events.map(({ id }) => id).toReversed();
  state.view = 'timeline';
  showPicture('d500');
  expect([state.view, tiles()]).toEqual(['gallery', all.slice(0, 500)]);
  vi.advanceTimersToNextTimer();
  // What comes meanwhile has its place.
  state.events.push({ ...state.events[999]!, id: 'new', ts: new Date().toISOString() });
  renderGallery();
  vi.runAllTimers();
  expect(tiles()).toEqual(['new', ...all]);
  vi.useRealTimers();
});

test.each([
  [
    'leo',
    ['a.jpg', 'b.jpg'],
    ['c.mp4'],
    "2 drawings filed to Leo's gallery ✓",
    { kidId: 'leo', folderId: null },
  ],
  ['f_art', ['a.jpg'], [], '1 drawing filed to the gallery ✓', { kidId: null, folderId: 'f_art' }],
  ['all', ['1.jpg', '2.jpg', '3.jpg', '4.jpg'], [], '4 drawings filed', { kidId: 'mia', folderId: null }],
  ['mia', [], ['a.mp4', 'b.mp4'], 'Added 2 videos 🎬', { kidId: 'mia', folderId: null }],
  ['mia', [], [], "Those didn't look like photos or videos", null],
])('files dropped on tab %s are filed there', async (tab, photos, videos, words, place) => {
  state.galleryKid = tab;
  dropped = { photos, videos };
  renderGallery();
  const event = drop();
  await vi.waitFor(() => expect(document.getElementById('toast')?.textContent).toContain(words));
  expect(event.defaultPrevented).toBe(true);
  expect(state.events.map(({ type, photo, video }) => [type, photo ?? video])).toEqual([
    ...videos.map((name) => ['video', `/archive/${name}`]),
    ...photos.map((name) => ['drawing', `/archive/${name}`]),
  ]);
  if (place) for (const moment of state.events) expect(moment).toMatchObject(place);
  // A few ask for a title at once; a pile doesn't.
  const asks = !!document.getElementById('drawTitle');
  expect(asks).toBe(photos.length > 0 && photos.length <= 3);
});

test('“Save to…” keeps the title that was typed, and no other', async () => {
  state.events = [{ id: 'd', type: 'drawing', kidId: 'mia', photo: '/a.jpg' }];
  const moved: string[] = [];
  provide({ openSaveToFolder: (id) => void moved.push(`${id} ${state.events[0]!.text}`) });
  const press = (action: string) =>
    document.querySelector<HTMLElement>(`.dialog [data-do=${action}]`)!.click();
  const type = (title: string) => {
    openDrawing('d');
    document.querySelector('textarea')!.value = title;
  };
  openDrawing('d');
  state.events[0]!.text = 'From the other parent';
  press('saveDrawing');
  await vi.waitFor(() => expect(document.querySelector('.dialog')).toBeNull());
  expect(state.events[0]!.text).toBe('From the other parent');
  type(' A dragon ');
  press('moveDrawingToFolder');
  await vi.waitFor(() => expect(moved).toEqual(['d A dragon']));
});

test('a picture that could not be taken in is told of, also when others were', async () => {
  dropped = {
    photos: ['a.jpg'],
    videos: [],
    errors: [{ error: 'The disk is full.', source: '/desk/b.jpg' }],
  };
  renderGallery();
  drop();
  await vi.waitFor(() => expect(document.getElementById('toast')?.textContent).toBe('The disk is full.'));
  expect(state.events).toHaveLength(1);
});

function drop(): Event {
  const event = new Event('drop', { bubbles: true, cancelable: true });
  Object.assign(event, { dataTransfer: { files: [{ path: '/desk/file' }] } });
  document.querySelector('#galleryGrid .empty')?.dispatchEvent(event);
  return event;
}
