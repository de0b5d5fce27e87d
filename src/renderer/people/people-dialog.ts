// "People & sharing": all contacts at once, who gets the newsletter and how often, and the parent's own address. Nothing in
// it is kept until it is saved.

import type { Config, Person } from '../../shared/document';
import { $, uid, valueOf } from '../core/basics';
import { changedFields } from '../core/forms/changed-fields';
import type { Dialog } from '../core/forms/dialogs';
import { chip } from '../core/forms/fields';
import { call } from '../core/hooks';
import { html, update, type Html } from '../core/markup';
import { state } from '../core/state';
import { suggestAgain } from '../core/views';
import { CADENCES } from '../moments/readiness';
import { keepChange } from '../sharing/change';
import { drawPeople, emitPersonDelete, emitPersonUpsert, numberOf, personById, tellAgain } from './contacts';
import { watchReceivers } from './left-newsletter';
import { inviteToFollow } from './messages';
import { addressesAreWhole, openForm, relationOptions, takeTyped, toggle, type Typed } from './typed';
import { watchWriters } from './writers';

let dialog: Dialog | null = null;
let _pmCadence: Config['newsletterCadence'];
/** What each row said at first, by its contact. No other contact can be deleted here: it came while the dialog was open. */
let shown = new Map<string, Typed>();

export function openPeople(): void {
  dialog?.close();
  _pmCadence = state.config.newsletterCadence ?? 'monthly';
  dialog = openForm(frame(), { width: 860, read: written, onClose: () => (dialog = null) });
  dialog.veil.id = 'peopleVeil';
  shown = new Map(rows().map((row) => [row.dataset['id'] ?? '', typedIn(row)]));
  renderPmCadence();
  call('_renderPmCoParent');
}

/** Asks first when something was changed. */
export function closePeople(): void {
  dialog?.veil.click();
}

export function setPmCadence(id: string): void {
  _pmCadence = CADENCES.find((each) => each.id === id)?.id ?? _pmCadence;
  renderPmCadence();
}

export function renderPmCadence(): void {
  update(
    $('pmCadence'),
    html`${CADENCES.map(({ id, label }) => chip('setPmCadence', id, label, id === _pmCadence))}`,
  );
}

export function addPmPersonRow(): void {
  $('pmPeople')?.insertAdjacentHTML('beforeend', rowOf().markup);
  rows().at(-1)?.querySelector('input')?.focus();
}

/** The contact itself goes when the dialog is saved. */
export function removePmPersonRow(button: HTMLElement): void {
  const row = button.closest('li');
  const next = row?.nextElementSibling ?? row?.previousElementSibling;
  row?.remove();
  (next?.querySelector('input') ?? $('pmAdd'))?.focus();
}

/** In a new row. A teacher gets the children's photos only when a parent says so. What a parent has said there stands. */
export function choosePmRelation(list: HTMLElement): void {
  const isClose = !['classmate', 'teacher', 'coach', 'other'].includes((list as HTMLSelectElement).value);
  list
    .closest('li')
    ?.querySelector('[data-id="canReceive"]:not([data-said])')
    ?.setAttribute('aria-checked', String(isClose));
}

export function flipPmSwitch(button: HTMLElement): void {
  button.setAttribute('aria-checked', String(!isOn(button)));
  button.dataset['said'] = '';
}

export async function invitePerson(button: HTMLElement): Promise<void> {
  const { name, email, canContribute } = typedIn(button.closest('li')!);
  await inviteToFollow(name, email, canContribute);
}

export async function savePeopleModal(): Promise<void> {
  if (!dialog || !addressesAreWhole(dialog.card)) return;
  const tellWhoWrites = watchWriters();
  state.config.parentEmail = parentEmail();
  state.config.newsletterCadence = _pmCadence;
  const tellWhoLeft = watchReceivers();
  const changed = new Set<Person>();
  const kept = rows().flatMap((row) => {
    const typed = typedIn(row);
    const { id = '' } = row.dataset;
    const held = personById(id);
    const before = shown.get(id);
    // Deleted on another device meanwhile, and nothing was written about them here.
    if (!held && before && !Object.keys(changedFields(typed, before)).length) return [];
    // Only a name that was cleared takes somebody off the list. Others may be known by an address alone.
    if (!before?.name) typed.name ||= typed.email || typed.mobile;
    if (!typed.name) return [];
    const person = held ?? { id: uid() };
    if (takeTyped(person, typed, held && before)) changed.add(person);
    return person;
  });
  const isKept = new Set(kept);
  const others = state.people.filter((person) => !isKept.has(person));
  const [deleted, arrived] = [true, false].map((had) => others.filter(({ id }) => shown.has(id) === had));
  for (const { id } of deleted!) emitPersonDelete(id);
  state.people = [...kept, ...arrived!];
  dialog.close();
  await keepChange(['people', 'config'], {
    tell: () => kept.forEach((person) => (changed.has(person) ? emitPersonUpsert : tellAgain)(person)),
    draw: drawPeople,
    say: 'Saved ✓',
    sync: true,
  });
  suggestAgain('family');
  tellWhoWrites();
  await tellWhoLeft();
}

