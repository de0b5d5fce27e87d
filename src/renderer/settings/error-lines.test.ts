import { expect, test } from 'vitest';
import { errorLinesOf } from './error-lines';
import { KNOWN_WORDS } from './known-words';

const at = '[2026-10-20T08:15:30.123Z]';

test.each<[what: string, line: string, told: string]>([
  [
    'the system refused',
    String.raw`start: Error: ENOSPC: no space left on device, open 'C:\Users\Ben Marlow\AppData\Ava's party.jpg'
    at write (C:\Users\Ben Marlow\AppData\Local\Kinhaven (old)\dist\main.js:88:3)
    at async Object.keep [as set] (file:///Users/hannah.marlow/Kinhaven/dist/main.js:1203:7)
    at node:internal/main/run_main_module:23:47
    at Ava’s birthday (Lismore)`,
    `start: Error: ENOSPC: no space left on device, open '…'
    at write (main.js:88:3)
    at Object.keep (main.js:1203:7)
    at node:internal/main/run_main_module:23:47
    at …)`,
  ],
  [
    'the page failed',
    "renderer: TypeError: Cannot read properties of undefined (reading 'photo') @ file:///home/hannah/dist/renderer/index.js:4211",
    "renderer: TypeError: Cannot read properties of undefined (reading 'photo') @ index.js:4211",
  ],
  [
    'a record can’t be read',
    `store: The record "lists" can't be read. It is kept as /home/hannah/kinhaven-data/lists.json.unreadable-1770000000000.`,
    `store: The record "lists" can't be read. It is kept as lists.json.unreadable-1770000000000.`,
  ],
  [
    'a file breaks off',
    'calendar: SyntaxError: Unexpected end of JSON input at position 48211 (line 1 column 48212)',
    'calendar: SyntaxError: Unexpected end of JSON input at position 48211 (line 1 column 48212)',
  ],
  [
    'an import goes slowly',
    'snap-run: relay busy (upload) — every upload waits 12 s (try 2 of 5): HTTP 503, 3.2 GB free',
    'snap-run: relay busy (upload) — every upload waits 12 s (try 2 of 5): HTTP 503, 3.2 GB free',
  ],
])('support learns that %s', (_what, line, told) => {
  expect(errorLinesOf(`${at} ${line}`)).toBe(`${at} ${told}`);
});

test('nothing of the family’s stays in an error line', () => {
  const foreign = [
    'Anna Maria Taufe 2019',
    '"EMILIA"',
    'EVA, ELISA & ERIK_MARLOW',
    'Zoë, Ａｖａ und Фото Анны',
    '山田太郎 の 写真, صور ليلى',
    '~/Bilder/Oma Rosemarie/',
    String.raw`\\MARLOW-PC\Photos\Sea.mov`,
    'Marlow.json.unreadable-1770000000000',
    'file%20of%20Ava+Marlow.jpg',
    '<"Rosemary Marlow" <rosemary@mail.example>>',
    '0412 345 678, +49 (0)30 1234 567',
    '14 March 2019, 14.03.19, 2019-03-14',
    '12 Wattle Street, 2480 Lismore',
    'Will, May & Hope of 12 Rose Street',
    '192.168.1.20:993, fe80::1ff:fe23:4567:890a',
    'imap.marlow.net, hannahs-macbook.local',
    'https://hannah:secret@host.example/v1/push?token=abc#Ava',
    'eyJhbGciOiJIUzI1NiJ9.eyJzdWIiOiJoYW5uYWgifQ',
    '{"Ava":{"birthday":"2017-04-02","notes":"asthma"}}',
    '52.5200 13.4050',
    '00:1A:2B:3C:4D:5E',
  ];
  for (const text of foreign) {
    const told = errorLinesOf(`${at} import: ${text} could not be read`);
    expect(told.replace(/[^\p{L}\p{N}…]*…[^\p{L}\p{N}…]*/u, ' … '), text).toBe(
      `${at} import … could not be read`,
    );
  }
});

test('of a line without end only the beginning is looked through', () => {
  expect(errorLinesOf(`${at} ${'.'.repeat(12_000)}`)).toHaveLength(2000);
});

/** English words that people are called by, too. */
const names = new Set(
  `april art august autumn bill bob carol chance chase chip christian clay dale dawn dean destiny drew earl eve faith frank
  gene glen grace grant guy harmony heather hope hunter iris ivy jack jade jasper jewel joy june justice king lance lee lily
  mac major mark mason max may melody mercy miles olive page pat patience pearl penny poppy prince promise rain ray reed
  river rob robin rocky rose ruby sage sandy scout sky sonny spring star stone storm sue summer sunny teddy terry victor
  violet wade ward warren will willow winter`.split(/\s+/),
);

test('no word that may leave is a name', () => {
  expect([...KNOWN_WORDS].filter((word) => names.has(word.toLowerCase()))).toEqual([]);
});
