// The files that go with a deleted moment. They are collected while it is still here, since nothing else leads from its id
// to them, and handed over once the deletion is on disk: the host keeps what another saved record still names.

import { eachFile, FILES } from '../../shared/document/files';
import { mediaKey } from '../../shared/media-objects';
import { _drainLedger, _saveDrainLedger } from './drain-ledger';
import { momentById } from './store';

/** What the moment shows and what came home from a phone for it, its previews too; all that is left when it is gone. */
export function filesOf(momentId: string): string[] {
  const files = new Set<string>();
  eachFile(FILES.moment, momentById(momentId), (path) => void files.add(path));
  const ledger = _drainLedger();
  for (const row of rowsOf(momentId)) if (ledger[row]) files.add(ledger[row]);
  return [...files];
}

export async function purgeFiles(momentId: string, files: string[]): Promise<void> {
  if (!files.length) return;
  try {
    const answer = await kinhaven.relay.purgeDeletedMedia(momentId, files);
    const kept = answer.kept.filter(({ why }) => why !== 'gone');
    if (kept.length) console.info('Kept of a deleted moment:', JSON.stringify(kept));
  } catch (error) {
    console.error('The files of a deleted moment stay in the archive:', error);
  }
}

/** Else the next pass would give its media to a moment that is gone. */
export function forgetDrained(momentId: string): void {
  const ledger = _drainLedger();
  const rows = rowsOf(momentId).filter((row) => Object.hasOwn(ledger, row));
  for (const row of rows) delete ledger[row];
  if (rows.length) _saveDrainLedger(ledger);
}

function rowsOf(id: string): string[] {
  const edited = mediaKey.edited(id);
  return [id, mediaKey.proxy(id), edited, mediaKey.proxy(edited)];
}
