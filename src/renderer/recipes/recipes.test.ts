// @vitest-environment happy-dom
import { afterEach, beforeEach, expect, test, vi } from 'vitest';
import type { RelayAnswer, SharedPage } from '../../shared/bridge/relay-rail';
import type { ListContainer, RecipeItem } from '../../shared/document';
import { listenForActions } from '../core/actions';
import { listenForDialogs } from '../core/forms/dialogs';
import { answerQuestions } from '../core/fake-answers';
import { fakeBridge, type FakeBridge } from '../core/fake-bridge';
import { ensureLists, state } from '../core/state';
import { holdPhoto } from './form-photo';
import { recipes as join } from './index';
import { renderRecipesView } from './view';

join();
listenForActions();
listenForDialogs();

let bridge: FakeBridge;
let disk: boolean;
let published: RelayAnswer<{ shares: SharedPage[]; truncated: boolean }>;
let revoked: RelayAnswer;
let mailed: RelayAnswer<{ sent: number; failed: number }>;
const asked = vi.fn<(question: string) => boolean>(() => true);

beforeEach(() => {
  vi.useFakeTimers();
  answerQuestions(asked);
  asked.mockClear();
  document.body.innerHTML = '<section id="view-recipes"></section><i id="toast"></i>';
  disk = true;
  [published, revoked, mailed] = [{}, { ok: true }, { ok: true, sent: 2 }];
  bridge = fakeBridge({
    'storage:set': () => disk,
    'relay:shares': () => published,
    'relay:share-revoke': () => revoked,
    'relay:share-create': () => ({ ok: false, error: 'The page is too large' }),
    'relay:newsletter-send': () => mailed,
  });
  Object.assign(state, {
    config: {},
    family: [],
    people: [],
    view: 'recipes',
    listOps: [],
    recipeAll: false,
  });
  delete state.recipeListId;
  have([], []);
});
afterEach(() => {
  vi.useRealTimers();
  vi.unstubAllGlobals();
});

const book = () => state.lists.recipes;
const at = (id: string) => document.getElementById(id) as HTMLInputElement;
const words = (selector: string) =>
  [...document.querySelectorAll(selector)].map((each) => each.textContent?.replace(/\s+/g, ' ').trim());
const toast = () => at('toast').textContent;

function have(lists: ListContainer[], items: RecipeItem[]): void {
  state.lists = { recipes: { lists, items } } as never;
  ensureLists();
}

/** The ops since the last look. */
function told(): string[] {
  return state.listOps.splice(0).map((op) => {
    const { op: deed, item, container, itemId, containerId } = op as never as Record<string, any>;
    return `${deed} ${item?.text ?? container?.name ?? itemId ?? containerId}`;
  });
}

/** By its words, its title or its name for screen readers; in the dialog on top when one is open. */
async function press(name: string): Promise<void> {
  const place = [...document.querySelectorAll('.dialog')].at(-1) ?? document;
  const buttons = [...place.querySelectorAll<HTMLElement>('button')];
  const named = buttons.find((each) =>
    [each.textContent?.replace(/\s+/g, ' ').trim(), each.title, each.getAttribute('aria-label')].includes(
      name,
    ),
  );
  if (!named) throw new Error(`No "${name}" among ${buttons.map((each) => each.textContent).join(' | ')}`);
  named.click();
  await vi.advanceTimersByTimeAsync(20);
}

async function choose(field: HTMLInputElement, value: string): Promise<void> {
  field.value = value;
  field.dispatchEvent(new Event('change', { bubbles: true }));
  await vi.advanceTimersByTimeAsync(20);
}

test('a new family begins with three folders, once', async () => {
  renderRecipesView();
  expect([words('.chip.on'), told()]).toEqual([
    ['🍳 Your recipes'],
    ['container Your recipes', 'container Cooking recipes', 'container Baking recipes'],
  ]);
  for (let left = 3; left > 0; left--) await press('🗑 Delete folder');
  renderRecipesView();
  expect([book().lists, words('.empty .caption')]).toEqual([[], ['No recipe folders yet.']]);

  state.config = {};
  have([{ id: 'own', name: 'Own' }], []);
  renderRecipesView();
  expect([book().lists.length, state.config.recipesSeeded]).toEqual([1, true]);
});

