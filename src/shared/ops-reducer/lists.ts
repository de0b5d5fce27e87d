// Changes of lists, letters and learned sender rules: one kind of op, whose domain names the store.

import { sharedLists } from './shared-records';
import { append, find, remove, removeWhere, replace } from './by-id';
import { isAtLeastAsNew, isFromOtherParent, stampOwner, type AddEffect, type Fold } from './fold';
import { asId, asText, ensureList, ensureMap, isRecord, listIn, mapIn, type Fields } from './foreign';
import { applyLettersOp, applyMemoryOp } from './letters';

interface Domain {
  /** The key of its lists or categories, and the item's field that names one. */
  containers?: string;
  itemField?: string;
  hasItems: boolean;
}

const domains = new Map<unknown, Domain>([
  ...sharedLists.map(([name, list]) => [name, { ...list, hasItems: true }] as const),
  ['custom', { hasItems: false }],
]);

export function listOp(state: Fields, op: Fields, fold: Fold): boolean {
  // The op may remove what these tell of.
  const ticked = tickedTodo(state, op, fold.myRole);
  const recipes = recipesOfDeletedList(state, op);

  if (!applyListOp(state, op, fold.now, fold.effect, fold.myRole).changed) return false;
  fold.effect({ persist: 'lists' });
  if (op.domain === 'recipes') tellRecipePhotos(op, recipes, fold.effect);
  if (ticked) {
    fold.effect({ notify: { type: 'todoDone', text: asText(ticked.text) || 'a to-do' } });
  } else if (isFromOtherParent(op, fold.myRole) && op.domain !== 'memory') {
    fold.effect({ notify: { type: 'list' } });
  }
  return true;
}

/** The rule alone, for devices that tell of the change in their own way. */
export function applyListOp(
  state: object,
  op: unknown,
  now: () => number,
  effect: AddEffect,
  myRole: string,
): { changed: boolean } {
  return { changed: isRecord(op) && change(state as Fields, op, now, effect, myRole) };
}

function change(state: Fields, op: Fields, now: () => number, effect: AddEffect, myRole: string): boolean {
  if (op.domain === 'memory') return applyMemoryOp(state, op);
  if (op.domain === 'letters') return applyLettersOp(state, op, now, effect, myRole);
  const domain = domains.get(op.domain);
  if (!domain) return false;
  switch (op.op) {
    case 'item':
      return writeItem(state, op, effect, myRole);
    case 'del':
      return deleteItem(state, op, effect);
    case 'container':
      return writeContainer(state, op, domain, myRole);
    case 'delContainer':
      return deleteContainer(state, op, domain);
    default:
      return false;
  }
}

function writeItem(state: Fields, op: Fields, effect: AddEffect, myRole: string): boolean {
  const id = isRecord(op.item) ? asId(op.item.id) : '';
  if (!id) return false;
  const item = op.item as Fields;
  const items = ensureList(ensureDomain(state, op.domain as string), 'items');
  const held = find(items, id);
  if (!held) {
    append(items, stampOwner(item, undefined, op, myRole));
    return true;
  }
  if (!isAtLeastAsNew(item, held)) return false;
  if (op.domain === 'todo' && item.done && !held.done) dropCalendarEntry(held, effect);
  replace(items, id, stampOwner(item, held, op, myRole));
  return true;
}

function deleteItem(state: Fields, op: Fields, effect: AddEffect): boolean {
  const items = listIn(heldDomain(state, op.domain), 'items');
  const id = asId(op.itemId);
  const held = find(items, id);
  if (!held) return false;
  if (op.domain === 'todo') dropCalendarEntry(held, effect);
  return remove(items, id);
}

function writeContainer(state: Fields, op: Fields, domain: Domain, myRole: string): boolean {
  const id = isRecord(op.container) ? asId(op.container.id) : '';
  if (!id || !domain.containers) return false;
  const container = op.container as Fields;
  const containers = ensureDomain(state, op.domain as string)[domain.containers];
  if (!Array.isArray(containers)) return false;
  const held = find(containers, id);
  if (held) replace(containers, id, stampOwner({ ...held, ...container }, held, op, myRole));
  else append(containers, stampOwner(container, undefined, op, myRole));
  return true;
}

function deleteContainer(state: Fields, op: Fields, { containers, itemField }: Domain): boolean {
  const id = asId(op.containerId);
  const store = heldDomain(state, op.domain);
  if (!containers || !itemField || !remove(listIn(store, containers), id)) return false;
  removeWhere(listIn(store, 'items'), (item) => asId(item[itemField]) === id);
  return true;
}

/** A to-do that is done or gone needs no entry in the calendar. */
function dropCalendarEntry(todo: Fields, effect: AddEffect): void {
  const id = asId(todo.calEventId);
  if (id) effect({ calEventDelete: id });
}

function heldDomain(state: Fields, domain: unknown): Fields {
  return mapIn(mapIn(state, 'lists'), domain as string);
}

function ensureDomain(state: Fields, wanted: string): Fields {
  const lists = ensureMap(state, 'lists');
  for (const [name, { containers, hasItems }] of domains as Map<string, Domain>) {
    if (isRecord(lists[name])) continue;
    const made: Fields = {};
    if (containers) made[containers] = [];
    if (hasItems) made.items = [];
    lists[name] = made;
  }
  return lists[wanted] as Fields;
}

/** The to-do that the other parent ticks off with this op. */
function tickedTodo(state: Fields, op: Fields, myRole: string): Fields | undefined {
  if (op.domain !== 'todo' || op.op !== 'item' || !isRecord(op.item) || !op.item.done) return undefined;
  if (!isFromOtherParent(op, myRole)) return undefined;
  return find(listIn(heldDomain(state, 'todo'), 'items'), asId(op.item.id))?.done ? undefined : op.item;
}

function recipesOfDeletedList(state: Fields, op: Fields): string[] {
  const id = asId(op.containerId);
  if (op.domain !== 'recipes' || op.op !== 'delContainer' || !id) return [];
  return listIn(heldDomain(state, 'recipes'), 'items')
    .filter((item): item is Fields => isRecord(item) && asId(item.listId) === id)
    .map((item) => asId(item.id))
    .filter(Boolean);
}

function tellRecipePhotos(op: Fields, ofDeletedList: string[], effect: AddEffect): void {
  let gone = ofDeletedList;
  if (op.op === 'item' && isRecord(op.item)) {
    const id = asId(op.item.id);
    const photo = asText(op.item.photo);
    if (photo.startsWith('data:')) effect({ listPhoto: { domain: 'recipes', id, photo } });
    if (!op.item.photo) gone = [id];
  } else if (op.op === 'del') {
    gone = [asId(op.itemId)];
  }
  if (gone.length > 0) effect({ listPhotoDel: { domain: 'recipes', ids: gone } });
}
