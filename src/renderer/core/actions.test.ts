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
  document.body.innerHTML = `<div class="modal-veil show" id="veil" data-do="note"><div id="inside"></div></div>
    <article id="card" role="button" tabindex="0" data-do="note"><button id="edit" data-do="note"><b id="word"></b></button>
      <button id="off" data-do="note" disabled></button></article>
    <form id="form" data-on-submit="note"><input id="field" data-on-input="note" data-on-enter="note"></form>
    <img id="picture" data-on-error="note">`;
});

const at = (id: string): HTMLElement => document.getElementById(id) as HTMLElement;
const key = (id: string, name: string): boolean =>
  at(id).dispatchEvent(new KeyboardEvent('keydown', { key: name, bubbles: true, cancelable: true }));

test('the innermost control acts, a backdrop only for itself', () => {
  for (const id of ['word', 'card', 'off', 'inside', 'veil']) at(id).click();
  expect(done).toEqual(['edit click', 'card click', 'veil click']);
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
