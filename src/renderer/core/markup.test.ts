// @vitest-environment happy-dom
import { describe, expect, test } from 'vitest';
import { esc } from '../../shared/escape';
import { html, lines, render, update } from './markup';

test('html escapes what it is given, nests its own output and leaves absent values out', () => {
  const name = `<img src=x onerror="alert('1')"> & co`;
  const rows = [1, 2].map((n) => html`<i>${n}</i>`);
  expect(html`<b title="${name}">${name}</b>`.markup).not.toContain('<img');
  expect(html`<b>${rows}${null}${undefined}${false}${0}${'&amp;'}</b>`.markup).toBe(
    '<b><i>1</i><i>2</i>0&amp;amp;</b>',
  );
  expect([esc(null), esc(undefined), esc(0), esc(`&<>"'`)]).toEqual([
    '',
    '',
    '0',
    '&amp;&lt;&gt;&quot;&#39;',
  ]);
  expect(lines('<a>\r\nb\n').markup).toBe('&lt;a&gt;<br>b<br>');
});

function box(): HTMLElement {
  document.body.innerHTML = '<div id="box"></div>';
  return document.getElementById('box') as HTMLElement;
}

describe('update', () => {
  test('keeps the nodes of rows that stay, in the order asked', () => {
    const element = box();
    const rows = (keys: string): void =>
      update(
        element,
        html`<b>${keys}</b>${Array.from(keys, (key) => html`<i data-key="${key}">${key}${keys}</i>`)}`,
      );
    rows('abcd');
    const held = new Map([...element.querySelectorAll('i')].map((row) => [row.dataset['key'], row]));
    rows('xdbe');
    const now = [...element.querySelectorAll('i')];
    expect(element.innerHTML).toBe(
      '<b>xdbe</b><i data-key="x">xxdbe</i><i data-key="d">dxdbe</i><i data-key="b">bxdbe</i><i data-key="e">exdbe</i>',
    );
    expect([now[1] === held.get('d'), now[2] === held.get('b')]).toEqual([true, true]);
  });

  test('leaves alone what a person is typing, and takes over what the records say', () => {
    const element = box();
    const form = (value: string): void =>
      update(
        element,
        html`<p>${value}</p>
          <input id="name" value="${value}" /><textarea>${value}</textarea>`,
      );
    form('Ava');
    const name = element.querySelector('input')!;
    const text = element.querySelector('textarea')!;
    name.focus();
    name.value = text.value = 'half a sent';
    form('Ava');
    expect([name.value, text.value, document.activeElement]).toEqual(['half a sent', 'half a sent', name]);
    form('Theo');
    expect([name.value, text.value]).toEqual(['Theo', 'Theo']);
  });

  test('a tick and a choice stay until the records say otherwise; one that is a deed shows what came of it', () => {
    const element = box();
    const form = (done: boolean, chosen: string, all = 'abc'): void => {
      const list = Array.from(all, (each) => html`<option ${each === chosen && 'selected'}>${each}</option>`);
      const tick = done && 'checked';
      update(
        element,
        html`<p data-key="row">
            <input type="checkbox" ${tick} /><select>
              ${list}
            </select>
          </p>
          <p data-key="deeds">
            <input type="checkbox" data-on-change="tick" ${tick} /><select data-on-change="move">
              ${list}
            </select>
          </p>`,
      );
    };
    const shown = () => [
      ...Array.from(element.querySelectorAll('input'), ({ checked }) => checked),
      ...Array.from(element.querySelectorAll('select'), ({ value }) => value),
    ];
    form(false, 'a');
    for (const box of element.querySelectorAll('input')) box.checked = true;
    for (const list of element.querySelectorAll('select')) list.value = 'b';
    form(false, 'a');
    expect(shown()).toEqual([true, false, 'b', 'a']);
    // Another family member came first.
    form(false, 'a', 'xabc');
    expect(shown()).toEqual([true, false, 'b', 'a']);
    form(true, 'c');
    expect(shown()).toEqual([true, true, 'c', 'c']);
    form(false, 'c', 'c');
    expect(shown()).toEqual([false, false, 'c', 'c']);
  });

  test('leaves alone what code keeps up to date by itself', () => {
    const element = box();
    const row = (name: string): void =>
      update(element, html`<b>${name}</b><button data-key="send" data-live>Send</button>`);
    row('Ava');
    const button = element.querySelector('button')!;
    button.textContent = 'Sending…';
    button.disabled = true;
    row('Theo');
    expect([element.firstChild?.textContent, button.outerHTML]).toEqual([
      'Theo',
      '<button data-key="send" data-live="" disabled="">Sending…</button>',
    ]);
    // Another one in its place is no longer the same.
    update(element, html`<b>Theo</b><button data-key="delete" data-live>Delete</button>`);
    expect([element.lastChild?.textContent, button.isConnected]).toEqual(['Delete', false]);
  });
});

test('render gives the focus back to the same control', () => {
  const element = box();
  const rows = html`<button data-do="tick" data-id="1">1</button
    ><button data-do="tick" data-id="2">2</button>`;
  render(element, rows);
  element.querySelectorAll('button')[1]?.focus();
  render(element, rows);
  expect(document.activeElement?.textContent).toBe('2');
});
