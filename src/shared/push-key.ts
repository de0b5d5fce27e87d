// By what this computer tells whether a record has travelled to the family's mailbox.

export interface Pushed {
  id?: unknown;
  kind?: unknown;
  updatedAt?: unknown;
}

/** Null for an item without an id, which travels every time. Each revision of a calendar entry has its own key. */
export function _pushKey({ id, kind, updatedAt }: Pushed): string | null {
  if (!id) return null;
  return kind === 'calendar' ? `${id as string}@${(updatedAt as number) || 0}` : String(id as string);
}
