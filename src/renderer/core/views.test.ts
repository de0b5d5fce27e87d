// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { listenForActions } from './actions';
import { $ } from './basics';
import { provide } from './hooks';
import { state } from './state';
import { navigation, refresh, refreshCurrentView, switchView, view } from './views';

const drawn: string[] = [];

beforeAll(() => {
  document.body.innerHTML = `<nav class="sidebar">${['timeline', 'letters', 'settings', 'faq']
    .map((name) => `<button id="nav-${name}" data-do="switchView" data-view="${name}" hidden></button>`)
    .join('')}</nav><main id="mainview">${['timeline', 'letters', 'settings']
    .map((name) => `<section class="view" id="view-${name}"></section>`)
    .join('')}</main>`;
  listenForActions();
  navigation();
  for (const name of ['timeline', 'letters', 'settings']) view(name, () => drawn.push(name));
  provide({
    ensureFolderView: ({ id }) =>
      $('mainview')?.insertAdjacentHTML('beforeend', `<i class="view" id="view-folder-${id}">`),
    renderFolderView: (id) => void drawn.push(`folder ${id}`),
    showNudge: async (name) => void drawn.push(`nudge ${name}`),
  });
});
beforeEach(() => {
  drawn.length = 0;
});

const showing = (): string[] => [...document.querySelectorAll('.on')].map(({ id }) => id);

test('a button shows once its view is there, and opens it', () => {
  expect(['timeline', 'faq'].map((name) => $(`nav-${name}`)?.hidden)).toEqual([false, true]);
  $('nav-settings')?.click();
  expect([state.view, showing(), drawn]).toEqual([
    'settings',
    ['nav-settings', 'view-settings'],
    ['settings', 'nudge settings'],
  ]);
});

test('folders open as views: the built-in ones their own, the others made on demand', () => {
  state.config = { folders: [{ id: 'letters' }, { id: 'f1' }] };
  switchView('folder-letters');
  expect([state.view, showing()]).toEqual(['letters', ['nav-letters', 'view-letters']]);
  switchView('folder-f1');
  expect([showing(), drawn.slice(2)]).toEqual([['view-folder-f1'], ['folder f1', 'nudge folder-f1']]);
});

test('coming back to the window redraws what only shows records, and survives a failing view', () => {
  const logged = vi.spyOn(console, 'error').mockImplementation(() => undefined);
  view('today', () => {
    throw new Error('broken');
  });
  for (const name of ['settings', 'letters', '', 'today']) {
    state.view = name;
    refreshCurrentView();
  }
  refresh('letters');
  expect([drawn, logged.mock.calls.length]).toEqual([['letters', 'timeline'], 1]);
});
