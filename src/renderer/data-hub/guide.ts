// The guide of one source: how to get a copy from there, and the hand-over of the file.

import { html, type Html } from '../core/markup';
import { HOST, KH_WIN } from '../core/state';
import { drawFound, hasFound } from './find';
import { drawImportBox, importBox, isImporting } from './import-box';
import { ANYWHERE, IMPORT_FAQ_COMMON, type Question, type SourceGuide } from './sources';

export function renderImportGuide(guide: SourceGuide): Html {
  const { id, name, icon, blurb, steps, faq = [] } = guide;
  return html`<div class="guide" data-key="${id}">
    <button class="button bare back" data-do="backToDataHub">‹ All sources</button>
    <section class="card" aria-label="Import from ${name}">
      <div class="guide-head wide">
        <span aria-hidden="true">${icon}</span>
        <div>
          <h2 tabindex="-1">Import from ${name}</h2>
          <p class="quiet">${blurb}</p>
        </div>
      </div>
      ${whereItLands(guide)} ${readFirst(guide)}
      <div>
        <h3>Step by step${id !== ANYWHERE && ` — getting a copy from ${name}`}</h3>
        <ol class="steps">
          ${steps.map((step) => html`<li>${step}</li>`)}
        </ol>
        ${links(id, name)}
      </div>
      <div class="find">${handOver(guide)}</div>
      ${hasFound(id) && html`<div id="importFound" class="wide">${drawFound(id)}</div>`} ${boxOf(guide)}
    </section>
    ${questions([...faq, ...IMPORT_FAQ_COMMON])}
    <p class="quiet small">
      🔒 Your export never touches the internet through Kinhaven — the files are read straight off this
      computer into your private archive.
    </p>
  </div>`;
}

function whereItLands({ id, name, icon, folderName }: SourceGuide): Html {
  return html`<p class="lands wide">
    ${icon} Everything ${id === ANYWHERE ? 'you choose' : `from ${name}`} will land in a folder called
    <b>📁 ${folderName}</b>, kept separate from your timeline. You can rename it or move any photo into other
    folders afterwards.
  </p>`;
}

function readFirst({ id, name, folderName }: SourceGuide): Html {
  const ownBackup = KH_WIN ? 'Windows File History' : HOST === 'Mac' && 'Apple Time Machine';
  return html`<div class="safety wide">
    <h3>🛟 Please read first — protect your memories</h3>
    <ol>
      <li>
        <b>1. Back up Kinhaven first.</b> Before a big import, copy your archive to an external hard
        drive${ownBackup && `, or turn on ${ownBackup}`}.
      </li>
      <li>
        <b>2. Don’t delete ${id === ANYWHERE ? 'the originals' : `anything from ${name}`} yet.</b> After
        importing, open 📁 ${folderName} and check that every photo and video is really there. Only then think
        about deleting them — and keeping a copy never hurts.
      </li>
    </ol>
  </div>`;
}

function links(id: string, name: string): Html | false {
  const { photos } = kinhavenSettings.guides;
  const { official, video } = (Object.hasOwn(photos, id) && photos[id]) || {};
  const link = (address: string, words: string): Html =>
    html`<a href="${address}" target="_blank" rel="noopener">${words}</a>`;
  return (
    !!(official || video) &&
    html`<p class="links">
      ${official && link(official, `📖 ${name}’s official guide ↗`)}
      ${video && link(video, '📺 Watch a short walkthrough')}
    </p>`
  );
}

function handOver({ id, name }: SourceGuide): Html {
  const other = isImporting() && importBox()?.guide.id !== id && importBox()?.guide;
  // Whatever comes next takes the gold: the file that was found, or the import.
  const isFirst = importBox()?.guide.id !== id;
  return html`<h3>✅ Already done these steps?</h3>
    <p>
      Once
      ${id === ANYWHERE ? 'they’re all in one place' : `${name} has given you your file and you’ve downloaded it`},
      you don’t need to open or unzip anything — leave it exactly as it is and Kinhaven will find it for you.
    </p>
    ${
      other &&
      html`<p class="hint">
        ${other.icon} Your photos from ${other.name} are still coming in. Once they’re here, this is next.
        <button class="link" data-do="openImportSource" data-id="${other.id}">See how far it is</button>
      </p>`
    }
    <button
      id="importScanBtn"
      class="button ${isFirst && 'gold'}"
      data-do="_scanImportsFor"
      data-id="${id}"
      ${isImporting() && 'disabled'}
    >
      🔎 Let Kinhaven find it for me
    </button>
    ${!hasFound(id) && html`<div id="importFound">${drawFound(id)}</div>`}
    <p class="quiet">Prefer to find it yourself?</p>
    <button class="button" data-do="pickImportSource" data-id="${id}" ${isImporting() && 'disabled'}>
      📁 Choose the file manually…
    </button>`;
}

function boxOf({ id }: SourceGuide): Html {
  const box = importBox();
  return html`<div id="importPickResult" class="wide">${box?.guide.id === id && drawImportBox(box)}</div>`;
}

function questions(all: readonly Question[]): Html {
  return html`<section class="card questions" aria-label="Questions">
    ${all.map(
      ({ q, a }) =>
        html`<details data-key="${q}">
          <summary>❓ ${q}</summary>
          <p>${a}</p>
        </details>`,
    )}
    <p class="quiet">
      Take your time — your download won’t expire, and you can leave this screen and come back whenever your
      file is ready.
    </p>
  </section>`;
}
