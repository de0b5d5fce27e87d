import { expect, test } from 'vitest';
import { errorLinesOf } from './error-lines';

const names = ['Ava', 'Theo', 'Zoë', 'Nana Rosemary', 'The Marlow Family', undefined];
const at = '[2026-10-20T08:15:30.123Z]';

test.each<[what: string, line: string, told: string]>([
  [
    'a Mac’s home folder',
    String.raw`archive: Error: ENOENT: no such file or directory, copyfile '/Users/hannah.marlow/Library/Application Support/Kinhaven/kinhaven-data/archive/Ava's party.jpg' -> '/Volumes/Hannah’s Drive/Ava's party.jpg'
    at async copyFile (node:internal/fs/promises:620:11)
    at async keep (file:///Users/hannah.marlow/Applications/Kinhaven (old)/dist/main.js:1203:7)`,
    String.raw`archive: Error: ENOENT: no such file or directory, copyfile "…"
    at async copyFile (node:internal/fs/promises:620:11)
    at async keep (main.js:1203:7)`,
  ],
  [
    'a PC’s',
    String.raw`start: Error: EPERM: operation not permitted, open 'C:\Users\Ben Marlow\AppData\Roaming\Kinhaven\IMG 1.HEIC'
    at write (C:\Users\Ben Marlow\AppData\Local\Kinhaven\dist\main.js:88:3)
    at C:\Users\Ben Marlow\AppData\Local\Kinhaven\dist\main.js:9:1`,
    String.raw`start: Error: EPERM: operation not permitted, open "…"
    at write (main.js:88:3)
    at main.js:9:1`,
  ],
  ['a server’s', String.raw`import: Missing: \\MARLOW-PC\Photos\At the sea.mov`, 'import: Missing: …/'],
  [
    'a page of the app',
    "renderer: TypeError: Cannot read properties of undefined (reading 'photo') @ file:///home/hannah/kinhaven/dist/renderer/index.js:4211",
    "renderer: TypeError: Cannot read properties of undefined (reading 'photo') @ …/index.js:4211",
  ],
  [
    'file names without quotes',
    'ocr: June’s card. At the doctor.jfif could not be read — Error opening /home/hannah/Scans/a b.png',
    'ocr: <file> could not be read — Error opening …/',
  ],
  [
    'a piece of a record',
    'store: SyntaxError: Unexpected token \'H\', ..."caption": Hannah had "... is not valid JSON',
    'store: SyntaxError: Unexpected token "…"... is not valid JSON',
  ],
  ['a quote that was cut off', "import: Can't open 'Dr Lim's letter", 'import: Can\'t open "…"'],
  [
    'addresses',
    'mail: rosemary@mail.example at https://mail.example/?token=abc, 192.168.1.20:993, fe80::1ff:fe23:4567:890a',
    'mail: <address> at <address> <address>:993, <address>',
  ],
  ['a server', 'sync: getaddrinfo ENOTFOUND imap.marlow.net', 'sync: getaddrinfo ENOTFOUND <address>'],
  ['another', 'mail: imap.marlow.example refused the login', 'mail: <address> refused the login'],
  [
    'names in a sentence, and that of the computer’s user',
    'renderer: Letter from nana to Ava and Zoë: hannah may not write /home/hannah',
    'renderer: Letter from <name> to <name> and <name>: <name> may not write …/',
  ],
  ...[
    'store: The record "events" can\'t be read. It is kept as events.json.unreadable-1770000000000.',
    'renderer: TypeError: state.lists.map is not a function',
    'sync: POST /v1/push → 500',
  ].map((line): [string, string, string] => ['nothing of the family’s', line, line]),
])('an error line leaves without %s', (_what, line, told) => {
  expect(errorLinesOf(`${at} ${line}`, names)).toBe(`${at} ${told}`);
});

test('half a line at the beginning goes, and a line without end takes no time', () => {
  const log = `nah/Ava's party.jpg'\n${at} a: b\n${at} ${'a.'.repeat(12_000)}`;
  expect(errorLinesOf(log, []).split('\n').slice(0, -1)).toEqual([`${at} a: b`]);
  expect(errorLinesOf('', names)).toBe('');
});
