// Whether the other parent may read a photo or a clip on the relay. One rule decides for everything that the relay holds of a
// moment or of a letter, and what this computer can't answer for stays closed.

import type { PublishEntry } from '../../../shared/bridge/relay-media';
import type { LettersCards, Moment } from '../../../shared/document';
import { mediaBaseId, type MediaVisibility, type VisibilityDeclaration } from '../../../shared/media-objects';
import { state } from '../../core/state';
import { heldMoment } from '../../sharing/about';
import { _folderIsAdminOnly, _folderIsLocalOnly } from '../../sharing/folders';
import { isSharedMoment } from '../../sharing/push-set';
import { isShared } from '../../sharing/scopes';

/** By the key of a media object. */
export type VisibilityRule = (key: string) => MediaVisibility;

const DEEPEST_FOLDER = 50;

/** Answers by the family's records as they are whenever it is asked. */
export function _mediaVisResolverDesk(): VisibilityRule {
  return (key) => {
    const id = mediaBaseId(key);
    try {
      const isOpen = id.startsWith('lc-') ? isLetterOpen(id) : isMomentOpen(heldMoment(id));
      return isOpen ? 'shared' : 'private';
    } catch {
      return 'private';
    }
  };
}

/** What goes with every write of that object. */
export function _mvisDecl(key: string): VisibilityDeclaration {
  return _mediaVisResolverDesk()(key) === 'shared' ? '0' : '1';
}

export function _withVis(
  entries: readonly PublishEntry[] | null | undefined,
): (PublishEntry & { priv: VisibilityDeclaration })[] {
  return (entries ?? []).map((entry) => ({ ...entry, priv: _mvisDecl(entry.eventId) }));
}

export function isMomentOpen(moment: Moment | undefined): boolean {
  if (!moment || !isSharedMoment(moment)) return false;
  const { type, folderId } = moment;
  if (_folderIsLocalOnly(folderId)) return false;
  // The health folder holds both parents' records, whoever sees the folder itself.
  if (type === 'health-record') return folderId === 'health' || !_folderIsAdminOnly(folderId);
  return isShared(moment) && !_folderIsAdminOnly(folderId);
}

function isLetterOpen(id: string): boolean {
  const { items, folders } = state.lettersCards;
  const item = Object.hasOwn(items, id) ? items[id] : undefined;
  return !!item && isShared(item) && isFolderOpen(folders, item.folderId);
}

/** A private folder closes all that lies below it, and so does one that isn't known here. */
function isFolderOpen(folders: LettersCards['folders'], folderId: string | null | undefined): boolean {
  let id = folderId;
  for (let passed = 0; id && passed < DEEPEST_FOLDER; passed++) {
    const folder = Object.hasOwn(folders, id) ? folders[id] : undefined;
    if (!folder || !isShared(folder)) return false;
    id = folder.parentId;
  }
  return !id;
}
