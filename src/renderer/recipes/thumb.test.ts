// @vitest-environment happy-dom
import { expect, test, vi } from 'vitest';
import { fakeBridge } from '../core/fake-bridge';
import { ensureLists, state } from '../core/state';
import { renderRecipesView } from './view';

test('a photo that goes while its recipe comes into sight takes no other recipe’s sign along', async () => {
  const watched: Element[] = [];
  let see: IntersectionObserverCallback = () => undefined;
  class Watcher {
    constructor(seen: IntersectionObserverCallback) {
      see = seen;
    }
    observe(element: Element): void {
      watched.push(element);
    }
    unobserve(): void {}
    disconnect(): void {}
  }
  vi.stubGlobal('IntersectionObserver', Watcher);
  fakeBridge({ 'storage:set': () => true });
  document.body.innerHTML = '<section id="view-recipes"></section>';
  const soup = { id: 'soup', listId: 'book', text: 'Soup', photo: '/soup.jpg' };
  const items = [soup, { id: 'toast', listId: 'book', text: 'Toast' }];
  state.config = {};
  state.lists = { recipes: { lists: [{ id: 'book', name: 'Our book' }], items } } as never;
  ensureLists();
  renderRecipesView();
  soup.photo = '';
  renderRecipesView();
  see(
    [{ isIntersecting: true, target: watched[0]! } as IntersectionObserverEntry],
    {} as IntersectionObserver,
  );
  await new Promise((resolve) => setTimeout(resolve));
  expect(document.querySelectorAll('.thumb')).toHaveLength(2);
});
