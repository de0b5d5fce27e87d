// @vitest-environment happy-dom
import { beforeEach, expect, test } from 'vitest';
import type { RecipeItem } from '../../../shared/document';
import { _khDeskParseRecipe } from '../../../shared/mail-text';
import { fakeBridge } from '../../core/fake-bridge';
import { state } from '../../core/state';
import { _recipeShareHtmlDesk } from './card';
import { _rcCardFitDesk } from './fit';
import { _recipeFolderShareHtmlDesk } from './folder';
import { PHOTO_ADDRESS } from './link-head';
import { _recipeHtmlToCidDesk, _recipeInlinePhotosDesk } from './pictures';
import { _recipeFolderShareTextDesk, linesOf } from './text';

/**
 * The angle brackets and the ampersand show whether text is escaped, and the blank line among the
 * ingredients must not become an entry.
 */
const soup: RecipeItem = {
  id: 'soup',
  text: 'Nana’s <hot> soup',
  ingredients: '1 chicken\n\n3 carrots & peas',
  method: 'Simmer.\nServe.',
};
const jpeg = 'data:image/jpeg;base64,AAAA';
/**
 * At 20 characters a line just fills the method column at full size, so each counts as one line of
 * height in the fit.
 */
const lines = (count: number, length: number) => Array(count).fill('x'.repeat(length)).join('\n');
const read = (page: string) => new DOMParser().parseFromString(page, 'text/html');

beforeEach(() => {
  // Only the exact path with its space is readable. The thumbnail answer swaps BBBB for CCCC, so a
  // result with CCCC shows that the photo came by way of it.
  fakeBridge({
    'photo:thumb': ({ path }) => ({ ok: true, dataUrl: path.replace('BBBB', 'CCCC') }),
    'image:data-url': ({ filePath }) =>
      filePath === '/a b.jpg' ? { ok: true, dataUrl: jpeg } : { ok: false, error: 'Gone' },
  });
  // Pages built without a famName take the family's name from here.
  Object.assign(state, { config: { familyName: 'The Marlows' }, family: [] });
});

// The heights follow from heightOf. Sixteen steps make 175 + 28 + 16.4 × (16 + 0.3 × 16) = 544.1,
// which leaves 740 − 544.1 − 23 = 172.9 for the photo. Twenty-four make 714.7, too high for a
// photo of 150, so the scale is 740 / (714.7 + 186). Twenty-five without a photo make 736 and just
// fit.
test.each<[string, Partial<RecipeItem>, boolean, object]>([
  ['a short one shows its whole photo', soup, true, { d: 1, full: true, photoMax: 340 }],
  [
    'a longer one a lower photo',
    { method: lines(16, 20) },
    true,
    { full: true, photoMax: expect.closeTo(173, 0) },
  ],
  [
    'a long one only a strip',
    { method: lines(24, 20) },
    true,
    { full: false, d: expect.closeTo(740 / 900.7, 4) },
  ],
  ['without a photo it keeps its type', { method: lines(25, 20) }, false, { d: 1 }],
  ['a very long one is set small, and no smaller', { method: lines(200, 20) }, false, { d: 0.7 }],
])('the card on its page: %s', (_, item, hasPhoto, fit) => {
  // toMatchObject compares just the fields that a row names.
  expect(_rcCardFitDesk({ id: 'r', ...item }, hasPhoto)).toMatchObject(fit);
});

test('a recipe’s page gives back the very recipe, and nothing in it becomes markup', () => {
  const page = _recipeShareHtmlDesk(soup, { famName: '<i>Us</i>' });
  expect(read(page).querySelectorAll('i, hot, script')).toHaveLength(0);
  const { title, ingredients, method } = _khDeskParseRecipe({
    id: 'mail',
    subject: '🍳 Soup — from Us',
    html: page,
  });
  // The title comes from the mail's subject, as the page's own heading reads differently.
  expect([title, linesOf(ingredients), linesOf(method)]).toEqual([
    'Soup',
    ['1 chicken', '3 carrots & peas'],
    ['Simmer.', 'Serve.'],
  ]);
  // Signs and numbers that came with it don't stand there twice.
  const pasted = { id: 'p', ingredients: '- 1 leek\n•2 eggs\n½ cup -ish', method: '1. Chop.\n2) Fry 3.' };
  const entries = [...read(_recipeShareHtmlDesk(pasted)).querySelectorAll('li')].map(
    (each) => each.textContent,
  );
  // A bullet needs no space after it, but a hyphen within a line stays. A number goes only where
  // it matches the step's place, so the 3 at the end is kept.
  expect(entries).toEqual(['1 leek', '2 eggs', '½ cup -ish', 'Chop.', 'Fry 3.']);
  expect(read(_recipeShareHtmlDesk({ id: 'bare' })).body.textContent).toMatch(
    /Recipe.*Ingredients\s+—.*Method\s+—/s,
  );
});

test('a public page shows messengers its photo, when it has one', () => {
  const meta = (photoSrc: string) => {
    const page = read(_recipeShareHtmlDesk(soup, { og: true, photoSrc }));
    return ['og:image', 'twitter:card'].map((name) =>
      page.querySelector(`[property="${name}"], [name="${name}"]`)?.getAttribute('content'),
    );
  };
  // An empty photoSrc counts as given and means no photo; only undefined would fall back to the
  // recipe's own.
  expect([meta(PHOTO_ADDRESS), meta('')]).toEqual([
    [PHOTO_ADDRESS, 'summary_large_image'],
    [undefined, 'summary'],
  ]);
});

test('photos leave this computer inside the page, and as attachments of a mail', async () => {
  const photos = ['/a b.jpg', '/gone.jpg', 'data:image/png;base64,BBBB', 1] as const;
  const items = await _recipeInlinePhotosDesk(photos.map((photo, i) => ({ id: `${i}`, photo })));
  // The missing file and the 1, which is no address, both come back blank, and every recipe keeps
  // its place.
  expect(items.map(({ photo }) => photo)).toEqual([jpeg, '', 'data:image/png;base64,CCCC', '']);

  // Blank photos draw no image and use up no number. The QR code would be a third picture, but it
  // comes out blank in this environment.
  const { html, attachments } = _recipeHtmlToCidDesk(_recipeFolderShareHtmlDesk({ id: 'f' }, items));
  expect(attachments).toEqual([
    { filename: 'photo1.jpg', content: 'AAAA', contentId: 'rcimg0' },
    { filename: 'photo2.png', content: 'CCCC', contentId: 'rcimg1' },
  ]);
  expect([...read(html).querySelectorAll('img')].map((image) => image.getAttribute('src'))).toEqual([
    'cid:rcimg0',
    'cid:rcimg1',
  ]);
});

test('an empty folder says so', () => {
  const page = read(_recipeFolderShareHtmlDesk({ id: 'f', name: 'Desserts' }, []));
  expect(page.body.textContent).toMatch(
    /Recipes from The Marlows\s+Desserts\s+No recipes in this folder yet\./,
  );
  // Without a name the folder gets the general title. The line about Kinhaven belongs to each
  // recipe's text, so an empty folder has none.
  expect(_recipeFolderShareTextDesk({ id: 'f' }, [])).toBe('Our recipes\n\nNo recipes yet.');
});
