// The family's newsletters for its phones. Their photos are made small, and the newest issues get what room there is.

import type { Newsletter } from '../../../shared/document';
import { isCarried } from '../../../shared/document/carried';
import { carriedIn } from '../../core/records/carried';
import { mayGo } from '../../sharing/door';
import { _thumbFor } from './thumbs';

export interface IssueRow {
  id: string;
  title: string;
  month: string;
  year: number | string;
  sentAt: number;
  sent: boolean;
  html?: string;
}

const PICTURE = { max: 420, quality: 66 };
/** Characters for the pages of all issues together. */
const PAGES_ROOM = 2_200_000;
/** Each item of an issue is one on its page, in the same order. */
const ARTICLE = /<article>.*?<\/article>/gs;
const INLINE_PICTURE = /\s(src|background)\s*=\s*"(data:[^"]*)"/gi;
/** Tells the phone that there was a picture. */
const LEFT_OUT = ' data-phone-img="1"';

/** By the pages' files the room that wasn't enough for them. */
const tooLong = new Map<string, number>();

/** Newest first; the archive keeps them the other way round. */
export async function newsletterRows(archive: readonly Newsletter[]): Promise<IssueRow[]> {
  const rows: IssueRow[] = [];
  let room = PAGES_ROOM;
  for (const issue of archive.toReversed()) {
    const row: IssueRow = issueRow(issue);
    rows.push(row);
    const { html: place = '' } = issue;
    // A page never changes under its name, and most of an old family's don't fit.
    if (room <= (tooLong.get(place) ?? 0)) continue;
    const page = pageThatMayGo({ ...issue, html: await carriedIn(place) });
    if (!page) continue;
    const { html } = await _nlPhoneHtml(page, room);
    if (!html || html.length >= room) {
      if (isCarried(place)) tooLong.set(place, room);
      continue;
    }
    row.html = html;
    room -= html.length;
  }
  return rows;
}

/**
 * The archive keeps a page as it went out. The phones get it without what was deleted or kept to this computer since, and
 * not at all where nobody can tell which part of it that is.
 */
function pageThatMayGo({ html = '', items = [] }: Newsletter): string {
  const isKept = items.map(({ id, eventId }) => !mayGo(eventId ?? id, 'own devices'));
  if (!isKept.includes(true)) return html;
  if (html.match(ARTICLE)?.length !== items.length) return '';
  let item = 0;
  return html.replace(ARTICLE, (article) => (isKept[item++] ? '' : article));
}

/** An issue without its page. */
export function issueRow({ id, title, month, year, sentAt, sent }: Newsletter): IssueRow {
  return {
    id,
    title: title || 'Family newsletter',
    month: month || '',
    year: year || '',
    sentAt: sentAt || 0,
    sent: sent !== false,
  };
}

/** The page with small pictures, as many as `room` characters hold; blank as soon as the page itself can't fit. */
export async function _nlPhoneHtml(page: string, room: number): Promise<{ html: string }> {
  const found = [...page.matchAll(INLINE_PICTURE)];
  if (!found.length) return { html: page };
  const parts: string[] = [];
  let from = 0;
  let pictures = 0;
  let words = found.reduce((length, [attribute]) => length - attribute.length, page.length);
  for (const { 0: attribute, 1: name, 2: source = '', index } of found) {
    // An old family has many issues, and each picture costs time.
    if (words + pictures >= room) return { html: '' };
    const thumb = await _thumbFor(source, PICTURE);
    const fits = !!thumb && pictures + thumb.length < room;
    if (fits) pictures += thumb.length;
    else words += LEFT_OUT.length;
    parts.push(page.slice(from, index), fits ? ` ${name}="${thumb}"` : LEFT_OUT);
    from = index + attribute.length;
  }
  return { html: parts.join('') + page.slice(from) };
}
