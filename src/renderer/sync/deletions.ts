// The files of moments that another device deleted. They go once the deletion is on disk: the host judges from the saved
// records which files nobody else needs.

import { asId, type Fields } from '../../shared/ops-reducer/foreign';
import { call } from '../core/hooks';
import type {} from '../core/kinhaven';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';

interface Purge {
  purgeDeletedMedia(
    eventId: string,
    paths: string[],
  ): Promise<{ removed?: string[]; kept?: { path: string; why: string }[] }>;
}

export interface Doomed {
  id: string;
  /** Whether this computer held the moment. */
  held: boolean;
  files: string[];
}

const waiting: Doomed[] = [];

/** To be asked before the moment goes: nothing else leads from its id to its files. */
export function doomedBy(op: Fields): Doomed {
  const id = asId(op.eventId) || asId(op.targetId);
  const moment = state.events.find((each) => each.id === id);
  const named = moment ? [moment.photo, moment.origPhoto, moment.video, moment.poster] : [];
  const files = [...named.map((each) => _photoSrc(each)), call('_drainedItemPath', id) ?? ''];
  return {
    id,
    held: !!moment,
    files: [...new Set(files)].filter((file) => file && !file.startsWith('data:')),
  };
}

export function forgetMedia(doomed: Doomed): void {
  if (doomed.files.length) waiting.push(doomed);
  // Else the next pass would fetch its photo again, for a moment that is gone.
  const ledger = call('_drainLedger');
  const rows = [doomed.id, `${doomed.id}-px`].filter((row) => ledger && Object.hasOwn(ledger, row));
  if (!ledger || !rows.length) return;
  for (const row of rows) delete ledger[row];
  call('_saveDrainLedger', ledger);
}

export function purgeDeleted(): void {
  for (const { id, files } of waiting.splice(0)) void purge(id, files);
}

async function purge(id: string, files: string[]): Promise<void> {
  try {
    const answer = await (kinhaven.relay as Partial<Purge>).purgeDeletedMedia?.(id, files);
    const kept = answer?.kept?.filter(({ why }) => why !== 'gone') ?? [];
    if (kept.length) console.info('Kept of a deleted moment:', JSON.stringify(kept));
  } catch (error) {
    console.error('The files of a deleted moment stay in the archive:', error);
  }
}
