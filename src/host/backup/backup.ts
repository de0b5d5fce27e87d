// What the page asks of a backup: where it can go, make one, show it, bring one back.

import { existsSync } from 'node:fs';
import { join, resolve } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import type { backup, RestoreResult } from '../../shared/bridge/backup';
import type { Handlers } from '../../shared/bridge/table';
import type { Failure } from '../../shared/result';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';
import { ensureDataDir } from '../core/store';
import type { Destinations } from './destinations';
import { runBundle } from './export-bundle';
import { prepareRestore, prepareTakeBack, type Restored } from './restore';
import { familyIn } from '../sync/family-folders';
import { familiesIn } from './restored-paths';
import { clearIncoming, setAsideOf } from './set-aside';

/** The page says what happens before it goes. */
const RESTART_MS = 900;

export function backupChannels(
  host: Pick<Host, 'dataDir' | 'version' | 'settings' | 'shell' | 'emit' | 'now' | 'log'>,
  places: Pick<Destinations, 'list' | 'isExternal' | 'isInCloud'>,
  exit: () => void = () => process.exit(0),
): Handlers<typeof backup> {
  const { dataDir, version, settings, shell, emit, now, log } = host;
  /** Both read or replace the whole archive, and neither may meet the other. */
  let isBusy = false;
  /** A backup stands ready to take the data folder's place; until the app has ended nothing may touch either. */
  let isLeaving = false;
  /** Where backups went since the app started. */
  const made = new Set<string>();
  /** What a restore left that was cut off. */
  const cleared = clearIncoming(dataDir).catch((error: unknown) => log('restore', error));

  async function alone<Answer>(act: () => Promise<Answer | Failure>): Promise<Answer | Failure> {
    if (isBusy)
      return { ok: false, error: 'A backup is being made or restored already. Wait until it is done.' };
    isBusy = true;
    try {
      return await act();
    } finally {
      isBusy = isLeaving;
    }
  }

  /** The folder that a parent chooses, or the answer when there is none. */
  async function pick(message: string, title: string): Promise<string | Failure> {
    const picked = await attempt(async () => ({ dir: await shell.pickFolder(message, title) }));
    if (!picked.ok) return picked;
    return picked.dir ?? { ok: false, canceled: true };
  }

  async function bringIn(prepare: () => Promise<Restored>): Promise<RestoreResult> {
    await cleared;
    const restored = await attempt(prepare);
    if (!restored.ok) return restored;
    if (restored.swap) {
      isLeaving = true;
      void restart(restored.swap);
    }
    return restored.answer;
  }

  async function restart(swap: () => void): Promise<void> {
    await wait(RESTART_MS);
    try {
      swap();
    } catch (error) {
      log('restore', error);
      await shell.alert(
        'The backup could not be put in place',
        'Nothing was changed: what was on this computer is exactly as it was. Kinhaven starts again; then try once more.',
      );
    }
    shell.relaunchAfterExit();
    exit();
  }

  return {
    'backup:destinations': places.list,

    'backup:run': (options) =>
      alone(async () => {
        const dest =
          options?.dest ??
          (await pick(
            'An external hard drive is the safest home for a backup.',
            'Choose where to keep the backup',
          ));
        if (typeof dest !== 'string') return dest;
        const ready = await attempt(() => (ensureDataDir(dataDir), {}));
        if (!ready.ok) return ready;
        const answer = await runBundle({
          dataDir,
          destRoot: resolve(dest),
          // Clouds store a file with a second name twice, in room that the family pays for, and some don't take it at all.
          readable: options?.readable ?? (places.isInCloud(dest) ? 'off' : undefined),
          appVersion: version,
          webSite: settings.webSite,
          isExternal: places.isExternal,
          onProgress: (progress) => void emit('backup:progress', progress),
          now,
        });
        if (answer.dest) made.add(answer.dest);
        return answer;
      }),

    'backup:restore': (options) =>
      alone(async () => {
        const picked = await pick('Choose a Kinhaven Backup folder', '');
        if (typeof picked !== 'string') return picked;
        return bringIn(() => prepareRestore(resolve(picked), options ?? {}, host));
      }),

    // On a new computer there was nothing yet that anybody would want back.
    'backup:set-aside': () =>
      setAsideOf(dataDir)
        .filter(({ path }) => ['family.json', 'events.json'].some((name) => existsSync(join(path, name))))
        .map((aside) => ({
          ...aside,
          families: familiesIn(aside.path).flatMap((each) => familyIn(each) ?? []),
        })),

    'backup:take-back': (path) => alone(() => bringIn(() => prepareTakeBack(path, host))),

    async 'backup:reveal'(dir) {
      // The system's opener runs programs too.
      const isKnown = made.has(dir) || setAsideOf(dataDir).some(({ path }) => path === dir);
      return isKnown && (await shell.openPath(dir).catch(() => 'It can’t be opened.')) === '';
    },
  };
}
