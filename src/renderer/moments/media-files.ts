// The files that go with a deleted moment. They are collected while it is still here, since nothing else leads from its id
// to them, and handed over once the deletion is on disk: the host keeps what another saved record still names.

import { mediaKey } from '../../shared/media-objects';
import { _photoSrc } from '../core/outbox';
import { _drainLedger, _saveDrainLedger } from './drain-ledger';
import { momentById } from './store';

/** What the moment shows and what came home from a phone for it, its previews too; all that is left when it is gone. */
export function filesOf(momentId: string): string[] {
  const { photo, origPhoto, video, poster } = momentById(momentId) ?? {};
  const ledger = _drainLedger();
  const files = [
    ...[photo, origPhoto, video, poster].map(_photoSrc),
    ...rowsOf(momentId).map((row) => ledger[row]),
  ];
  return [...new Set(files)].filter((file): file is string => !!file && !file.startsWith('data:'));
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
