// The outbox: every change that the family's other devices must learn waits here as one op. A sync pass hands the
// whole outbox to its transport each time, which leaves out what it has sent before.

import type {
  DocumentOp,
  LettersItem,
  ListChange,
  ListContainer,
  Milliseconds,
  PhotoField,
  QueuedOp,
  Scope,
} from '../../shared/document';
import { containersIn, SHARED_LISTS } from '../../shared/ops-reducer/shared-records';
import { onceABurst } from './burst';
import { call } from './hooks';
import { saveListOps, state } from './state';

declare module './hooks' {
  interface Hooks {
    /** The file that a phone's photo or video was stored under when it came home; blank when none did. */
    _drainedItemPath(id: string): string;
    /** Stamps a change, and the list record in it, later than what it changes: the latest change of each thing stands. */
    stampChange(op: object): number;
    /** On a computer that keeps the archive: whether a change is told to nobody, as long as it does. */
    isKeptBeside(op: object): boolean;
  }
}

/** How many ops stay in the outbox after a push took them, so that a device which was away still finds them. */
const KEPT = 600;
/** Letters folders that are followed upwards; a damaged tree may go round in circles. */
const DEEPEST_FOLDER = 50;

const taken = new WeakSet<QueuedOp>();

/**
 * Queues a change of lists, letters or sender rules, unless it shows something private. A deletion is told before the record
 * goes, or it couldn't be stamped later than that. `at`: as for `emitSyncOp`.
 */
export function emitListOp(
  change: ListChange & Pick<QueuedOp, 'again'> & { id?: string },
  at?: Milliseconds,
): void {
  const op = Object.assign(change, { kind: 'list-op' as const });
  if (call('isKeptBeside', op) || _opIsPrivate(change)) return;
  if (change.domain === 'letters' && change.op === 'item') change.item = _lcWireItem(change.item);
  queue(op, at);
}

/** Queues an op of any other kind. `at`: when it was done, for what is told only later. */
export function emitSyncOp(op: DocumentOp, at?: Milliseconds): void {
  if (!call('isKeptBeside', op)) queue(op, at);
}

/**
 * A sync pass says that its transport took these ops of the outbox. Only such ops ever leave it: what no push has
 * taken yet waits, however long the computer is offline.
 */
export function outboxTaken(ops: readonly QueuedOp[]): void {
  for (const op of ops) taken.add(op);
}

/** What no transport has yet: its pictures stay, whatever became of the records. */
export function waitingOps(): QueuedOp[] {
  return state.listOps.filter((op) => !taken.has(op));
}

/** Whether an op would show the family's other devices something private. Deletes never do. */
export function _opIsPrivate(op: ListChange | null | undefined): boolean {
  if (!op) return false;
  if (op.domain === 'letters') {
    if (op.op === 'item') return !!op.item && (_lcFolderPrivate(op.item.folderId) || isPrivate(op.item));
    if (op.op === 'folder')
      return !!op.folder && (isPrivate(op.folder) || _lcFolderPrivate(op.folder.parentId));
    return false;
  }
  if (op.op === 'container') return isPrivate(op.container);
  if (op.op !== 'item') return false;
  if (op.domain === 'notes') return isPrivate(op.item);
  return isPrivate(containerOf(op));
}

/** Whether a letters folder or one above it is private. */
export function _lcFolderPrivate(folderId: string | null | undefined): boolean {
  const { folders } = state.lettersCards;
  let id = folderId;
  for (let looked = 0; id && looked < DEEPEST_FOLDER; looked++) {
    const folder = folders[id];
    if (!folder) return false;
    if (isPrivate(folder)) return true;
    id = folder.parentId;
  }
  return false;
}

/** A letters item as other devices get it: a photo that is on the relay is named by its flag, never by a path here. */
export function _lcWireItem(item: LettersItem): LettersItem {
  if (!_photoFlag(item.photo) && !item._photoRef && !call('_drainedItemPath', item.id)) return item;
  const { _photoRef, ...wire } = item;
  return { ...wire, photo: 1 };
}

/** A new record id: `td-mb1x2y3z-0f3a9c`. */
export function _lid(prefix: string, now = Date.now()): string {
  // Steps through all six-digit numbers before one returns. The relay takes each op id once, so two ops of one burst
  // that happened to draw the same number would be one op too few.
  drawn = (drawn + 0x9e3779) % 0x1000000;
  return `${prefix}-${now.toString(36)}-${drawn.toString(16).padStart(6, '0')}`;
}

let drawn = Math.floor(Math.random() * 0x1000000);

/** Whether a photo field only says that the picture is on the relay. */
export function _photoFlag(photo: unknown): boolean {
  return photo === 1 || photo === true || photo === '1';
}

/** A photo field as a picture that can be shown, a path or a data URL; blank when there is none here. */
export function _photoSrc(photo: PhotoField | undefined): string {
  return !photo || _photoFlag(photo) ? '' : String(photo);
}

/** The outbox takes a copy: what happens to the record later belongs to a later op. */
function queue(op: { id?: string }, at?: Milliseconds): void {
  Object.assign(op, { id: op.id || _lid('op'), ts: at ?? call('stampChange', op) ?? Date.now() });
  state.listOps.push(structuredClone(op) as QueuedOp);
  saveOutbox();
}

/** One write for all ops of a burst. It never waits for an earlier one: the app may be closing. */
const saveOutbox = onceABurst(() => {
  dropOldest();
  // An op that the disk refuses still travels from memory.
  void saveListOps();
});

/** Not as soon as a push took them: the same pass still compares what arrives with the changes made here. */
function dropOldest(): void {
  let excess = state.listOps.filter((op) => taken.has(op)).length - KEPT;
  if (excess > 0) state.listOps = state.listOps.filter((op) => !(taken.has(op) && excess-- > 0));
}

function isPrivate(record: { scope?: Scope } | null | undefined): boolean {
  return !!record?.scope && record.scope !== 'shared';
}

/** The list that an item stands in; its scope decides for all its items. */
function containerOf(op: ListChange & { op: 'item' }): ListContainer | undefined {
  // A phone has lists of its own, and a later one may have more.
  if (op.domain === 'letters' || !op.item || !Object.hasOwn(SHARED_LISTS, op.domain)) return undefined;
  const { itemField = 'listId' } = SHARED_LISTS[op.domain];
  const held = (op.item as { [field in typeof itemField]?: string })[itemField];
  return containersIn(state.lists[op.domain]).find(({ id }) => id === held);
}
