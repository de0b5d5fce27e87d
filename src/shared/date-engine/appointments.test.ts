import { expect, test } from 'vitest';
import { OFF, VAGUE } from './appointments';
import { extractDates } from './dates';

test.each([...OFF, ...VAGUE])('no appointment is $name: $example', ({ example }) => {
  const text = example.replace(/[[\]]/g, '');
  const words = /\[(.+)\]/.exec(example)![1]!;
  const daysAt = (at: number, of: string) =>
    extractDates(of, '2027-01-01').filter(({ index }) => index === at);
  expect([daysAt(0, words).length, daysAt(text.indexOf(words), text)]).toEqual([1, []]);
});
