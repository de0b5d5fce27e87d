// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { fakeBridge, type Answers } from '../core/fake-bridge';
import { ensureLists, state } from '../core/state';
import { renderRecipesView } from './view';

let watched: Element[] = [];
let see: IntersectionObserverCallback;
class Watcher {
  constructor(seen: IntersectionObserverCallback) {
    see = seen;
  }
  observe(element: Element): void {
    watched.push(element);
  }
  unobserve(): void {}
  disconnect(): void {
    watched = [];
  }
}

/** Two recipes in the view. */
function open(id: string, answers: Answers = {}) {
  vi.stubGlobal('IntersectionObserver', Watcher);
  fakeBridge({ 'storage:set': () => true, ...answers });
  document.body.innerHTML = '<section id="view-recipes"></section>';
  const soup = { id, listId: 'book', text: 'Soup', photo: '/soup.jpg' };
  const items = [soup, { id: 'toast', listId: 'book', text: 'Toast' }];
  state.config = {};
  state.lists = { recipes: { lists: [{ id: 'book', name: 'Our book' }], items } } as never;
  ensureLists();
  renderRecipesView();
  return soup;
}

/** What waits for its picture comes into sight. */
async function look(): Promise<void> {
  const seen = watched.map((target) => ({ isIntersecting: true, target }) as IntersectionObserverEntry);
  see(seen, {} as IntersectionObserver);
  await new Promise((resolve) => setTimeout(resolve));
}

test('a photo that goes while its recipe comes into sight takes no other recipe’s sign along', async () => {
  const soup = open('soup');
  const before = watched;
  soup.photo = '';
  renderRecipesView();
  watched = before;
  await look();
  expect(document.querySelectorAll('.thumb')).toHaveLength(2);
});

test('a lost photo that is back is shown again', async () => {
  vi.useFakeTimers({ toFake: ['performance'] });
  let dataUrl = '';
  open('lost', {
    'photo:thumb': () => (dataUrl ? { ok: true, dataUrl } : { ok: false, error: 'missing' }),
    'diag:log-error': () => ({ ok: true }),
  });
  await look();
  expect(document.querySelector('.thumb')!.textContent).toBe('📷');
  dataUrl = 'data:image/png;base64,AA';
  vi.advanceTimersByTime(100_000);
  renderRecipesView();
  await look();
  expect(document.querySelector('img.thumb')).not.toBeNull();
  vi.useRealTimers();
});
