import { expect, test } from 'vitest';
import type { InboxItem } from '../document';
import { defaultSettings } from '../settings';
import { _khDeskShareLinkId, _khDeskText, COMMENT_HINT, wordsOfMail } from './kinhaven-mail';
import { _khDeskIsRecipe, _khDeskParseRecipe } from './recipe';

const mail = (fields: Partial<InboxItem>): InboxItem => ({ id: 'm1', ...fields });

const typed = `Hi love,\r\nas promised:

2 cups flour
- ½ tsp salt
200g butter
a little love
3 x eggs

Preheat the oven to 180 °C and whisk it all.

Love, Nan`;

const shared = `<html><head><style>.a { color: red }</style></head><body>
<div style="x">A recipe from The Marlows</div><h1>Lemon tart</h1>
<table><tr><td><div>🧺 Ingredients</div><div>• 2 lemons</div><div>• 3 eggs</div></td>
<td><div>👩‍🍳 Method</div><div>1. Grate &amp; press.</div></td></tr></table>
<p>Shared with ❤️ from our family&#39;s Kinhaven</p></body></html>`;

test.each<[string, Partial<InboxItem>, boolean]>([
  ['both headings', { text: 'Ingredients:\nflour\nMethod:\nstir' }, true],
  ['one heading and two amounts', { text: '\n \n You’ll need \n2 cups flour\n3 eggs' }, true],
  ['one heading alone', { text: 'Directions:\nturn left at the oval' }, false],
  ['a typed recipe without headings', { text: typed }, true],
  ['amounts under such a subject', { subject: 'Re: Recipe!', text: '2 cups flour\n1 egg' }, true],
  ['two large eggs', { subject: 'My recipe', text: '2 large eggs\n2 glasses' }, false],
  ['a bake sale', { text: 'Bake sale this Friday, bring a cake' }, false],
  ['a card of the app', { html: shared }, true],
  ['its sign in the subject', { subject: 'Fwd: re : 🍳 Soup', from: 'A <a@Kinhaven.example>' }, true],
  ['the app’s own mail without a recipe', { text: typed, from: 'news@kinhaven.example' }, false],
  ['the same from elsewhere', { text: typed, from: 'news@notkinhaven.example' }, true],
  ['nothing', {}, false],
])('%s: whether that is a recipe', (_, fields, expected) =>
  expect(_khDeskIsRecipe(mail(fields), defaultSettings)).toBe(expected),
);

test('a recipe is taken apart once, though most mail says it twice', () => {
  expect(_khDeskParseRecipe(mail({ subject: 'Recipe: scones', text: typed }))).toEqual({
    title: 'scones',
    ingredients: '2 cups flour\n- ½ tsp salt\n200g butter\na little love\n3 x eggs',
    method: 'Preheat the oven to 180 °C and whisk it all.',
  });
  const text = 'Ingredients:\n2 lemons \t\n3 eggs\n\nMethod\n1. Grate.\n-- \nAnna';
  const tart = { title: 'Lemon tart', ingredients: '2 lemons\n3 eggs', method: '1. Grate.' };
  const subject = 'Fwd: 🍳 Lemon tart — from Grandma';
  const html = `<p>${text.replaceAll('\n', '<br>')}</p>`;
  expect(_khDeskParseRecipe(mail({ subject, text, html }))).toEqual(tart);
  expect(_khDeskParseRecipe(mail({ subject, text: 'Read this on the web.', html }))).toEqual(tart);
  expect(_khDeskParseRecipe(mail({ subject: 'Hello', text: 'Hi' }))).toEqual({
    title: 'Hello',
    ingredients: '',
    method: '',
  });
  expect(_khDeskParseRecipe(mail({ subject: 'Recipe - ' })).title).toBe('Recipe');
});

test.each([
  'Here it is, love.\n1 onion\n500g mince\nsalt\n\nMethod:\nFry it.',
  'Ingredients (serves 4)\n1 onion\n500g mince\nsalt\n\nMethod\nFry it.',
  '1 onion\n\n500g mince\nsalt\nDirections\nFry it.',
])('a list whose heading is missing or says more is not lost: "%s"', (text) =>
  expect(_khDeskParseRecipe(mail({ subject: 'Recipe', text }))).toEqual({
    title: 'Recipe',
    ingredients: '1 onion\n500g mince\nsalt',
    method: 'Fry it.',
  }),
);

