import { expect, test } from 'vitest';
import { KinhavenWishlistLink as link } from './wishlist-link';

test.each([
  ['The shark book https://www.books.example/sharks.', 'The shark book', 'https://www.books.example/sharks'],
  ['HTTPS://www.toys.example/a/', 'toys.example', 'HTTPS://www.toys.example/a/'],
  ['(see http://[bad/x), or ask', '(see ), or ask', 'http://[bad/x'],
  ['http://[bad/x', '[bad', 'http://[bad/x'],
  ['A friend for the rabbit', 'A friend for the rabbit', ''],
  ['ftp://old.example and https://).', 'ftp://old.example and https://).', ''],
])('%s is called %s', (text, label, url) => expect(link.titleFor(text)).toEqual({ label, url }));

test('a card names the site and a short path, and its address is only ever an address', () => {
  const words = (markup: string) =>
    markup
      .replace(/<[^>]*>/g, '|')
      .split(/\|+/)
      .filter(Boolean);
  const path = (length: number) => `/${'a'.repeat(length - 1)}`;
  expect(words(link.linkCard(`https://www.toyshop.example${path(30)}//`))).toEqual([
    '🧸',
    'toyshop.example',
    path(30),
    '↗',
  ]);
  expect(words(link.linkCard(`https://music.example${path(31)}`))[2]).toBe(`${path(29)}…`);
  expect(words(link.linkCard('https://bank.example@evil.example/'))).toEqual([
    '🔗',
    'evil.example',
    'Open link',
    '↗',
  ]);
  expect(link.linkCard('https://a.example/"onclick="x"')).toContain(
    'href="https://a.example/&quot;onclick=&quot;x&quot;"',
  );
  expect(link.linkCard('')).toBe('');
});

test('a note keeps its words beside the card, and markup in it stays text', () => {
  expect(link.noteHtml(' size <S> ')).toBe('size &lt;S&gt;');
  expect(link.noteHtml('javascript://a.example')).toBe('javascript://a.example');
  expect(link.noteHtml('blue & big https://a.example/b')).toMatch(/^<div>blue &amp; big<\/div><a /);
  expect(link.noteHtml('https://a.example/b')).toMatch(/^<a /);
  expect(link.noteHtml(undefined)).toBe('');
});
