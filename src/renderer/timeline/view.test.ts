// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { Moment } from '../../shared/document';
import { pickFirst } from '../../shared/first-moments';
import { firstMoments, setFirstMoments } from '../core/records/long-timeline';
import { ensureLists, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { view } from '../core/views';
import { filterTimeline, renderTimeline, showMoment } from './view';

beforeEach(() => {
  document.body.innerHTML = '<main id="mainview"><section id="view-timeline"></section></main>';
  Object.assign(state, {
    config: { folders: [{ id: 'f1', name: 'School' }] },
    family: [{ id: 'ava', name: 'Ava' }],
    people: [{ id: 'nana', name: 'Nana <3' }],
    tlFilter: 'all',
    events: [],
  });
  ensureLists();
});

const card = (id: string): HTMLElement => document.getElementById(`ev-${id}`) as HTMLElement;

function controls(moment: Partial<Moment>): string[] {
  state.events = [{ id: 'm', ...moment }];
  renderTimeline();
  const all = card('m').querySelectorAll('.acts > *');
  return [...all].map((each) => each.textContent?.trim() ?? '');
}

test('a card offers what its moment allows', () => {
  const photo = { photo: '/a.jpg', text: 'Words' };
  expect(controls({ text: 'Words' })).toEqual(['edit', 'delete']);
  expect(controls({ ...photo, folderOnly: true })[0]).toBe('📁 Save to…');
  expect(controls({ ...photo, text: ' ' })).toEqual([
    '+ caption for newsletter',
    '📁 Save to…',
    '🎨 photo',
    'edit',
    'delete',
  ]);
  expect(controls({ ...photo, folderId: 'f1', photoEdited: true, origPhoto: '/o.jpg' })).toEqual([
    '📬 In newsletter',
    '📁 In: School',
    '🎨 photo',
    '↩ original',
    'edit',
    'delete',
  ]);
  expect(controls({ ...photo, newsletterExclude: true })[0]).toBe('🚫 Not in newsletter');
  expect(controls({ ...photo, newsletterPublished: true })[0]).toBe('✅ Used in a newsletter');
  expect(controls({ video: '/a.mp4' })).toEqual(['📁 Save to…', 'edit', 'delete']);
  expect(controls({ ...photo, photo: '/form.pdf' })).not.toContain('🎨 photo');
});

test('on a computer that keeps the archive a card says what nobody else has', () => {
  _sync.relay.archiveOnly = true;
  const made = { text: 'Moon', addedAt: 5 };
  state.events = [
    { ...made, id: 'words' },
    { ...made, id: 'photo', photo: '/a.jpg' },
    { ...made, id: 'theirs', _role: 'admin' },
  ];
  renderTimeline();
  const isMarked = (id: string) => card(id).textContent.includes('💻 On this computer only');
  expect(['words', 'photo', 'theirs'].map(isMarked)).toEqual([true, false, false]);
  _sync.relay.archiveOnly = false;
});

test('a card shows what is here: a film, a film on its way, a picture, or none of what is still on the relay', () => {
  state.events = [
    { id: 'film', video: '/my clip#1.mp4', poster: '/p.jpg' },
    { id: 'coming', _videoPending: true, _role: 'coparent', addedAt: Date.now() },
    { id: 'photo', photo: '/a.jpg', text: '<b>bold</b>\nwords', tags: ['nana', 'gone'], kidId: 'ava' },
    { id: 'flag', photo: 1 },
    { id: 'letter', photo: '/docs/letter.pdf', type: 'document' },
    // No device writes this, and none may empty the others' timeline with it.
    { id: 'odd', text: 7, tags: 'nana' } as unknown as Moment,
  ];
  state.tlFilter = 'a child who was removed';
  renderTimeline();
  const film = card('film').querySelector('video') as HTMLVideoElement;
  expect([film.getAttribute('src'), film.getAttribute('preload')]).toEqual([
    'file:///my%20clip%231.mp4',
    'metadata',
  ]);
  expect(card('coming').textContent).toContain('⏳ arriving from Co-parent’s phone');
  expect(card('photo').querySelector('.media img')?.getAttribute('src')).toBe('file:///a.jpg');
  expect(card('photo').querySelector('.caption')?.innerHTML).toBe('&lt;b&gt;bold&lt;/b&gt;<br>words');
  expect(card('photo').querySelector('.with')?.textContent).toBe('with Nana <3');
  expect([card('flag'), card('letter')].map((each) => each.querySelector('img'))).toEqual([null, null]);
  expect([card('letter').textContent, card('odd').textContent]).toEqual([
    expect.stringContaining('📄 letter.pdf'),
    expect.stringContaining('with Nana <3'),
  ]);
});

test('a redraw touches only what changed, and an empty timeline invites', () => {
  renderTimeline();
  expect(document.getElementById('tlEmpty')?.textContent).toContain('The archive starts here');
  expect(document.getElementById('tlEmpty')?.textContent).not.toContain('by itself');
  state.config.isCoParent = true;
  renderTimeline();
  expect(document.getElementById('tlEmpty')?.textContent).toContain('comes here by itself');
  state.config._lostMoments = Date.now();
  renderTimeline();
  expect(document.getElementById('tlEmpty')?.textContent).toContain('aren’t here right now');
  state.events = Array.from({ length: 30 }, (_, i) => ({ id: `m${i}`, addedAt: i + 1, text: `${i}` }));
  renderTimeline();
  const [held, words] = [card('m28'), card('m28').firstElementChild];
  expect([
    document.querySelectorAll('.moment').length,
    document.getElementById('tlEmpty')?.textContent,
  ]).toEqual([24, '']);
  state.events.push({ id: 'new', addedAt: 99 });
  state.events.splice(29, 1);
  state.events[27]!.text = 'changed';
  renderTimeline();
  expect([...document.querySelectorAll('.moment')].slice(0, 3).map(({ id }) => id)).toEqual([
    'ev-new',
    'ev-m28',
    'ev-m27',
  ]);
  expect([
    card('m28') === held,
    held.firstElementChild === words,
    card('m27').querySelector('.caption')?.textContent,
  ]).toEqual([true, true, 'changed']);
});

test('a moment from long ago is brought into sight, whoever’s moments are chosen', () => {
  view('timeline', renderTimeline);
  state.events = Array.from({ length: 200 }, (_, i) => ({
    id: `m${i}`,
    addedAt: i + 1,
    kidId: i % 2 ? 'ava' : null,
  }));
  state.events.push({ id: 'record', type: 'health-record' });
  state.tlFilter = 'ava';
  expect([showMoment('m101'), state.tlFilter, !!card('m101'), !!card('m107'), !!card('m109')]).toEqual([
    true,
    'ava',
    true,
    true,
    false,
  ]);
  expect([showMoment('m4'), state.tlFilter, !!card('m4'), !!card('m101')]).toEqual([
    true,
    'all',
    true,
    false,
  ]);
  expect([showMoment('record'), showMoment('gone')]).toEqual([false, false]);
});

test('a long timeline begins with the cards that it has once all of it is read', () => {
  const stored: Moment[] = Array.from({ length: 900 }, (_, i) => ({
    id: `m${i}`,
    ts: new Date(Date.now() - (i % 5) * 86_400_000).toISOString(),
    addedAt: 1000 + ((i * 7) % 450),
    text: i % 4 ? `Moment ${i}` : '',
    photo: `/${i}.jpg`,
    ...(i % 3 === 0 && { folderId: 'f1', folderOnly: true }),
    kidId: i < 20 ? 'ava' : null,
    // The other parent may not see what belongs to a child's private health notes, and relatives don't.
    ...(i % 50 === 1 && { type: 'medicine' }),
    ...(i % 50 === 2 && { folderId: 'here' }),
  }));
  state.config.folderReach = { here: 'local' };
  const { look, picked } = pickFirst(new Date());
  look(stored);
  setFirstMoments(picked(), new TextEncoder().encode(JSON.stringify(stored, null, 2)));
  renderTimeline();
  const first = document.body.innerHTML;
  expect(firstMoments()).not.toBeNull();
  document.body.innerHTML = '<main id="mainview"><section id="view-timeline"></section></main>';
  expect(state.events).toHaveLength(900);
  renderTimeline();
  expect(first).toBe(document.body.innerHTML);

  // Too few of one child's are among the newest.
  setFirstMoments(picked(), new TextEncoder().encode(JSON.stringify(stored, null, 2)));
  filterTimeline('ava');
  expect(document.querySelectorAll('.moment')).toHaveLength(13);
});
