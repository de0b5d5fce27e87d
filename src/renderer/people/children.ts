// The family's children as records. The phones get them with the next snapshot.

import type { Child } from '../../shared/document';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';
import { keepChange } from '../sharing/change';
import { noteGone } from '../sharing/gone';
import { stampChange } from '../sharing/latest';
import { drawPeople } from './contacts';

export type ChildFields = Required<Pick<Child, 'name' | 'dob' | 'notes' | 'photoData'>>;

/** Adds a child and tells the parent how it went. */
export async function addChild(fields: ChildFields): Promise<void> {
  state.family.push({ id: newId(), ...fields });
  await keepFamily('Saved ✓');
}

/** A blank `photoData` leaves the picture that the child has. */
export async function changeChild(child: Child, { photoData, ...fields }: ChildFields): Promise<void> {
  const given = Object.entries({ ...fields, ...(photoData && { photoData }) });
  const changed = Object.fromEntries(given.filter(([field, value]) => value !== child[field as keyof Child]));
  Object.assign(child, changed);
  // What a phone changed before that, and hasn't sent yet, doesn't undo it.
  stampChange({ kind: 'family-op', child: { id: child.id, ...changed } });
  await keepFamily('Saved ✓');
}

/** Moments keep the child's id, and match nobody then. */
export async function removeChild(id: string): Promise<void> {
  state.family = state.family.filter((child) => child.id !== id);
  noteGone(id);
  await keepFamily('Removed');
}

async function keepFamily(say: string): Promise<void> {
  await keepChange(['family', 'config'], { draw: drawChildren, say });
}

/** The sidebar, and the open view unless somebody's work is in it. */
function drawChildren(): void {
  call('renderSidebar');
  refreshCurrentView();
  drawPeople();
}

function newId(): string {
  const signs = Array.from({ length: 5 }, () => Math.floor(Math.random() * 36).toString(36));
  return `kid-${Date.now()}-${signs.join('')}`;
}
