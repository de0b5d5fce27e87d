// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { fakeBridge } from '../core/fake-bridge';
import { state } from '../core/state';
import { drawCards } from './cards';
import { renderFolderStrip, renderFolderTabs } from './tabs';
import { ensureFolderView, folderDrillDesk, renderFolderView, showMore } from './view';

beforeEach(() => {
  fakeBridge();
  document.body.innerHTML = `<nav class="sidebar"><input id="folderSearch" hidden><div id="nav-folders-container"></div></nav>
    <main id="mainview"></main>`;
});

function filed(count: number, month = '2025-06'): Moment[] {
  return Array.from({ length: count }, (_, i) => ({
    id: `${month}-${i}`,
    ts: new Date(`${month}-15T12:00`).toISOString(),
    folderId: 'f1',
  }));
}

const keys = (within: ParentNode) =>
  [...within.querySelectorAll('[data-key]')].map((card) => card.getAttribute('data-key'));

test('a redraw touches only the cards that changed, so a playing video stays where it is', () => {
  const grid = document.createElement('div');
  document.body.append(grid);
  const moments: Moment[] = ['a', 'b', 'c', 'd'].map((id) => ({ id, video: `/${id}.mp4`, text: id }));
  drawCards(grid, moments);
  const videos = new Map(['b', 'd'].map((id) => [id, grid.querySelector(`[data-key="${id}"] video`)]));
  const [, b, , d] = moments as [Moment, Moment, Moment, Moment];
  b.text = '<i>edited</i>';
  drawCards(grid, [{ id: 'new' }, b, { id: 'newer' }, d]);
  expect(keys(grid)).toEqual(['new', 'b', 'newer', 'd']);
  expect(grid.querySelector('[data-key="b"] .caption')?.textContent).toBe('<i>edited</i>');
  for (const [id, video] of videos) expect(grid.querySelector(`[data-key="${id}"] video`)).toBe(video);
});

test('a long folder grows as it is scrolled and keeps the reader’s place when it is drawn again', () => {
  state.config = { folders: [{ id: 'f1', name: 'Camera roll' }] };
  state.events = [...filed(700), ...filed(10, '2024-02')];
  ensureFolderView({ id: 'f1' });
  folderDrillDesk('f1', 2025, 5);
  const view = document.getElementById('view-folder-f1')!;
  const shows = () => [keys(view).length, document.getElementById('folder-more-f1')?.textContent.trim()];
  expect(shows()).toEqual([300, 'Showing the newest 300 of 700 — scroll for more']);
  showMore('f1');
  renderFolderView('f1');
  expect(shows()).toEqual([600, 'Showing the newest 600 of 700 — scroll for more']);
  // A sync pass stores moments some time before it draws them.
  state.events.push({ ...filed(1)[0]!, id: 'newest', ts: new Date('2025-06-20T12:00').toISOString() });
  showMore('f1');
  expect([shows(), new Set(keys(view)).size]).toEqual([[700, undefined], 700]);
  renderFolderView('f1');
  expect([shows(), keys(view)[0]]).toEqual([[701, undefined], 'newest']);
  folderDrillDesk('f1', 2024, null);
  expect(shows()).toEqual([10, undefined]);
  expect(view.querySelector('.crumbs')?.textContent.trim()).toBe('Camera roll›2024›February');
});

test('the sidebar lists what parents made, newest first, and finds by name once there are many', () => {
  const made = (id: string, year: number) => ({ id, name: `Year ${year}`, createdAt: `${year}-01-01` });
  const arrived = { id: 'f3', name: 'From Ben', created_ts: '2021-06-01' };
  state.config = { folders: [made('f1', 2020), arrived, { ...made('f2', 2022), kind: 'gallery' }] };
  const tabs = () => [...document.querySelectorAll('[id^="nav-folder-"]')].map(({ id }) => id.slice(11));
  const search = document.getElementById('folderSearch') as HTMLInputElement;
  renderFolderTabs();
  expect([tabs(), search.hidden]).toEqual([['f3', 'f1'], true]);
  for (let year = 2023; year < 2027; year++) state.config.folders!.push(made(`f${year}`, year));
  search.value = ' 2025';
  renderFolderTabs();
  expect([tabs(), search.hidden]).toEqual([['f2025'], false]);
  search.value = 'zoo';
  renderFolderTabs();
  expect(document.getElementById('nav-folders-container')?.textContent).toBe('No folders match.');
});

test('Today shows the fullest folders first, and collections only in the gallery', () => {
  document.body.innerHTML = '<div id="folderStrip"></div>';
  const folders = [
    { id: 'gallery', name: 'Gallery', kind: 'gallery' },
    { id: 'f1' },
    { id: 'f2', kind: 'gallery' },
  ];
  state.config = { folders };
  state.lettersCards = { folders: {}, items: {} };
  state.events = [...filed(2), { id: 'd', type: 'drawing', photo: '/a.jpg' }];
  state.view = 'today';
  renderFolderStrip();
  expect(keys(document.body)).toEqual(['f1', 'gallery', 'health', 'timeline', 'letters', 'new']);
});
