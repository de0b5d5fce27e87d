// One answer of the app's help, over whatever shows. It stays until it is closed: Escape belongs to what lies below.

import { keepDialog, hideDialog, showDialog, type Dialog } from '../core/forms/dialogs';
import { html, render, type Html } from '../core/markup';
import { _SEARCH_KINDS } from '../search/records';
import { _faqA, APP_FAQ } from './questions';
import { _helpCards, _helpTitle, linesOf } from './topics';

const VEIL = 'helpVeil';

export function openHelpCard(at: number): void {
  const card = _helpCards()[at];
  if (!card) return;
  show({
    title: _helpTitle(card.topic),
    label: 'App help',
    content: html`<ul>
      ${linesOf(card).map((line) => html`<li>${labelled(line)}</li>`)}
    </ul>`,
    ...(card.view && { leads: { view: card.view, to: labelOf(card.view) } }),
  });
}

export function openFaqCard(at: number): void {
  const row = APP_FAQ[at];
  if (!row) return;
  show({
    title: row.q,
    label: `${row.cat} · FAQ`,
    content: html`<p>${_faqA(row)}</p>`,
    leads: { view: 'faq', to: 'Help & FAQ' },
  });
}

export function closeHelpCard(): void {
  hideDialog(VEIL);
}

interface Answer {
  title: string;
  label: string;
  content: Html;
  leads?: { view: string; to: string };
}

let made: Dialog | undefined;

function show({ title, label, content, leads }: Answer): void {
  made ??= keepDialog(VEIL, html``, { width: 560, level: 900, ignoresEscape: true, className: 'help' });
  const { card } = made;
  card.setAttribute('aria-label', title);
  render(
    card,
    html`<header>
        <span aria-hidden="true">❓</span>
        <h2>${title}</h2>
        <button class="sign" data-do="closeHelpCard" aria-label="Close">✕</button>
      </header>
      <p class="label">${label}</p>
      ${content}
      <div class="end">
        ${
          leads &&
          html`<button class="button gold" data-do="openFromHelp" data-view="${leads.view}">
            Open ${leads.to} →
          </button>`
        }
        <button class="button" data-do="closeHelpCard">Close</button>
      </div>`,
  );
  card.scrollTo(0, 0);
  showDialog(VEIL);
}

/** The words before the first colon say what the line is about. */
function labelled(line: string): Html {
  const [, about, rest] = /^([^:."]{1,60}:)(.*)$/s.exec(line) ?? [];
  return about ? html`<b>${about}</b>${rest}` : html`${line}`;
}

function labelOf(view: string): string {
  const kinds: Partial<Record<string, { label: string }>> = _SEARCH_KINDS;
  return kinds[view]?.label ?? view.slice(0, 1).toUpperCase() + view.slice(1);
}
