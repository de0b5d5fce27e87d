// The Search view: one box, and below it what it finds, anew with each letter typed.

import { $, attempt } from '../core/basics';
import { html, render } from '../core/markup';
import { buildSearchIndex, prepareSearch } from './build';
import { openHit } from './land';
import type { SearchRecord } from './records';
import { _searchTips, resultsOf } from './results';
import { hitsAmong, queryOf } from './score';
import './search.css';

/** What shows, best first. A row names its hit by its place in here. */
export let _searchHits: SearchRecord[] = [];

const box = () => $<HTMLInputElement>('searchInput');

/** What was typed stays, finds what has changed meanwhile, and makes way for the next search as soon as a parent types. */
export function renderSearch(): void {
  if (!box()) open();
  const isAsked = !!box()?.value.trim();
  if (isAsked) runSearch();
  else render($('searchResults'), _searchTips());
  setTimeout(() => {
    box()?.focus();
    box()?.select();
    if (!isAsked) void attempt('Preparing the search', prepareSearch);
  }, 30);
}

export function runSearch(): void {
  const query = box()?.value.trim() ?? '';
  $('searchClear')!.hidden = !query;
  if (!query) {
    _searchHits = [];
    render($('searchResults'), _searchTips());
    return;
  }
  const asked = queryOf(query);
  _searchHits = hitsAmong(buildSearchIndex(), asked);
  renderSearchResults(_searchHits, query, asked.tokens);
}

export function clearSearch(): void {
  const field = box();
  if (!field) return;
  field.value = '';
  field.focus();
  runSearch();
}

export function renderSearchResults(
  hits: readonly SearchRecord[],
  query: string,
  tokens: readonly string[],
): void {
  render($('searchResults'), resultsOf(hits, query, tokens));
}

export function gotoSearchResult(at: number): void {
  const hit = _searchHits[at];
  if (hit) openHit(hit);
}

function open(): void {
  render(
    $('view-search'),
    html`<header class="head">
        <div>
          <h1>Search</h1>
          <p>
            everything your family has saved — moments, health, calendar, emails, letters, lists, contacts
          </p>
        </div>
      </header>
      <div class="finder" role="search">
        <svg viewBox="0 0 16 16" aria-hidden="true">
          <circle cx="7" cy="7" r="4.5" />
          <path d="M10.5 10.5 14 14" />
        </svg>
        <input
          id="searchInput"
          class="field"
          placeholder="Search everything…  e.g. swimming, Nan, Panadol, dentist"
          aria-label="Search everything"
          autocomplete="off"
          spellcheck="false"
          data-on-input="runSearch"
          data-on-keydown="searchKey"
        />
        <button id="searchClear" class="sign" data-do="clearSearch" title="Clear" aria-label="Clear" hidden>
          ×
        </button>
      </div>
      <div id="searchResults"></div>`,
  );
}
