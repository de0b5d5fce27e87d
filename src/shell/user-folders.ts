// Where this person's own folders lie: people move them, clouds take them over, and each language has its own
// names for them.

import { readFileSync } from 'node:fs';
import { homedir } from 'node:os';
import { join, resolve } from 'node:path';
import type { Shell } from './index';
import { powerShell, run as runProgram, type Run } from './run';

const WINDOWS_FOLDERS = `[Console]::OutputEncoding = [Text.Encoding]::UTF8
  (New-Object -ComObject Shell.Application).NameSpace('shell:Downloads').Self.Path
  [Environment]::GetFolderPath('MyDocuments')
  [Environment]::GetFolderPath('Desktop')`;

export async function userFolders(
  platform: NodeJS.Platform = process.platform,
  env: Readonly<Record<string, string | undefined>> = process.env,
  run: Run = runProgram,
  home: string = homedir(),
): ReturnType<Shell['userFolders']> {
  const [downloads, documents, desktop] = ['Downloads', 'Documents', 'Desktop'].map((name) =>
    join(home, name),
  );
  if (platform === 'linux') {
    const named = readNamed(join(env.XDG_CONFIG_HOME || join(home, '.config'), 'user-dirs.dirs'));
    const place = (name: string, usual: string) => {
      const folder = resolve(home, named.get(name)?.replace(/^\$HOME\/?/, '') ?? usual);
      // So this list says that somebody has no such folder.
      return folder === resolve(home) ? null : folder;
    };
    return {
      downloads: place('DOWNLOAD', downloads!),
      documents: place('DOCUMENTS', documents!),
      desktop: place('DESKTOP', desktop!),
    };
  }
  const answer = platform === 'win32' ? await run(...powerShell(WINDOWS_FOLDERS)).catch(() => null) : null;
  const moved = answer?.output.split(/\r?\n/) ?? [];
  return {
    downloads: moved[0] || downloads!,
    documents: moved[1] || documents!,
    desktop: moved[2] || desktop!,
  };
}

/** The list that Linux desktops keep: `XDG_DOWNLOAD_DIR="$HOME/Téléchargements"`. */
function readNamed(file: string): Map<string, string> {
  let text = '';
  try {
    text = readFileSync(file, 'utf8');
  } catch {
    // Then the usual names hold.
  }
  const lines = text.matchAll(/^\s*XDG_(\w+)_DIR="(.*)"\s*$/gm);
  return new Map(Array.from(lines, ([, name, path]) => [name!, path!.replace(/\\(.)/g, '$1')]));
}
