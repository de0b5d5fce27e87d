// Deleting a moment: it goes with its files, it can't come back, and the family's other devices are told. On a computer
// that joined by an invite, photos and videos can be deleted only for a day after they were added.

import type { Moment } from '../../shared/document';
import { enter } from '../../shared/ops-reducer/times';
import { toast } from '../core/basics';
import { call } from '../core/hooks';
import type {} from '../core/kinhaven';
import { _photoSrc, emitSyncOp } from '../core/outbox';
import { saveConfig, saveEvents, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { syncPushSoon } from '../sync/push-set';
import { retractFromPhones } from './archive-offer';
import { _addedAt, isMedia } from './moment';
import { momentById, redrawMoments } from './store';
import { _clipSender, _clipWaiting } from './waiting-clip';

declare module '../core/hooks' {
  interface Hooks {
    /** By relay media id, the file that each photo or video from a phone was stored under. */
    _drainLedger(): { [mediaId: string]: string };
    _saveDrainLedger(ledger: { [mediaId: string]: string }): void;
  }
}

export const MEDIA_LOCK_MS = 24 * 60 * 60 * 1000;
/** How many deleted ids are remembered; the reducer keeps the same number. */
const TOMBSTONES = 400;

interface Purge {
  purgeDeletedMedia(eventId: string, paths: string[]): Promise<{ kept: { path: string; why: string }[] }>;
}

export function canDeleteEvent(moment: Moment, now = Date.now()): { ok: boolean } {
  return { ok: !isMedia(moment) || !_sync.relay.coParent || now - _addedAt(moment) <= MEDIA_LOCK_MS };
}

export async function deleteEventConfirm(id: string): Promise<void> {
  const moment = momentById(id);
  if (!moment) return;
  if (!canDeleteEvent(moment).ok) {
    alert(whyNot());
    return;
  }
  if (!confirm(question(moment))) return;

  const files = filesOf(moment);
  if (!(await remove(moment))) {
    redrawMoments();
    toast('⚠️ Couldn’t delete that: this computer’s disk takes nothing. Make some room and try again.');
    return;
  }
  // The host judges from the saved records which files nobody needs any more.
  if (files.length) void purge(id, files);
  forgetDrained(id);
  if ((moment.scope || 'shared') === 'shared') emitSyncOp({ kind: 'event-del', eventId: id });
  void retractFromPhones(id).catch(() => undefined);
  redrawMoments();
  syncPushSoon();
  toast('Deleted ✓');
}

/** Puts everything back when the disk refuses: else the moment would return with the next start, without its files. */
async function remove(moment: Moment): Promise<boolean> {
  const deleted = (state.config.deletedMoments ??= {});
  const now = Date.now();
  const at = state.events.indexOf(moment);
  state.events.splice(at, 1);
  // Before the disk has answered: a sync pass may deliver it again in between.
  deleted[moment.id] = now;
  if (await saveEvents()) {
    enter(deleted, moment.id, now, { now, cap: TOMBSTONES });
    await saveConfig();
    return true;
  }
  delete deleted[moment.id];
  state.events.splice(at, 0, moment);
  return false;
}

function whyNot(): string {
  const who = state.config.parentNames?.admin || 'the family account admin';
  return [
    `Only ${who} can delete photos and videos after 24 hours.`,
    "This keeps the family's long-term photo archive safe — nobody can remove years of memories from one machine. Anything you add yourself can be deleted by you for 24 hours.",
    `You can still move this out of a folder with 📁 Save to… , or ask ${who} to remove it.`,
  ].join('\n\n');
}

function question(moment: Moment): string {
  if (!_clipWaiting(moment)) return 'Delete this entry? This cannot be undone.';
  return `This video is still arriving from ${_clipSender(moment)}.\n\nIf you delete it here, it will not arrive on this computer later. Delete it anyway?`;
}

/** Collected before the moment goes: nothing else leads from its id to them. */
function filesOf(moment: Moment): string[] {
  const { id, photo, origPhoto, video, poster } = moment;
  const named = [photo, origPhoto, video].map((each) => _photoSrc(each));
  const files = [...named, poster, call('_drainedItemPath', id)];
  return [...new Set(files.filter((file): file is string => !!file && !file.startsWith('data:')))];
}

async function purge(id: string, files: string[]): Promise<void> {
  try {
    const answer = await (kinhaven.relay as Partial<Purge>).purgeDeletedMedia?.(id, files);
    if (answer?.kept.length) console.info('Kept of a deleted moment:', JSON.stringify(answer.kept));
  } catch (error) {
    console.error('The files of a deleted moment stay in the archive:', error);
  }
}

/** Else the next pass would fetch its photo again, for a moment that is gone. */
function forgetDrained(id: string): void {
  const ledger = call('_drainLedger');
  const rows = [id, `${id}-px`].filter((row) => ledger && Object.hasOwn(ledger, row));
  if (!ledger || !rows.length) return;
  for (const row of rows) delete ledger[row];
  call('_saveDrainLedger', ledger);
}
