import { expect, test } from 'vitest';
import { readJson } from './json-file';

const members = Array.from({ length: 900 }, (_, id) => ({
  id,
  text: id % 7 ? 'plain\n  },\n  {' : '“so high” 😀',
  tags: id % 3 ? [] : [{ deep: [{ er: id }] }, { a: 1 }],
  last: 'x'.repeat(id % 200),
}));

test.each([
  ['a long list as it is saved', JSON.stringify(members, null, 2)],
  ['one without line breaks', JSON.stringify(members)],
  ['one that is indented otherwise', JSON.stringify(members, null, 1)],
  ['a list of other things', JSON.stringify([members, 1, null], null, 2)],
  ['one whose breaks mean nothing', `[\n  {"a":[{\n  },\n  ${JSON.stringify(members).slice(1, -1)}]}]`],
  ['a record', JSON.stringify({ members }, null, 2)],
  ['an empty list', '[]'],
])('%s is read whole', (_, text) => {
  expect(readJson(new TextEncoder().encode(text))).toEqual(JSON.parse(text));
});

test('a list that was cut short is refused', () => {
  const cut = JSON.stringify(members, null, 2).slice(0, -9);
  expect(() => readJson(new TextEncoder().encode(cut))).toThrow(SyntaxError);
});
