// A contact as a card of the family screen.

import { birthdayLabel } from '../../shared/days';
import type { Person } from '../../shared/document';
import { writeDate } from '../core/dates';
import { html, type Html } from '../core/markup';
import { initialOf } from './avatar';
import { nextBirthday, personDob } from './birthdays';
import { eventsWithPerson, numberOf } from './contacts';
import { phoneNumber } from './messages';
import { relationLabel } from './relations';

/** A birthday that is further away doesn't show on the card. */
const SOON = 30;

export function contactCard(person: Person, moments = eventsWithPerson(person.id).length): Html {
  const { id, name, email, canReceive, relationship } = person;
  return html`<article class="card fam-card" data-key="${id}">
    <button class="open" data-do="openPerson" data-id="${id}">
      <span class="avatar fam-initial" aria-hidden="true">${initialOf(name)}</span>
      <span
        ><b>${name || email || 'Contact'}</b
        ><small>${relationLabel(relationship)}${birthdayOf(person)}</small></span
      >
    </button>
    ${
      moments > 0 &&
      html`<button class="moments" data-do="openPerson" data-id="${id}">
        🖼 in ${moments} moment${moments > 1 && 's'}
      </button>`
    }
    <div class="acts">
      ${email && html`<button data-do="messagePerson" data-id="${id}" data-by="email">✉ Email</button>`}
      ${
        phoneNumber(numberOf(person)) &&
        html`<button data-do="messagePerson" data-id="${id}" data-by="sms">💬 Text</button>`
      }
      ${
        email &&
        html`<button
          data-do="toggleContactNewsletter"
          data-id="${id}"
          aria-pressed="${String(!!canReceive)}"
          title="${canReceive ? 'On the newsletter — tap to take off' : 'Add to the family newsletter'}"
        >
          📰 ${canReceive ? 'On' : 'Add'}
        </button>`
      }
      <button data-do="openPerson" data-id="${id}">View</button>
    </div>
  </article>`;
}

function birthdayOf(person: Person): string {
  const next = nextBirthday(personDob(person));
  if (!next || next.days > SOON) return '';
  return ` · 🎂 ${birthdayLabel(next.days) ?? writeDate(next.date, { day: 'numeric', month: 'short' })}`;
}