test('what names no unit belongs to the list too', () => {
  const text = 'Our soup:\n2 carrots\n1 onion\n1 l stock\nChop and simmer.';
  expect(_khDeskParseRecipe(mail({ text }))).toMatchObject({
    ingredients: '2 carrots\n1 onion\n1 l stock',
    method: 'Chop and simmer.',
  });
  const listed = 'Here it is!\n\n2 carrots\nsalt\n1 l stock\n\nMethod:\nSimmer.';
  expect(_khDeskParseRecipe(mail({ subject: '3 bean soup', text: listed }))).toMatchObject({
    title: '3 bean soup',
    ingredients: '2 carrots\nsalt\n1 l stock',
  });
  const forwarded = '---- Forwarded message ----\n*From:* Nana\n\n2 carrots\n-onion\n\nMethod:\nSimmer.';
  expect(_khDeskParseRecipe(mail({ text: forwarded })).ingredients).toBe('2 carrots\n-onion');
});

test.each(['xx Jo', 'Jo xxx', 'Enjoy, Nana xx', 'xoxo\nJo'])('"%s" is no step of a recipe', (end) => {
  const text = `Ingredients:\n2 x eggs\n\nMethod:\nStir and bake.\n${end}`;
  expect(_khDeskParseRecipe(mail({ text }))).toMatchObject({
    ingredients: '2 x eggs',
    method: 'Stir and bake.',
  });
});

test('a step may say with whom it is shared', () => {
  const method = 'Bake. Best shared with friends.\nEat the rest cold.';
  const text = `Ingredients:\n2 x eggs\n\nMethod:\n${method}\nShared with love`;
  expect(_khDeskParseRecipe(mail({ text })).method).toBe(method);
});

test('a shared page brings its own title', () => {
  const shareText = _khDeskText(mail({ html: shared })).trim();
  const it = mail({ subject: 'You must try this', text: 'https://…', shareText });
  expect(_khDeskParseRecipe(it)).toEqual({
    title: 'Lemon tart',
    ingredients: '• 2 lemons\n• 3 eggs',
    method: '1. Grate & press.',
  });
});

test('a list on a page has a line for each entry, and characters stand as themselves', () => {
  const html =
    '<h2>Ingredients</h2><ul><li>&frac12; cup cr&egrave;me</li>\n <li>3&#160;eggs &lt;big&gt;</li></ul><h2>Method</h2><p>Bake at 180&deg;C &amp;lt;</p>';
  expect(_khDeskParseRecipe(mail({ html }))).toMatchObject({
    ingredients: '½ cup crème\n3\u00a0eggs <big>',
    method: 'Bake at 180°C &lt;',
  });
});

test.each([
  [{ text: ' Dear all \n', html: '<p>Else' }, 'Dear all'],
  [
    {
      text: ' ',
      html: '<head><title>Re</title></head><div>Dear&nbsp;all,</div><div><br></div><div>what a\r\nmonth</div>',
    },
    'Dear all,\n\nwhat a month',
  ],
  [{}, ''],
  // Broken by her mail program.
  [{ text: `${COMMENT_HINT.replace(/ (?=\w+\.$)/, '\n')}\n\nWhat a rocket!` }, 'What a rocket!'],
])('what somebody wrote: %o', (it, words) => expect(wordsOfMail(it)).toBe(words));

test('the text of an e-mail follows what it holds', () => {
  const it = mail({
    subject: 'A',
    html: '<script >x</SCRIPT><ul><li class="a">one<LI>two< / li ><hr>&quot;',
  });
  expect(_khDeskText(it)).toBe('A\n  \none\ntwo\n "');
  it.attText = 'B';
  expect(_khDeskText(it)).toMatch(/^A\nB\n/);
});

test.each([
  ['see https://share.kinhaven.example/r/ABCDEF0123456789ABCDEF01.', 'abcdef0123456789abcdef01'],
  [`http://kinhaven.example/r/${'a'.repeat(40)}?x`, 'a'.repeat(40)],
  [`https://kinhaven.example/r/${'a'.repeat(41)}`, null],
  [`https://kinhaven.example/r/${'a'.repeat(23)}`, null],
  [`https://kinhaven.example.bad.example/r/${'a'.repeat(24)}`, null],
  [`https://kinhavenXexample/r/${'a'.repeat(24)}`, null],
])('the shared page in %s', (text, id) => expect(_khDeskShareLinkId(text, defaultSettings)).toBe(id));
