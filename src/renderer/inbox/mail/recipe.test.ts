// Recipes in mail, with a real relay that also serves the shared pages.

import { afterAll, beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { openFamily, startComputer, type Disk, type TestFamily } from '../fake-computer';

let family: TestFamily;
let disk: Disk;
let home: Awaited<ReturnType<typeof start>>;

beforeAll(async () => {
  family = await openFamily();
});
afterAll(() => {
  vi.unstubAllGlobals();
  return family.relay.close();
});
beforeEach(async () => {
  family.relay.behave();
  family.relay.account().mail.clear();
  family.said.length = 0;
  disk = { records: { config: {} } };
  home = await start();
});

async function start() {
  const computer = await startComputer(family, disk);
  kinhavenSettings.shareHost = family.relay.url;
  const [recipes, pages] = await Promise.all([import('./save-recipe'), import('./share-pages')]);
  return { ...computer, ...recipes, ...pages };
}

async function arrives(text: string, subject = 'For you') {
  await family.relay.receive({ from: 'nana@mail.example', subject, text, trusted: true });
  await home.checkEmail(true);
  return home.state.inbox[0]!;
}
/** Another family publishes a recipe; answers the link to it. */
async function publish(html: string): Promise<string> {
  const answer = await fetch(`${family.relay.url}/v1/share`, {
    method: 'POST',
    headers: { authorization: `Bearer ${family.token}` },
    body: JSON.stringify({ html, title: 'Shared' }),
  });
  return ((await answer.json()) as { url: string }).url;
}
const saved = () => disk.records.lists?.recipes.items ?? [];
const waiting = () => [...family.relay.account().mail.values()].filter(({ deleted }) => !deleted).length;

test('a recipe goes into the family’s own, and the relay lets go of its e-mail once it is on disk', async () => {
  const item = await arrives(
    'Ingredients:\n2 cups flour\n3 eggs\n\nMethod:\nStir.\n\nLove, Nana',
    'Fwd: 🍳 Scones',
  );
  expect(home._khDeskRecipeBanner(item)?.markup).toContain('This looks like a recipe');
  disk.full = ['lists'];
  for (const _ of 'ab') await home.khDeskSaveRecipe(item.id);
  expect([item.status, waiting(), home.state.lists.recipes.items.length]).toEqual([undefined, 1, 1]);

  disk.full = false;
  home = await start();
  await home.checkEmail(true);
  await home.khDeskSaveRecipe(home.state.inbox[0]!.id, 'gone');
  expect(saved()).toMatchObject([{ text: 'Scones', ingredients: '2 cups flour\n3 eggs', method: 'Stir.' }]);
  expect(disk.records.inbox).toMatchObject([{ status: 'filed', folderName: 'Your recipes' }]);
  expect(family.said.at(-1)).toBe('🍳 Saved “Scones” to Your recipes');
  await vi.waitFor(() => expect(waiting()).toBe(0));

  // Taken back and saved once more, it is there once, as the family has written it since.
  const [again] = home.state.inbox;
  const { recipes } = home.state.lists;
  const save = async () => {
    home.markReopened(again!);
    await home.khDeskSaveRecipe(again!.id, 'rl-cakes');
    return saved().map(({ listId, text }) => `${listId} ${text}`);
  };
  recipes.lists[0]!.name = 'Nana’s';
  const { renderHandledCard } = await import('../screen/handled-card');
  expect(renderHandledCard(again!, 'Nana' as never, '').markup).toContain('Filed in 🍳 Nana’s');
  recipes.lists.push({ id: 'rl-cakes', name: 'Cakes' });
  recipes.items[0]!.text = 'Nana’s scones';
  expect(await save()).toEqual(['rl-cakes Nana’s scones']);
  recipes.items = [];
  expect(await save()).toEqual(['rl-cakes Scones']);

  // The other parent gets no recipe that she keeps to herself, but the e-mail.
  recipes.lists.push({ id: 'rl-own', name: 'Hers', scope: 'private' });
  await home.khDeskSaveRecipe((await arrives('Ingredients:\n2 lemons\n\nMethod:\nBake.')).id, 'rl-own');
  await home.checkEmail(true);
  expect(waiting()).toBe(1);
});

test('a link to a shared recipe is read, and never saved as if it were one', async () => {
  const url = await publish(
    '<h1>A recipe from the Marlows</h1><p>Lemon tart</p><h2>Ingredients</h2><li>2 lemons</li><h2>Method</h2><p>Bake.</p>',
  );
  const item = await arrives(`Try this! ${url}`);
  family.relay.next('GET /r/*', { status: 500 });
  await home.khDeskSaveRecipe(item.id);
  expect(family.said.at(-1)).toBe('Couldn’t fetch the shared recipe — check the connection and try again');
  await home._backfillShareText();
  await home.khDeskSaveRecipe(item.id);
  expect(saved()).toMatchObject([{ text: 'Lemon tart', ingredients: '2 lemons', method: 'Bake.' }]);

  const gone = await arrives(`And this: ${family.relay.url}/r/${'a'.repeat(24)}`);
  await home.khDeskSaveRecipe(gone.id);
  expect(family.said.at(-1)).toBe('That shared recipe page is no longer available');
  const asked = family.relay.calls.length;
  await home._backfillShareText();
  expect([family.relay.calls.length, saved().length]).toEqual([asked, 1]);
});
