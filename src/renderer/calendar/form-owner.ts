// "Whose event?" in the event form: one or both parents, or one child.

import { $, _whoName } from '../core/basics';
import { chip } from '../core/forms/fields';
import { html, render } from '../core/markup';
import { state } from '../core/state';
import { kidLabel } from './owners';

/** A child's event is the child's alone; else at least one parent is on. */
let _calWho: { admin: boolean; coparent: boolean; kid: string | null } = {
  admin: true,
  coparent: false,
  kid: null,
};

/** Takes an event's `who`. */
export function setCalWho(who: string): void {
  const kid = who.startsWith('kid:') ? who.slice(4) : null;
  const both = who === 'both';
  _calWho = { admin: !kid && (both || who !== 'coparent'), coparent: both || who === 'coparent', kid };
  _paintCalWho();
}

/** Without its last parent an event goes to the other one. */
export function toggleCalWho(parent: 'admin' | 'coparent'): void {
  const other = parent === 'admin' ? 'coparent' : 'admin';
  _calWho = { ..._calWho, [parent]: !_calWho[parent], kid: null };
  if (!_calWho[parent] && !_calWho[other]) _calWho[other] = true;
  _paintCalWho();
}

export function selectCalWhoKid(id: string): void {
  setCalWho(`kid:${id}`);
}

/** The choice as an event's `who`. */
export function _calWhoValue(): string {
  const { admin, coparent, kid } = _calWho;
  if (kid) return `kid:${kid}`;
  return admin && coparent ? 'both' : coparent ? 'coparent' : 'admin';
}

function _paintCalWho(): void {
  const { admin, coparent, kid } = _calWho;
  render(
    $('calWhoChips'),
    html`${chip('toggleCalWho', 'admin', `👤 ${_whoName('admin')}`, admin)}
    ${chip('toggleCalWho', 'coparent', `👥 ${_whoName('coparent')}`, coparent)}
    ${state.family.map((child) => chip('selectCalWhoKid', child.id, kidLabel(child), child.id === kid))}`,
  );
}
