// @vitest-environment happy-dom
import { expect, test } from 'vitest';
import { completed, datesAreWhole, dateField, dayIn, listenForDates } from './date-field';
import { render } from '../markup';

test.each([
  // Written, what it means, and what a birthday means by it.
  ['0027-01-05', '2027-01-05', '1927-01-05'],
  ['0026-12-31', '2026-12-31', '2026-12-31'],
  ['0085-03-02', '1985-03-02', '1985-03-02'],
  ['0007-03-02', '2007-03-02', '2007-03-02'],
  ['0076-03-02', '2076-03-02', '1976-03-02'],
  ['0027-01-05T08:30', '2027-01-05T08:30', '1927-01-05T08:30'],
  ['2027-01-05', '2027-01-05', '2027-01-05'],
  ['0202-01-05', '', ''],
  ['20270-01-05', '', ''],
  ['', '', ''],
])('the day "%s" is %s, and a birthday %s', (written, day, birthday) => {
  const today = '2026-12-31';
  expect([completed(written, false, today), completed(written, true, today)]).toEqual([day, birthday]);
});

test('a short year stays while it is being typed, and no form takes half a date', () => {
  listenForDates();
  render(document.body, dateField({ id: 'day' }));
  const field = document.querySelector('input')!;
  const heard: string[] = [];
  for (const kind of ['input', 'change']) field.addEventListener(kind, () => heard.push(kind));
  const write = (value: string, then: Event): void => {
    field.value = value;
    field.dispatchEvent(then);
  };
  const key = (name: string) => new KeyboardEvent('keydown', { key: name, bubbles: true });
  write('0020-01-05', key('2'));
  expect([field.value, dayIn('day')]).toEqual(['0020-01-05', '2020-01-05']);
  write('0020-01-05', key('Enter'));
  expect([field.value, heard]).toEqual(['2020-01-05', ['input', 'change']]);
  write('0021-01-05', new FocusEvent('focusout', { bubbles: true }));
  expect([field.value, datesAreWhole(document.body)]).toEqual(['2021-01-05', true]);
  write('0202-01-05', new FocusEvent('focusout', { bubbles: true }));
  expect([field.value, dayIn('day'), datesAreWhole(document.body)]).toEqual(['0202-01-05', '', false]);
  expect(document.activeElement).toBe(field);
});

test('no form takes a time without its "pm"', () => {
  document.body.innerHTML = '<input type="time" value="16:30" /><i id="toast"></i>';
  const field = document.querySelector('input')!;
  expect(datesAreWhole(document.body)).toBe(true);
  Object.defineProperty(field, 'validity', { value: { badInput: true } });
  expect([datesAreWhole(document.body), document.activeElement]).toEqual([false, field]);
});
