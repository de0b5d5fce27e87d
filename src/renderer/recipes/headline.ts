// Whose recipes they are, as it stands above them.

import { $ } from '../core/basics';
import { emitSyncOp } from '../core/outbox';
import { state } from '../core/state';
import { familyLabel } from '../people/family-label';
import { keepChange } from '../sharing/change';

const LONGEST_NAME = 60;

/** As it is typed now in the share dialog. */
export function headline(): string {
  return $<HTMLInputElement>('rcdHl')?.value.trim() || familyLabel();
}

/** Whichever way the parent shares, the name is saved where that is ticked. */
export function _recipeShareApplyHeadlineDesk(): string {
  const name = headline();
  if ($<HTMLInputElement>('rcdHlSave')?.checked) void saveFamilyNameDesk(name);
  return name;
}

export async function saveFamilyNameDesk(name: string): Promise<void> {
  const familyName = name.trim();
  if (familyName) state.config.familyName = familyName.slice(0, LONGEST_NAME);
  else delete state.config.familyName;
  await keepChange('config', {
    tell: () => emitSyncOp({ kind: 'names-op', familyName }),
    say: 'Saved as your family name ✓',
  });
}
