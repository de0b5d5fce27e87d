// The line under a card's button that says how it went.

import { $ } from '../core/basics';

export function say(id: string, words: string, tone: '' | 'bad' | 'warn' | 'accent' = ''): void {
  const line = $(id);
  if (!line) return;
  line.textContent = words;
  line.className = `message ${tone}`;
}

/** The reason of a refusal as a part of a longer sentence. */
export function reason(error: string | undefined, unknown: string): string {
  return error?.replace(/\.$/, '') || unknown;
}
