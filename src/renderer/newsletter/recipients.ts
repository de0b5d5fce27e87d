// Who gets the issue that is being published.

import type { Person } from '../../shared/document';
import { $, toast, uid } from '../core/basics';
import { html, update, type Html } from '../core/markup';
import { saveConfig, state } from '../core/state';
import { addContact } from '../people/contacts';
import { NOT_SAVED } from '../sharing/change';
import { eachOnce } from './mail';

export function pubEligiblePeople(): Person[] {
  return state.people.filter(({ email }) => email?.includes('@'));
}

/** Only who is on the newsletter gets it: a contact of whom nobody has said so, such as a teacher, doesn't. */
export function pubIsOn({ canReceive, email = '' }: Person): boolean {
  return !!canReceive && !switchedOff().includes(plain(email));
}

export function pubSelectedEmails(): string[] {
  return eachOnce(
    pubEligiblePeople()
      .filter(pubIsOn)
      .map(({ email = '' }) => email),
  );
}

export function pubRenderRecipients(): void {
  const people = pubEligiblePeople();
  update(
    $('pubWho'),
    people.length
      ? html`${people.map(rowOf)}`
      : html`<p class="quiet">No contacts with an email yet — add one below.</p>`,
  );
}

/** Switches an address off for publishing, or on again. The contact's own newsletter switch stays as it is. */
export async function pubToggle(email: string): Promise<void> {
  const address = plain(email);
  const all = pubEligiblePeople().filter((person) => plain(person.email) === address);
  if (!all.some(({ canReceive }) => canReceive))
    return toast('Their newsletter is off — switch it on in Family & contacts first');
  const others = (state.config.disabledNewsletterSubscribers ?? []).filter((each) => plain(each) !== address);
  state.config.disabledNewsletterSubscribers = switchedOff().includes(address) ? others : [...others, email];
  pubRenderRecipients();
  if (!(await saveConfig())) toast(NOT_SAVED);
}

/** Whether somebody is typed in who isn't on the list yet. */
export function isAddingContact(): boolean {
  return ['pubName', 'pubEmail'].some((id) => $<HTMLInputElement>(id)?.value.trim());
}

export async function pubAddContact(): Promise<void> {
  const [nameField, emailField] = [$<HTMLInputElement>('pubName'), $<HTMLInputElement>('pubEmail')];
  if (!nameField || !emailField) return;
  const email = plain(emailField.value);
  if (!email.includes('@')) return toast('Enter a valid email');
  if (pubEligiblePeople().some((person) => plain(person.email) === email)) {
    nameField.value = emailField.value = '';
    return toast('Already in the list');
  }
  const added = {
    id: uid(),
    name: nameField.value.trim() || email,
    email,
    relationship: 'family',
    canReceive: true,
    canContribute: false,
  };
  nameField.value = emailField.value = '';
  await addContact(added, { draw: pubRenderRecipients, say: '✓ Added to your contacts' });
}

function rowOf(person: Person): Html {
  const { id, name, email } = person;
  const on = pubIsOn(person);
  return html`<button data-do="pubToggle" data-email="${email}" data-key="${id}" aria-pressed="${String(on)}">
    <i aria-hidden="true">${on ? '✓' : '○'}</i> <b>${name || email}</b> <small>${email}</small>
  </button>`;
}

function switchedOff(): string[] {
  return (state.config.disabledNewsletterSubscribers ?? []).map(plain);
}

function plain(email = ''): string {
  return email.trim().toLowerCase();
}
