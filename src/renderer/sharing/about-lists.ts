// What `about` says of other changes, for those of lists, letters and learned sender rules. They are one kind, `list-op`, whose
// domain names the store.

import type { ListChange } from '../../shared/document';
import { find } from '../../shared/ops-reducer/by-id';
import { asId, asTime, isRecord, listIn, mapIn, own, type Fields } from '../../shared/ops-reducer/foreign';
import { _opIsPrivate } from '../core/outbox';
import { state } from '../core/state';
import { heldMoment, isOfFullCopy, timeIn, type About } from './about';
import { isAhead } from './clocks';
import { isOfFirstList } from './first-lists';
import { deletedBy, goneAt } from './gone';
import { shownAgainAt } from './list-marks';
import { isShared } from './scopes';

type Part = 'item' | 'container' | 'folder' | 'rule';

/** By the op's own `op`: what it writes or deletes, and where the deletion names that. */
const PARTS: { readonly [op: string]: readonly [part: Part, id: string] } = {
  item: ['item', 'itemId'],
  del: ['item', 'itemId'],
  container: ['container', 'containerId'],
  delContainer: ['container', 'containerId'],
  folder: ['folder', 'folderId'],
  delFolder: ['folder', 'folderId'],
  memrule: ['rule', 'email'],
  memdel: ['rule', 'email'],
};

export function aboutList(op: Fields): About {
  const { part, id } = partOf(op);
  const record = recordIn(op);
  const held = heldInList(op);
  // A full copy was made later than what it tells of; a change may tell of a record that was stamped a moment before.
  const times = [record?.updatedAt, op.ts].map(asTime);
  const at = isOfFullCopy(op) ? timeIn(op, ...times) : timeIn(op, Math.max(...times));
  const isKnown = !!held && isOfFirstList(op);
  return {
    at,
    deletedAt: goneAt(id),
    changedAt: Math.max(
      held ? lastWrittenAt(held, at, asId(op.op).startsWith('del') ? shownAgainAt(id) : []) : 0,
      op.op === 'del' ? filedAt(id) : 0,
      isKnown ? 1 : 0,
    ),
    isHidden: [held, record].some((each) => !!each && isPrivate(op.domain, part, each)),
  };
}

/** When the record was written last, by the clock that a change of it goes by: times from clocks far apart can't be compared. */
function lastWrittenAt(held: Fields, at: number, shownAt: readonly number[]): number {
  const times = [asTime(held.updatedAt), ...shownAt];
  const comparable = times.filter((each) => isAhead(each) === isAhead(at));
  return Math.max(...(comparable.length ? comparable : times));
}

/** A moment that is filed as a card brings it along, whatever was deleted before. */
function filedAt(itemId: string): number {
  const moment = heldMoment(itemId.replace(/^lc-/, ''));
  return moment?.lcItemId === itemId ? asTime(moment._at?.['folderId']) : 0;
}

/** The record that the op writes. */
export function recordIn(op: Fields): Fields | undefined {
  const record = op[partOf(op).part];
  return isRecord(record) ? record : undefined;
}

/** The record that stands here now for the one that the op writes or deletes. */
export function heldInList(op: Fields): Fields | undefined {
  const { part, id } = partOf(op);
  const { domain } = op;
  if (domain === 'memory') return own(state.memory.senderRules, id) as Fields | undefined;
  if (domain === 'letters')
    return own(state.lettersCards[part === 'item' ? 'items' : 'folders'], id) as Fields | undefined;
  const store = mapIn(state.lists as unknown as Fields, asId(domain));
  return find(listIn(store, part === 'item' ? 'items' : domain === 'shopping' ? 'cats' : 'lists'), id);
}

/** What the op changes something on, and is shared or private as a whole: a list, a note, a letter or the folder that keeps it. */
export function listOf(op: Fields): Fields | undefined {
  const held = heldInList(op);
  if (op.domain === 'letters') return keptBy(held ?? recordIn(op)) ?? held;
  if (op.domain === 'notes' || op.op === 'container' || op.op === 'delContainer') return held;
  const { listId, catId = listId } = (op.op === 'item' ? recordIn(op) : held) ?? {};
  return asId(catId) ? heldInList({ ...op, op: 'container', container: { id: catId } }) : undefined;
}

/** A letter itself, or the nearest folder above it, that is private. */
function keptBy(letter: Fields | undefined): Fields | undefined {
  const { folders } = state.lettersCards;
  let each = letter;
  for (const above = new Set<Fields>(); each && !above.has(each);) {
    if (!isShared(each)) return each;
    above.add(each);
    each = own(folders, asId(each.folderId ?? each.parentId)) as Fields | undefined;
  }
  return undefined;
}

/** What is on the list that the op deletes. */
export function itemsOnList({ domain, containerId }: Fields): Fields[] {
  const items = listIn(mapIn(state.lists as unknown as Fields, asId(domain)), 'items') as Fields[];
  return items.filter((item) => asId(item.listId ?? item.catId) === asId(containerId));
}

/** Of a list its items, of a folder of letters what lies in it: each in the change that tells of it. */
export function whatIsOn(op: Fields): Fields[] {
  const { domain } = op;
  const id = op.op === 'item' ? '' : asId(recordIn(op)?.id) || deletedBy(op);
  if (!id) return [];
  if (domain !== 'letters')
    return itemsOnList({ domain, containerId: id }).map((item) => ({ domain, op: 'item', item }));
  const { items, folders } = state.lettersCards;
  return [
    ...Object.values(items)
      .filter(({ folderId }) => folderId === id)
      .map((item) => ({ domain, op: 'item', item })),
    ...Object.values(folders)
      .filter(({ parentId }) => parentId === id)
      .map((folder) => ({ domain, op: 'folder', folder })),
  ];
}

function partOf(op: Fields): { part: Part; id: string } {
  const name = asId(op.op);
  const [part, idField] = Object.hasOwn(PARTS, name) ? PARTS[name]! : PARTS['item']!;
  const record = op[part];
  const id = isRecord(record) ? record[part === 'rule' ? 'email' : 'id'] : op[idField];
  return { part, id: asId(id) };
}

function isPrivate(domain: unknown, part: Part, record: Fields): boolean {
  return part !== 'rule' && _opIsPrivate({ domain, op: part, [part]: record } as unknown as ListChange);
}
