/**
 * What a parent has changed in a form since it showed the record. The rest is left alone: another device may have changed it
 * in the meantime.
 */
export function changedFields<Fields extends object>(
  typed: Fields,
  shown: { readonly [name in keyof Fields]?: unknown },
): Partial<Fields> {
  const names = Object.keys(typed) as (keyof Fields)[];
  const changed = names.filter((name) => JSON.stringify(typed[name]) !== JSON.stringify(shown[name]));
  return Object.fromEntries(changed.map((name) => [name, typed[name]])) as Partial<Fields>;
}

/** What a record says but for these fields, to tell whether another one says the same. A blank field is as good as none. */
export function contentOf(record: object, without: readonly string[]): string {
  const said = Object.entries(record).filter(([name, value]) => !!value && !without.includes(name));
  return JSON.stringify(said.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}