function rows(): HTMLElement[] {
  return [...document.querySelectorAll<HTMLElement>('#pmPeople > li')];
}

function typedIn(row: HTMLElement): Typed {
  const valueOf = (name: string): string =>
    row.querySelector<HTMLInputElement>(`[name="${name}"]`)?.value.trim() ?? '';
  const [canReceive = false, canContribute = false] = [...row.querySelectorAll('.switch')].map(isOn);
  return {
    name: valueOf('name'),
    relationship: valueOf('relationship'),
    email: valueOf('email'),
    mobile: valueOf('mobile'),
    canReceive,
    canContribute,
  };
}

function parentEmail(): string {
  return valueOf('pmEmail');
}

/** All that would be lost. A new row with nothing in it isn't. */
function written(): unknown {
  const typed = rows().map((row) => ({ id: row.dataset['id'], ...typedIn(row) }));
  return [
    parentEmail(),
    _pmCadence,
    typed.filter(({ id, name, email, mobile }) => id || name || email || mobile),
  ];
}

function isOn(button: Element): boolean {
  return button.getAttribute('aria-checked') === 'true';
}

function frame(): Html {
  const { people, config } = state;
  return html`<h2>People & sharing</h2>
    <div class="people-top">
      <div>
        <label class="labelled">
          <span>Your trusted email</span>
          <input
            id="pmEmail"
            class="field"
            placeholder="you@example.com"
            value="${config.parentEmail}"
            inputmode="email"
            autocomplete="off"
          />
        </label>
        <p class="quiet small">
          Only school emails forwarded from this address are filed — your spam-free source of truth.
        </p>
      </div>
      <div>
        <h3>Newsletter cadence</h3>
        <div id="pmCadence" class="chips" role="group" aria-label="Newsletter cadence"></div>
      </div>
    </div>
    <section>
      <h3>Family & friends — your allow-list</h3>
      <ul id="pmPeople" class="people">
        ${people.length ? people.map(rowOf) : rowOf()}
      </ul>
      <button id="pmAdd" class="button" data-do="addPmPersonRow">+ add a person</button>
    </section>
    <p class="quiet small prose">
      <b>Gets the newsletter</b>: they receive it by email and can reply to it. <b>Can reply by email</b>:
      photos and messages they send land in your inbox for you to file, only from the address listed here.
      Everyone else is ignored, and nobody here helps to write the newsletter.
    </p>
    <div id="pmCoParent" hidden></div>
    <div class="end">
      <button class="button" data-do="closePeople">Done</button>
      <button class="button gold" data-do="savePeopleModal">Save</button>
    </div>`;
}

function rowOf(person?: Person): Html {
  const { id, name, relationship, email, canReceive, canContribute } = person ?? { canReceive: true };
  const field = (key: string, label: string, value: string | undefined): Html =>
    html`<input
      name="${key}"
      class="field"
      placeholder="${label}"
      aria-label="${label}"
      value="${value}"
      ${key === 'email' && html`inputmode="email"`}
      ${!person && key === 'name' && 'autofocus'}
    />`;
  return html`<li ${id && html`data-id="${id}"`}>
    ${field('name', 'Name', name)}
    <select
      name="relationship"
      class="field"
      aria-label="Relationship"
      ${!id && html`data-on-change="choosePmRelation"`}
    >
      ${relationOptions(relationship || (id ? 'other' : 'grandparent'))}
    </select>
    ${field('email', 'email', email)} ${field('mobile', 'mobile', person && numberOf(person))}
    <div class="row">
      ${toggle('flipPmSwitch', 'canReceive', '📬 Gets the newsletter', !!canReceive)}
      ${toggle('flipPmSwitch', 'canContribute', '✉️ Can reply by email', !!canContribute)}
      <button class="button bare small" data-do="invitePerson">✉ invite</button>
      <button class="sign" data-do="removePmPersonRow" aria-label="Remove ${name || 'this person'}">×</button>
    </div>
  </li>`;
}
