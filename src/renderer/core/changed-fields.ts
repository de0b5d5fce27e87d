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
