import { withBoth } from './both-texts';

/**
 * What a parent has changed in a form since it showed the record. The rest is left alone: another device may have changed it
 * in the meantime. `held` is the record as it is now: a text of several lines keeps what was written in it there.
 */
export function changedFields<Fields extends object>(
  typed: Fields,
  shown: { readonly [name in keyof Fields]?: unknown },
  held: { readonly [name in keyof Fields]?: unknown } = shown,
): Partial<Fields> {
  const names = Object.keys(typed) as (keyof Fields)[];
  const changed = names.filter((name) => JSON.stringify(typed[name]) !== JSON.stringify(shown[name]));
  const both = (name: keyof Fields): unknown => {
    const texts = [shown[name], held[name], typed[name]].map((text) =>
      typeof text === 'string' ? text.trim() : '',
    );
    return texts.some((text) => text.includes('\n'))
      ? withBoth(...(texts as [string, string, string]))
      : typed[name];
  };
  return Object.fromEntries(changed.map((name) => [name, both(name)])) as Partial<Fields>;
}

/** What a record says but for these fields, to tell whether another one says the same. A blank field is as good as none. */
export function contentOf(record: object, without: readonly string[]): string {
  const said = Object.entries(record).filter(([name, value]) => !!value && !without.includes(name));
  return JSON.stringify(said.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}
