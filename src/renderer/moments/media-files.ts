// The files that go with a deleted moment or letter. They are collected while it is still here, since nothing else leads from
// its id to them, and let go (`core/records/loose-files`) once the deletion is on disk.

import { FILES, filesIn } from '../../shared/document/files';
import { state } from '../core/state';
import { _drainLedger, _saveDrainLedger, keysOf } from './drain-ledger';
import { momentById } from './store';

/** What it shows and what came home from a phone for it, its previews too; all that is left when it is gone. */
export function filesOf(id: string): string[] {
  const letters = state.lettersCards.items;
  const record = Object.hasOwn(letters, id) ? letters[id] : momentById(id);
  const files = new Set(filesIn(FILES.moment, record));
  const ledger = _drainLedger();
  for (const row of keysOf(id)) if (ledger[row]) files.add(ledger[row]);
  return [...files];
}

/** Else the next pass would give its media to what is gone. */
export function forgetDrained(id: string): void {
  const ledger = _drainLedger();
  const rows = keysOf(id).filter((row) => Object.hasOwn(ledger, row));
  for (const row of rows) delete ledger[row];
  if (rows.length) _saveDrainLedger(ledger);
}
