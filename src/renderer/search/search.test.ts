// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import type { Moment } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { provide } from '../core/hooks';
import { ensureLettersCards, ensureLists, state } from '../core/state';
import { view } from '../core/views';
import { search } from '.';
import { buildSearchIndex } from './build';
import { _hl } from './mark';
import type { SearchRecord } from './records';
import { _searchScore, _wordHit, hitsAmong, queryOf } from './score';
import { _searchHits, renderSearch } from './view';

const opened: string[] = [];

beforeAll(() => {
  listenForActions();
  search();
  for (const name of ['timeline', 'health', 'gallery', 'calendar', 'inbox', 'lists', 'family'])
    view(name, () => opened.push(name));
  view('letters', () => opened.push(`letters in ${state.letterFolderId}`));
  view('recipes', () => opened.push(`recipes of ${state.recipeListId}`));
  view('newsletter', () => opened.push('newsletter'));
  provide({
    showMoment: (id) => !!opened.push(`moment ${id} of ${state.tlFilter}`),
    showInFolder: (id) => !!opened.push(`folder with ${id}`),
    showPicture: (id) => void opened.push(`picture ${id}`),
    renderFolderView: (id) => void opened.push(`folder ${id}`),
    calJumpToDate: (day) => void opened.push(`day ${day}`),
    openEmailModal: (id) => void opened.push(`mail ${id}`),
    lcView: (id) => void opened.push(`letter ${id}`),
    setListsTab: (tab) => void opened.push(`tab ${tab}`),
    openHelpCard: (at) => void opened.push(`help ${at}`),
    openFaqCard: (at) => void opened.push(`question ${at}`),
  });
});

beforeEach(() => {
  vi.useFakeTimers({ now: new Date(2026, 2, 18, 12) });
  document.body.innerHTML = '<main id="mainview"><section id="view-search"></section></main>';
  opened.length = 0;
  Object.assign(state, {
    view: 'search',
    tlFilter: 'theo',
    config: { folders: [{ id: 'f1', name: 'Camping', icon: '⛺' }], parentNames: { coparent: 'Ben' } },
    family: [{ id: 'ava', name: 'Ava', dob: '2016-03-20' }],
    people: [
      {
        id: 'nan',
        name: 'Nana Rosemary',
        relationship: 'grandparent',
        email: 'Rose@mail.example',
        kids: [{ name: 'Pete' }],
      },
    ],
    events: [
      {
        id: 'm1',
        ts: '2026-03-01T10:00:00',
        type: 'quote',
        text: 'The wind is the <sky> running',
        kidId: 'ava',
      },
      { id: 'm2', type: 'moment', text: 'Marshmallows', folderId: 'f1', folderOnly: true, photo: '/a.jpg' },
      { id: 'm3', type: 'medicine', med: { name: 'Panadol', dose: '6 mL' }, kidId: 'ava' },
      { id: 'm4', type: 'drawing', text: 'A boat', photo: '/b.jpg', kidId: 'adult:coparent' },
      { id: 'm5', type: 'health-record', hkind: 'allergy', title: 'Cashews', text: 'Hives', kidId: 'ava' },
      { id: 'm6', type: 'health-record', hkind: 'growth', title: 'At the nurse', growth: { height: '118' } },
    ],
    calendar: {
      events: [{ id: 'e1', title: 'Swimming', date: '2025-10-07', recurring: 'weekly', time: '16:00' }],
      deleted: [],
    },
    inbox: [
      { id: 'i1', subject: 'Excursion', from: 'rose@mail.example', fromName: 'rose', text: 'Bring a hat' },
    ],
    lettersCards: {
      folders: { lf: { id: 'lf', name: 'From Nan' } },
      items: { l1: { id: 'l1', kind: 'card', folderId: 'lf', from: 'Nan', occasion: 'Easter' } },
    },
    lists: {
      todo: { lists: [], items: [{ id: 't1', text: 'Pump the tyres', due: '2026-03-21' }] },
      shopping: { cats: [{ id: 'c1', name: 'Hardware' }], items: [{ id: 's1', catId: 'c1', text: 'Nails' }] },
      notes: { items: [{ id: 'n1', text: 'Gate code\n4471' }] },
      recipes: { lists: [], items: [{ id: 'r1', listId: 'rl', text: 'Nan’s crème', method: 'Whisk it' }] },
      custom: { 'custom-1': { name: 'Books', items: [{ id: 'b1', text: 'Knots for beginners' }] } },
    },
    newsletters: [
      {
        id: 'nl',
        title: 'The Marlows',
        month: 'February',
        sentAt: new Date(2026, 2, 9).getTime(),
        scheduledFor: new Date(2026, 2, 11).getTime(),
        items: [{ subject: 'Jetty', text: 'Rode it' }],
      },
    ],
  });
  ensureLists();
  ensureLettersCards();
  renderSearch();
  vi.runAllTimers();
});

