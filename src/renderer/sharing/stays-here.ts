// Whether what a parent shares stays on this computer all the same, and whether the others hear of what is changed, deleted,
// hidden or ticked off here. Every message that speaks of it asks here.

import type { Moment } from '../../shared/document';
import { asTime, isRecord, own, type Fields } from '../../shared/ops-reducer/foreign';
import { _otherParentName, HERE_ONLY, saysHereOnly, toast } from '../core/basics';
import { call } from '../core/hooks';
import { state } from '../core/state';
import { _sync, activeTransport } from '../core/sync-state';
import { _folderIsAdminOnly, _folderIsLocalOnly } from './folders';
import { mayLeave } from './push-set';

export const STAYS_HERE = '💻 On this computer only';
const ON_PHONE = 'Who sees this is managed from your phone';
/** Moments whose photos an archive sends to the phones by itself. */
export const ARCHIVE_PUBLISH_TYPES: readonly (string | undefined)[] = ['moment', 'photo', 'drawing'];

/**
 * Whether this computer keeps the family's archive: it joined to do so, or has handed the family over to the phones. Nobody
 * hears of what is changed on it, but for the photos that it sends up.
 */
export function keepsArchive(): boolean {
  return !!(_sync.relay.archiveOnly ?? state.config.archiveMachine);
}

/**
 * Whether nobody but such a computer has a record: it was made on it since it keeps the archive. False where that isn't known, and
 * for whatever the phones have.
 */
export function isMadeHere({ id, _role, addedAt }: Pick<Moment, 'id' | '_role' | 'addedAt'>): boolean {
  if (!keepsArchive()) return false;
  const others = own((state.config._othersHave ?? {}) as Fields, id);
  const { flippedAt } = _sync.relay;
  return (
    isNobodyElses(others) ||
    (!_role && asTime(addedAt) > (Number(flippedAt) || Date.parse(`${flippedAt}`) || 0))
  );
}

/** Of what is kept in `_othersHave`: whether it speaks of a record that nobody else has. */
export function isNobodyElses(others: unknown): boolean {
  return others === null || (isRecord(others) && '_madeHere' in others);
}

/** Without a moment: whatever is written here, a calendar entry, a list or a health record. */
export function staysHere(moment?: Moment): boolean {
  if (_folderIsLocalOnly(moment?.folderId)) return true;
  if (keepsArchive()) return !moment || (isMadeHere(moment) && !goesToPhones(moment));
  // The other parent has kept the folder to herself since. His copy of it stays, and what he adds goes nowhere.
  return !!_sync.relay.coParent && _folderIsAdminOnly(moment?.folderId);
}

/** The other parent's computer sends photos and no films: nobody else has one that was added there. */
export function isFilmHereOnly({ video, source, _role }: Moment): boolean {
  return !!state.config.isCoParent && !keepsArchive() && !!video && !_role && source !== 'import';
}

/** The words that say that something is shared, or what is true in their place. */
export function sharedWords(words: string, moment?: Moment): string {
  if (staysHere(moment)) return STAYS_HERE;
  // Her own phones have it all the same.
  return _folderIsAdminOnly(moment?.folderId) ? '🔒 Admin only' : words;
}

/** The same for a list and what is on it, a letter or a date. */
export function sharedRecordWords(words: string, record: { id: string } | null | undefined): string {
  return keepsArchive() && (!record || isMadeHere(record)) ? STAYS_HERE : words;
}

/** What a parent hears once something is changed, deleted, moved or ticked off: an archive tells nobody of it. */
export function saidHere(words: string): string {
  return keepsArchive() && words && !saysHereOnly(words) ? `${words} — ${HERE_ONLY}` : words;
}

/** The line above what can be changed on such a computer; `deeds` as in "add or tick off". */
export function archiveWords(deeds: string): string {
  return keepsArchive()
    ? `💻 This computer keeps your family’s archive: what you ${deeds} here stays on this computer only.`
    : '';
}

/** Whether who sees a record is for the phones to say: they have it, and would hear nothing of it. */
export function isPhonesToSay(record: { id: string } | null | undefined): boolean {
  return keepsArchive() && !!record && !isMadeHere(record);
}

/** To ask before that is changed: tells a parent where it can be. */
export function mayHide(record: { id: string } | null | undefined): boolean {
  const isTheirs = isPhonesToSay(record);
  if (isTheirs) toast(ON_PHONE);
  return !isTheirs;
}

/** What a control says about changing it. */
export function hidingWords(words: string, record: { id: string } | null | undefined): string {
  return isPhonesToSay(record) ? ON_PHONE : words;
}

/** What a parent hears when something turns private. Others are never asked to give back what they have. */
export function privateFromNow(): string {
  // Nobody else has it.
  if (keepsArchive()) return 'Private';
  return `Private from now on. ${keptByOthers() || 'Whoever has it already keeps it.'}`;
}

/** Who goes on having what is hidden now; blank while no other parent is known. */
export function keptByOthers(): string {
  const name = knownParent();
  return name && `${name} keeps what was shared before.`;
}

/** The parent whom only its folder keeps from seeing a moment: he sees it once it leaves. Blank where there is none. */
export function unseenInFolderBy(moment: Moment): string {
  const isHidden =
    !mayLeave(moment, 'both parents') && mayLeave({ ...moment, folderId: null }, 'both parents');
  return isHidden && activeTransport() && !state.config.isCoParent && !keepsArchive() ? knownParent() : '';
}

/** By name, or without one as somebody who has joined. A name alone may be that of a parent in another family. */
function knownParent(): string {
  const { isCoParent } = state.config;
  const name = _otherParentName();
  const isThere = isCoParent || (call('isSeatTaken') ?? name !== 'Your co-parent');
  return isThere ? name : '';
}

/** From an archive. What was imported goes when a parent sends it. */
function goesToPhones({ type = 'moment', photo, video, source }: Moment): boolean {
  if (source === 'import') return !!(photo || video);
  return !!photo && !video && ARCHIVE_PUBLISH_TYPES.includes(type);
}
