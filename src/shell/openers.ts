// Hands addresses, files and folders to the system's own programs.

import { spawn } from 'node:child_process';
import { existsSync } from 'node:fs';
import { dirname } from 'node:path';
import { pathToFileURL } from 'node:url';
import type { Shell } from './index';
import { connectBus, type Bus } from './linux/bus';
import { powerShell } from './run';

type Openers = Pick<Shell, 'openExternal' | 'openPath' | 'showInFolder'>;

export interface Start {
  program: string;
  args: string[];
  env?: Record<string, string>;
  /** Windows only: the arguments are written as that program wants to read them. */
  verbatim?: boolean;
}

/** Settles with the exit code, or with 0 when the program turns out to be the one that shows the thing. */
export type Starter = (start: Start) => Promise<number | null>;

/** An opener that still runs after this long has become the program that it opened. */
const PATIENCE = 5000;
const FILES = 'org.freedesktop.FileManager1';
const FILES_PATH = '/org/freedesktop/FileManager1';
const GONE = 'It is no longer there. It may have been moved or deleted.';

export function createOpeners(
  platform: NodeJS.Platform = process.platform,
  bus: () => Promise<Bus> = connectBus,
  start: Starter = startProgram,
  exists: (path: string) => boolean = existsSync,
): Openers {
  async function openPath(path: string): Promise<string> {
    if (!exists(path)) return GONE;
    try {
      return (await start(pathOpener(path, platform))) === 0
        ? ''
        : 'This computer has no program that opens it.';
    } catch (error) {
      return (error as Error).message;
    }
  }

  return {
    async openExternal(url) {
      if ((await start(addressOpener(url, platform))) !== 0)
        throw new Error(`This computer has no program that opens ${url}`);
    },

    openPath,

    async showInFolder(path) {
      if (!exists(path)) throw new Error(GONE);
      if (platform !== 'linux') return start(folderOpener(path, platform)).then(() => undefined);
      try {
        const address = pathToFileURL(path).href;
        await (await bus()).call(FILES, FILES_PATH, `${FILES}.ShowItems`, 'ass', [address], '');
      } catch {
        // A desktop whose file manager can't select shows at least the folder.
        const problem = await openPath(dirname(path));
        if (problem) throw new Error(problem);
      }
    },
  };
}

function addressOpener(url: string, platform: NodeJS.Platform): Start {
  if (platform === 'darwin') return { program: 'open', args: [url] };
  if (platform === 'win32') return { program: 'rundll32', args: ['url.dll,FileProtocolHandler', url] };
  return { program: 'xdg-open', args: [url] };
}

function pathOpener(path: string, platform: NodeJS.Platform): Start {
  if (platform !== 'win32') return { program: platform === 'darwin' ? 'open' : 'xdg-open', args: [path] };
  const [program, args] = powerShell(
    "$ErrorActionPreference = 'Stop'; Invoke-Item -LiteralPath $env:KINHAVEN_PATH",
  );
  return { program, args, env: { KINHAVEN_PATH: path } };
}

function folderOpener(path: string, platform: NodeJS.Platform): Start {
  if (platform === 'darwin') return { program: 'open', args: ['-R', path] };
  // Explorer reads the rest of its command line by itself, and its exit code says nothing.
  return { program: 'explorer.exe', args: [`/select,"${path}"`], verbatim: true };
}

const startProgram: Starter = ({ program, args, env, verbatim }) =>
  new Promise((resolve, reject) => {
    const child = spawn(program, args, {
      stdio: 'ignore',
      detached: true,
      windowsHide: true,
      windowsVerbatimArguments: verbatim,
      env: { ...process.env, ...env },
    });
    child.unref();
    const timer = setTimeout(() => resolve(0), PATIENCE);
    timer.unref();
    child.on('error', reject);
    child.on('exit', (code) => {
      clearTimeout(timer);
      resolve(code);
    });
  });
