// The card that stands for a web address in a wishlist. The phones draw the same one: it needs no style sheet and no page,
// and nothing is fetched from the address.

import { esc } from './escape';

declare const URL: new (address: string) => { hostname: string; pathname: string; search: string };

const LONGEST_PATH = 30;
const OPEN = 'Open link';

/** The first whose words the site's name contains. */
const ICONS: readonly (readonly [words: RegExp, icon: string])[] = [
  [/book|kindle|audible|dymocks|booktopia/, '📚'],
  [/lego|toy|smyth|toysrus/, '🧸'],
  [/youtube|youtu\.be|spotify|music|itunes/, '🎵'],
  [
    /amazon|ebay|etsy|kmart|target|bigw|myer|catch|temu|aliexpress|kogan|jbhifi|jb-hi-fi|shop|store|cart/,
    '🛒',
  ],
];

/** Blank when there is none. The signs that end a sentence don't belong to it. */
export function _wlFirstUrl(text: string | null | undefined): string {
  return /https?:\/\/\S*[^\s)\].,;]/i.exec(text ?? '')?.[0] ?? '';
}

/** The site, as people call it. */
export function _wlHost(url: string): string {
  const name = parsed(url)?.hostname ?? url.replace(/^https?:\/\//i, '').split('/')[0]!;
  return name.replace(/^www\./i, '');
}

export function _wlLinkIcon(host: string): string {
  return ICONS.find(([words]) => words.test(host.toLowerCase()))?.[1] ?? '🔗';
}

export function _wlLinkCard(url: string): string {
  if (!url) return '';
  const host = _wlHost(url);
  return (
    `<a class="link-card" href="${esc(url)}" target="_blank" rel="noopener noreferrer" style="${CARD}">` +
    `<i aria-hidden="true" style="${TILE}">${_wlLinkIcon(host)}</i>` +
    `<span style="min-width:0"><b style="${LINE};color:var(--cream,#f3efe7)">${esc(host || OPEN)}</b>` +
    `<small style="${LINE}">${esc(pathOf(url) || OPEN)}</small></span>` +
    `<span aria-hidden="true">↗</span></a>`
  );
}

/** A gift's note, with the card of its address below. */
export function _wishlistNoteHtml(note: string | null | undefined): string {
  const text = (note ?? '').trim();
  const url = _wlFirstUrl(text);
  if (!url) return esc(text);
  const rest = without(text, url);
  return `${rest && `<div>${esc(rest)}</div>`}${_wlLinkCard(url)}`;
}

/** What a gift is called, and the address that stood in its name; blank for none. */
export function titleFor(text: string | null | undefined): { label: string; url: string } {
  const url = _wlFirstUrl(text);
  return { label: url ? without(text ?? '', url) || _wlHost(url) : (text ?? ''), url };
}

export const KinhavenWishlistLink = {
  esc,
  firstUrl: _wlFirstUrl,
  host: _wlHost,
  icon: _wlLinkIcon,
  linkCard: _wlLinkCard,
  noteHtml: _wishlistNoteHtml,
  titleFor,
};

const CARD = [
  'display:grid',
  'grid-template-columns:34px minmax(0,1fr) auto',
  'align-items:center',
  'gap:0 10px',
  'max-width:330px',
  'margin:6px 0',
  'padding:6px 12px 6px 6px',
  'border:1px solid var(--edge,var(--line,#2c2820))',
  'border-radius:10px',
  'background:var(--sunken,#0e0f11)',
  'color:var(--quiet,#a8a297)',
  'font:400 12.2px/1.4 var(--sans,sans-serif)',
  'text-decoration:none',
].join(';');
const TILE = [
  'display:grid',
  'place-items:center',
  'height:34px',
  'border-radius:7px',
  'background:var(--gold-wash,#1d1a15)',
  'font:400 16px/1 var(--sans,sans-serif)',
].join(';');
const LINE = 'display:block;overflow:hidden;text-overflow:ellipsis;white-space:nowrap;font-size:inherit';

function pathOf(url: string): string {
  const { pathname = '', search = '' } = parsed(url) ?? {};
  const path = `${pathname}${search}`.replace(/\/+$/, '');
  return path.length > LONGEST_PATH ? `${path.slice(0, LONGEST_PATH - 1)}…` : path;
}

function parsed(url: string): InstanceType<typeof URL> | null {
  try {
    return new URL(url);
  } catch {
    return null;
  }
}

function without(text: string, url: string): string {
  // The full stop behind the address ended the sentence that is left without it.
  return text
    .replace(url, '')
    .trim()
    .replace(/(^|\s+)[.,;]+$/, '');
}
