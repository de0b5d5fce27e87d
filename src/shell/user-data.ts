import { chmodSync, mkdirSync } from 'node:fs';
import { homedir } from 'node:os';
import { posix, win32 } from 'node:path';

/** The system's usual place for what an app keeps for one person. `KINHAVEN_USER_DATA` names another folder. */
export function userDataFolder(
  platform: NodeJS.Platform,
  env: Readonly<Record<string, string | undefined>>,
): string {
  if (env.KINHAVEN_USER_DATA) return env.KINHAVEN_USER_DATA;
  const home = homedir();
  if (platform === 'win32')
    return win32.join(env.APPDATA || win32.join(home, 'AppData', 'Roaming'), 'Kinhaven');
  if (platform === 'darwin') return posix.join(home, 'Library', 'Application Support', 'Kinhaven');
  return posix.join(env.XDG_CONFIG_HOME || posix.join(home, '.config'), 'Kinhaven');
}

/** Makes the folder and closes it to the computer's other users: the family's records and photos lie in it. */
export function makeUserDataFolder(folder: string): void {
  mkdirSync(folder, { recursive: true, mode: 0o700 });
  try {
    chmodSync(folder, 0o700);
  } catch {
    // Some drives know no modes.
  }
}
