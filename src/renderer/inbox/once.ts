const underWay = new WeakSet<object>();

/** A double click is one wish: while something is being done with `thing`, nothing more is. */
export async function once<T>(thing: object, run: () => Promise<T>): Promise<T | undefined> {
  if (underWay.has(thing)) return undefined;
  underWay.add(thing);
  try {
    return await run();
  } finally {
    underWay.delete(thing);
  }
}
