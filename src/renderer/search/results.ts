// What a search shows: its hits by kind, or what can be looked for.

import { counted, grouped } from '../../shared/counts';
import { html, type Html } from '../core/markup';
import { _hl } from './mark';
import { _SEARCH_KINDS, SNIPPET, type SearchKind, type SearchRecord } from './records';

export const GROUP_CAP = 8;

/** Who asks for a way finds the answers about the app above the family's own things. */
const ASKS = /\b(how|where|what|can i|do i|guide|help)\b/i;

export function resultsOf(hits: readonly SearchRecord[], query: string, tokens: readonly string[]): Html {
  if (!hits.length) return nothingFound(query);
  const groups = new Map((Object.keys(_SEARCH_KINDS) as SearchKind[]).map((kind) => [kind, [] as number[]]));
  hits.forEach(({ kind }, i) => groups.get(kind)!.push(i));
  const kinds = [...groups.keys()].filter((kind) => groups.get(kind)!.length);
  if (ASKS.test(query)) kinds.sort((a, b) => Number(b === 'help') - Number(a === 'help'));
  return html`<p class="search-count small quiet" role="status">${counted(hits.length, 'result')}</p>
    ${kinds.map((kind) => group(kind, groups.get(kind)!, hits, tokens))}`;
}

function group(
  kind: SearchKind,
  places: readonly number[],
  hits: readonly SearchRecord[],
  tokens: readonly string[],
): Html {
  const { icon, label } = _SEARCH_KINDS[kind];
  const more = places.length - GROUP_CAP;
  return html`<section class="card entry" aria-label="${label}">
    <h2>
      <i aria-hidden="true">${icon}</i> <span>${label} <small>${grouped(places.length)}</small></span>
    </h2>
    <div class="hits">
      ${places.slice(0, GROUP_CAP).map((at) => row(hits[at]!, at, tokens))}
      ${more > 0 && html`<p>+${grouped(more)} more</p>`}
    </div>
  </section>`;
}

function row({ kind, icon, title, subtitle, snippet }: SearchRecord, at: number, tokens: readonly string[]) {
  return html`<button class="hit" data-do="gotoSearchResult" data-at="${at}">
    <i aria-hidden="true">${icon || _SEARCH_KINDS[kind].icon}</i>
    <b>${_hl(title, tokens)}</b>
    ${subtitle && html`<small>${_hl(subtitle, tokens)}</small>`}
    ${snippet && html`<small class="snippet">${_hl(snippet.slice(0, SNIPPET), tokens)}</small>`}
  </button>`;
}

function nothingFound(query: string): Html {
  return html`<div class="empty">
    <p class="caption">No matches for “${query}”</p>
    <p>
      Try fewer or different words. Search looks across moments, health, calendar, emails, letters, lists,
      contacts and folders — or ask how the app works (e.g. “how do I send a newsletter”).
    </p>
  </div>`;
}

export function _searchTips(): Html {
  return html`<div class="empty">
    <p class="caption">Search your whole family archive</p>
    <p>
      One box, everything at once — moments & photos, health & doses, the calendar, inbox emails, letters &
      cards, lists, recipes, contacts and folders.<br />Try a name (<b>Nan</b>), a thing (<b>swimming</b>), a
      medicine (<b>Panadol</b>), a place — or ask <b>how do I…</b> (e.g. “how do I forward an email”).
    </p>
  </div>`;
}
