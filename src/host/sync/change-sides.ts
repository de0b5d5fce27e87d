// The records of a co-parent who begins a family of his own, written anew with the two parents' sides changed. That happens
// once: all of them are written beside the old ones before the first takes its place, whenever the power goes.

import { existsSync, renameSync } from 'node:fs';
import type { FamilyDocument } from '../../shared/document';
import { withSidesChanged } from '../../shared/document/sides';
import { textOf } from '../../shared/record-text';
import { _atomicWriteSync } from '../core/atomic-write';
import { keyToFile } from '../core/store';
import { readJson } from './family-folders';
import type { SyncMetaFile } from './sync-meta';

/** A new one compiles once it stands here. */
const RECORDS = Object.keys({
  config: true,
  family: true,
  events: true,
  people: true,
  inbox: true,
  dismissedEmails: true,
  newsletters: true,
  lists: true,
  listOps: true,
  lettersCards: true,
  memory: true,
  calendar: true,
} satisfies { [Key in keyof FamilyDocument]: true });

/** To be called while no page has the records. Throws when the disk refuses; called again it goes on from there. */
export function changeSides(dataDir: string, meta: SyncMetaFile): void {
  const files = RECORDS.map((key) => keyToFile(dataDir, key));
  const note = (sides: 'written' | undefined): void => {
    const isNoted = meta.updateSyncMeta(({ arrival }) => {
      if (arrival) arrival.sides = sides;
    });
    if (!isNoted) throw new Error('This computer couldn’t save that. Check that its disk isn’t full.');
  };
  const { arrival } = meta._syncMeta();
  if (!arrival?.sides) return;
  if (arrival.sides === 'due') {
    for (const file of files) {
      // One that is damaged the app sets aside, and says so.
      const record = readJson(file);
      if (record) _atomicWriteSync(besideOf(file), textOf(withSidesChanged(record)));
    }
    note('written');
  }
  for (const file of files) if (existsSync(besideOf(file))) renameSync(besideOf(file), file);
  note(undefined);
}

function besideOf(file: string): string {
  return `${file}.changed`;
}
