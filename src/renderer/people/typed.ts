// What a parent types about a person, and what becomes of it when a dialog is left or another device was faster.

import type { Person } from '../../shared/document';
import { toast } from '../core/basics';
import { changedFields } from '../core/forms/changed-fields';
import type { Dialog, DialogOptions } from '../core/forms/dialogs';
import { html, type Html } from '../core/markup';
import { openWriting } from '../core/forms/writing-dialog';
import { RELATIONS } from './relations';

/** What dialogs show of a contact. */
export interface Typed {
  name: string;
  relationship: string;
  email: string;
  mobile: string;
  address?: string;
  canReceive: boolean;
  canContribute: boolean;
}

/**
 * Writes what the parent has changed, and answers whether that was anything. The rest stays as it is now: a phone may have
 * changed it in the meantime.
 */
export function takeTyped(person: Person, typed: Typed, shown: Partial<Typed> = {}): boolean {
  const before = { ...person };
  const changed = changedFields(typed, shown);
  Object.assign(person, { ...typed, mobile: '', ...before, ...changed });
  person.relationship ||= typed.relationship;
  if (changed.mobile !== undefined) person.phone = changed.mobile;
  const isNew = (field: keyof Typed | 'phone'): boolean => (person[field] ?? '') !== (before[field] ?? '');
  return isNew('phone') || (Object.keys(typed) as (keyof Typed)[]).some(isNew);
}

/**
 * Nothing reaches a mistyped address, and nobody would know: then the parent is told. One that was there before stays. The
 * fields are those that ask for an address (`inputmode`).
 */
export function addressesAreWhole(form: Element): boolean {
  const wrong = [...form.querySelectorAll<HTMLInputElement>('[inputmode="email"]')].find(
    ({ value, defaultValue }) => value.trim() && value !== defaultValue && !value.includes('@'),
  );
  wrong?.focus();
  if (wrong) toast('Enter a valid email');
  return !wrong;
}

export function openForm(content: Html, options: DialogOptions & { read: () => unknown }): Dialog {
  return openWriting(content, options);
}

/** The relationships as choices. A key that another device wrote, and that isn't among them, can stay. */
export function relationOptions(chosen: string): Html {
  const isKnown = RELATIONS.some(({ id }) => id === chosen);
  return html`${!isKnown && html`<option value="${chosen}" selected>Contact</option>`}
  ${RELATIONS.map(
    ({ id, label }) => html`<option value="${id}" ${id === chosen && 'selected'}>${label}</option>`,
  )}`;
}

/** A switch that is on or off in its dialog alone, until that is saved. */
export function toggle(
  action: string,
  which: keyof typeof HINTS,
  label: string,
  on: boolean,
  id?: string,
): Html {
  return html`<button
    ${id && html`id="${id}"`}
    class="switch"
    role="switch"
    aria-checked="${String(on)}"
    data-do="${action}"
    data-id="${which}"
    title="${HINTS[which]}"
  >
    ${label}
  </button>`;
}

const HINTS = {
  canReceive: 'They receive the family newsletter by email',
  canContribute:
    'They can reply by email — photos and messages they send from this address land in your inbox',
};
