// "Help, FAQ & privacy": how the family's privacy is kept, the questions that families ask, and the way to the developers.

import { $ } from '../core/basics';
import { html, render, type Html } from '../core/markup';
import './help.css';
import { _faqA, _faqFor } from './questions';
import type { FaqRow } from './texts/faq';
import { PRIVACY_PROSE } from './texts/privacy';

/** Drawn afresh each time it opens: every question is folded then. */
export function renderFaq(): void {
  if (!$('faqInner')) render($('view-faq'), frame());
  const rows = _faqFor();
  const categories = [...new Set(rows.map(({ cat }) => cat))];
  render(
    $('faqInner'),
    html`<p>
        Answers to the questions families ask most — plus how your privacy is protected. You can also type any
        of these questions straight into 🔍 <b>Search</b>.
      </p>
      <section class="card panel">
        <h2>🔒 Your privacy, in plain words</h2>
        <div class="vows">${PRIVACY_PROSE.map((vow) => html`<p>${vow}</p>`)}</div>
      </section>
      <div class="asked-about">
        ${categories.map((cat) =>
          category(
            cat,
            rows.filter((row) => row.cat === cat),
          ),
        )}
      </div>
      <section class="card panel support">
        <h2>✉️ Still stuck? Email the developers</h2>
        <p>
          We read every message. Your email opens pre-filled with your app version so we can help faster —
          nothing about your family is ever attached.
        </p>
        <div>
          <button class="button gold" data-do="emailSupport">✉️ Email the developers</button>
          <small class="faint">${kinhavenSettings.supportAddress}</small>
        </div>
      </section>`,
  );
}

function category(name: string, rows: readonly FaqRow[]): Html {
  return html`<section class="card entry" aria-label="${name}">
    <h2 class="label">${name}</h2>
    <div class="faq-rows">
      ${rows.map(
        (row) =>
          html`<details class="asked">
            <summary>${row.q}</summary>
            <p>${_faqA(row)}</p>
          </details>`,
      )}
    </div>
  </section>`;
}

function frame(): Html {
  return html`<header class="head">
      <div>
        <h1>Help, FAQ &amp; privacy</h1>
        <p>how Kinhaven works · your privacy · getting in touch</p>
      </div>
      <div class="go">
        <button class="button" data-do="openFeatureDeckDesktop" title="A card per feature, with the steps">
          🃏 What Kinhaven can do
        </button>
      </div>
    </header>
    <div id="faqInner"></div>`;
}
