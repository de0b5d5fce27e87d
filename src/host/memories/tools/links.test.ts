import { expect, test } from 'vitest';
import { _srHostOf, _srIsSnapHost, _srNoUrl } from './links';

test.each([
  ['no link at all', 'no link at all'],
  ['got https://storage.example/b/p.zip?sig=SECRET, retrying', 'got <link to storage.example> retrying'],
  ['"HTTPS://me:SECRET@storage.example:8443/SECRET" failed', '"<link to storage.example:8443>" failed'],
  ["wss://a.example/it's?sig=SECRET 'http://b.example'", "<link to a.example> '<link to b.example>'"],
  [
    'https://a.example\\@SECRET https://a.example?u=https://b.example/@SECRET',
    '<link to a.example> <link to a.example>',
  ],
])('%s', (text, expected) => {
  expect(_srNoUrl(text)).toBe(expected);
});

test('only https links through the service’s own pages are its own', () => {
  const settings = { snapchat: { domain: 'snaps.example' } };
  const links = [
    'https://snaps.example/a',
    'https://ACCOUNTS.snaps.example/a',
    'http://snaps.example/a',
    'https://notsnaps.example/a',
    'https://snaps.example.evil.example/a',
    'snaps.example',
  ];
  expect(links.map((link) => _srIsSnapHost(settings, link))).toEqual([
    true,
    true,
    false,
    false,
    false,
    false,
  ]);
  expect([_srHostOf('https://A.example/x'), _srHostOf('x')]).toEqual(['a.example', '?']);
});
