// The newsletter as one page that needs nothing but itself. It is shown, printed, kept and mailed as it is. What must hold
// without any styles stands on the tags: some mail programs drop the styles, and most know tables best.

import { MONTHS } from '../../shared/days';
import { escHtml } from '../../shared/escape';
import { COMMENT_HINT } from '../../shared/mail-text';
import { labelOf, monthOf, nlColumnSplit, photosOf, subjectOf, type Issue, type IssueItem } from './issue';
import { ISSUE, PAGE } from './page-styles';
import { shareUrl } from './referral-code';

/** In pixels: of one column, and of a moment that stands alone. */
const COLUMN = 348;
const ALONE = 460;

export const RULE = '<hr color="#c39a45" size="1">';

const COMMENT = `${COMMENT_HINT}\n\n`;

export function renderNewsletterHTML(issue: Issue): string {
  const { title, items } = issue;
  const width = columnOf(items);
  return `<!doctype html>
<html lang="en-AU">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${escHtml(title)}</title>
<style>${ISSUE}${PAGE}
</style>
</head>
<body bgcolor="#fbf7ef" text="#2e261b" link="#7d5716">
${issueTable(
  `<p class="word">Kinhaven</p><h1>${escHtml(title)}</h1><p class="date">${escHtml(monthOf(issue))}</p>`,
  items.map((item) => articleOf(item, width)),
  footOf(issue),
)}
</body>
</html>`;
}

/** How wide its photos stand on the page, in pixels of 1/96 inch. */
export function columnOf(items: readonly unknown[]): number {
  return items.length > 1 ? COLUMN : ALONE;
}

/** The masthead, the moments in two columns and the foot; all of it is markup. The draft stands in the same table. */
export function issueTable(masthead: string, articles: readonly string[], foot: string): string {
  const span = articles.length > 1 ? ' colspan="2"' : '';
  const [left, right] = nlColumnSplit(articles).map((column) => column.map(([each]) => each).join('\n'));
  const moments = span
    ? `<td class="left" width="50%" valign="top">${left}</td><td class="right" width="50%" valign="top">${right}</td>`
    : `<td><table class="alone" role="presentation" width="${ALONE}" align="center" cellpadding="0" cellspacing="0" border="0"><tr><td>${left}</td></tr></table></td>`;
  return `<table class="issue" role="presentation" width="720" align="center" cellpadding="0" cellspacing="0" border="0">
<tr><td${span} class="masthead" align="center">${masthead}${RULE}</td></tr>
<tr>${moments}</tr>
<tr><td${span} class="foot" align="center">${foot}</td></tr>
</table>`;
}

function articleOf(item: IssueItem, width: number): string {
  const photos = photosOf(item).flatMap((photo, i) => {
    const name = item.imgCids?.[i];
    const source = name ? `cid:${name}` : photo;
    return source ? `<img src="${escHtml(source)}" width="${width}" alt="Photo">` : [];
  });
  const words = escHtml(item.text).replace(/\r\n?|\n/g, '<br>');
  return `<article>${photos.join('')}<p class="says${photos.length ? '' : ' words'}" dir="auto">${words}</p><p class="label">${escHtml(labelOf(item))}</p></article>`;
}

function footOf(issue: Issue): string {
  const { items, qr, code } = issue;
  const child = encodeURIComponent(items[0]?.kidId || 'all');
  const site = new URL(kinhavenSettings.webSite);
  const row = (look: string, address: string, words: string): string =>
    `<tr><td align="center"><a class="${look}" href="${escHtml(address)}">${words}</a></td></tr>`;
  return `${RULE}<p><b>Kinhaven ✨</b></p><p>Your family's second brain</p>
<table class="reply" role="presentation" align="center" cellpadding="0" cellspacing="0" border="0">
${row('do', letterAddress(issue, child), '📝 Write a letter')}
${row('do', commentAddress(issue, child), '💬 Comment on these photos')}
${row('more', new URL('/welcome', site).href, '✨ Learn about Kinhaven')}
</table>
${qr && `<img class="qr" src="${escHtml(qr)}" alt="">`}
<p>Made with ❤️ in Kinhaven — a private family archive that starts on your phone.<br>Want your own? ${qr ? 'Scan the code, or visit' : 'Visit'} <a href="${escHtml(shareUrl(code))}">${escHtml(site.host)}</a>.</p>`;
}

/**
 * By mail: few of those who get the newsletter have the app, and for the others its own links lead nowhere. As an answer, which the
 * inbox keeps and offers to put among the letters.
 */
function letterAddress(issue: Issue, child: string): string {
  const { commentTo } = issue;
  return commentTo
    ? `mailto:${encodeURIComponent(commentTo)}?subject=${encodeURIComponent(`Re: ${subjectOf(issue)}`)}`
    : `kinhaven://write-letter/${child}`;
}

function commentAddress(issue: Issue, child: string): string {
  const { month = '', year = '', commentTo } = issue;
  if (!commentTo) {
    const number = String(MONTHS.findIndex((name) => name === month) + 1).padStart(2, '0');
    return `kinhaven://reply-newsletter/${encodeURIComponent(year)}-${number}/${child}`;
  }
  const subject = encodeURIComponent(`Comment on ${subjectOf(issue)}`);
  return `mailto:${encodeURIComponent(commentTo)}?subject=${subject}&body=${encodeURIComponent(COMMENT)}`;
}
