// Whose events they are: names, colours, and the filter above the calendar.

import type { CalendarEvent, Child } from '../../shared/document';
import { $, _whoName, kidById } from '../core/basics';
import { chip } from '../core/forms/fields';
import { html, render, type Html } from '../core/markup';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';

/** The phones give a child the same colour, so neither these nor their order may change. */
// prettier-ignore
export const _KID_COLORS = [
  '#e8899b', '#5fb8a6', '#b48ae0', '#e89a5f', '#6cc5d6', '#9fc45f', '#d98fc0', '#7fb26f',
] as const;

/** `all`, `admin`, `coparent` or `kid:` and a child's id. Each start of the app begins with all. */
export let _calWhoFilter = 'all';

/** An event without an owner is both parents', so that no filter makes an older one vanish. */
export function _calWhoVisible({ who, kidId }: Pick<CalendarEvent, 'who' | 'kidId'>): boolean {
  const owner = who || 'both';
  return (
    _calWhoFilter === 'all' || owner === 'both' || owner === _calWhoFilter || `kid:${kidId}` === _calWhoFilter
  );
}

export function setCalWhoFilter(who: string): void {
  _calWhoFilter = who;
  _paintWhoNames();
  refreshCurrentView();
}

/** Draws the filter's chips with everybody's current names. */
export function _paintWhoNames(): void {
  // A child that left the family left no chip to switch its filter off.
  if (_calWhoFilter.startsWith('kid:') && !kidById(_calWhoFilter.slice(4))) _calWhoFilter = 'all';
  const owner = (who: string, label: Html): Html =>
    chip('setCalWhoFilter', who, label, who === _calWhoFilter);
  render(
    $('calWhoViews'),
    html`${owner('all', html`👪 All`)}
    ${owner('admin', html`${dot('var(--gold)')}<span>${_whoName('admin')}</span>`)}
    ${owner('coparent', html`${dot('var(--other)')}<span>${_whoName('coparent')}</span>`)}
    ${state.family.map((child) => owner(`kid:${child.id}`, kidLabel(child)))}`,
  );
}

/** A child's dot and first name. */
export function kidLabel(child: Child): Html {
  return html`${dot(_kidColor(child.id) ?? '')}<span>${firstName(child)}</span>`;
}

/** The first name of the child whose event it is: two children at one training differ in nothing else but a colour. */
export function childName(event: Pick<CalendarEvent, 'who' | 'kidId'>): string {
  const child = kidById(childOf(event));
  return child ? firstName(child) : '';
}

/** Of Maria Clara and Maria Luisa the whole name: "Maria" says nothing there. */
export function firstName(child: Child): string {
  const first = ({ name }: Child) => name?.trim().split(/\s/)[0];
  const isShared = state.family.some((other) => other.id !== child.id && first(other) === first(child));
  return (isShared ? child.name?.trim() : first(child)) || 'Child';
}

/** The owner in words; nothing for an event without one. */
export function calWhoLabel({ who }: Pick<CalendarEvent, 'who'>): string {
  if (!who) return '';
  if (who === 'both') return 'Both parents';
  if (who.startsWith('kid:')) return kidById(who.slice(4))?.name ?? '';
  return _whoName(who === 'coparent' ? 'coparent' : 'admin');
}

export function _kidColor(id: string | null | undefined): string | null {
  if (!id) return null;
  let hash = 0;
  for (let i = 0; i < id.length; i++) hash = (Math.imul(hash, 31) + id.charCodeAt(i)) >>> 0;
  return _KID_COLORS[hash % _KID_COLORS.length] ?? null;
}

/** The child whose event it is; null for the parents' own. */
export function childOf({ who, kidId }: Pick<CalendarEvent, 'who' | 'kidId'>): string | null {
  if (who?.startsWith('kid:')) return who.slice(4);
  return state.family.find(({ id }) => id === kidId)?.id ?? null;
}

/** Whose event it is, as an event's `who`: mail and health records name only the child. */
export function ownerOf(event: Pick<CalendarEvent, 'who' | 'kidId'>): string {
  const child = childOf(event);
  return child ? `kid:${child}` : event.who || 'both';
}

/** Two children may go to one training: those are two events. One that is nobody's is the same as any child's. */
export function areSiblings(
  one: Pick<CalendarEvent, 'who' | 'kidId'>,
  other: Pick<CalendarEvent, 'who' | 'kidId'>,
): boolean {
  const [child, sibling] = [childOf(one), childOf(other)];
  return !!child && !!sibling && child !== sibling;
}

/** Both parents may be at work at nine. But what each of them took from a school's calendar or e-mail is one. */
export function areParents(one: CalendarEvent, other: CalendarEvent): boolean {
  const owners = [ownerOf(one), ownerOf(other)].toSorted();
  const isWritten = ({ src, source }: CalendarEvent): boolean => !src && source !== 'email';
  return owners.join() === 'admin,coparent' && isWritten(one) && isWritten(other);
}

export function _evKidColor(event: Pick<CalendarEvent, 'who' | 'kidId'>): string | null {
  return _kidColor(childOf(event));
}

/** As the chips above the calendar show whose it is. */
export function ownerColour(event: Pick<CalendarEvent, 'who' | 'kidId'>): string {
  return _evKidColor(event) ?? (event.who === 'coparent' ? 'var(--other)' : 'var(--gold)');
}

function dot(colour: string): Html {
  return html`<span class="dot" style="--dot: ${colour}"></span>`;
}
