// What parents keep to themselves and share again, at random, and what is kept from the other one.

import { containersIn, sharedLists } from '../../../shared/ops-reducer/shared-records';
import { isShared } from '../../sharing/scopes';
import type { Deed, Draw } from './fake-deeds';
import type { Op, Page } from './fake-family';

/** In the areas of the other deeds. */
export function hidingOn(page: Page, upTo: Draw): Deed[][] {
  const { state, role, visibility } = page;
  const recent = <T>(list: readonly T[]): T | undefined => list.slice(-2)[upTo(Math.min(2, list.length))];
  const folder = recent(foldersOf(page));
  const record = recent(state.events.filter(({ type }) => type === 'health-record'));
  const date = recent(state.calendar.events);
  const { shopping, recipes, wishlist, notes } = state.lists;
  const ofFolder: Deed = () => {
    if (!folder || role !== 'admin') return;
    return page.folders.setFolderVisibility(folder.id, {
      visibility: visibility.isKeptToAdmin(folder.id) ? 'family' : 'custom',
    });
  };
  // "Where does it live?": on this computer only, or with the family.
  const ofReach: Deed = () => {
    if (!folder || role !== 'admin') return;
    page.folders._setFolderReach(folder.id, visibility._folderIsLocalOnly(folder.id) ? 'cloud' : 'local');
  };
  const toggle = (one: { id: string } | undefined, change: (id: string) => unknown) => () =>
    one && change(one.id);
  return [
    [ofFolder, ofFolder, () => record && page.records.changeRecord(record, { scope: other(record) })],
    [ofFolder, ofReach],
    [() => date && page.calendar.changeCalEvent(date.id, (event) => ({ scope: other(event) }))],
    [
      toggle(recent(shopping.cats), page.shopping.toggleShopCatScope),
      toggle(recent(recipes.lists), page.recipes.toggleRecipeListScope),
      toggle(recent(wishlist.lists), page.wishlist.toggleWishlistScope),
      toggle(recent(notes.items), page.notes.toggleNoteScope),
    ],
    [
      toggle(recent(Object.values(state.lettersCards.items)), page.letters.lcToggleItemScope),
      toggle(recent(Object.values(state.lettersCards.folders)), page.lettersFolders.lcToggleFolderScope),
    ],
  ];
}

export async function shareAll(page: Page): Promise<void> {
  const { state, role, visibility } = page;
  const { shopping, recipes, wishlist, notes } = state.lists;
  const { folders, items } = state.lettersCards;
  const shut = <T extends object>(records: readonly T[]) => records.filter((each) => !isShared(each));
  for (const { id } of role === 'admin' ? foldersOf(page) : [])
    if (visibility.isKeptToAdmin(id)) await page.folders.setFolderVisibility(id, { visibility: 'family' });
  for (const { id } of role === 'admin' ? foldersOf(page) : [])
    if (visibility._folderIsLocalOnly(id)) page.folders._setFolderReach(id, 'cloud');
  for (const { id } of shut(shopping.cats)) await page.shopping.toggleShopCatScope(id);
  for (const { id } of shut(recipes.lists)) await page.recipes.toggleRecipeListScope(id);
  for (const { id } of shut(wishlist.lists)) await page.wishlist.toggleWishlistScope(id);
  for (const { id } of shut(notes.items)) await page.notes.toggleNoteScope(id);
  for (const { id } of shut(Object.values(folders))) await page.lettersFolders.lcToggleFolderScope(id);
  for (const { id } of shut(Object.values(items))) await page.letters.lcToggleItemScope(id);
  for (const record of shut(state.events)) page.records.changeRecord(record, { scope: 'shared' });
  for (const { id } of shut(state.calendar.events))
    await page.calendar.changeCalEvent(id, () => ({ scope: 'shared' }));
}

/** What is kept from the other parent now. */
export function keptBack(page: Page): Op[] {
  return recordsOf(page).flatMap(([record, isHidden]) => (isHidden ? record : []));
}

/** The words of such records that stand in what leaves this computer, and in nothing that was `told` before. */
export function leakedIn(ops: readonly Op[], page: Page, told: Set<unknown>): string[] {
  const wordsOf = (hidden: boolean) =>
    recordsOf(page).flatMap(([{ text, title, name }, isHidden]) =>
      isHidden === hidden ? [text ?? title ?? name] : [],
    );
  const leaving = new Set<unknown>();
  JSON.stringify(ops, (key, value: unknown) => (/id$/i.test(key) || leaving.add(value), value));
  const known = new Set([...told, ...wordsOf(false)]);
  for (const word of leaving) told.add(word);
  return wordsOf(true).filter((word) => word && leaving.has(word) && !known.has(word));
}

function recordsOf({ state, outbox, pushSet }: Page): [record: Op, isHidden: boolean][] {
  const { events, lists, lettersCards, calendar } = state;
  const inList = (domain: string, op: string, records: readonly object[]) =>
    records.map((record) => [record, outbox._opIsPrivate({ domain, op, [op]: record } as never)]);
  return [
    ...events.map((moment) => [moment, !pushSet.mayLeave(moment, 'both parents')]),
    ...calendar.events.map((event) => [event, !pushSet.isSharedEvent(event)]),
    ...inList('letters', 'item', Object.values(lettersCards.items)),
    ...inList('letters', 'folder', Object.values(lettersCards.folders)),
    ...sharedLists.flatMap(([domain]) => [
      ...inList(domain, 'container', containersIn(lists[domain])),
      ...inList(domain, 'item', lists[domain].items),
    ]),
  ] as [Op, boolean][];
}

function foldersOf({ state }: Page) {
  return (state.config.folders ?? []).filter(({ isSystem }) => !isSystem);
}

function other({ scope }: { scope?: string | undefined }): 'private' | 'shared' {
  return scope === 'private' ? 'shared' : 'private';
}
