// On an archive machine, which keeps the family's media and sends nothing by itself: offers what a parent adds here by
// hand to the host's outbox, and says each time what went to the phones and what stayed.

import type { Parked } from '../../shared/bridge/relay-outbox';
import type { Moment } from '../../shared/document';
import { toast } from '../core/basics';
import { _folderIsAdminOnly, _folderIsLocalOnly } from '../sharing/folders';
import { ARCHIVE_PUBLISH_TYPES, keepsArchive } from '../sharing/stays-here';

const FLUSH_WAIT = 1500;

let flushTimer: ReturnType<typeof setTimeout> | undefined;

/** `moved`: a person moved an imported moment into a folder, which is the one way for an import to the phones. */
export async function _archiveOfferMoment(
  moment: Moment | undefined,
  { moved = false }: { moved?: boolean } = {},
): Promise<void> {
  if (!keepsArchive() || !moment) return;
  if (moment.source === 'import' && !moved) return;
  if (_folderIsLocalOnly(moment.folderId)) return;
  if (moment.video) {
    say(
      '🎬 Saved on this computer. Videos added here stay on it for now — they won’t appear on your phones.',
    );
    return;
  }
  if (!moment.photo || moment.scope === 'private' || !ARCHIVE_PUBLISH_TYPES.includes(moment.type)) return;
  if (!moved && _folderIsAdminOnly(moment.folderId)) {
    say(
      '🔒 Saved on this computer. That folder is admin-only, so photos added to it here stay on this computer.',
    );
    return;
  }
  const answer = await kinhaven.relay
    .archiveMomentEnqueue(moved ? { ...moment, movedByUser: true } : moment)
    .catch(() => null);
  if (answer?.ok && answer.queued) {
    say('📱 Sending to your phones…');
    _archiveFlushSoon(0);
  } else if (!answer?.ok && !answer?.skipped) {
    say('⚠️ Saved on this computer, but it couldn’t be queued for your phones.');
  }
}

/** What still waits goes to the phones as it lies now, or not at all. */
export async function tellOutboxOfMove({ id, folderId = null, folderOnly = false }: Moment): Promise<void> {
  if (!keepsArchive()) return;
  const answer = await kinhaven.relay.archiveMomentMoved({ id, folderId, folderOnly }).catch(() => null);
  if (answer?.ok && answer.queued) _archiveFlushSoon(0);
}

/** Takes a deleted moment back from the phones, or out of the queue when it never went. */
export async function retractFromPhones(id: string): Promise<void> {
  if (!keepsArchive()) return;
  const answer = await kinhaven.relay.archiveMomentRetract(id);
  if (answer.ok && answer.queued) _archiveFlushSoon(0);
}

/** One flush for a burst: each call puts the pending one off. */
export function _archiveFlushSoon(wait = FLUSH_WAIT): void {
  clearTimeout(flushTimer);
  flushTimer = setTimeout(() => void _archiveFlushNow(), wait);
}

export async function _archiveFlushNow(): Promise<void> {
  if (!keepsArchive()) return;
  const answer = await kinhaven.relay.archiveMomentFlush().catch(() => null);
  if (!answer?.ok) return;
  const photos = (answer.sent ?? []).filter((id) => !isDelete(id)).length;
  if (photos === 1) say('📱 Sent to your phones ✓');
  if (photos > 1) say(`📱 ${photos} photos sent to your phones ✓`);
  for (const item of answer.parked ?? []) say(whyParked(item));
}

function whyParked({ id, reason }: Parked): string {
  if (isDelete(id)) return '⚠️ That delete couldn’t reach your phones — delete it there too.';
  if (reason === 'folder-not-on-phones')
    return '💻 Saved on this computer. That folder isn’t on your phones, so the photo stays here — add it to the timeline or a shared folder to send it.';
  if (reason === 'private')
    return '🔒 Saved on this computer. It is about somebody’s private health, so the photo stays here.';
  if (reason === 'file-missing')
    return '⚠️ A photo couldn’t be sent to your phones — its file is no longer on this computer.';
  return '⚠️ A photo couldn’t be sent to your phones (the family server refused it). It’s still safe on this computer.';
}

/** After the words of whoever saved the moment: the page shows one message at a time, and this one tells more. */
function say(message: string): void {
  setTimeout(() => toast(message));
}

function isDelete(id: string): boolean {
  return id.startsWith('del-');
}
