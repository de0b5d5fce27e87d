// Letters and cards as records: what a parent does with them, without the screen.

import type { LettersItem, Moment } from '../../shared/document';
import { ask } from '../core/forms/dialogs';
import { letGo } from '../core/records/loose-files';
import { _lcFolderPrivate, _lid, emitListOp } from '../core/outbox';
import { state, type Store } from '../core/state';
import { refresh } from '../core/views';
import { filesOf, forgetDrained } from '../moments/media-files';
import { keepChange, stamp, type Change } from '../sharing/change';
import { shutAt } from '../sharing/list-marks';
import { isShared } from '../sharing/scopes';
import { isPhonesToSay, mayHide, privateFromNow, sharedWords } from '../sharing/stays-here';
import { toggleScope } from '../sharing/whole-list';
import { choosePhoto } from './photo';
import { lettersFolder, lettersItem } from './tree';

type Words = Pick<
  LettersItem,
  'kind' | 'folderId' | 'from' | 'kidId' | 'occasion' | 'subject' | 'text' | 'scope' | 'createdAt'
>;

export interface LetterFields extends Partial<Words> {
  /** The file of a picture that a parent picked; the empty text takes out the one that is there. */
  photo?: string;
}

type Told = Pick<Change, 'say' | 'sync'>;

/**
 * Adds a letter or card, at the top unless it names a folder. Answers whether it is on disk. `id`: for one that is to be known
 * again on each of the family's computers.
 */
export function addLettersItem(fields: LetterFields, told?: Told, id = _lid('lc')): Promise<boolean> {
  const now = Date.now();
  const item: LettersItem = {
    id,
    kind: 'letter',
    folderId: null,
    from: '',
    kidId: null,
    occasion: '',
    subject: '',
    text: '',
    photo: '',
    scope: 'shared',
    createdAt: now,
    updatedAt: now,
  };
  state.lettersCards.items[item.id] = item;
  write(item, fields);
  return keepItem(item, told);
}

export function changeLettersItem(item: LettersItem, fields: LetterFields, told?: Told): Promise<boolean> {
  write(stamp(item), fields);
  return keepItem(item, told);
}

export async function lcToggleItemScope(id: string): Promise<void> {
  const item = lettersItem(id);
  if (!item || !mayHide(item)) return;
  const scope = isShared(item) ? 'private' : 'shared';
  const tell = () => toggleScope({ domain: 'letters', op: 'item', item });
  await keepLetters({ tell, ...scopeSaid(scope, item.folderId) });
}

/** Moves a letter into a folder, or to the top. A card that was made of a moment moves with that. */
export async function moveLettersItem(id: string, folderId: string | null): Promise<void> {
  const item = lettersItem(id);
  const folder = lettersFolder(folderId);
  if (!item || (folderId && !folder)) return;
  const wasOpen = isOpen(item);
  const place = folder ? `📁 ${folder.name}` : 'the top level';
  const closes = wasOpen && !isPhonesToSay(item) && _lcFolderPrivate(folderId) ? ` ${privateFromNow()}` : '';
  await changeLettersItem(item, { folderId: folder?.id ?? null }, { say: `Moved to ${place} ✓${closes}` });
}

export async function lcDeleteItem(id: string): Promise<void> {
  const shown = lettersItem(id);
  if (!shown || !(await ask(`Delete this ${shown.kind === 'card' ? 'card' : 'letter'}?`, 'Delete'))) return;
  const item = lettersItem(id);
  if (item) await deleteLetters([item], [], { say: 'Deleted' });
}

/** On all devices, whoever sees them. */
export async function deleteLetters(
  letters: readonly LettersItem[],
  folderIds: readonly string[],
  told?: Told,
): Promise<void> {
  const { items, folders } = state.lettersCards;
  const files = letters.map(({ id }) => filesOf(id));
  const isUnlinked = letters.map(({ id }) => _lcUnlinkEvent(id)).includes(true);
  const tell = (): void => {
    for (const { id } of letters) {
      emitListOp({ domain: 'letters', op: 'del', itemId: id });
      delete items[id];
    }
    for (const folderId of folderIds) {
      // Of a private one others may hold letters that were refused here.
      const again = shutAt(folderId);
      emitListOp({ domain: 'letters', op: 'delFolder', folderId, ...(again && { again }) });
      delete folders[folderId];
    }
  };
  await keepLetters({ tell, ...told }, isUnlinked ? ['events'] : []);
  for (const [i, { id }] of letters.entries()) {
    void letGo(files[i], id);
    forgetDrained(id);
  }
}

/** The moment that a card was made of stays in the timeline. The caller saves it. */
export function _lcUnlinkEvent(itemId: string): boolean {
  const moment = momentOf(itemId);
  if (!moment) return false;
  delete moment.lcItemId;
  if (moment.folderId === 'letters') moment.folderId = null;
  stamp(moment);
  return true;
}

export function momentOf(itemId: string): Moment | undefined {
  return state.events.find(({ lcItemId }) => lcItemId === itemId);
}

/** What a parent hears of a new scope. */
export function scopeSaid(scope: 'shared' | 'private', within: string | null | undefined): Told {
  if (_lcFolderPrivate(within)) return { say: '🔒 Its folder is private, and so is all that lies in it' };
  return scope === 'shared'
    ? { say: sharedWords('👪 Shared with co-parent'), sync: true }
    : { say: `🔒 ${privateFromNow()}` };
}

/** `changed`: what else is to be saved. */
export function keepLetters(change: Change, changed: readonly Store[] = []): Promise<boolean> {
  return keepChange(['lettersCards', ...changed], { draw: () => refresh('letters'), say: '', ...change });
}

function tellOfItem(item: LettersItem): void {
  emitListOp({ domain: 'letters', op: 'item', item });
}

function keepItem(item: LettersItem, told?: Told): Promise<boolean> {
  return keepLetters({ tell: () => tellOfItem(item), ...told });
}

function write(item: LettersItem, { photo, ...words }: LetterFields): void {
  Object.assign(item, words);
  if (photo !== undefined && photo !== item.photo) choosePhoto(item, photo);
}

function isOpen(item: LettersItem): boolean {
  return isShared(item) && !_lcFolderPrivate(item.folderId);
}
