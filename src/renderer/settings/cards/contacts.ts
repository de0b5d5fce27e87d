import type { Person } from '../../../shared/document';
import { html, type Html } from '../../core/markup';
import { state } from '../../core/state';
import { relationLabel } from '../../people/relations';
import { entry, type Card, twoLines } from '../card';

export const contacts: Card = {
  draw() {
    // The second parent has a card of their own.
    const people = state.people.filter(({ relationship }) => relationship !== 'partner');
    return entry(
      '🧑🤝🧑',
      'Contacts & people',
      html`<div class="top">
          <button class="button small" data-do="openPeople">+ Add / manage</button>
        </div>
        ${
          people.length
            ? html`<div class="roster">${people.map(rowOf)}</div>`
            : html`<p class="quiet small">No contacts yet — grandparents, teachers, friends…</p>`
        }`,
    );
  },
};

function rowOf({ id, name, relationship, email }: Person): Html {
  return html`<div class="line" data-key="${id}">
    <div>${twoLines(name, `${relationLabel(relationship)}${email ? ` · ${email}` : ''}`)}</div>
    <button class="button small bare" data-do="openPerson" data-id="${id}" aria-label="Edit ${name}">
      Edit
    </button>
  </div>`;
}
