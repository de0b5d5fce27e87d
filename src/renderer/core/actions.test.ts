// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test } from 'vitest';
import { actions, listenForActions } from './actions';

const done: string[] = [];

beforeAll(() => {
  listenForActions();
  const note = (element: HTMLElement, event: Event): void => void done.push(`${element.id} ${event.type}`);
  document.body.innerHTML = '<button id="later" data-awaits="note" hidden></button>';
  actions({ note });
  expect(document.getElementById('later')?.hidden).toBe(false);
});
beforeEach(() => {
  done.length = 0;
  document.body.innerHTML = `<article id="card" role="button" tabindex="0" data-do="note"><button id="edit" data-do="note"><b id="word"></b></button>
      <button id="off" data-do="note" disabled></button></article>
    <form id="form" data-on-submit="note"><input id="field" data-on-input="note" data-on-enter="note"></form>
    <img id="picture" data-on-error="note">`;
});

const at = (id: string): HTMLElement => document.getElementById(id) as HTMLElement;
const key = (id: string, name: string): boolean =>
  at(id).dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true, cancelable: true }));

test('the innermost control acts', () => {
  for (const id of ['word', 'card', 'off']) at(id).click();
  expect(done).toEqual(['edit click', 'card click']);
});

test('the second click of a double click never does what has come under the pointer since the first', () => {
  const click = (id: string, detail: number) => {
    for (const type of ['mousedown', 'click'])
      document
        .getElementById(id)!
        .dispatchEvent(new MouseEvent(type, { detail, bubbles: true, cancelable: true }));
  };
  const doubleClick = (id: string, then = id) => [click(id, 1), click(then, 2)];
  document.body.innerHTML = `<button id="one" data-do="note" data-id="1"></button>
    <button id="two" data-do="note" data-id="2"></button>
    <div class="veil show"><button id="sure"></button></div>`;
  at('sure').addEventListener('click', () => done.push('sure'));
  doubleClick('one', 'two');
  doubleClick('one', 'sure');
  doubleClick('sure', 'one');
  expect(done).toEqual(['one click', 'one click', 'sure']);
  doubleClick('two');
  expect(done.splice(0).slice(3)).toEqual(['two click', 'two click']);

  document.body.innerHTML = `<input type="checkbox" id="milk" data-on-change="note" data-id="1">
    <input type="checkbox" id="bread" data-on-change="note" data-id="2"><label id="words" for="bread"></label>`;
  doubleClick('milk', 'bread');
  doubleClick('milk', 'words');
  expect(done).toEqual(['milk change', 'milk change']);
});

test('keys press a card as they press a button, and Enter in a field is its own action', () => {
  for (const name of [' ', 'Enter', 'a']) key('card', name);
  for (const name of ['a', 'Enter']) key('field', name);
  expect(done).toEqual(['card click', 'card click', 'field keydown']);
});

test('other events run what names them, and a form never leaves the page', () => {
  at('field').dispatchEvent(new Event('input', { bubbles: true }));
  const submit = new Event('submit', { bubbles: true, cancelable: true });
  at('form').dispatchEvent(submit);
  at('picture').dispatchEvent(new Event('error'));
  expect([done, submit.defaultPrevented]).toEqual([['field input', 'form submit', 'picture error'], true]);
});

test('two features can’t claim one name', () => {
  expect(() => actions({ note: () => undefined })).toThrow('Two features register the action "note"');
});
