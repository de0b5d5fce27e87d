// The one bar above the views for short messages: the morning briefing, a suggestion, a view's own word. The latest
// message is the one that shows; one that was replaced can change and hide nothing any more.

import { $ } from '../core/basics';
import { html, render, type Html } from '../core/markup';
import { state } from '../core/state';
import { giveRoomBack, keepRoom } from './room';

export interface Message {
  text: Html;
  /** The bar hides before the button does what it says. */
  button?: { label: string; run(): unknown };
}

/** A message on the bar, for as long as no other took its place. */
export interface Shown {
  /** `more` follows shortly: a screen reader waits for the end. */
  write(text: Html, more?: boolean): void;
  /** Whether it was still there. */
  hide(): boolean;
}

/** The views whose message a parent closed since the page started. */
export const _dismissedNudges = new Set<string>();

let showing: Message | null = null;

export function showMessage(message: Message): Shown {
  const bar = $('nudge');
  keepRoom();
  showing = message;
  const { text, button } = message;
  render(
    bar,
    html`<p>${text}</p>
      <div class="row">
        ${button && html`<button class="button" data-do="followNudge">${button.label}</button>`}
        <button class="sign" data-do="dismissNudge" aria-label="Close">×</button>
      </div>`,
  );
  if (bar) bar.hidden = false;
  return {
    write(written, more = false) {
      if (showing !== message) return;
      bar?.setAttribute('aria-busy', String(more));
      render(bar?.querySelector('p') ?? null, written);
    },
    hide() {
      const isThere = showing === message;
      if (isThere) hideBar();
      return isThere;
    },
  };
}

export function hideBar(): void {
  showing = null;
  const bar = $('nudge');
  if (!bar) return;
  keepRoom();
  bar.hidden = true;
  bar.removeAttribute('aria-busy');
}

export function followNudge(): void {
  const button = showing?.button;
  hideBar();
  giveRoomBack();
  void button?.run();
}

export function dismissNudge(): void {
  _dismissedNudges.add(state.view);
  hideBar();
  giveRoomBack();
}
