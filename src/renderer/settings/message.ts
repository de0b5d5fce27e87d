// The line under a card's button that says how it went.

import { $ } from '../core/basics';

export function say(id: string, words: string, tone: '' | 'bad' | 'warn' | 'accent' = ''): void {
  const line = $(id);
  if (!line) return;
  line.textContent = words;
  line.className = `message ${tone}`;
}

/** Says on a button that its deed is done, and after a while what it does again. */
export function sayDone(button: HTMLButtonElement, words: string, usual: string, ms: number): void {
  button.disabled = true;
  button.textContent = words;
  button.classList.add('done');
  setTimeout(() => {
    button.disabled = false;
    button.textContent = usual;
    button.classList.remove('done');
  }, ms);
}

/** The reason of a refusal as a part of a longer sentence. */
export function reason(error: string | undefined, unknown: string): string {
  return error?.replace(/\.$/, '') || unknown;
}
