// Deleting a moment: it goes with its files, it can't come back, and the family's other devices are told. On a computer
// that joined by an invite, photos and videos can be deleted only for a day after they were added.

import type { Moment } from '../../shared/document';
import { enter } from '../../shared/ops-reducer/times';
import { _otherParentName, toast } from '../core/basics';
import { ask, tell } from '../core/forms/dialogs';
import { letGo } from '../core/records/loose-files';
import { emitSyncOp } from '../core/outbox';
import { saveConfig, saveEvents, state } from '../core/state';
import { _sync } from '../core/sync-state';
import { MEDIA_LOCK_MS } from '../../shared/ops-reducer/fold';
import { syncPushSoon } from '../sharing/ask-for-pass';
import { noteGone } from '../sharing/gone';
import { noteWhose } from '../sharing/health-records';
import { isShared } from '../sharing/scopes';
import { isMadeHere, keepsArchive } from '../sharing/stays-here';
import { retractFromPhones } from './archive-offer';
import { filesOf, forgetDrained } from './media-files';
import { _addedAt, isMedia } from './moment';
import { fateOf, stillGoes } from './newsletter';
import { momentById, redrawMoments } from './store';
import { _clipSender, _clipWaiting } from './waiting-clip';

/** How many deleted ids are remembered; the reducer keeps the same number. */
const TOMBSTONES = 400;

export function canDeleteEvent(moment: Moment, now = Date.now()): { ok: boolean } {
  return { ok: !isMedia(moment) || !_sync.relay.coParent || now - _addedAt(moment) <= MEDIA_LOCK_MS };
}

export async function deleteEventConfirm(id: string): Promise<void> {
  const shown = momentById(id);
  if (!shown) return;
  if (!canDeleteEvent(shown).ok) return tell(whyNot());
  if (!(await ask(question(shown), 'Delete'))) return;
  const moment = momentById(id);
  if (!moment) return;

  const files = filesOf(id);
  const tellOthers = (): void => {
    if (isShared(moment)) emitSyncOp({ kind: 'event-del', eventId: id });
    void retractFromPhones(id).catch(() => undefined);
  };
  // Told once the disk has it, but a page that goes before that couldn't tell any more.
  addEventListener('beforeunload', tellOthers);
  const isDeleted = await remove(moment);
  removeEventListener('beforeunload', tellOthers);
  if (!isDeleted) {
    redrawMoments();
    toast('⚠️ Couldn’t delete that: this computer’s disk takes nothing. Make some room and try again.');
    return;
  }
  void letGo(files, id);
  forgetDrained(id);
  tellOthers();
  syncPushSoon();
  const keeper = keptBy(moment);
  toast(keeper ? `Deleted here ✓ — ${keeper}` : 'Deleted ✓');
}

/** The family's other devices keep what the co-parent deletes of hers, and what an archive deletes of theirs. */
function keptBy(moment: Moment): string {
  const { _role } = moment;
  if (keepsArchive()) return isMadeHere(moment) ? '' : 'your phones keep it';
  return state.config.isCoParent && _role === 'admin' ? `${_otherParentName()} keeps it` : '';
}

/** Puts everything back when the disk refuses: else the moment would return with the next start, without its files. */
async function remove(moment: Moment): Promise<boolean> {
  const deleted = (state.config.deletedMoments ??= {});
  const now = Date.now();
  const at = state.events.indexOf(moment);
  state.events.splice(at, 1);
  // Before the disk has answered: a sync pass may deliver it again in between.
  deleted[moment.id] = now;
  redrawMoments();
  if (await saveEvents()) {
    enter(deleted, moment.id, now, { now, cap: TOMBSTONES });
    noteGone(moment.id, now, { kind: 'event-del' });
    noteWhose(moment);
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
  if (_clipWaiting(moment))
    return `This video is still arriving from ${_clipSender(moment)}.\n\nIf you delete it here, it will not arrive on this computer later. Delete it anyway?`;
  const waiting = state.newsletters.find(
    (issue) => fateOf(issue) === 'scheduled' && issue.publishedEventIds?.includes(moment.id),
  );
  return `Delete this entry? This cannot be undone.${waiting ? `\n\n${stillGoes(waiting)}` : ''}`;
}
