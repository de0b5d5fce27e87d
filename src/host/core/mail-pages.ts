// The long texts of the family's mail, `inbox/<id>.json`: what changes in one e-mail must not write all of them again.

import { readdirSync, statSync } from 'node:fs';
import { mkdir, readFile, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import { setImmediate as turn } from 'node:timers/promises';
import type { mailPages } from '../../shared/bridge/mail-pages';
import type { Handlers } from '../../shared/bridge/table';
import type { MailPage } from '../../shared/document';
import { isRecord } from '../../shared/ops-reducer/foreign';
import { _atomicWriteSync } from './atomic-write';
import type { Host } from './host';
import { freeBytes } from './room';
import { keyToFile, type Store } from './store';

/** Where a disk tells capitals from small letters and another doesn't, one file could stand for two e-mails. */
const NAME = /^[\da-z_-]{1,100}$/;

export function mailPagesChannels(
  { dataDir, log }: Pick<Host, 'dataDir' | 'log'>,
  store: Pick<Store, 'damaged'>,
): Handlers<typeof mailPages> {
  const list = keyToFile(dataDir, 'inbox');
  const folder = join(dataDir, 'inbox');
  const fileOf = (id: string): string => join(folder, `${id}.json`);

  async function read(id: string): Promise<MailPage | null> {
    if (!NAME.test(id)) return null;
    try {
      const page: unknown = JSON.parse(await readFile(fileOf(id), 'utf8'));
      return isRecord(page) ? page : null;
    } catch (error) {
      log('mail', error);
      return null;
    }
  }

  /** The list has to be written once more before it is shorter by what lies here. */
  async function hasRoom(bytes: number): Promise<boolean> {
    const size = await stat(list).then(
      (found) => found.size,
      () => 0,
    );
    return ((await freeBytes(dataDir)) ?? Infinity) > size + bytes;
  }

  return {
    'mail-pages:read': (ids) => Promise.all(ids.map(read)),

    async 'mail-pages:keep'(pages) {
      const texts = Object.entries(pages)
        .filter(([id]) => NAME.test(id))
        .map(([id, page]) => [id, JSON.stringify(page)] as const);
      const kept: string[] = [];
      try {
        if (!(await hasRoom(texts.reduce((sum, [, text]) => sum + text.length, 0)))) return kept;
        await mkdir(folder, { recursive: true });
        for (const [id, text] of texts) {
          _atomicWriteSync(fileOf(id), text);
          kept.push(id);
          // Thousands come one after the other when an inbox of an earlier version is taken over.
          await turn();
        }
      } catch (error) {
        log('mail', error);
      }
      return kept;
    },

    async 'mail-pages:keep-only'(ids) {
      // A list that the disk didn't give may be there again at the next start, and one that was set aside may be mended.
      if (store.damaged().includes('inbox')) return;
      const lists = readdirSync(dataDir).filter((name) => name.startsWith('inbox.json.unreadable-'));
      const since = Math.max(0, ...lists.map((name) => Number(name.split('-').at(-1)) || 0));
      const names = new Set(ids.map((id) => `${id}.json`));
      const there = statSync(folder, { throwIfNoEntry: false }) ? readdirSync(folder) : [];
      for (const name of there) {
        if (names.has(name)) continue;
        const file = join(folder, name);
        const { mtimeMs } = await stat(file);
        if (mtimeMs > since) await rm(file, { force: true });
      }
    },
  };
}
