// What the phones read of the family, and the handover to them. No screen offers the handover.

import { actions } from '../../core/actions';
import { provide } from '../../core/hooks';
import { runFlip, runFlipUndo } from './flip';
import { snapshotStep } from './push';

export function snapshot(): void {
  provide({ snapshotStep });
  actions({
    runFlip: (button) => runFlip(button as HTMLButtonElement),
    runFlipUndo: (button) => runFlipUndo(button as HTMLButtonElement),
  });
}
