import { expect, test } from 'vitest';
import { isReservedName, safeSegment, safeStem } from './win-names';

test('knows the device names of Windows, whatever their case and extension', () => {
  const reserved = [
    'CON.jpg',
    'nul',
    'Aux .txt',
    'lpt¹.png',
    'COM0',
    'lpt9',
    'com²',
    'prn.tar.gz',
    'con\u00a0',
  ];
  const free = [
    'CONS.jpg',
    ' con',
    'my con.jpg',
    'COM10',
    'con1x',
    'auxiliary',
    'null',
    'ｃｏｎ',
    '',
    '.con',
    null,
  ];
  expect(reserved.filter((name) => !isReservedName(name))).toEqual([]);
  expect([...free, undefined, 7].filter(isReservedName)).toEqual([]);
});

test('a stem changes only when it names a device', () => {
  const stems = ['con', 'NUL', 'photo', 'nul.tar', 'con ', 'Lpt3', 'lpt10', 'null', 'a?', undefined];
  expect(stems.map(safeStem)).toEqual([
    'con_',
    'NUL_',
    'photo',
    'nul.tar_',
    'con _',
    'Lpt3_',
    'lpt10',
    'null',
    'a?',
    '',
  ]);
});

test('a path segment becomes one that Windows writes as it stands', () => {
  const segments = {
    'photo. ': 'photo',
    'photo .\u3000. ': 'photo',
    'a<b>c?.jpg': 'a-b-c-.jpg',
    'tab\tand\u007fdelete': 'tab-and-delete',
    '...': '_',
    '   ': '_',
    '': '_',
    '..': '_',
    'CON.jpg': 'CON_.jpg',
    'lpt1.tar.gz': 'lpt1_.tar.gz',
    'con. ': 'con_',
    'Com¹.png': 'Com¹_.png',
    'CON .txt': 'CON .txt',
    'folder/name\\x': 'folder-name-x',
    '.hidden': '.hidden',
    ' led by a blank': ' led by a blank',
  };
  expect(Object.keys(segments).map(safeSegment)).toEqual(Object.values(segments));
});
