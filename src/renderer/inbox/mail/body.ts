// The body of an e-mail as its sender laid it out, in a frame where nothing runs and from where nothing leads into the app.

import type { InboxItem } from '../../../shared/document';
import { replaceBetween } from '../../../shared/mail-text/markup';

/** Where the pictures of most mail end up, whatever addresses it names. */
const WEB = ['com', 'net', 'org', 'io'];
/** Endings that no name of the web has. */
const HOUSE = /^(?:local(?:host|domain)?|lan|home|internal|intranet|private|corp|arpa|ip|test|invalid)$/;

/**
 * Pictures come from the web, and only over https: no file of this computer, and nothing that listens on it or in the house,
 * not by way of a redirect either. Those have a number, a name without a dot, another port or an ending of their own.
 */
function policyFor(markup: string): string {
  const named = markup.matchAll(/\/\/[^\s"'<>()/?#\\]{1,250}?\.([a-z]{2,24}|xn--[a-z\d-]{1,50})(?![\w.-])/gi);
  const endings = new Set([...WEB, ...[...named].map(([, ending = '']) => ending.toLowerCase())]);
  const web = [...endings].filter((ending) => !HOUSE.test(ending)).map((ending) => `https://*.${ending}`);
  return [
    "default-src 'none'",
    `img-src data: ${web.join(' ')}`,
    `media-src data: ${web.join(' ')}`,
    "style-src 'unsafe-inline'",
    'upgrade-insecure-requests',
  ].join('; ');
}

const LOOK = `
html { background: #fff; color: #1c1c1e; font: 14.5px/1.6 system-ui, sans-serif }
body { margin: 0; padding: 14px; overflow-wrap: anywhere }
img, video, table { max-width: 100%; height: auto }
x-iframe, object, embed { display: none }`;

/** Some programs send an empty page beside their words. */
const PICTURED = /<(?:img|video|svg|table|hr)|url\(/i;

const [LOWEST, HIGHEST] = [140, 0.6];

/** Shows the body in `place`; a blank one leaves no frame behind. */
export function showBody(place: HTMLElement, { html = '', text = '' }: InboxItem): void {
  place.replaceChildren();
  const markup = rebased(html);
  place.hidden = !wordsOf(markup) && !PICTURED.test(markup);
  if (place.hidden) return;
  const frame = document.createElement('iframe');
  frame.title = 'The email as it was laid out';
  frame.setAttribute('sandbox', 'allow-popups allow-popups-to-escape-sandbox');
  frame.referrerPolicy = 'no-referrer';
  frame.srcdoc = page(markup);
  const room = window.innerHeight || document.documentElement.clientHeight || 720;
  frame.style.height = `${frameHeight(text, markup, room)}px`;
  place.append(frame);
}

export function page(markup: string): string {
  // For these the browser opens a connection before it asks the policy.
  const body = markup.replace(/(?<=<\/?)(?=(?:link|iframe)\b)/gi, 'x-');
  return `<!doctype html><html><head><meta charset="utf-8"><meta http-equiv="Content-Security-Policy" content="${policyFor(body)}"><base target="_blank"><style>${LOOK}</style></head><body>${body}</body></html>`;
}

/** Addresses of pictures without a scheme, which would mean files beside the app's own page. */
export function rebased(html: string): string {
  return html.replace(/(?<![\w-])(src\s*=\s*["'])(?!\s*(?:data:|https?:))/gi, '$1https://');
}

function wordsOf(markup: string): string {
  return replaceBetween(markup, '<', '>', '').replaceAll('&nbsp;', '').trim();
}

/** A guess: the frame's content can't be measured from outside. A longer e-mail scrolls. */
export function frameHeight(text: string, markup: string, room: number): number {
  const words = text.trim() || replaceBetween(markup, '<', '>', ' ');
  const pictures = markup.match(/<img/gi)?.length ?? 0;
  const wanted = 120 + 0.4 * words.length + 220 * pictures;
  return Math.round(Math.max(LOWEST, Math.min(wanted, HIGHEST * room)));
}
