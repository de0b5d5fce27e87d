// The lists that a new family begins with. Their ids are the same on every device, so those that two devices begin with are
// the same ones. A computer that has just joined may begin with its own before the family's reach it: where they are known
// already, under whatever name by now, its own bring nothing, and the family's take their place.

import type { ListContainer } from '../../shared/document';
import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { goneAt } from './gone';

/** As of a full copy: nobody changed anything with it. */
const FIRST = 'seed-first-';

export function tellOfFirstList(domain: 'recipes' | 'wishlist', container: ListContainer): void {
  // One that was deleted before is made by a parent, who wants it again.
  const isAgain = goneAt(container.id) > 0;
  emitListOp({ ...(!isAgain && { id: `${FIRST}${container.id}` }), domain, op: 'container', container });
}

/** A parent who has just joined waits for the family, and for its lists. */
export function isFamilyOnItsWay(): boolean {
  const { isCoParent, parentNames } = state.config;
  return !!isCoParent && !parentNames?.admin;
}

export function isOfFirstList({ id }: Fields): boolean {
  return asId(id).startsWith(FIRST);
}
