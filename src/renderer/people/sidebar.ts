// The children in the sidebar.

import { $ } from '../core/basics';
import { ageOf } from '../core/dates';
import { html, update } from '../core/markup';
import { state } from '../core/state';
import { faceOf } from './avatar';

export function renderSidebar(): void {
  update(
    $('sideKids'),
    html`<div class="label">Children</div>
      ${state.family.map((child) => {
        const age = ageOf(child.dob);
        const name = child.name || 'Child';
        return html`<button
          data-key="${child.id}"
          data-do="openChildEditor"
          data-id="${child.id}"
          title="Edit ${name} — photo & details"
        >
          ${faceOf(child)}<span class="name"><bdi>${name}</bdi>${age && ` · ${age}`}</span>
        </button>`;
      })}
      <button data-key="new" data-do="openChildEditor" title="Add a child">＋ Add a child</button>`,
  );
}
