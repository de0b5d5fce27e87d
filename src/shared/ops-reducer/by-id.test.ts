import { expect, test } from 'vitest';
import { append, find, remove, replace } from './by-id';

const family = (count: number) => Array.from({ length: count }, (_, at) => ({ id: `m${at}` }));

test('finds the same records as a plain search, whoever changes the list in between', () => {
  let random = 7;
  const upTo = (limit: number) => (random = (random * 48271) % 2147483647) % limit;
  const list: { id: string; text?: number }[] = family(300);
  list.push({ id: 'm5' }, { id: 'm7' });
  let made = 1000;
  for (let step = 0; step < 3000; step++) {
    const id = `m${upTo(1100)}`;
    const held = list.find((record) => record.id === id);
    expect(find(list, id)).toBe(held);
    const change = upTo(12);
    if (change < 3) append(list, { id: `m${made++ % 1100}` });
    else if (change < 6) {
      const without = list.filter((record) => record.id !== id);
      expect(remove(list, id)).toBe(Boolean(held));
      expect(list).toEqual(without);
    } else if (change < 8 && held) replace(list, id, { id, text: step });
    else if (change === 8) list.splice(upTo(list.length), 1);
    else if (change === 9) list.push({ id: `m${made++ % 1100}` });
    else if (change === 10) list.reverse();
  }
});

test('notices a record that the page exchanged for another', () => {
  const list = family(100);
  expect(find(list, 'm40')).toBe(list[40]);
  list.splice(40, 1);
  list.push({ id: 'new' });
  expect(find(list, 'new')).toBe(list[99]);
  expect(find(list, 'm40')).toBeUndefined();
});
