import { withBoth } from './both-texts';

/**
 * What a parent has changed in a form since it showed the record. The rest is left alone: another device may have changed it
 * in the meantime. `now` names the long texts among the fields, with what the record says in them by now: what was written into
 * one of them there stays too.
 */
export function changedFields<Fields extends object>(
  typed: Fields,
  shown: { readonly [name in keyof Fields]?: unknown },
  now: { readonly [name in keyof Fields]?: string | null | undefined } = {},
): Partial<Fields> {
  const names = Object.keys(typed) as (keyof Fields)[];
  const changed = names.filter((name) => JSON.stringify(typed[name]) !== JSON.stringify(shown[name]));
  const said = (name: keyof Fields): unknown =>
    name in now ? withBoth(shown[name] as string, now[name], typed[name] as string) : typed[name];
  return Object.fromEntries(changed.map((name) => [name, said(name)])) as Partial<Fields>;
}

/** What a record says but for these fields, to tell whether another one says the same. A blank field is as good as none. */
export function contentOf(record: object, without: readonly string[]): string {
  const said = Object.entries(record).filter(([name, value]) => !!value && !without.includes(name));
  return JSON.stringify(said.toSorted(([a], [b]) => (a < b ? -1 : 1)));
}
