// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { CalendarEvent, Lists, TodoItem } from '../../shared/document';
import { changeCalEvent, deleteCalendarEvent } from '../calendar/store';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge } from '../core/fake-bridge';
import { watchFocus } from '../core/focus';
import { call, provide } from '../core/hooks';
import { ensureLists, state } from '../core/state';
import { isWriting } from '../core/forms/writing';
import { stampChange } from '../sharing/latest';
import { noArrivals } from '../sync/arrivals';
import { foldOp } from '../sync/fold';
import { lists as join } from './index';
import { noteLinesLeft } from './note-words';
import { withLatestWords } from './todo-words';
import { renderLists, setListsTab } from './view';
import { renderWishlistView } from './wishlist-view';

join();
provide({ stampChange });
listenForActions();
listenForDialogs();

let disk: boolean;
let calendar: boolean;
let saved: Lists | null;
const asked = vi.fn<(question: string) => boolean>(() => true);

beforeEach(() => {
  // The evening in Australia, a day before in UTC.
  vi.useFakeTimers({ now: new Date(2026, 5, 15, 7) });
  answerQuestions(asked);
  vi.spyOn(console, 'error').mockReturnValue();
  document.body.innerHTML =
    '<section id="view-lists" class="view"></section><section id="view-wishlist"></section><i id="toast"></i>';
  [disk, calendar, saved] = [true, true, null];
  let events = 0;
  fakeBridge({
    'storage:set'(key, value) {
      if (key === 'lists') saved = structuredClone(value) as Lists;
      return disk;
    },
    'calendar:add-event'(event) {
      if (!calendar) throw new Error('The disk is full');
      return { ...event, id: `cal-${++events}` } as CalendarEvent;
    },
    'calendar:upsert-event': (event) => event as CalendarEvent,
    'calendar:delete-event'(id) {
      if (!calendar) throw new Error('The disk is full');
      return { ok: true, tombstone: { id, at: 1 } };
    },
  });
  Object.assign(state, {
    config: { parentNames: { admin: 'Hannah', coparent: 'Ben' } },
    family: [
      { id: 'ava', name: 'Ava Marie' },
      { id: 'new', name: ' ' },
    ],
    calendar: { events: [], deleted: [] },
    view: 'lists',
    listsTab: 'recipes',
    listOps: [],
  });
  for (const current of ['todoListId', 'shopCatId', 'wishlistListId'] as const) delete state[current];
  have({});
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const at = (id: string) => document.getElementById(id) as HTMLInputElement;
const all = (selector: string) => [...document.querySelectorAll<HTMLElement>(selector)];
const words = (selector: string) =>
  all(selector).map((each) => each.textContent?.replace(/\s+/g, ' ').trim());
const rows = () => words('.list-row label');
const todos = () => state.lists.todo.items;

function have(lists: Partial<Lists>): void {
  state.lists = structuredClone(lists) as Lists;
  ensureLists();
}

/** The ops since the last look. */
function told(): string[] {
  return state.listOps.splice(0).map((op) => {
    const { domain, op: deed, item, container, itemId, containerId } = op as never as Record<string, any>;
    return `${domain} ${deed} ${item?.text ?? container?.name ?? itemId ?? containerId}`;
  });
}

/** By its words, its title or its name for screen readers. */
async function press(name: string): Promise<void> {
  const named = all('button, input').find((each) =>
    [each.textContent?.trim(), each.title, each.getAttribute('aria-label')].includes(name),
  );
  if (!named) throw new Error(`No "${name}" among ${words('button').join(' | ')}`);
  named.focus();
  named.click();
  await vi.advanceTimersByTimeAsync(60);
}

async function tick(text: string): Promise<void> {
  const row = all('.list-row').find((each) => each.textContent?.includes(text));
  row!.querySelector('input')!.click();
  await vi.advanceTimersByTimeAsync(1);
}

async function type(id: string, text: string, key = 'Enter'): Promise<void> {
  at(id).focus();
  at(id).value = text;
  at(id).dispatchEvent(new KeyboardEvent('keydown', { key, ctrlKey: true, bubbles: true }));
  await vi.advanceTimersByTimeAsync(1);
}

test('a to-do with a date stands in the calendar until it is done', async () => {
  renderLists();
  expect([words('.list-tabs .on'), words('.empty')]).toEqual([
    ['✅ To-Do'],
    ['Nothing yet — add your first to-do above.'],
  ]);
  expect(saved?.todo.lists).toMatchObject([{ name: 'To-Do' }]);
  await press('Important');
  [at('todoDue').value, at('todoTime').value, at('todoWho').value] = ['2026-06-20', '09:30', 'kid:ava'];
  await type('todoText', '  Pack for camp ');
  expect(told()).toEqual(['todo container To-Do', 'todo item Pack for camp']);
  const { id: _, ...event } = state.calendar.events[0]!;
  expect(event).toEqual({
    title: 'Pack for camp',
    date: '2026-06-20',
    time: '09:30',
    type: 'todo',
    notes: 'To-do · To-Do',
    scope: 'shared',
    who: 'kid:ava',
  });
  expect(words('.list-row .words')).toEqual(['Pack for camp 📅 Sat, 20 June · 09:30 · 👤 Ava Marie']);
  expect([at('todoText'), at('todoDue'), at('todoWho')].map(({ value }) => value)).toEqual(['', '', '']);

  const { id, listId } = todos()[0]!;
  await call('toggleTodoItem', 'another list', id);
  await call('deleteTodoItem', 'another list', id);
  call('editTodoItem', listId!, id);
  // Renamed on a phone in the meantime.
  todos()[0]!.text = 'Pack the tent';
  const [, due] = all('.dialog input') as HTMLInputElement[];
  due!.value = '2026-06-19';
  await press('Save');
  expect(state.calendar.events).toMatchObject([{ id: 'cal-1', title: 'Pack the tent', date: '2026-06-19' }]);

  await tick('Pack the tent');
  expect([state.calendar.events, words('[data-key=open] .empty')]).toEqual([[], ['All done here 🎉']]);
  await tick('Pack the tent');
  expect(todos()).toMatchObject([{ done: false, doneAt: 0, calEventId: null, color: 'red' }]);
  expect(told()).toEqual(Array(3).fill('todo item Pack the tent'));

  // What the calendar refuses stops no to-do, and what the disk refuses is told.
  calendar = disk = false;
  at('todoDue').value = '2026-06-21';
  const adding = type('todoText', 'Post the letter');
  // Free for the next one, whatever the calendar does.
  expect(at('todoText').value).toBe('');
  await adding;
  expect(todos()[1]).toMatchObject({ text: 'Post the letter', calEventId: null, color: 'red' });
  expect(at('toast').textContent).toContain('Couldn’t write to this computer’s disk');
  await press('Delete Post the letter');
  expect([rows(), told()]).toEqual([
    ['Pack the tent'],
    ['todo item Post the letter', expect.stringContaining('todo del td-')],
  ]);
});

test('a to-do’s date waits for a full disk to have room, and a new name moves it nowhere', async () => {
  renderLists();
  calendar = disk = false;
  at('todoDue').value = '2026-06-20';
  await type('todoText', 'Dentist');
  expect([at('toast').textContent, state.calendar.events]).toEqual([
    expect.stringContaining('all goes in'),
    [],
  ]);
  calendar = disk = true;
  await type('todoText', 'Bread');
  await vi.advanceTimersByTimeAsync(10);
  expect([todos()[0]!.calEventId, saved?.todo.items[0]?.calEventId]).toEqual(['cal-1', 'cal-1']);

  // A parent has bumped it in the calendar.
  state.calendar.events[0]!.date = '2026-06-22';
  const { id, listId } = todos()[0]!;
  call('editTodoItem', listId!, id);
  (all('.dialog input')[0] as HTMLInputElement).value = 'Dentist for Ava';
  await press('Save');
  expect(state.calendar.events).toMatchObject([{ title: 'Dentist for Ava', date: '2026-06-22' }]);
});

test('a to-do that both parents give a date stands in the calendar once', async () => {
  have({ todo: { lists: [{ id: 'a' }], items: [{ id: 't_1', listId: 'a', text: 'Dentist' }] } });
  call('editTodoItem', 'a', 't_1');
  (all('.dialog input')[1] as HTMLInputElement).value = '2026-06-20';
  // His is here first.
  state.calendar.events = [{ id: 'cal-t_1-due', title: 'Dentist', date: '2026-06-21' }];
  await press('Save');
  expect(state.calendar.events).toMatchObject([{ id: 'cal-t_1-due' }]);
});

test('a note’s date waits for a full disk to have room too', async () => {
  have({ notes: { items: [{ id: 'n', text: 'Ferry at nine', createdAt: 1 }] } });
  renderLists();
  await press('🗒 Notes');
  calendar = false;
  // On the note, and in the form that it opens.
  await press('Add to calendar');
  all('.dialog [data-ok]')[0]!.click();
  await vi.advanceTimersByTimeAsync(60);
  expect([at('toast').textContent, state.calendar.events]).toEqual([
    expect.stringContaining('Couldn’t write to this computer’s disk'),
    [],
  ]);
  calendar = true;
  at('noteText').value = 'Milk';
  await press('Add note');
  expect(state.calendar.events).toMatchObject([{ title: 'Ferry at nine', type: 'note' }]);
});

test('what a parent changes in the calendar holds for the to-do, and only a new date brings back what she deleted there', async () => {
  const todo = { id: 't', listId: 'a', text: 'Dentist', due: '2026-06-14', time: '', calEventId: 'e' };
  have({ todo: { lists: [{ id: 'a', name: 'To-Do' }], items: [todo] } });
  state.calendar.events = [{ id: 'e', title: 'Dentist', date: '2026-06-14', notes: 'Bring the card' }];
  const says = () => {
    const { text, due, time } = todos()[0]!;
    return [text, due, time].join(' ');
  };
  const edit = async (field: number, value: string) => {
    call('editTodoItem', 'a', 't');
    (all('.dialog input')[field] as HTMLInputElement).value = value;
    await press('Save');
  };
  await changeCalEvent('e', () => ({ date: '2026-06-20', time: '09:30' }));
  expect([says(), told()]).toEqual(['Dentist 2026-06-20 09:30', ['todo item Dentist']]);
  await changeCalEvent('e', () => ({ title: 'Dentist for Ava', notes: null }));
  await changeCalEvent('e', () => ({ notes: 'At ten' }));
  expect([says(), told()]).toEqual(['Dentist for Ava 2026-06-20 09:30', ['todo item Dentist for Ava']]);
  await changeCalEvent('e', () => ({ recurring: 'weekly', date: '2026-06-21' }));
  expect(says()).toBe('Dentist for Ava 2026-06-20 09:30');

  // Hers alone: the family's to-do tells nothing of it before it is shared again.
  await changeCalEvent('e', () => ({
    recurring: null,
    scope: 'private',
    title: 'Surprise',
    date: '2026-06-23',
  }));
  expect([says(), told()]).toEqual(['Dentist for Ava 2026-06-20 09:30', []]);
  await changeCalEvent('e', () => ({ scope: 'shared', title: 'Dentist' }));
  expect([says(), told()]).toEqual(['Dentist 2026-06-23 09:30', ['todo item Dentist']]);

  await deleteCalendarEvent('e');
  await edit(0, 'Dentist for Tom');
  expect([says(), state.calendar.events]).toEqual(['Dentist for Tom 2026-06-23 09:30', []]);
  await edit(1, '2026-06-22');
  expect(state.calendar).toMatchObject({
    events: [{ id: 'e', title: 'Dentist for Tom', date: '2026-06-22', time: '09:30' }],
    deleted: [],
  });
});

test('a to-do that was ticked off elsewhere before it got a new name here is done, however long the calendar takes', async () => {
  const todo = { id: 't', listId: 'a', text: 'Dentist', due: '2026-06-14', calEventId: 'e', updatedAt: 5 };
  have({ todo: { lists: [{ id: 'a', name: 'To-Do' }], items: [todo] } });
  state.calendar.events = [{ id: 'e', title: 'Dentist', date: '2026-06-14' }];
  const item = { ...todo, done: true, updatedAt: Date.now() - 1 };
  fakeBridge({
    'storage:set': () => true,
    'calendar:upsert-event': (event) => (vi.setSystemTime(Date.now() + 20), event as CalendarEvent),
  });
  call('editTodoItem', 'a', 't');
  (all('.dialog input')[0] as HTMLInputElement).value = 'Dentist for Ava';
  await press('Save');
  const both = withLatestWords({ kind: 'list-op', domain: 'todo', op: 'item', item });
  expect(both.item).toMatchObject({ text: 'Dentist for Ava', done: true });
});

test('the to-dos of all lists stand together, and each list keeps its latest fifty', async () => {
  const done = (id: string, listId: string, doneAt: number) => ({ id, listId, text: id, done: true, doneAt });
  const open: TodoItem[] = [
    { id: '1', listId: 'a', text: 'no colour', createdAt: 1 },
    { id: '2', listId: 'b', text: 'late', color: 'red', due: '2026-07-01', createdAt: 1 },
    { id: '3', listId: 'a', text: 'red', color: 'red', createdAt: 1 },
    { id: '4', listId: 'b', text: 'soon', color: 'red', due: '2026-06-20', createdAt: 2 },
    { id: '5', listId: 'a', text: 'white', color: 'white', createdAt: 0 },
  ];
  const items = Array.from({ length: 50 }, (_, i) => done(`a${i}`, 'a', i + 1));
  items[0] = { ...items[0]!, calEventId: 'party' } as TodoItem & (typeof items)[0];
  have({ todo: { lists: [{ id: 'a' }, { id: 'b' }], items: [...open, ...items, done('b0', 'b', 0)] } });
  state.calendar.events = [{ id: 'party' }];
  renderLists();
  expect(rows().slice(0, 7)).toEqual(['soon', 'late', 'red', 'white', 'no colour', 'a49', 'a48']);
  expect(words('[data-key=done] h2')).toEqual(['Done · 51 (keeping latest 50)']);

  await tick('white');
  expect([told(), state.calendar.events]).toEqual([['todo item white', 'todo del a0'], []]);
  expect(rows().at(-1)).toBe('b0');
});

test('a private shopping list leaves the others and comes back whole', async () => {
  setListsTab('shopping');
  expect(words('.empty p')[0]).toMatch(/^No shopping lists yet\./);
  await press('＋ New list');
  all('.dialog input').forEach((field) => ((field as HTMLInputElement).value = 'Party'));
  await press('Create');
  expect(words('.list-pair .empty')).toEqual([
    'Nothing on the party list.Add items above — or say them on your phone.',
  ]);
  for (const text of ['Cake', 'Balloons', '  ']) await type('shopText', text);
  await tick('Cake');
  expect([words('.chip.on'), rows(), words('[data-key=done] h2 span')]).toEqual([
    ['🛍 Party1'],
    ['Balloons', 'Cake'],
    ['In the basket · 1'],
  ]);
  told();

  const { id } = state.lists.shopping.cats[0]!;
  await press('👪 Shared');
  await tick('Balloons');
  await type('shopText', 'Candles');
  expect(told()).toEqual([`shopping delContainer ${id}`]);
  await press('🔒 Private (this computer only)');
  expect(told()).toEqual([
    'shopping container Party',
    'shopping item Cake',
    'shopping item Balloons',
    'shopping item Candles',
  ]);

  await press('Clear');
  expect([rows(), told().map((op) => op.slice(0, 12))]).toEqual([
    ['Candles'],
    ['shopping del', 'shopping del'],
  ]);
  // Half a line for it is no reason to hold the page.
  await type('shopText', 'Paper pl', 'x');
  await press('🗑 Delete "Party" list');
  expect(asked).toHaveBeenLastCalledWith('Delete the “Party” shopping list and its 1 item?');
  expect(isWriting()).toBe(false);
  expect([state.lists.shopping, told()]).toEqual([{ cats: [], items: [] }, [`shopping delContainer ${id}`]]);
});

test('a note is written in place, and what arrives meanwhile takes no text from under the hand', async () => {
  setListsTab('notes');
  await type('noteText', 'Key under the pot');
  const [note] = state.lists.notes.items;
  const field = all('.note-card textarea')[0] as HTMLTextAreaElement;
  const leave = async () => {
    field.blur();
    await vi.advanceTimersByTimeAsync(1);
  };
  told();

  field.focus();
  field.value = 'Key under the second pot';
  note!.text = 'Key is with Pete';
  renderLists();
  expect(field.value).toBe('Key under the second pot');
  await leave();
  const both = 'Key is with Pete\nKey under the second pot';
  expect([note!.text, field.value, told()]).toEqual([both, both, [`notes item ${both}`]]);
  field.focus();
  note!.text = 'Key is with Pete';
  renderLists();
  await leave();
  expect([note!.text, field.value, told()]).toEqual(['Key is with Pete', 'Key is with Pete', []]);

  await press('Add to calendar');
  await press('Add to calendar');
  all('.dialog button').at(-1)?.click();
  await vi.advanceTimersByTimeAsync(1);
  expect(state.calendar.events[0]).toMatchObject({ title: 'Key is with Pete', date: '2026-06-15', time: '' });

  await press('Shared. Tap to keep on this computer only.');
  await press('Add to calendar');
  all('.dialog button').at(-1)?.click();
  await vi.advanceTimersByTimeAsync(1);
  expect(state.calendar.events.map(({ scope }) => scope)).toEqual(['shared', 'private']);
  field.focus();
  field.value = 'Secret';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  await vi.advanceTimersByTimeAsync(3000);
  expect([note!.text, told()]).toEqual(['Secret', [`notes del ${note!.id}`]]);
  // The window closes in the middle of it, and waits until the host has it.
  field.value = 'Secret plan';
  field.dispatchEvent(new Event('input', { bubbles: true }));
  const closing = ['first', 'again'].map(() =>
    dispatchEvent(new Event('beforeunload', { cancelable: true })),
  );
  expect([note!.text, ...closing]).toEqual(['Secret plan', false, true]);
  field.focus();
  field.value = ' ';
  await leave();
  expect(state.lists.notes.items).toEqual([]);
});

test('what both parents write into a note at once stays, once, though it crosses on its way', async () => {
  have({ notes: { items: [{ id: 'n', text: 'For the sitter', updatedAt: 1 }] } });
  setListsTab('notes');
  const field = all('.note-card textarea')[0] as HTMLTextAreaElement;
  const write = async (text: string) => {
    field.value = text;
    field.dispatchEvent(new Event('input', { bubbles: true }));
    await vi.advanceTimersByTimeAsync(2100);
  };
  const arrives = async (text: string, updatedAt = Date.now()) => {
    const item = { id: 'n', text, updatedAt };
    await foldOp({ kind: 'list-op', domain: 'notes', op: 'item', item }, noArrivals('admin'));
    return state.lists.notes.items[0]!.text;
  };
  field.focus();
  await write('For the sitter\nNo nu');
  expect(await arrives('For the sitter\nWifi')).toBe('For the sitter\nWifi\nNo nu');
  const writtenAt = Date.now();
  await write('For the sitter\nNo nuts\nBath');
  // Written later than hers, and without it; then two that she has overtaken.
  expect(await arrives('For the sitter\nWifi is on')).toBe('For the sitter\nWifi is on\nNo nuts\nBath');
  const both = 'For the sitter\nWifi is on\nNo TV\nNo nuts\nBath';
  await arrives('For the sitter\nWifi\nNo T', writtenAt);
  expect(await arrives('For the sitter\nWifi\nNo TV', writtenAt + 1)).toBe(both);
  expect(told().at(-1)).toBe(`notes item ${both}`);
  field.blur();
  const sync = async () => {
    noteLinesLeft();
    await vi.advanceTimersByTimeAsync(20_000);
  };
  await sync();
  expect(field.value).toBe(both);
  // By now he has seen it all.
  expect(await arrives('For the sitter\nBath')).toBe('For the sitter\nBath');
  // What is written without a connection he can't know, even if the app starts anew before it leaves.
  field.focus();
  await write('For the sitter\nBath\nNo bees');
  state.lists = structuredClone(saved)!;
  const hoursLater = Date.now() + 3_600_000;
  await vi.advanceTimersByTimeAsync(36_000_000);
  await sync();
  expect(await arrives('For the sitter\nBath\nPizza', hoursLater)).toBe(
    'For the sitter\nBath\nPizza\nNo bees',
  );
  await sync();
  expect(await arrives('For the sitter\nBath')).toBe('For the sitter\nBath');
  // A line that is gone may be written anew, and overtaken by what is written here.
  await vi.advanceTimersByTimeAsync(60_000);
  const anewAt = Date.now();
  await write('For the sitter\nBath\nTea');
  expect(await arrives('For the sitter\nBath\nPizza', anewAt)).toBe('For the sitter\nBath\nPizza\nTea');
});

test('what was written on a list while somebody deleted it still shows', async () => {
  have({ shopping: { cats: [], items: ['Milk', 'Tea'].map((text) => ({ id: text, catId: 'gone', text })) } });
  setListsTab('shopping');
  await tick('Milk');
  expect(words('[data-key="left over"]')).toEqual([expect.stringMatching(/here Tea/)]);
});

test('a list of one’s own tells nobody', async () => {
  // A phone has told of one of its own.
  Object.assign(state.lists.custom, { items: [{ id: 'ci-phone', text: 'Tent' }] });
  renderLists();
  told();
  for (const name of ['  ', ' Packing ']) {
    await press('Create a new list type');
    (all('.dialog input')[0] as HTMLInputElement).value = name;
    await press('OK');
  }
  expect(words('.list-tabs button')).toEqual(['✅ To-Do', '🛒 Shopping', '🗒 Notes', 'Packing', '×', '＋']);
  await type('customText', 'Sunscreen');
  await type('customText', 'Coffee');
  expect(rows()).toEqual(['Coffee', 'Sunscreen']);
  await press('Delete Coffee');
  expect(rows()).toEqual(['Sunscreen']);
  // Half a line for it is no reason to hold the page.
  await type('customText', 'Sun hat', 'x');
  await press('🛒 Shopping');
  expect(isWriting()).toBe(true);
  await press('Packing');
  await press('Delete this list');
  expect(isWriting()).toBe(false);
  await press('Create a new list type');
  (all('.dialog input')[0] as HTMLInputElement).value = 'Packing';
  await press('OK');
  disk = false;
  await press('Delete this list');
  expect([Object.keys(state.lists.custom), state.listsTab, told()]).toEqual([['items'], 'todo', []]);
  expect(at('toast').textContent).toContain('Couldn’t write to this computer’s disk');
});

test('a new family begins with a wishlist for each member, once', async () => {
  state.view = 'wishlist';
  renderWishlistView();
  const seeds = ['Hannah', 'Ben', 'Ava'];
  expect(state.lists.wishlist.lists.map(({ id, name }) => [id, name])).toEqual([
    ['wl-seed-admin', 'Hannah'],
    ['wl-seed-cp', 'Ben'],
    ['wl-seed-ava', 'Ava'],
  ]);
  expect(told()).toEqual(seeds.map((name) => `wishlist container ${name}`));
  await press('Close');
  renderWishlistView();
  expect([all('.banner'), told()]).toEqual([[], []]);

  state.family[1]!.name = 'Theo Ben';
  renderWishlistView();
  await press("＋ Theo's list");
  expect(state.lists.wishlist.lists.at(-1)).toMatchObject({ id: 'wl-seed-new', name: 'Theo' });
  at('wishNote').value = 'the loudest';
  await type('wishText', 'Bell https://www.bikes.example/bells.');
  expect([rows(), words('.link-card b')]).toEqual([['Bell'], ['bikes.example']]);
  told();

  await press('👪 Shared');
  expect(at('toast').textContent).toBe('🔒 Private from now on. Ben keeps what was shared before.');
  await tick('Bell');
  expect([words('.list-pair .empty'), told()]).toEqual([['Everything on this list is sorted 🎉'], []]);
  await press('🔒 Private (this computer only)');
  expect(told()).toEqual(['wishlist container Theo', 'wishlist item Bell https://www.bikes.example/bells.']);
  await press('🗑 Delete list');
  expect(asked).toHaveBeenLastCalledWith('Delete "Theo" and its 1 idea? This can\'t be undone.');
  expect([told(), words('.chip.on')]).toEqual([['wishlist delContainer wl-seed-new'], ['🎁 Hannah']]);

  // A parent who has just joined waits for the family's. Nothing is added to lists that came from another device.
  state.config = { isCoParent: true };
  have({});
  renderLists();
  renderWishlistView();
  expect([words('.empty button'), told()]).toEqual([['＋ New wishlist'], []]);
  have({ wishlist: { lists: [{ id: 'wl-1', name: 'Nana' }], items: [] } });
  renderWishlistView();
  expect([state.config.wishlistSeeded, state.lists.wishlist.lists.length]).toEqual([true, 1]);
});

test('a wishlist that was begun before the parent had a name takes hers, for the other parent too', () => {
  const parentNames = state.config.parentNames!;
  delete state.config.parentNames;
  state.view = 'wishlist';
  renderWishlistView();
  expect(told()).toContain('wishlist container My wishlist');
  state.config.parentNames = parentNames;
  renderWishlistView();
  renderWishlistView();
  expect([told(), words('.chip.on')]).toEqual([['wishlist container Hannah'], ['🎁 Hannah']]);
});

test('the keyboard stays where a row was ticked off or deleted', async () => {
  const items = ['Milk', 'Eggs', 'Pasta'].map((text, i) => ({ id: text, catId: 'a', text, createdAt: i }));
  have({ shopping: { cats: [{ id: 'a', name: 'Food' }], items } });
  setListsTab('shopping');
  at('tick-Milk').focus();
  await tick('Milk');
  expect(document.activeElement).toBe(at('tick-Eggs'));
  watchFocus();
  await press('Remove Pasta');
  expect(document.activeElement?.getAttribute('data-key')).toBe('Eggs');
});
