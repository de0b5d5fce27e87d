// The keyboard stays where somebody is working. When a row is deleted with the control that had the focus, what stood next
// gets it: otherwise Tab, and the voice that reads the screen, would begin at the top again.

interface Place {
  next: Node | null;
  before: Node | null;
  around: Node;
}

/** Where the elements that left the page had been. */
const places = new WeakMap<Node, Place>();
let last: Element | null = null;

export function watchFocus(page: Document = document): void {
  page.addEventListener('focusin', ({ target }) => (last = target as Element));
  new MutationObserver((changes) => {
    for (const { removedNodes, nextSibling, previousSibling, target } of changes)
      for (const node of removedNodes)
        if (node instanceof Element && !node.isConnected)
          places.set(node, { next: nextSibling, before: previousSibling, around: target });
    if (last && !last.isConnected && isNowhere(page)) focusPlaceOf(last);
  }).observe(page.body, { childList: true, subtree: true });
}

/** Nothing has the focus. */
export function isNowhere(page: Document = document): boolean {
  return !page.activeElement || page.activeElement === page.body;
}

/** Focuses the element, or what stands in its place once it is gone. */
export function focusPlaceOf(element: Element): void {
  const heir = element.isConnected ? element : heirOf(element);
  if (!(heir instanceof HTMLElement)) return;
  // No control of its own: whoever goes on with Space or Enter must not press what they haven't chosen.
  if (heir !== element && !heir.hasAttribute('tabindex')) heir.tabIndex = -1;
  heir.focus({ preventScroll: true });
}

function heirOf(element: Element): Element | null {
  let gone = element;
  while (gone.parentElement) gone = gone.parentElement;
  const place = places.get(gone);
  if (!place) return null;
  const heir = standing(place.next, 'next') ?? standing(place.before, 'before') ?? (place.around as Element);
  if (!heir.isConnected) return heirOf(heir);
  return heir.closest('.view, .dialog') && heir;
}

/** The first element from there on that is still in the page. */
function standing(from: Node | null, way: 'next' | 'before'): Element | null {
  let node = from;
  while (node && !(node instanceof Element && node.isConnected)) {
    const beside = way === 'next' ? node.nextSibling : node.previousSibling;
    node = node.isConnected ? beside : (places.get(node)?.[way] ?? null);
  }
  return node as Element | null;
}
