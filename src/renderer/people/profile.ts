// A contact's profile: what the family knows of a person, and the moments that they were part of.

import { birthdayLabel } from '../../shared/days';
import type { Moment, Person } from '../../shared/document';
import { $, toast, valueOf } from '../core/basics';
import { changedFields } from '../core/forms/changed-fields';
import { dateField, datesAreWhole, dayIn } from '../core/forms/date-field';
import { writeDate } from '../core/dates';
import { openConfirm, type Dialog } from '../core/forms/dialogs';
import { call } from '../core/hooks';
import { html, update, type Html } from '../core/markup';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { wordsOf } from '../moments/moment';
import { isPicture, pictureOf } from '../moments/picture';
import { keepChange } from '../sharing/change';
import { initialOf } from './avatar';
import { nextBirthday, personDob } from './birthdays';
import {
  drawPeople,
  emitPersonDelete,
  emitPersonUpsert,
  eventsWithPerson,
  numberOf,
  personById,
  tellAgain,
} from './contacts';
import { watchReceivers } from './left-newsletter';
import { relationLabel } from './relations';
import { addressesAreWhole, openForm, relationOptions, takeTyped, toggle, type Typed } from './typed';
import { watchWriters } from './writers';

const TILE_WORDS = 40;

let profile: { dialog: Dialog; shown: Typed & { dob: string } } | null = null;

/** Whose profile is open. */
let _personId: string | null = null;
/** Its two switches. */
let _ppRecv = false;
let _ppContr = false;

export function openPerson(id: string): void {
  const person = personById(id);
  if (!person) return;
  closePerson();
  _personId = id;
  _ppRecv = !!person.canReceive;
  _ppContr = !!person.canContribute;
  const dialog = openForm(profileOf(person), {
    width: 620,
    read,
    onClose: () => (profile = _personId = null),
  });
  dialog.veil.id = 'personVeil';
  profile = { dialog, shown: read() };
  ppRenderPerms();
}

export function closePerson(): void {
  profile?.dialog.close();
}

export function ppToggle(which: string): void {
  if (which === 'canReceive') _ppRecv = !_ppRecv;
  else _ppContr = !_ppContr;
  ppRenderPerms();
}

function ppRenderPerms(): void {
  update(
    $('ppPerms'),
    html`${toggle('ppToggle', 'canReceive', '📬 gets the newsletter', _ppRecv, 'ppRecv')}
    ${toggle('ppToggle', 'canContribute', '✉️ can reply by email', _ppContr, 'ppContr')}`,
  );
}

export async function savePerson(): Promise<void> {
  if (!profile || !datesAreWhole(profile.dialog.card) || !addressesAreWhole(profile.dialog.card)) return;
  const { shown } = profile;
  const { dob, ...typed } = read();
  const person = personById(_personId);
  // What was written stays in sight.
  if (!person) return toast('This contact was deleted on another device, so nothing was saved');
  closePerson();
  const tellWhoLeft = watchReceivers();
  const tellWhoWrites = watchWriters();
  const isNewBirthday = dob !== shown.dob;
  const isChanged =
    takeTyped(person, { ...typed, name: typed.name || person.name || '' }, shown) || isNewBirthday;
  const birthday = isNewBirthday ? dob : personDob(person);
  Object.assign(person, { dob: birthday || null, birthday });
  await keepChange('people', {
    tell: () => (isChanged ? emitPersonUpsert : tellAgain)(person),
    draw: drawPeople,
    say: 'Saved ✓',
    sync: true,
  });
  tellWhoWrites();
  await tellWhoLeft();
}

export function deletePerson(): void {
  const id = _personId;
  if (!id) return;
  const remove = async (): Promise<void> => {
    closePerson();
    const tellWhoLeft = watchReceivers();
    const tellWhoWrites = watchWriters();
    emitPersonDelete(id);
    state.people = state.people.filter((person) => person.id !== id);
    await keepChange(['people', 'config'], { draw: drawPeople, say: 'Removed', sync: true });
    tellWhoWrites();
    await tellWhoLeft();
  };
  openConfirm('Remove this person? Their tags stay on past moments.', remove, 'Remove');
}

function read(): Typed & { dob: string } {
  return {
    name: valueOf('ppNameInput'),
    relationship: valueOf('ppRel'),
    dob: dayIn('ppDob'),
    email: valueOf('ppEmail'),
    mobile: valueOf('ppMobile'),
    address: valueOf('ppAddress'),
    canReceive: _ppRecv,
    canContribute: _ppContr,
  };
}

function profileOf(person: Person): Html {
  const { name, relationship, email, address } = person;
  const moments = eventsWithPerson(person.id);
  return html`<div class="fam-head">
      <span class="avatar fam-initial" aria-hidden="true">${initialOf(name)}</span>
      <div>
        <h2>${name}</h2>
        <p class="quiet">${relationLabel(relationship)}${birthdayOf(person)}</p>
      </div>
      <button class="sign" data-do="closeDialog" aria-label="Close">×</button>
    </div>
    <div class="fam-fields">
      ${field('Name', html`<input id="ppNameInput" class="field" value="${name}" />`)}
      ${field(
        'Relationship',
        html`<select id="ppRel" class="field">
          ${relationOptions(relationship || 'other')}
        </select>`,
      )}
      ${field('Birthday', dateField({ id: 'ppDob', value: personDob(person), isBirthday: true }))}
      ${field('Email', html`<input id="ppEmail" class="field" inputmode="email" value="${email}" />`)}
      ${field('Mobile', html`<input id="ppMobile" class="field" value="${numberOf(person)}" />`)}
      ${field(
        'Address',
        html`<input
          id="ppAddress"
          class="field"
          placeholder="street address — to stay in touch over the years"
          value="${address}"
        />`,
      )}
    </div>
    <section>
      <h3>Sharing</h3>
      <div id="ppPerms" class="switches"></div>
    </section>
    ${
      !!moments.length &&
      html`<section>
        <h3>Moments they were part of <span class="quiet">(${moments.length})</span></h3>
        <div class="fam-moments" tabindex="0">${moments.map(tileOf)}</div>
      </section>`
    }
    <div class="end">
      <button class="button bad first" data-do="deletePerson">Delete</button>
      ${
        !!personDob(person) &&
        html`<button id="ppBdayBtn" class="button" data-do="sendMemory" data-id="${person.id}">
          🎂 Send a memory
        </button>`
      }
      <button class="button gold" data-do="savePerson">Save</button>
    </div>`;
}

/** The card closes the profile, if it was opened from there, with what was changed in it. */
export async function sendMemory(id: string): Promise<void> {
  if (profile && Object.keys(changedFields(read(), profile.shown)).length) await savePerson();
  else closePerson();
  if (!profile) void call('birthdayMemory', id);
}

function birthdayOf(person: Person): string {
  const next = nextBirthday(personDob(person));
  if (!next) return '';
  const on = birthdayLabel(next.days) ?? `on ${writeDate(next.date, { day: 'numeric', month: 'long' })}`;
  return ` · turns ${next.turning} ${on}`;
}

function tileOf(moment: Moment): Html {
  const words = wordsOf(moment);
  const photo = _photoSrc(moment.photo);
  return html`<figure title="${words}">
    ${isPicture(photo) ? pictureOf(photo, words) : html`<q>${words.slice(0, TILE_WORDS)}</q>`}
    ${words && html`<figcaption>${words}</figcaption>`}
  </figure>`;
}

function field(label: string, control: Html): Html {
  return html`<label class="labelled"><span>${label}</span>${control}</label>`;
}
