// The one way to move between the main screen's views. A view registers its renderer, view('timeline', renderTimeline),
// and draws into the element `view-timeline`; its button in the sidebar shows from then on.

import { actions } from './actions';
import { $ } from './basics';
import { call } from './hooks';
import { state } from './state';

/** Draws a view; told whether a parent has just come to it, or it only says something new. */
type Renderer = (isOpened: boolean) => unknown;

const renderers = new Map<string, Renderer>();

/** Built-in folders are views of their own. */
const aliases: Record<string, string> = {
  'folder-letters': 'letters',
  'folder-health': 'health',
  'folder-gallery': 'gallery',
  'folder-timeline': 'timeline',
};

/** The views that are drawn again when the window comes back or the day turns. The others hold work in progress. */
const refreshed = ['timeline', 'today', 'health', 'lists', 'calendar', 'gallery', 'letters', 'inbox'];

export function view(name: string, render: Renderer): void {
  if (renderers.has(name)) throw new Error(`Two features draw the view "${name}"`);
  renderers.set(name, render);
  const button = $(`nav-${name}`);
  if (button) button.hidden = false;
}

/** Whether a view is there to be opened. */
export function hasView(name: string): boolean {
  name = aliases[name] ?? name;
  return name.startsWith('folder-') || renderers.has(name);
}

export function switchView(name: string): void {
  name = aliases[name] ?? name;
  const folder = state.config?.folders?.find(({ id }) => name === `folder-${id}`);
  if (folder) call('ensureFolderView', folder);
  const moved = state.view !== name;
  state.view = name;
  // While the page is still laid out: once another view shows, the browser would lay out what that was last drawn with.
  if (moved) $('mainview')?.scrollTo(0, 0);
  for (const button of document.querySelectorAll('.sidebar [id^="nav-"]')) {
    const on = button.id === `nav-${name}`;
    button.classList.toggle('on', on);
    if (on) button.setAttribute('aria-current', 'page');
    else button.removeAttribute('aria-current');
  }
  for (const each of document.querySelectorAll('.view'))
    each.classList.toggle('on', each.id === `view-${name}`);
  // Out of sight a film would play on, with its sound.
  for (const film of document.querySelectorAll<HTMLVideoElement>('.view:not(.on) video')) film.pause();
  try {
    draw(name, moved);
  } finally {
    void call('showNudge', name);
  }
}

/** What the open view suggests may have been done without its button, or given way to another message. */
export function suggestAgain(name: string): void {
  if (state.view === name) void call('showNudge', name);
}

/** Draws a view again when it is the one that shows; any other is drawn when it is opened. */
export function refresh(name: string): void {
  if (state.view === (aliases[name] ?? name)) draw(state.view);
}

/** Draws the visible view again behind the parent's back. A failure leaves it as it was. */
export function refreshCurrentView(): void {
  // The window may get the focus before the records are loaded.
  if (!state.config) return;
  const name = state.view || 'timeline';
  if (!refreshed.includes(name) && !name.startsWith('folder-')) return;
  const failed = (error: unknown): void => console.error('refreshCurrentView', error);
  try {
    const drawing = draw(name);
    if (drawing instanceof Promise) drawing.catch(failed);
  } catch (error) {
    failed(error);
  }
}

/** The actions of the sidebar's own buttons. */
export function navigation(): void {
  actions({
    switchView: (element) => switchView(element.dataset['view'] ?? 'timeline'),
  });
}

function draw(name: string, isOpened = false): unknown {
  if (name.startsWith('folder-')) return call('renderFolderView', name.slice('folder-'.length));
  return renderers.get(name)?.(isOpened);
}
