// The family's children as records. The other parent's computer learns of each change by itself, the phones with the next
// snapshot.

import type { Child } from '../../shared/document';
import type { ChildFields } from '../../shared/ops-reducer/shared-records';
import { changedFields } from '../core/forms/changed-fields';
import { call } from '../core/hooks';
import { emitSyncOp } from '../core/outbox';
import { state } from '../core/state';
import { refreshCurrentView } from '../core/views';
import { keepChange } from '../sharing/change';
import { drawPeople } from './contacts';

/** Adds a child and tells the parent how it went. */
export async function addChild(fields: ChildFields): Promise<void> {
  const child = { id: newId(), ...fields };
  state.family.push({ ...child });
  await keepFamily('Saved ✓', child);
}

/** A blank `photoData` leaves the picture that the child has. What is as it was `shown` to the parent stays as it is now. */
export async function changeChild(
  child: Child,
  { photoData, ...fields }: ChildFields,
  shown: Partial<ChildFields> = child,
): Promise<void> {
  const changed = changedFields({ ...fields, ...(photoData && { photoData }) }, shown, {
    notes: child.notes,
  });
  Object.assign(child, changed);
  await keepFamily('Saved ✓', Object.keys(changed).length ? { id: child.id, ...changed } : null);
}

/** Moments keep the child's id, and match nobody then. */
export async function removeChild(id: string): Promise<void> {
  emitSyncOp({ kind: 'family-op', child: { id, _deleted: true } });
  state.family = state.family.filter((child) => child.id !== id);
  await keepFamily('Removed', null);
}

async function keepFamily(say: string, child: Child | null): Promise<void> {
  await keepChange(['family', 'config'], {
    tell: () => child && emitSyncOp({ kind: 'family-op', child }),
    draw: drawChildren,
    say,
    sync: true,
  });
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
