// Ops and stored records are foreign data: any field may be missing or hold anything, and ids and addresses become
// keys of maps. A name such as `constructor` or `__proto__` is a key like any other here.

export type Fields = { [name: string]: unknown };

export function isRecord(value: unknown): value is Fields {
  return typeof value === 'object' && value !== null && !Array.isArray(value);
}

/** An id as a map's key; blank for what can't be one. Older records have numbers for ids. */
export function asId(value: unknown): string {
  if (typeof value === 'string') return value;
  return typeof value === 'number' && value !== 0 && Number.isFinite(value) ? String(value) : '';
}

export function asText(value: unknown): string {
  return typeof value === 'string' ? value : '';
}

/** Milliseconds; 0 for none. */
export function asTime(value: unknown): number {
  return typeof value === 'number' && Number.isFinite(value) ? value : 0;
}

/** What the map holds under the key itself, never what it inherits. */
export function own(map: Fields, key: string): unknown {
  return Object.hasOwn(map, key) ? map[key] : undefined;
}

export function put(map: Fields, key: string, value: unknown): void {
  if (key === '__proto__') {
    // An assignment would exchange the map's prototype.
    Object.defineProperty(map, key, { value, enumerable: true, configurable: true, writable: true });
  } else {
    map[key] = value;
  }
}

/** The list under the key, or an empty one that belongs to nobody: to read from. */
export function listIn(owner: Fields, key: string): unknown[] {
  const list = owner[key];
  return Array.isArray(list) ? list : [];
}

/** The list under the key, made when it is missing: to write into. */
export function ensureList(owner: Fields, key: string): unknown[] {
  const list = owner[key];
  if (Array.isArray(list)) return list;
  const made: unknown[] = [];
  owner[key] = made;
  return made;
}

/** The map under the key, or an empty one that belongs to nobody: to read from. */
export function mapIn(owner: Fields, key: string): Fields {
  const map = owner[key];
  return isRecord(map) ? map : {};
}

/** The map under the key, made when it is missing: to write into. */
export function ensureMap(owner: Fields, key: string): Fields {
  const map = owner[key];
  if (isRecord(map)) return map;
  const made: Fields = {};
  owner[key] = made;
  return made;
}
