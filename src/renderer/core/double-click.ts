// A double click is one press to whoever makes it. The first click may take a row away or open a question, and the second
// must not press what comes to lie under the pointer: the next row's ×, an answer, a button behind a closed dialog.

/** In milliseconds. Who ticks one line after the other presses slower. */
const DOUBLE = 300;

const CONTROLS = '[data-do], button, a, label, input, select, textarea, summary';

/** Lets a double click press only the control that it began on. */
export function keepDoubleClicks(page: Document): void {
  let began = '';
  let dialog: Element | null = null;
  let strays = false;
  let isSecond = false;
  let at = 0;
  page.addEventListener(
    'mousedown',
    (event) => {
      const { target, detail, timeStamp } = event;
      // The third press begins anew.
      isSecond = detail > 1 && !isSecond && timeStamp - at < DOUBLE;
      at = timeStamp;
      const control = (target as Partial<Element>).closest?.(CONTROLS);
      const now = control ? nameOf(control) : '';
      const over = control?.closest('.modal-veil, .veil') ?? null;
      strays = isSecond && (now !== began || over !== dialog);
      // Nor select its words: before it was drawn for the first time, that ends the page in some browsers.
      if (strays) event.preventDefault();
      if (isSecond) return;
      began = now;
      dialog = over;
    },
    true,
  );
  page.addEventListener(
    'click',
    (event) => {
      if (!strays || event.detail < 2) return;
      event.preventDefault();
      event.stopImmediatePropagation();
    },
    true,
  );
}

/** The same after its view was drawn anew, and another one where the element now stands for another record. */
function nameOf(control: Element): string {
  const row = control.closest('[data-key]')?.getAttribute('data-key');
  return JSON.stringify([control.tagName, control.id, row, (control as HTMLElement).dataset]);
}