const field = (): HTMLInputElement => document.querySelector('#searchInput')!;

/** The hits as they stand on the screen. */
function type(text: string): string[] {
  field().value = text;
  field().dispatchEvent(new Event('input', { bubbles: true }));
  return [...document.querySelectorAll('.hit')].map((hit) => hit.textContent.replace(/\s+/g, ' ').trim());
}

test.each([
  ['sky running', 'Quote', 'moment m1 of all'],
  ['marshmallows', 'Moment', 'folder with m2'],
  ['hives cashews', 'Health record', 'health'],
  ['ava allergy', 'Cashews', 'health'],
  ['height 118', 'At the nurse', 'health'],
  ['panadol ava', 'Panadol · 6 mL — Ava', 'health'],
  ['artwork ben', 'A boat', 'picture m4'],
  ['swimming weekly march', 'Next: Tue, 24 Mar 2026 16:00 · repeats weekly', 'calendar, day 2026-03-24'],
  ['bday ava', 'Fri, 20 Mar 2026 · in 2 days', 'calendar, day 2026-03-20'],
  ['excursion rosemary hat', 'from Nana Rosemary', 'inbox, mail i1'],
  ['easter card', 'from Nan', 'letters in lf, letter l1'],
  ['tyres to-do', 'To-Do · due Sat, 21 Mar', 'lists, tab todo'],
  ['nails hardware', 'Shopping · Hardware', 'lists, tab shopping'],
  ['4471', 'Gate code', 'lists, tab notes'],
  ["nan's creme whisk", 'Nan’s crème', 'recipes of undefined, recipes of rl'],
  ['knots books', 'Books', 'lists, tab custom-1'],
  ['rose@mail pete', 'Grandparent', 'family'],
  ['20 march 2016', 'Your child · 9 years old', 'family'],
  ['camping folder', 'Folder · 1 item', 'folder f1'],
  ['jetty newsletter', 'February · sent 11 Mar 2026', 'newsletter'],
])('“%s” finds its record and leads there', (query, words, way) => {
  const hits = type(query);
  const at = hits.findIndex((hit) => hit.includes(words));
  expect(at, hits.join('\n')).toBeGreaterThanOrEqual(0);
  document.querySelectorAll<HTMLElement>('.hit')[at]!.click();
  vi.runAllTimers();
  expect(opened.join(', ')).toBe(way);
});

test('what has just changed is found, and found no more by what it said before', () => {
  expect(type('wind')).toHaveLength(1);
  const moment = state.events[0] as Moment;
  moment.text = 'A kite';
  state.family[0]!.name = 'Avalon';
  expect(type('wind')).toEqual([]);
  expect(type('kite avalon')).toHaveLength(1);
  state.events = [];
  expect(type('kite')).toEqual([]);
  moment.text = 'A kite again';
  state.events.push(moment);
  expect(type('kite again')).toHaveLength(1);
});

test('a full group says how many more there are, and questions bring the help first', () => {
  state.lists.notes.items = Array.from({ length: 9 }, (_, i) => ({ id: `n${i}`, text: `Phone number ${i}` }));
  expect(type('phone number')).toHaveLength(8);
  expect(document.querySelector('.hits > p')?.textContent).toBe('+1 more');
  expect(document.querySelector('.search-count')?.textContent.trim()).toBe('9 results');
  const groups = (): string[] =>
    [...document.querySelectorAll('section.entry')].map((group) => group.getAttribute('aria-label') ?? '');
  type('phone');
  expect(groups().at(-1)).toBe('How-to & app help');
  state.lists.notes.items = [{ id: 'n', text: 'Where is the phone' }];
  type('where is the phone');
  expect(groups()).toEqual(['How-to & app help', 'Lists']);
});