test('a recipe is added, written, moved and deleted, and the others hear of it', async () => {
  have(
    [
      { id: 'a', name: 'Mains' },
      { id: 'b', name: 'Ours', scope: 'private' },
    ],
    [],
  );
  renderRecipesView();
  await press('📚 All');
  at('recipeAddText').value = ' Soup ';
  await press('Add');
  expect([words('.shelf small'), state.recipeAll, told()]).toEqual([['🍳 Mains'], true, ['item Soup']]);

  // Nothing to read yet: it opens to be written.
  await press('🍽 Soup🍳 Mains');
  [at('rcdName').value, at('rcdIng').value] = ['', '1 leek\n\n2 potatoes'];
  // Changed on a phone in the meantime, and left alone here.
  Object.assign(book().items[0]!, { method: 'Simmer.' });
  await press('Save');
  expect(book().items).toMatchObject([
    { text: 'Recipe', ingredients: '1 leek\n\n2 potatoes', method: 'Simmer.' },
  ]);
  expect([toast(), told(), words('.dialog h2'), words('.shelf small')]).toEqual([
    'Recipe saved ✓',
    ['item Recipe'],
    ['🍳 Recipe'],
    ['🍳 Mains · 2 ingredients · method'],
  ]);

  await press('✏️ Edit');
  at('rcdDest').value = 'b';
  await press('Save');
  expect([toast(), told(), state.recipeListId]).toEqual([
    'Moved to Ours ✓ 🔒 — private, so it stays on this computer',
    [],
    'b',
  ]);
  await press('Close');
  const move = document.querySelector<HTMLInputElement>('.move select')!;
  await choose(move, 'b');
  await choose(move, 'a');
  expect([toast(), told(), state.recipeListId]).toEqual(['Moved to Mains ✓', ['item Recipe'], 'b']);

  // The other parent deletes it while she writes.
  await press('🍽 Recipe🍳 Mains · 2 ingredients · method');
  await press('✏️ Edit');
  at('rcdMethod').value = 'Simmer for an hour.';
  book().items = [];
  await press('Save');
  await press('Close');
  expect(book().items).toMatchObject([{ listId: 'a', method: 'Simmer for an hour.' }]);
  told();

  disk = false;
  await press('Delete');
  expect([book().items, told(), toast()]).toEqual([
    [],
    [expect.stringMatching(/^del ri-/)],
    expect.stringContaining('Couldn’t write to this computer’s disk'),
  ]);
});

test('a photo leaves the archive once another one has taken its place', async () => {
  have([{ id: 'a', name: 'Mains' }], [{ id: 'soup', listId: 'a', text: 'Soup', photo: '/old.jpg' }]);
  renderRecipesView();
  await press('🍽 Soup');
  await press('✏️ Edit');
  holdPhoto('data:image/png;base64,AA');
  await press('Save');
  const purges = bridge.calls.filter(({ channel }) => channel === 'media:purge-deleted');
  expect(purges).toMatchObject([{ args: [{ paths: ['/old.jpg'] }] }]);
});

test('a folder made while a recipe is written takes it once it has a name', async () => {
  have([{ id: 'a', name: 'Mains' }], [{ id: 'r', listId: 'a', text: 'Tart' }]);
  renderRecipesView();
  await press('🍽 Tart');
  at('rcdMethod').value = 'Bake.';
  at('rcdDest').value = '__new';
  await press('Save');
  await press('Cancel');
  expect([book().lists.length, book().items[0]!.method, at('rcdMethod').value]).toEqual([
    1,
    undefined,
    'Bake.',
  ]);
  await press('Save');
  [...document.querySelectorAll<HTMLInputElement>('.dialog input')].at(-1)!.value = 'Desserts';
  await press('Create');
  expect([toast(), told(), words('.chip.on')]).toEqual([
    'Moved to Desserts ✓',
    ['container Desserts', 'item Tart'],
    ['🍳 Desserts1'],
  ]);
});

