// Whether what a parent shares stays on this computer all the same. Every message that speaks of sharing asks here.

import type { Moment } from '../../shared/document';
import { _otherParentName } from '../core/basics';
import { state } from '../core/state';
import { _sync } from '../core/sync-state';
import { activeTransport } from './ask-for-pass';
import { _folderIsAdminOnly, _folderIsLocalOnly } from './folders';
import { mayLeave } from './push-set';

export const HERE_ONLY = 'on this computer only';

/**
 * Whether this computer keeps the family's archive: it joined to do so, or has handed the family over to the phones. Nobody
 * hears of what is changed on it, but for the photos that it sends up.
 */
export function keepsArchive(): boolean {
  return !!(_sync.relay.archiveOnly ?? state.config.archiveMachine);
}

/** Without a moment: whatever is written here, a calendar entry, a list or a health record. */
export function staysHere(moment?: Moment): boolean {
  if (_folderIsLocalOnly(moment?.folderId)) return true;
  // What came from elsewhere is shared.
  if (keepsArchive()) return !moment?._role && (!hasPhoto(moment) || moment?.type === 'health-record');
  // The other parent has kept the folder to herself since. His copy of it stays, and what he adds goes nowhere.
  return !!_sync.relay.coParent && _folderIsAdminOnly(moment?.folderId);
}

/** The words that say that something is shared, or what is true in their place. */
export function sharedWords(words: string, moment?: Moment): string {
  if (staysHere(moment)) return '💻 On this computer only';
  // Her own phones have it all the same.
  return _folderIsAdminOnly(moment?.folderId) ? '🔒 Admin only' : words;
}

/** What a parent hears when something turns private. Others are never asked to give back what they have. */
export function privateFromNow(): string {
  return `Private from now on. ${keptByOthers() || 'Whoever has it already keeps it.'}`;
}

/** Who goes on having what is hidden now; blank while no other parent is known. */
export function keptByOthers(): string {
  const name = knownParent();
  return name && `${name} keeps what was shared before.`;
}

/** The parent whom only its folder keeps from seeing a moment: he sees it once it leaves. Blank where there is none. */
export function unseenInFolderBy(moment: Moment): string {
  const { isCoParent, archiveMachine } = state.config;
  const isHidden =
    !mayLeave(moment, 'both parents') && mayLeave({ ...moment, folderId: null }, 'both parents');
  return isHidden && activeTransport() && !isCoParent && !archiveMachine ? knownParent() : '';
}

/** By name, or without one as somebody who has joined. */
function knownParent(): string {
  const { isCoParent, onboard } = state.config;
  const name = _otherParentName();
  return name !== 'Your co-parent' || isCoParent || onboard?.['coparent'] === 'auto' ? name : '';
}

function hasPhoto(moment: Moment | undefined): boolean {
  return !!(moment?.photo || moment?.video);
}
