// "Bring your photos home": a door for each place where a family's photos may be.

import { call } from '../core/hooks';
import { html, type Html } from '../core/markup';
import { hubCard } from './hub-card';
import { drawImportBox, importBox } from './import-box';
import { _icImportLine } from './send-sheet';
import { IMPORT_SOURCES, type SourceGuide } from './sources';

export function importCard(isArchive: boolean): Html {
  const ready = IMPORT_SOURCES.filter((source) => source.ready);
  const coming = IMPORT_SOURCES.filter(({ ready }) => !ready);
  return hubCard(
    '📥',
    'Bring your photos home',
    html`<p>
      Pull the photos & videos you’ve scattered across other apps into one private family archive. Pick where
      they live now — Kinhaven shows you exactly how to get a copy, then files them by their original date.
      <span id="icImportLine">${isArchive ? _icImportLine() : STAYS_HERE}</span>
    </p>`,
    html`<div class="choices">
        ${underWay()} ${isArchive && html`<div id="snapEntry" data-live></div>`}
        ${ready.map((source) => (isArchive && source.id === 'snapchat' ? oldTile(source) : tile(source)))}
      </div>
      ${isArchive && html`<div id="icRuns" class="whole" data-live></div>`}
      ${
        coming.length > 0 &&
        html`<div class="whole chips">
          <span class="label">More coming soon</span>
          ${coming.map(({ icon, name }) => html`<span class="tag">${icon} ${name}</span>`)}
        </div>`
      }`,
  );
}

const STAYS_HERE = html`<b>Nothing is uploaded — imports land in a folder that stays on this computer</b>,
  until you choose to share that folder to phones.`;

function tile({ id, icon, name, blurb }: SourceGuide): Html {
  return html`<button class="way" data-do="openImportSource" data-id="${id}">
    <span aria-hidden="true">${icon}</span>
    <span><b>${name}</b><small>${blurb}</small></span>
    <i aria-hidden="true">›</i>
  </button>`;
}

/** It makes way for the memories' own door. */
function oldTile(source: SourceGuide): Html {
  return html`<div id="snapOldTile" ${call('_snapOffered') && 'hidden'}>${tile(source)}</div>`;
}

/** The import that runs, or how it went. */
function underWay(): Html | false {
  const box = importBox();
  if (!box || box.stage === 'choosing') return false;
  const { stage, guide, said } = box;
  const { icon, name } = guide;
  return html`<section class="under-way" data-key="under-way" aria-label="Import from ${name}">
    <h3>
      ${icon} ${name}
      ${
        stage === 'ended' &&
        html`<button class="sign" data-do="putImportAway" aria-label="Put this away">×</button>`
      }
    </h3>
    <div id="importPickResult">${drawImportBox(stage === 'running' ? { stage, guide, said } : box)}</div>
  </section>`;
}
