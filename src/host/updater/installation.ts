// The folder that the app is installed in. Each version lies whole in a folder of its own under `versions`, with the
// runtime and the packages it needs, and the one-line file `current` names the one that the launcher starts. An update
// adds a folder beside the running one; replacing that one line, by a rename, is all there is to the exchange.

import { execFile } from 'node:child_process';
import { existsSync, readFileSync } from 'node:fs';
import { mkdtemp, open, readdir, rename, rm, stat } from 'node:fs/promises';
import { basename, dirname, join } from 'node:path';
import { promisify } from 'node:util';
import { _atomicWriteSync } from '../core/atomic-write';
import { isNewer } from './release';

export interface Installation {
  /** Where downloads are kept until they are complete. */
  readonly downloads: string;
  /** The version that starts the next time. */
  readonly next: () => string;
  /** Unpacks the version that the archive holds. The running one and the next one are never touched. */
  readonly add: (archive: string, version: string) => Promise<void>;
  /** Throws when the version isn't here. */
  readonly startWith: (version: string) => void;
  /** The command that starts a version that is here. */
  readonly commandOf: (version: string) => string[];
  /** Removes what broken updates left, and the earlier versions that nobody runs any more. */
  readonly tidy: () => Promise<void>;
}

/** What a folder's name begins with while a version is being unpacked into it. */
const UNPACKED = '.unpacked';
/** It takes less than this. */
const UNPACKING = 60 * 60_000;

/** Null when the app wasn't unpacked from an archive of ours. `appDir` is the folder of the built app. */
export function findInstallation(
  appDir: string,
  platform: NodeJS.Platform = process.platform,
): Installation | null {
  const own = basename(dirname(appDir));
  const versions = dirname(dirname(appDir));
  const root = dirname(versions);
  const current = join(root, 'current');
  if (basename(versions) !== 'versions' || !existsSync(current)) return null;

  const next = (): string => readFileSync(current, 'utf8').trim();
  const commandOf = (version: string): string[] => [
    join(versions, version, runtimeName(platform)),
    join(versions, version, 'app', 'main.js'),
  ];

  return {
    downloads: join(root, 'downloads'),
    next,
    commandOf,

    startWith(version) {
      if (!isHere(commandOf(version))) throw new Error(`Kinhaven ${version} isn’t here any more`);
      _atomicWriteSync(current, `${version}\n`);
    },

    async add(archive, version) {
      if ([own, next()].includes(version)) throw new Error(`Kinhaven ${version} is in use`);
      const unpacked = await mkdtemp(join(versions, UNPACKED));
      try {
        await unpack(archive, unpacked, platform);
        const fresh = join(unpacked, rootInArchive(platform), 'versions', version);
        await tryRuntime(join(fresh, runtimeName(platform)));
        await flush(fresh, platform);
        // Somebody else who is logged in may have brought it home, too, and run it by now.
        if (next() === version) return;
        await rm(join(versions, version), { recursive: true, force: true });
        await rename(fresh, join(versions, version));
      } finally {
        await rm(unpacked, { recursive: true, force: true });
      }
    },

    async tidy() {
      for (const name of await readdir(versions)) {
        const home = join(versions, name);
        try {
          if (name.startsWith(UNPACKED)) await removeLeftBehind(home);
          // A newer one waits for the quit of somebody else who is logged in.
          else if (name !== own && isNewer(next(), name)) await removeUnused(home, platform);
        } catch {
          // It stays until the next start.
        }
      }
    },
  };
}

/**
 * The command for the version that an update has put in this one's place; null where there is none. A link, or a sign on the
 * desktop, can still name the one before it.
 */
export function successorOf(appDir: string): string[] | null {
  const installation = findInstallation(appDir);
  if (!installation || installation.next() === basename(dirname(appDir))) return null;
  const command = installation.commandOf(installation.next());
  return isHere(command) ? command : null;
}

function isHere(command: string[]): boolean {
  return command.every((file) => existsSync(file));
}

/** The folder that holds `current` and `versions` in an archive of the app. */
export function rootInArchive(platform: NodeJS.Platform): string {
  return platform === 'darwin' ? join('Kinhaven.app', 'Contents', 'Resources') : 'Kinhaven';
}

export function runtimeName(platform: NodeJS.Platform): string {
  return platform === 'win32' ? 'node.exe' : 'node';
}

/** On Windows another `tar` on the path may take "C:" for the name of a computer, and know no ZIP archives. */
export function tarProgram(platform: NodeJS.Platform): string {
  return platform === 'win32' ? join(process.env.SystemRoot ?? 'C:\\Windows', 'System32', 'tar.exe') : 'tar';
}

const run = promisify(execFile);

async function unpack(archive: string, folder: string, platform: NodeJS.Platform): Promise<void> {
  try {
    await run(tarProgram(platform), ['-x', '-o', '-f', archive, '-C', folder], {
      windowsHide: true,
      timeout: 15 * 60_000,
    });
  } catch (cause) {
    throw new Error('The update couldn’t be unpacked. Is the disk full?', { cause });
  }
}

/** A build that this computer can't run would leave the family without the app. */
async function tryRuntime(runtime: string): Promise<void> {
  try {
    await run(runtime, ['--version'], { windowsHide: true, timeout: 60_000 });
  } catch (cause) {
    throw new Error('This computer can’t run the new version', { cause });
  }
}

/** Somebody else who is logged in may be unpacking a version into a younger one. */
async function removeLeftBehind(unpacked: string): Promise<void> {
  if (Date.now() - (await stat(unpacked)).mtimeMs > UNPACKING) await rm(unpacked, { recursive: true });
}

/** Somebody else who is logged in may run an earlier version, and needs its files until they restart the app. */
async function removeUnused(home: string, platform: NodeJS.Platform): Promise<void> {
  if (platform !== 'win32') {
    const { stdout } = await run('ps', ['-A', '-ww', '-o', 'args'], { maxBuffer: 64 * 1024 * 1024 });
    // The way to the folder of versions can be written differently there.
    if (stdout.includes(join('versions', basename(home), runtimeName(platform)))) return;
  }
  // Windows removes no program that runs.
  await rm(join(home, runtimeName(platform)), { force: true });
  await rm(home, { recursive: true, force: true });
}

/** All of it is on the disk before anything relies on it: a power cut may follow the exchange at once. */
async function flush(folder: string, platform: NodeJS.Platform): Promise<void> {
  for (const entry of await readdir(folder, { recursive: true, withFileTypes: true })) {
    if (!entry.isFile()) continue;
    // Windows flushes only files that are open for writing.
    const file = await open(join(entry.parentPath, entry.name), platform === 'win32' ? 'r+' : 'r');
    try {
      await file.sync();
    } finally {
      await file.close();
    }
  }
}
