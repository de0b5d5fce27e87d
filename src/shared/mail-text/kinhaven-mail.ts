// Mail that another family's Kinhaven has sent: how it is known, and the shared page that it may link to.
import type { InboxItem } from '../document';
import type { Settings } from '../settings';
import { decodeCharacters } from './entities';
import { replaceBetween, withoutElements } from './markup';
import { _senderEmail } from './sender';

/** Where the service's own mail comes from, and where its shared pages stand. */
export type Service = Pick<Settings, 'serviceDomain' | 'shareHost'>;

/** All that an e-mail says, in one text: its own words, those of its attachments and of the page that it links to. */
export function _khDeskText(it: InboxItem): string {
  const parts = partsOf(it);
  const known = texts.get(it);
  // The inbox asks for every e-mail each time it is drawn.
  if (known?.parts.every((part, i) => part === parts[i])) return known.text;
  const [html, ...words] = parts;
  const text = plain(words.filter(Boolean).join('\n') + (html ? `\n${textOfPage(html)}` : ''));
  texts.set(it, { parts, text });
  return text;
}

const texts = new WeakMap<InboxItem, { parts: readonly string[]; text: string }>();

function partsOf(it: InboxItem & { bodyHtml?: string }): readonly string[] {
  const { html, bodyHtml, subject, text, attText, shareText } = it;
  return [html ?? bodyHtml, subject, text, attText, shareText].map((part) => part ?? '');
}

/** The words of a page, a line for each of its lines and list entries. */
export function textOfPage(html: string): string {
  // Between two entries of a list there is one line's end, not one of each.
  const shown = withoutElements(html, ['style', 'script']).replace(/<\/li\s*>\s*(?=<li[\s>])/gi, '');
  return replaceBetween(shown, '<', '>', (tag) => (ENDS_LINE.test(tag.trim()) ? '\n' : ' '));
}

/** What the newsletter writes into the mail of whoever comments on its photos. Most leave it there. */
export const COMMENT_HINT = 'Write your comment about the photos here — it goes straight to the family.';
export const HINT = new RegExp(COMMENT_HINT.replaceAll(' ', '\\s+'));

/** What its writer wrote, also where that came as a page alone. */
export function wordsOfMail(mail: Pick<InboxItem, 'text' | 'html'>): string {
  const { text = '', html = '' } = mail;
  if (text.trim()) return text.replace(HINT, '').trim();
  let known = pages.get(mail);
  if (known?.html !== html) pages.set(mail, (known = { html, words: wordsOfPage(html) }));
  return known.words;
}

/** The inbox asks for them each time it is drawn. */
const pages = new WeakMap<object, { html: string; words: string }>();

function wordsOfPage(html: string): string {
  const page = textOfPage(withoutElements(html, ['head']).replace(/\s+/g, ' '));
  const lines = plain(page)
    .split('\n')
    .map((line) => line.replace(/\s+/g, ' ').trim());
  return lines
    .join('\n')
    .replace(HINT, '')
    .replace(/\n{3,}/g, '\n\n')
    .trim();
}

const ENDS_LINE = /^(?:(?:br|\/\s*(?:li|p|div|h[1-6]|tr))(?:\s*\/)?$|li(?![\w-]))/i;

function plain(text: string): string {
  const named = text
    .replace(/&nbsp;/gi, ' ')
    .replace(/&(?:#39|rsquo);/gi, '’')
    .replace(/&quot;/gi, '"');
  return decodeCharacters(named).replace(/&amp;/gi, '&');
}

export function _khDeskFromKinhaven(it: InboxItem, { serviceDomain }: Service): boolean {
  return _senderEmail(it.from).endsWith(`@${serviceDomain.toLowerCase()}`);
}

export function _khDeskMarkedKinhaven(it: InboxItem, service: Service, s = _khDeskText(it)): boolean {
  return (
    _khDeskFromKinhaven(it, service) ||
    /Shared from Kinhaven|from our family'?s\s*Kinhaven|A recipe from /i.test(s) ||
    s.toLowerCase().includes(`start your own at ${service.serviceDomain.toLowerCase()}`)
  );
}

/** The id of the first shared page that a text links to. Nothing else of the link is ever used. */
export function _khDeskShareLinkId(s: string, { serviceDomain, shareHost }: Service): string | null {
  const hosts = [serviceDomain, shareHost.replace(/^https?:\/\//, '').replace(/\/.*$/, '')];
  const either = hosts.map((host) => host.replace(/[.[\]]/g, '\\$&')).join('|');
  const link = new RegExp(`https?://(?:${either})/r/([0-9a-f]{24,40})(?!\\w)`, 'i');
  return link.exec(s)?.[1]?.toLowerCase() ?? null;
}