test('Escape empties the box, and the tips come back', () => {
  type('nan');
  expect(_searchHits.length).toBeGreaterThan(0);
  field().dispatchEvent(new KeyboardEvent('keydown', { key: 'Escape', bubbles: true }));
  expect([field().value, _searchHits.length]).toEqual(['', 0]);
  expect(document.querySelector('#searchResults')?.textContent).toContain('Search your whole family archive');
  expect(type('nothing like it')).toEqual([]);
  expect(document.querySelector('#searchResults')?.textContent).toContain('No matches for “nothing like it”');
});

test('one damaged record hides no other part of the family', () => {
  vi.spyOn(console, 'error').mockReturnValue();
  state.calendar.events.push(null as never);
  expect(buildSearchIndex().map(({ kind }) => kind)).toContain('moment');
});

test('words are marked in the text as it was written, and nothing becomes markup', () => {
  expect(type('sky').join()).toContain('The wind is the <sky> running');
  expect(_hl('R&D <amp> & more', ['amp', 'r&d', 'a']).markup).toBe(
    '<mark>R&amp;D</mark> &lt;<mark>amp</mark>&gt; &amp; more',
  );
  expect(_hl('1+1 (one)', ['1+1', '(one)']).markup).toBe('<mark>1+1</mark> <mark>(one)</mark>');
  expect(_hl('Nan’s', ["nan's"]).markup).toBe('<mark>Nan’s</mark>');
  expect(_hl('Brulée à Zoë', ['brulee', 'zoe']).markup).toBe('<mark>Brulée</mark> à <mark>Zoë</mark>');
  expect(_hl('Żółw, Søren', ['zolw', 'soren']).markup).toBe('<mark>Żółw</mark>, <mark>Søren</mark>');
  expect(_hl(undefined, ['a']).markup).toBe('');
});

test.each([
  ['Birthday?', ['birthday']],
  ['“How do I… share (a folder)?”', ['how', 'do', 'i…', 'share', '(a', 'folder']],
  ['  16:00  a.m. ', ['16:00', 'a.m']],
  ["Nana’s birthday, the kids' 's", ['nana', 'birthday', 'the', 'kids', "'s"]],
])('%s asks for %j', (text, tokens) => {
  expect(queryOf(text).tokens).toEqual(tokens);
});

test('the beginning of a word counts more than its middle, a title more than the rest, and what is near comes first', () => {
  expect(['swimming', 'kids swim', 'outswim', 'éswim'].map((text) => _wordHit(text, 'swim'))).toEqual([
    true,
    true,
    false,
    true,
  ]);
  const record = (title: string, more: Partial<SearchRecord> = {}): SearchRecord => {
    const rest = { kind: 'list', ts: 0, icon: '', subtitle: '', snippet: '', nav: {} } as const;
    return { ...rest, title, hay: `${title} ${more.subtitle ?? ''} tail`.toLowerCase(), ...more };
  };
  const score = (found: SearchRecord, text: string): number => {
    const { tokens, phrase } = queryOf(text);
    return _searchScore(found, tokens, phrase);
  };
  expect(score(record('Swim'), 'swim')).toBe(12 + 40);
  expect(score(record('Swim club'), 'club swim')).toBe(24);
  expect(score(record('Outswim them'), 'swim')).toBe(8 + 25);
  expect(score(record('x', { subtitle: 'Pool swim' }), 'swim')).toBe(5 + 6);
  expect(score(record('x'), 'tail')).toBe(1.5 + 6);
  expect(score(record('x'), 't')).toBe(1.5);
  expect(score(record('Swim'), 'swim shore')).toBe(0);
  expect(score(record('Swim', { ts: Date.now() - 60 * 86_400_000 }), 'swim')).toBeCloseTo(52 + 2);
  const order = [record('Old', { ts: 5 }), record('Oldest', { ts: 3 }), record('Old', { ts: 9 })];
  expect(hitsAmong(order, queryOf('old')).map(({ ts }) => ts)).toEqual([9, 5, 3]);
});
