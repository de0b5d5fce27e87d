// @vitest-environment happy-dom
import { beforeAll, beforeEach, expect, test, vi } from 'vitest';
import { listenForActions } from '../actions';
import {
  keepDialog,
  listenForDialogs,
  openConfirm,
  openDialog,
  showDialog,
  type HostQuestion,
} from './dialogs';
import { html } from '../markup';
import { askText, openMiniForm } from './small-forms';
import { isWriting } from './writing';

beforeAll(() => {
  listenForActions();
  listenForDialogs();
});
beforeEach(() => {
  document.body.innerHTML = '';
});

const open = (): string[] =>
  [...document.querySelectorAll('.show')].map((veil) => veil.querySelector('h2, p')?.textContent ?? '');

/** Answers whether the browser may still act on the key. */
function press(key: string, on: Element | null = document.activeElement): boolean {
  return (on ?? document.body).dispatchEvent(
    new KeyboardEvent('keydown', { key, bubbles: true, cancelable: true }),
  );
}

function button(label: string): HTMLButtonElement {
  const all = [...document.querySelectorAll('button')].filter((each) => each.textContent?.trim() === label);
  return all.at(-1) as HTMLButtonElement;
}

test('Escape closes the top-most dialog only, by its own way of closing', async () => {
  const composerCloses = vi.fn();
  keepDialog('composer', html`<h2>Composer</h2>`, { onClose: composerCloses });
  showDialog('composer');
  const answer = askText('Name?', '', 'Ava');
  openDialog(html`<h2>Picker</h2>`);
  expect(open()).toEqual(['Composer', 'Name?', 'Picker']);
  press('Escape', document.querySelector('input'));
  expect([open(), await answer]).toEqual([['Composer', 'Picker'], null]);
  press('Escape');
  expect([open(), composerCloses.mock.calls.length]).toEqual([['Composer'], 0]);
  press('Escape');
  expect([open(), composerCloses.mock.calls.length]).toEqual([[], 1]);
  showDialog('composer');
  press('a');
  expect(open()).toEqual(['Composer']);
});

test('what the host asks comes at once after a press, and waits for an open dialog', async () => {
  const { askForHost } = globalThis as unknown as { askForHost: (asked: HostQuestion) => Promise<number> };
  const asked = { message: 'A file?', buttons: ['A file', 'Cancel'], default: 0, cancel: 1 };
  const first = askForHost(asked);
  const second = askForHost({ ...asked, message: 'Restart?' });
  expect(open()).toEqual(['A file?']);
  button('A file').click();
  expect([open(), await first]).toEqual([[], 0]);
  await vi.waitFor(() => expect(open()).toEqual(['Restart?']));
  press('Escape');
  expect(await second).toBe(1);
});

test('Escape never reaches past a question that only its buttons answer', () => {
  openDialog(html`<h2>People</h2>`);
  const yes = vi.fn();
  openConfirm('Delete Nana?', yes);
  press('Escape');
  press('Enter');
  expect([open(), yes.mock.calls.length]).toEqual([['People', 'Delete Nana?'], 0]);
  button('Delete').click();
  expect([open(), yes.mock.calls.length]).toEqual([['People'], 1]);
  openConfirm('Delete Nana?', yes);
  button('Cancel').click();
  expect([open(), yes.mock.calls.length]).toEqual([['People'], 1]);
});

test('a dialog that asks first stays until it closes itself', () => {
  let isWritten = true;
  const { close } = openDialog(html`<h2>People</h2>`, { mayClose: () => !isWritten });
  press('Escape');
  expect(open()).toEqual(['People']);
  close();
  openDialog(html`<h2>People</h2>`, { mayClose: () => !isWritten });
  isWritten = false;
  press('Escape');
  expect(open()).toEqual([]);
});

test('askText answers once, with the text as typed', async () => {
  const answers = ['  Ava ', ''].map((typed, i) => {
    const answer = askText('Name?');
    const field = document.querySelector('.show:last-child input') as HTMLInputElement;
    field.value = typed;
    if (i) button('OK').click();
    // Else the same key presses the button that opened the question, and it comes back.
    else expect(press('Enter', field)).toBe(false);
    return answer;
  });
  const cancelled = askText('Name?');
  document.querySelector<HTMLElement>('.show')?.click();
  expect([await Promise.all(answers), await cancelled, open()]).toEqual([['  Ava ', ''], null, []]);
});

test('half a confirmation is no writing that would be lost, and half a name is', async () => {
  for (const [word, isLost] of [
    ['SWITCH', false],
    ['e.g. Books', true],
  ] as const) {
    void askText('Which?', word);
    const field = document.querySelector<HTMLInputElement>('.dialog:last-child input')!;
    field.value = 'SWI';
    expect(isWriting()).toBe(isLost);
    field.value = '';
    field.closest<HTMLElement>('.modal-veil')!.click();
  }
});

test('a small form hands over trimmed values and insists on its first field', () => {
  const onSave = vi.fn();
  const form = (required: boolean): HTMLInputElement => {
    openMiniForm({
      title: 'Add to the calendar',
      rows: [
        { key: 'title', label: 'What <b>?', required },
        { key: 'notes', type: 'textarea', value: ' bring a hat\n' },
      ],
      onSave,
    });
    return document.querySelector('input') as HTMLInputElement;
  };
  const title = form(true);
  expect(document.activeElement).toBe(title);
  title.value = '  ';
  button('Save').click();
  expect([open(), onSave.mock.calls]).toEqual([['Add to the calendar'], []]);
  title.value = ' Swimming ';
  press('Enter', title);
  press('Enter', form(false));
  expect([open(), onSave.mock.calls]).toEqual([
    [],
    [[{ title: 'Swimming', notes: 'bring a hat' }], [{ title: '', notes: 'bring a hat' }]],
  ]);
});
