// The body of an e-mail as its sender laid it out, in a frame where nothing runs and from where nothing leads into the app.

import type { InboxItem } from '../../../shared/document';
import { wordsOfMail } from '../../../shared/mail-text';
import { replaceBetween } from '../../../shared/mail-text/markup';
import { drawWithPictures } from './pictures';

/** It carries all that it shows. */
const POLICY = "default-src 'none'; img-src data:; style-src 'unsafe-inline'";

const LOOK = `
html { background: #fff; color: #1c1c1e; font: 14.5px/1.6 system-ui, sans-serif }
body { margin: 0; padding: 14px; overflow-wrap: anywhere }
img, table { max-width: 100%; height: auto }
x-iframe, object, embed { display: none }`;

/** Some programs send an empty page beside their words. */
const PICTURED = /<(?:img|svg|table|hr)|url\(/i;

// In pixels; a line in characters.
const [LOWEST, HIGHEST] = [140, 12_000];
const [EDGES, LINE_HEIGHT, GAP, PICTURE] = [80, 24, 20, 220];
const LINE = 60;
const SET_APART = /<\/(?:p|h[1-6]|tr|ul|ol)\b/gi;
const IMAGE = /<img\b[^>]*/gi;
/** What counts readers has the size of a point. */
const POINT = /\b(?:width|height)\s*=\s*["']?[01]\b/i;

/** Shows the body in `place`; a blank one leaves no frame behind. */
export function showBody(place: HTMLElement, { html = '' }: InboxItem): void {
  place.replaceChildren();
  const markup = rebased(html);
  place.hidden = !wordsOf(markup) && !PICTURED.test(markup);
  if (place.hidden) return;
  const frame = document.createElement('iframe');
  frame.title = 'The email as it was laid out';
  frame.setAttribute('sandbox', 'allow-popups allow-popups-to-escape-sandbox');
  frame.referrerPolicy = 'no-referrer';
  frame.style.height = `${frameHeight(markup)}px`;
  place.append(frame);
  const draw = (layout: string): void => void (frame.srcdoc = page(layout));
  void drawWithPictures(markup, draw, () => frame.isConnected);
}

export function page(markup: string): string {
  // For some of these the browser opens a connection before it asks the policy. A film gives way to what stands in for it.
  const body = markup.replace(/(?<=<\/?)(?=(?:link|iframe|video|audio)\b)/gi, 'x-');
  return `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${POLICY}"><base target="_blank"><style>${LOOK}</style></head><body>${body}</body></html>`;
}

/** Addresses of pictures without a scheme, which would mean files beside the app's own page. */
export function rebased(html: string): string {
  return html.replace(/(?<![\w-])(src\s*=\s*["'])(?!\s*(?:data:|https?:))/gi, '$1https://');
}

function wordsOf(markup: string): string {
  return replaceBetween(markup, '<', '>', '').replaceAll('&nbsp;', '').trim();
}

/** A guess, and a generous one: the frame's content can't be measured from outside, and what is longer scrolls in it. */
export function frameHeight(markup: string): number {
  const lines = wordsOfMail({ html: markup }).split('\n').filter(Boolean);
  const words = lines.reduce((sum, { length }) => sum + Math.ceil(length / LINE) * LINE_HEIGHT, EDGES);
  const gaps = markup.match(SET_APART)?.length ?? 0;
  const pictures = (markup.match(IMAGE) ?? []).filter((image) => !POINT.test(image)).length;
  return Math.max(LOWEST, Math.min(words + GAP * gaps + PICTURE * pictures, HIGHEST));
}