test('a private folder says nothing, and comes back whole', async () => {
  const items = ['Soup', 'Stew'].map((text) => ({ id: text, listId: 'a', text }));
  have([{ id: 'a', name: 'Mains' }], items);
  renderRecipesView();
  await press('👪 Shared');
  expect(told()).toEqual([]);
  await press('🔒 Private (this computer only)');
  expect(told()).toEqual(['container Mains', 'item Soup', 'item Stew']);
  await press('Delete Stew');
  await press('🗑 Delete folder');
  expect(asked.mock.calls).toEqual([[`Delete "Mains" and its 1 recipe? This can't be undone.`]]);
  expect([told(), book()]).toEqual([['del Stew', 'delContainer a'], { lists: [], items: [] }]);
});

test('a recipe goes by mail to whom the parent means, and what fails is told', async () => {
  state.people = [
    { id: 'n', name: 'Nana', email: 'nana@mail.example' },
    { id: 'p', name: 'Pete' },
  ];
  have([{ id: 'a', name: 'Mains' }], [{ id: 'r', listId: 'a', text: 'Soup', method: 'Simmer.' }]);
  renderRecipesView();
  await press('📤 Share this folder');
  expect([words('.dialog h2'), words('.to label')]).toEqual([
    ['📤 Share “Mains” (1 recipe)'],
    ['Nana nana@mail.example'],
  ]);
  await press('📧 Email the folder');
  expect(toast()).toBe('Pick someone (or type an email) first');
  document.querySelector<HTMLInputElement>('.rcdEmChk')!.checked = true;
  at('rcdEmExtra').value = 'pete@mail';
  await press('📧 Email the folder');
  expect(toast()).toBe("That email doesn't look right");
  at('rcdEmExtra').value = 'pete@mail.example';
  at('rcdHl').value = 'The Marlows';
  at('rcdHlSave').checked = true;
  await press('📧 Email the folder');
  expect([toast(), state.config.familyName]).toEqual(['📧 Emailed to 2 ✓', 'The Marlows']);
  expect(bridge.calls.find(({ channel }) => channel === 'relay:newsletter-send')?.args).toMatchObject([
    {
      to: ['nana@mail.example', 'pete@mail.example'],
      subject: '🍳 Mains — recipes from The Marlows',
      fromName: 'The Marlows',
      text: expect.stringContaining('METHOD\nSimmer.'),
    },
  ]);

  for (const [answer, said] of [
    [{ ok: true, sent: 1, failed: 1 }, '📧 Emailed to 1 ✓ — 1 didn’t go out'],
    [{ ok: true, sent: 0, failed: 2 }, 'Could not send'],
    [{ ok: false, error: 'Too many mails today.' }, 'Could not send — Too many mails today.'],
  ] as const) {
    mailed = answer;
    await press('📤 Share this folder');
    at('rcdEmExtra').value = 'pete@mail.example';
    await press('📧 Email the folder');
    expect(toast()).toBe(said);
  }
  await press('📤 Share this folder');
  await press('🔗 Share a link');
  expect(toast()).toBe(
    "Couldn't create the link — The page is too large. Check you're online and try again.",
  );
});

test('a published page leaves the list only when it is gone', async () => {
  have([{ id: 'a' }], []);
  renderRecipesView();
  const shares = [
    {
      id: 'x',
      title: '<b>Soup',
      createdAt: new Date(2026, 5, 15, 12).getTime(),
      url: 'https://s.example/r/1',
    },
  ];
  const look = async (answer: typeof published) => {
    published = answer;
    await press("🔗 Links you've published");
    return words('#shLinks > *')[0];
  };
  expect(await look({ ok: false })).toBe("We couldn't reach your links");
  await press('Close');
  expect(await look({ shares: [] })).toBe('Nothing is published ✓');
  await press('Close');
  await look({ shares, truncated: true });
  expect([words('.published b'), words('.published small'), words('#shLinks .warn').length]).toEqual([
    ['<b>Soup'],
    ['15 June 2026 · https://s.example/r/1'],
    1,
  ]);
  revoked = {};
  await press('🚫 Take it down');
  expect([words('.published li').length, toast()]).toEqual([
    1,
    "Couldn't take that link down — check you're online and try again.",
  ]);
  revoked = { ok: true };
  await press('🚫 Take it down');
  expect([words('#shLinks > *')[0], toast()]).toEqual(['Nothing is published ✓', 'Link taken down ✓']);
});
