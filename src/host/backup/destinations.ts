// Where a backup can go, the safest places first: a drive in a drawer survives whatever happens to this computer, a cloud's
// folder can be read by its provider, and a folder here is lost together with everything else.

import { existsSync, lstatSync, readdirSync, realpathSync, statSync } from 'node:fs';
import { homedir } from 'node:os';
import { join } from 'node:path';
import type { BackupDestination, BackupDestinations } from '../../shared/bridge/backup';
import { hostWord, type Host } from '../core/host';
import { freeBytes } from '../core/room';
import { bytesOf, isWithin, walkDir } from './preflight';
import { createWinDrives, FIXED, type WinDrives } from './windows-drives';

export interface Destinations {
  readonly list: () => Promise<BackupDestinations>;
  /** Whether a folder lies on a drive that can be put away. */
  readonly isExternal: (dir: string) => boolean;
  /** Whether what lies there is uploaded to a service. */
  readonly isInCloud: (dir: string) => boolean;
  /** Asks ahead for what Windows takes seconds to tell. */
  readonly prepare: () => Promise<void>;
}

export interface DestinationsOptions extends Pick<Host, 'dataDir' | 'platform' | 'now' | 'shell'> {
  env?: Readonly<Record<string, string | undefined>>;
  home?: string;
  drives?: WinDrives;
  /** The folders in which the system shows each drive that is plugged in. */
  volumes?: readonly string[];
}

type Place = Omit<BackupDestination, 'free'>;

export function createDestinations(options: DestinationsOptions): Destinations {
  const { dataDir, platform, now, shell, env = process.env, home = homedir() } = options;
  const { volumes = platform === 'darwin' ? ['/Volumes'] : mediaFolders(env.USER) } = options;
  const { _winDrives, _winDriveInfoRefresh } = options.drives ?? createWinDrives({ now, env });
  const host = hostWord(platform);
  const isWindows = platform === 'win32';
  let documents: string | null = join(home, 'Documents');

  async function findDocuments(): Promise<void> {
    documents = (await shell.userFolders()).documents;
  }

  function cloud(path: string, name: string, provider: string): Place {
    const why = `Syncs off this ${host}. ${provider} can read what is in it.`;
    return { kind: 'cloud', path, name, icon: '☁️', why };
  }

  function drives(): Place[] {
    if (!isWindows)
      return volumes.flatMap((dir) => drivesIn(dir, platform).map((name) => drive(join(dir, name), name)));
    return _winDrives().map(({ letter, root, label, type, googleDrive }) =>
      googleDrive
        ? cloud(root, 'Google Drive', 'Google')
        : drive(root, label ? `${label} (${letter})` : `Drive ${letter}`, type === FIXED),
    );
  }

  const clouds = () => cloudFolders(isWindows, home, env).map((each) => cloud(...each));

  function isIn(places: readonly Place[], wanted: Place['kind'], dir: string): boolean {
    return places.some(({ kind, path }) => kind === wanted && path !== '' && isWithin(path, dir));
  }

  return {
    async list() {
      if (!isWindows) await findDocuments().catch(() => undefined);
      const local: Place = {
        kind: 'local',
        path: documents ?? '',
        name: `Documents on this ${host}`,
        icon: '💻',
        why: 'Fine for a quick copy — but it dies with this computer.',
      };
      const destinations: BackupDestination[] = [];
      for (const place of [...drives(), ...clouds(), local]) {
        const { kind, path } = place;
        if (!path || destinations.some((each) => each.path === path) || !existsSync(path)) continue;
        // This disk's room says nothing about the family's room with a cloud.
        const free = kind === 'cloud' ? null : await freeBytes(path);
        destinations.push(free === null ? place : { ...place, free });
      }
      return { ok: true, destinations, archiveBytes: bytesOf(await walkDir(dataDir)) };
    },

    isExternal: (dir) => isIn(drives(), 'external', dir),
    isInCloud: (dir) => isIn([...drives(), ...clouds()], 'cloud', dir),

    async prepare() {
      if (isWindows) await Promise.all([_winDriveInfoRefresh(), findDocuments()]);
    },
  };
}

function drive(path: string, name: string, mayBeInside = false): Place {
  const why = mayBeInside
    ? 'The safest home for a backup if you can unplug it — a disk inside this PC dies with it.'
    : 'An external drive — the safest home for a backup.';
  return { kind: 'external', path, name, icon: '🔌', why };
}

type Cloud = [path: string, name: string, provider: string];

/** Where each service keeps its folder, whether it is there or not. */
function cloudFolders(
  isWindows: boolean,
  home: string,
  env: NonNullable<DestinationsOptions['env']>,
): Cloud[] {
  const apple = isWindows
    ? ['iCloudDrive', 'iCloud Drive']
    : ['Library/Mobile Documents/com~apple~CloudDocs'];
  const google = isWindows ? ['Google Drive', 'My Drive'] : googleFolders(home);
  const microsoft = isWindows ? [env.OneDrive, env.OneDriveConsumer, env.OneDriveCommercial] : [];
  return [
    ...apple.map((name): Cloud => [join(home, name), 'iCloud Drive', 'Apple']),
    [join(home, 'Dropbox'), 'Dropbox', 'Dropbox'],
    ...google.map((name): Cloud => [join(home, name), 'Google Drive', 'Google']),
    ...[...microsoft, join(home, 'OneDrive')].map((path): Cloud => [path ?? '', 'OneDrive', 'Microsoft']),
  ];
}

/** macOS names the folder after the account, and only what lies in it takes files. */
function googleFolders(home: string): string[] {
  const storage = 'Library/CloudStorage';
  const accounts = namesIn(join(home, storage)).filter((name) => /^GoogleDrive-.*@/.test(name));
  return [
    'GoogleDrive-Google Drive',
    'GoogleDrive-My Drive',
    ...accounts.map((name) => `${name}/My Drive`),
  ].map((name) => `${storage}/${name}`);
}

/** Where Linux desktops show drives, most of them for each person apart. */
function mediaFolders(user = ''): string[] {
  return [...new Set([user, ''].flatMap((name) => [join('/run/media', name), join('/media', name)]))];
}

function drivesIn(dir: string, platform: NodeJS.Platform): string[] {
  return namesIn(dir).filter((name) => {
    const path = join(dir, name);
    try {
      // macOS lists its own disk among them.
      if (lstatSync(path).isSymbolicLink() || realpathSync(path) === '/') return false;
      // On Linux a drive that was pulled out can leave its folder behind, on this computer's disk.
      return platform !== 'linux' || statSync(path).dev !== statSync(dir).dev;
    } catch {
      return false;
    }
  });
}

function namesIn(dir: string): string[] {
  try {
    return readdirSync(dir);
  } catch {
    return [];
  }
}
