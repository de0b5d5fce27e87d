// Shows a page as the sheet of paper that it will be, and prints it.

import { html, type Html } from '../core/markup';
import { notReadable } from '../moments/picture';
import { RCD_PAGE_CONTENT_W, RCD_PAGE_H, RCD_PAGE_W, SHEET_H } from './page/look';

/** Smaller type than this nobody reads from the bench. */
const SMALLEST = 0.6;
const STEP = 0.02;

/** Where `showPage` draws. Nothing in the page can run, and no link in it leads anywhere. */
export function paper(id: string, title: string): Html {
  return html`<div class="paper" tabindex="0">
    <div>
      <iframe
        id="${id}"
        title="${title}"
        srcdoc=""
        sandbox="allow-same-origin"
        scrolling="no"
        tabindex="-1"
      ></iframe>
    </div>
  </div>`;
}

export function showPage(frame: HTMLIFrameElement, page: string): void {
  frame.onload = () => {
    for (const picture of frame.contentDocument?.images ?? [])
      if (!picture.naturalWidth) picture.replaceWith(notReadable(picture.src));
    _rcdFitPreview(frame);
  };
  frame.srcdoc = page;
  const room = frame.closest('.paper');
  // Also when the window changes its size.
  if (room) new ResizeObserver(() => _rcdFitPreview(frame)).observe(room);
}

/** One whole sheet fits the room; a longer page scrolls. */
export function _rcdFitPreview(frame: HTMLIFrameElement): void {
  const [page, sheet] = [frame.contentDocument, frame.parentElement];
  const room = sheet?.parentElement;
  if (!page?.body || !sheet || !room) return;
  frame.style.width = `${RCD_PAGE_W}px`;
  // Else the page would measure at least as high as the frame was.
  frame.style.height = '0';
  fitOnSheet(page);
  const height = Math.max(page.body.scrollHeight, RCD_PAGE_H);
  frame.style.height = `${height}px`;
  const scale = Math.max(
    0.1,
    Math.min((room.clientWidth - 8) / RCD_PAGE_W, (room.clientHeight - 6) / RCD_PAGE_H),
  );
  frame.style.transform = `scale(${scale})`;
  sheet.style.width = `${Math.round(RCD_PAGE_W * scale)}px`;
  sheet.style.height = `${Math.round(height * scale)}px`;
}

/**
 * A recipe's card keeps its width, and its type steps down until all of it fits one sheet. One that never does runs over
 * several, in type of the usual size.
 */
function fitOnSheet(page: Document): void {
  const card = page.querySelector<HTMLElement>('.sheet > .recipe');
  const sheet = card?.parentElement;
  if (!card || !sheet) return;
  const setAt = (fit: number): void => {
    card.style.zoom = String(fit);
    card.style.width = `${RCD_PAGE_CONTENT_W / fit}px`;
  };
  sheet.classList.remove('long');
  for (let fit = 1; fit >= SMALLEST; fit -= STEP) {
    setAt(fit);
    if (sheet.offsetHeight <= SHEET_H) return;
  }
  setAt(1);
  sheet.classList.add('long');
}

/** Whoever prints may save a file and send it on: the page has its photos as strangers get them. */
export async function _recipePrintDesk(page: string): Promise<void> {
  const frame = document.createElement('iframe');
  frame.className = 'printing';
  frame.setAttribute('sandbox', 'allow-same-origin allow-modals');
  const loaded = new Promise((resolve) => (frame.onload = resolve));
  frame.srcdoc = page;
  // Not in the body, which is drawn larger than its layout: the words would be set differently.
  document.documentElement.append(frame);
  await loaded;
  const { contentDocument, contentWindow } = frame;
  if (contentDocument) {
    await Promise.all([...contentDocument.images].map((image) => image.decode().catch(() => undefined)));
    fitOnSheet(contentDocument);
  }
  // Waits for the system's dialog.
  contentWindow?.print();
  setTimeout(() => frame.remove(), 1000);
}
