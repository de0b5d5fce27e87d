// What shows that the mailbox is being checked: the button at the head of the inbox, and a line above its mail.

import { $ } from '../core/basics';
import { html, render } from '../core/markup';
import './check-view.css';

let isChecking = false;

export function showMailCheck(checking: boolean): void {
  isChecking = checking;
  drawMailCheck();
}

/** The inbox calls it at the end of each drawing, which may fall into a check. */
export function drawMailCheck(): void {
  const button = $<HTMLButtonElement>('checkMailBtn');
  if (button) {
    button.disabled = isChecking;
    render(button, isChecking ? html`<span class="spinner"></span> Checking…` : html`Check mail`);
  }
  const line = $('inboxChecking');
  if (!isChecking) return line?.remove();
  if (line) return;
  const { markup } = html`<p id="inboxChecking" class="row quiet" role="status">
    <span class="spinner"></span> Checking your mailbox…
  </p>`;
  $('inboxFeed')?.insertAdjacentHTML('afterbegin', markup);
}
