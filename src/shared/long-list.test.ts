import { expect, test } from 'vitest';
import { membersIn } from './long-list';

const members = Array.from({ length: 900 }, (_, id) => ({
  id,
  text: id % 7 ? 'plain\n  },\n  {' : '“so high” 😀',
  tags: id % 3 ? [] : [{ deep: [{ er: id }] }, { a: 1 }],
  last: 'x'.repeat(id % 200),
}));
const saved = JSON.stringify(members, null, 2);
const read = (text: string) => [...membersIn(new TextEncoder().encode(text), new TextDecoder())].flat();

test.each([
  ['a long list as it is saved', saved],
  ['one whose breaks mean nothing', `[\n  {"a":[{\n  },\n  ${JSON.stringify(members).slice(1, -1)}]}]`],
])('%s is read whole', (_, text) => {
  expect(read(text)).toEqual(JSON.parse(text));
});

test.each([
  ['one without line breaks', JSON.stringify(members)],
  ['one that is indented otherwise', JSON.stringify(members, null, 1)],
  ['a list of other things', JSON.stringify([members, 1, null], null, 2)],
  ['a record', JSON.stringify({ members }, null, 2)],
  ['an empty list', '[]'],
  ['one that was cut short', saved.slice(0, -9)],
])('%s is refused', (_, text) => {
  expect(() => read(text)).toThrow(SyntaxError);
});
