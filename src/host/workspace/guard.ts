// Keeps every path that the page names within one folder of the family's home.

import { realpathSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

export interface Guard {
  /** The workspace folder. */
  readonly root: string;
  /** The absolute form of a path; throws when it doesn't lie in the workspace. */
  readonly _fsGuard: (target: string) => string;
  readonly isRoot: (resolved: string) => boolean;
}

export interface GuardOptions {
  platform?: NodeJS.Platform;
  home?: string;
  env?: Readonly<Record<string, string | undefined>>;
  /** The system's own name of a file or folder, links followed; throws when there is none. */
  realPath?: (path: string) => string;
}

export function createGuard({
  platform = process.platform,
  home = homedir(),
  env = process.env,
  realPath = realpathSync.native,
}: GuardOptions = {}): Guard {
  const isWindows = platform === 'win32';
  const paths = isWindows ? win32 : posix;
  const root = paths.join(home, 'Kinhaven');
  const blocked = isWindows ? blockedOnWindows(home, env) : blockedElsewhere(home);

  /** A path that doesn't exist yet is judged by the deepest folder above it that does. */
  function canonical(target: string): string {
    const missing: string[] = [];
    for (let at = paths.resolve(target); ; at = paths.dirname(at)) {
      try {
        at = realPath(at);
      } catch {
        if (paths.dirname(at) !== at) {
          missing.unshift(paths.basename(at));
          continue;
        }
      }
      return paths.join(at, ...missing);
    }
  }

  const _fsCanon = (target: string): string =>
    canonical(target)
      .replace(/^\\\\\?\\/, '')
      .toLowerCase();

  const isWithin = (folder: string, target: string): boolean =>
    target === folder || target.startsWith(folder + paths.sep);

  function isAllowed(resolved: string): boolean {
    if (isWindows) {
      const target = _fsCanon(resolved);
      return (
        isWithin(_fsCanon(root), target) && !blocked.some((folder) => isWithin(_fsCanon(folder), target))
      );
    }
    return (
      isWithin(root, resolved) &&
      !blocked.some((folder) => resolved.startsWith(folder)) &&
      // A link in the workspace may lead anywhere.
      isWithin(canonical(root), canonical(resolved))
    );
  }

  return {
    root,
    _fsGuard(target) {
      const resolved = paths.resolve(target);
      if (!isAllowed(resolved))
        throw new Error(`Access denied: path outside allowed workspace (${resolved})`);
      return resolved;
    },
    isRoot: (resolved) => (isWindows ? _fsCanon(resolved) === _fsCanon(root) : resolved === root),
  };
}

function blockedElsewhere(home: string): string[] {
  const own = ['.ssh', '.gnupg', 'Library/Keychains'].map((name) => posix.join(home, name));
  return [...own, '/etc', '/var', '/usr', '/bin', '/sbin', '/private'];
}

function blockedOnWindows(home: string, env: Readonly<Record<string, string | undefined>>): string[] {
  const below = (folder: string | undefined, ...names: string[]): string[] =>
    folder ? [win32.join(folder, ...names)] : [];
  return [
    ...below(home, '.ssh'),
    ...below(home, '.gnupg'),
    ...below(env.WINDIR || env.SystemRoot),
    ...below(env.ProgramFiles),
    ...below(env['ProgramFiles(x86)']),
    ...below(env.ProgramW6432),
    ...below(env.ProgramData),
    ...below(env.LOCALAPPDATA, 'Microsoft'),
    ...below(env.APPDATA, 'Microsoft', 'Credentials'),
    ...below(env.APPDATA, 'Microsoft', 'Protect'),
  ];
}
