import type { Session } from './devtools';

/** Where the files of a page's list lie on disk, in their order; empty for one that isn't there. */
export async function pathsOf(session: Session, listId: string): Promise<string[]> {
  const { result } = await session.send('Runtime.getProperties', { objectId: listId, ownProperties: true });
  const files = result.filter(({ name }) => /^\d+$/.test(name)).map(({ value }) => value!.objectId!);
  const paths = await Promise.all(
    files.map(async (objectId) => {
      const { path } = await session.send('DOM.getFileInfo', { objectId });
      session.send('Runtime.releaseObject', { objectId }).catch(() => undefined);
      return path;
    }),
  );
  session.send('Runtime.releaseObject', { objectId: listId }).catch(() => undefined);
  return paths;
}
