// "Family & contacts": the children, whose birthday is near, who gets the newsletter, and everybody else by how they belong
// to the family.

import { birthdayLabel } from '../../shared/days';
import type { Child, Person } from '../../shared/document';
import { $ } from '../core/basics';
import { ageOf, writeDate } from '../core/dates';
import { html, render, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { faceOf } from './avatar';
import { upcomingBirthdays, type UpcomingBirthday } from './birthdays';
import { contactCard } from './card';
import './people.css';
import { newsletterRecipientContacts } from './recipients';
import { TIER_ORDER, tierOf } from './relations';

const AHEAD = 45;
const SOON = 7;

export function renderFamily(): void {
  if (!$('famWrap')) render($('view-family'), frame());
  update(
    $('famWrap'),
    html`${children()} ${birthdays(upcomingBirthdays(AHEAD))} ${subscribers()}
      <div class="fam-people">${state.people.length ? tiers() : nobodyYet()}</div>`,
  );
}

function frame(): Html {
  return html`<header class="head">
      <div>
        <h1>Family</h1>
        <p>everyone who shares in the story — on your allow-list, spam-free</p>
      </div>
      <div class="go">
        <button class="button gold" data-do="openPeople">+ Add / edit people</button>
      </div>
    </header>
    <div id="famWrap"></div>`;
}

function children(): Html {
  const { family } = state;
  return html`<ul class="fam-kids" aria-label="Children">
    ${family.map(childTile)} ${!family.length && html`<li class="quiet">No children added yet</li>`}
    <li data-key="new"><button class="button" data-do="openChildEditor">＋ Add a child</button></li>
  </ul>`;
}

function childTile(child: Child): Html {
  const { id, dob } = child;
  const name = child.name || 'Child';
  const age = ageOf(dob);
  return html`<li data-key="${id}">
    <button class="open" data-do="openChildEditor" data-id="${id}" title="Edit ${name} — photo & details">
      ${faceOf(child)}<b>${name}</b>${age && html`<small>${age}</small>`}
    </button>
  </li>`;
}

function birthdays(near: readonly UpcomingBirthday[]): Html | null {
  if (!near.length) return null;
  return html`<section class="fam-birthdays" id="famBirthdays">
    <h2>🎂 Upcoming birthdays</h2>
    <ul class="card">
      ${near.map(birthdayRow)}
    </ul>
  </section>`;
}

function birthdayRow({ kind, id, name, turning, date, days }: UpcomingBirthday): Html {
  const words = birthdayLabel(days);
  const what = html`<span>
    <b dir="auto">${name}</b>${turning > 0 && ` turns ${turning}`} ·
    ${writeDate(date, { day: 'numeric', month: 'short' })} ${words && html`· <em>${words}</em>`}
  </span>`;
  const isContact = kind === 'person';
  return html`<li class="${days <= SOON && 'soon'}" data-key="${kind}-${id}">
    ${isContact ? html`<button class="open" data-do="openPerson" data-id="${id}">${what}</button>` : what}
    ${
      isContact &&
      html`<button class="button small" data-do="sendMemory" data-id="${id}">Send a memory</button>`
    }
  </li>`;
}

function subscribers(): Html {
  const on = newsletterRecipientContacts();
  const off = state.people.filter(({ email, canReceive }) => email && !canReceive);
  return html`<section class="card panel fam-news" id="famNews">
    <h2>📰 Newsletter Subscribers (${on.length})</h2>
    <button class="button small" data-do="addSubRow">+ add</button>
    <p class="quiet">Everyone here is one of your contacts — toggle who gets the family newsletter.</p>
    ${
      !!on.length &&
      html`<ul>
        ${on.map((person) => subscriber(person, false))}
      </ul>`
    }
    ${
      !!off.length &&
      html`<h3>Contacts with an email, not on the newsletter:</h3>
        <ul>
          ${off.map((person) => subscriber(person, true))}
        </ul>`
    }
  </section>`;
}

/** `subscribe`: what its button does. */
function subscriber({ id, name, email }: Person, subscribe: boolean): Html {
  return html`<li data-key="${id}">
    <button class="open" data-do="openPerson" data-id="${id}" title="Edit this contact">
      <b>${name || email}</b><small>${subscribe ? `(${email})` : email}</small>
    </button>
    <button class="link" data-do="toggleSub" data-email="${email}" data-subscribe="${String(subscribe)}">
      ${subscribe ? 'add to newsletter' : 'Take off newsletter'}
    </button>
  </li>`;
}

function tiers(): Html {
  const tagged = new Map<string, number>();
  for (const { tags } of state.events) for (const id of tags ?? []) tagged.set(id, (tagged.get(id) ?? 0) + 1);
  return html`${TIER_ORDER.map((tier) => {
    const people = state.people.filter(({ relationship }) => tierOf(relationship) === tier);
    return (
      !!people.length &&
      html`<section class="fam-tier" data-key="${tier}">
        <h2>${tier}</h2>
        <div>${people.map((person) => contactCard(person, tagged.get(person.id) ?? 0))}</div>
      </section>`
    );
  })}`;
}

function nobodyYet(): Html {
  return html`<div class="card empty">
    <h2>The child's important people</h2>
    <p>
      Add grandparents, friends, teachers and coaches. Tag them in moments, remember their birthdays, and keep
      their details over the years.
    </p>
    <button class="button" data-do="openPeople">+ Add people</button>
  </div>`;
}
