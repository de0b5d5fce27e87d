// The front page of a backup: every photo and video in the order of time, with the family's own words. It opens by double
// click on any computer, with no script and nothing from outside the backup.

import { basename } from 'node:path/posix';
import { grouped } from '../../shared/counts';
import { groupBy } from '../../shared/date-engine/layout';
import { escHtml } from '../../shared/escape';
import { MIRROR } from './bundle-parts';
import type { PlanEntry } from './export-plan';
import { stampParts } from './readable-names';
import type { PlanNote } from './records';

/** `href` is the file's path from the page. */
export type PageEntry = PlanEntry & { href?: string };

export interface PageInput {
  entries?: readonly PageEntry[];
  notes?: readonly PlanNote[];
  meta?: { familyName?: string; years?: number; createdAt?: string; webSite?: string };
}

/** Words beyond it would make a column of their own, and get the whole width. */
const LONG = 240;
const VIDEO = /\.(?:mp4|mov|m4v|webm|avi|mkv)$/i;

/** Months out of sight are drawn when somebody comes to them: a long archive opens at once. */
const STYLE = `
:root { color-scheme: light dark; --ground: #fbf7ef; --ink: #241c12; --text: #4a4034; --quiet: #6f6454; --line: rgba(120, 95, 50, .22); }
@media (prefers-color-scheme: dark) { :root { --ground: #0a0b0c; --ink: #f3efe7; --text: #cfc6b4; --quiet: #a8a297; --line: rgba(201, 169, 110, .2); } }
body { max-width: 1280px; margin: 0 auto; padding: 24px 24px 40px; font: 16px/1.55 system-ui, sans-serif; background: var(--ground); color: var(--text); }
h1, h2, b { font-family: Georgia, serif; font-weight: normal; color: var(--ink); }
h1, h2 { line-height: 1.2; }
h1 { font-size: 34px; }
h2 { margin: 48px 0 16px; break-after: avoid; }
header p { max-width: 70ch; }
h2 small, .when, footer, td:first-child, td small { font: 14px/1.5 system-ui, sans-serif; color: var(--quiet); }
section { content-visibility: auto; contain-intrinsic-size: auto 1200px; }
.grid { display: grid; grid-template-columns: repeat(auto-fill, minmax(190px, 1fr)); gap: 24px 16px; }
figure { margin: 0; overflow-wrap: anywhere; }
figure a { display: grid; place-items: center; aspect-ratio: 4 / 3; overflow: hidden; border-radius: 8px; background: var(--line); color: inherit; font-size: 32px; text-decoration: none; }
img { width: 100%; height: 100%; object-fit: cover; font-size: 14px; }
figcaption { padding-top: 8px; }
figcaption b, .when { display: block; }
figcaption b { margin-bottom: 2px; font-size: 17px; line-height: 1.4; white-space: pre-line; }
.story { grid-column: 1 / -1; }
.story b { max-width: 65ch; }
@media (min-width: 600px) { .story { display: grid; grid-template-columns: minmax(190px, 1fr) 2fr; align-items: start; gap: 24px; } .story figcaption { padding: 0; } }
table { border-collapse: collapse; width: 100%; }
td small { display: block; }
td a { color: inherit; }
td { padding: 10px 16px 10px 0; border-top: 1px solid var(--line); vertical-align: top; overflow-wrap: anywhere; }
td:first-child { width: 1%; white-space: nowrap; line-height: 25px; }
footer { margin-top: 56px; }`;

export function indexHtml({ entries = [], notes = [], meta = {} }: PageInput): string {
  const family = escHtml(meta.familyName || 'Our family');
  const years = meta.years ? ` across ${meta.years} year${meta.years === 1 ? '' : 's'}` : '';
  return `<!doctype html>
<html lang="en">
<head>
<meta charset="utf-8">
<meta name="viewport" content="width=device-width, initial-scale=1">
<title>${family} — archive</title>
<style>${STYLE}
</style>
</head>
<body>
<header>
<h1>${family} — the whole archive</h1>
<p>${grouped(entries.length)} photos and videos${years}, with the words that came with them. Every file beside this page is an ordinary photo or video — open, copy or move them with anything. Nothing here needs Kinhaven, an account or an internet connection.</p>
${meta.createdAt ? `<p>Exported ${escHtml(meta.createdAt)}.</p>` : ''}
</header>
${entries.length ? months(entries) : '<p>No photos or videos in this export yet.</p>'}
${notes.length ? noteTable(notes) : ''}
<footer>Your data never left your own devices. That's the point.${meta.webSite ? ` — ${escHtml(meta.webSite)}` : ''}</footer>
</body>
</html>
`;
}

function months(entries: readonly PageEntry[]): string {
  const groups = groupBy(entries, ({ takenMs }) => stampParts(takenMs).date.slice(0, -3));
  return [...groups]
    .sort(([a], [b]) => (a < b ? 1 : -1))
    .map(([, group]) => {
      const { monthName, y } = stampParts(group[0]!.takenMs);
      return `<section>
<h2>${monthName} ${y} <small>${group.length}</small></h2>
<div class="grid">
${group.map(card).join('\n')}
</div>
</section>`;
    })
    .join('\n');
}

function card({ href, dated, name, takenMs, caption, person, folder }: PageEntry): string {
  const link = address(href ?? `Photos by date/${dated}`);
  const shown = VIDEO.test(name)
    ? '▶'
    : `<img loading="lazy" src="${link}" alt="${escHtml(caption || name)}">`;
  const when = [stampParts(takenMs).date, person, folder].filter(Boolean).map(escHtml).join(' · ');
  const words = caption && `<b>${escHtml(caption)}</b>`;
  const kind = caption.length > LONG ? ' class="story"' : '';
  return `<figure${kind}><a href="${link}">${shown}</a><figcaption>${words}<span class="when">${when}</span></figcaption></figure>`;
}

function noteTable(notes: readonly PlanNote[]): string {
  const rows = notes.map(({ ts, title, text, person, folder, document }) => {
    const where = [person, folder].filter(Boolean).map(escHtml).join(' · ');
    const file =
      document && `<a href="${address(`${MIRROR}/${document}`)}">${escHtml(basename(document))}</a>`;
    const words = [title && `<b>${escHtml(title)}</b>`, escHtml(text).replaceAll('\n', '<br>'), file]
      .filter(Boolean)
      .join('<br>');
    return `<tr><td>${stampParts(ts || Date.now()).date}</td><td>${words}${where && `<small>${where}</small>`}</td></tr>`;
  });
  return `<h2>Notes, appointments &amp; records <small>${notes.length}</small></h2>
<table>
${rows.join('\n')}
</table>`;
}

/** Half of a sign has no address; on disk it is written as this mark too. */
function address(path: string): string {
  return escHtml(
    encodeURI(path.replace(/\p{Surrogate}/gu, '\ufffd'))
      .replaceAll('#', '%23')
      .replaceAll('?', '%3F'),
  );
}
