import type { Child } from '../../../shared/document';
import { ageOf } from '../../core/dates';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { faceOf } from '../../people/avatar';
import { entry, type Card, twoLines } from '../card';

export const children: Card = {
  draw: () =>
    entry(
      '👶',
      'Children',
      html`<div class="top">
          <button class="button small" data-do="openChildEditor">+ Add child</button>
        </div>
        ${
          state.family.length
            ? html`<div class="roster">${state.family.map(rowOf)}</div>`
            : html`<p class="quiet small">No children added yet.</p>`
        }`,
    ),
};

function rowOf(child: Child): Html {
  const { id, name, dob } = child;
  return html`<div class="line" data-key="${id}">
    ${faceOf(child)}
    <div>${twoLines(name, dob ? ageOf(dob) : 'no birthday set')}</div>
    <button class="button small bare" data-do="openChildEditor" data-id="${id}" aria-label="Edit ${name}">
      Edit
    </button>
  </div>`;
}
