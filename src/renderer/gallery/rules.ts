// What the drawings gallery holds, and under which of its tabs.

import type { Moment } from '../../shared/document';
import { _photoSrc } from '../core/outbox';
import { state } from '../core/state';
import { takenAt } from '../folders/order';
import { galleryFolders } from '../folders/rules';

/** A tab's pictures, newest first: `all`, a child's drawings, or a collection with whatever is filed in it. */
export function galleryEvents(tab: string): Moment[] {
  const collections = new Set(galleryFolders().map(({ id }) => id));
  const belongs = ({ type, kidId, folderId }: Moment): boolean => {
    if (collections.has(tab)) return folderId === tab;
    if (type !== 'drawing') return tab === 'all' && !!folderId && collections.has(folderId);
    return tab === 'all' || kidId === tab;
  };
  const shown = state.events.filter((moment) => belongs(moment) && _photoSrc(moment.photo));
  const times = new Map(shown.map((moment) => [moment, takenAt(moment)]));
  return shown.toSorted((a, b) => times.get(b)! - times.get(a)!);
}

/** The chosen tab while it exists; the first child's at first. */
export function galleryTab(): string {
  const { galleryKid, family } = state;
  if (!galleryKid) return family[0]?.id ?? 'all';
  const exists = [...family, ...galleryFolders()].some(({ id }) => id === galleryKid);
  return exists ? galleryKid : 'all';
}

/** Where a new picture goes: to the tab's child or collection, from "All" to the first child. */
export function placeForNew(tab: string): { kidId: string | null; folderId: string | null } {
  if (galleryFolders().some(({ id }) => id === tab)) return { kidId: null, folderId: tab };
  return { kidId: tab === 'all' ? (state.family[0]?.id ?? null) : tab, folderId: null };
}
