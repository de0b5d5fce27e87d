import { expect, test } from 'vitest';
import { state } from '../core/state';
import { whoseDate } from './children';

const family = ['Ava', 'theo Marlow', 'May', 'Will'].map((name) => ({ id: name, name }));

test.each([
  ['Theo’s check-up', {}, 'theo Marlow'],
  ['Dear Ava, please come!', {}, 'Ava'],
  ['The fair is on 5 May. Will you come? We will be there.', {}, null],
  ['Ava and Theo swim.', {}, null],
  ['May and Theo swim.', {}, null],
  ['Theo swims on 5 May and in June.', {}, 'theo Marlow'],
  ['Ava and Theo swim.', { title: 'Swimming', ctx: 'Theo: 4 pm' }, 'theo Marlow'],
  ['The theology class', {}, null],
])('whose a date of "%s" is: %o', (text, date, child) => {
  state.family = family;
  expect(whoseDate({ id: 'm', subject: 'Hello', text }, { title: '', ...date })).toBe(child);
});

test('whoever was chosen comes first, then what the e-mail says, and its sender’s mail last; an only child has all', () => {
  state.family = family;
  const mail = { id: 'm', text: 'Swimming', suggestion: { relatedTo: 'Ava' } };
  const date = { title: 'Swimming' };
  expect([whoseDate(mail, date), whoseDate(mail, date, 'Will')]).toEqual(['Ava', 'Will']);
  expect(whoseDate({ ...mail, text: 'For Theo' }, date)).toBe('theo Marlow');
  state.family = family.slice(0, 1);
  expect(whoseDate({ id: 'm' }, date)).toBe('Ava');
  state.family = [];
  expect(whoseDate({ id: 'm' }, date)).toBe(null);
});
