// Letters and cards as records: what a parent does with them, without the screen.

import type { LettersItem } from '../../shared/document';
import { _lcWireItem, _lid, emitListOp } from '../core/outbox';
import { state } from '../core/state';
import { refresh } from '../core/views';
import { keepChange, type Change } from '../sharing/change';

/** What a letter or card says, beside its stamps. */
export type LetterFields = Partial<Omit<LettersItem, 'id' | 'owner' | 'createdAt' | 'updatedAt'>>;

/** Adds a letter or card, at the top unless it names a folder. Answers whether it is on disk. */
export function addLettersItem(
  fields: LetterFields,
  told: Pick<Change, 'say' | 'sync'> = {},
): Promise<boolean> {
  const now = Date.now();
  const item: LettersItem = {
    kind: 'letter',
    folderId: null,
    from: '',
    kidId: null,
    occasion: '',
    subject: '',
    text: '',
    photo: '',
    scope: 'shared',
    ...fields,
    id: _lid('lc', now),
    createdAt: now,
    updatedAt: now,
  };
  state.lettersCards.items[item.id] = item;
  return keepItem(item, told);
}

function keepItem(item: LettersItem, told: Pick<Change, 'say' | 'sync'>): Promise<boolean> {
  return keepLetters(() => emitListOp({ domain: 'letters', op: 'item', item: _lcWireItem(item) }), told);
}

function keepLetters(tell: () => void, told: Pick<Change, 'say' | 'sync'> = {}): Promise<boolean> {
  return keepChange('lettersCards', { tell, draw: () => refresh('letters'), ...told });
}
