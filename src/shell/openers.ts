// Hands addresses to the system's own programs.

import { spawn } from 'node:child_process';

/** An opener that still runs after this long has become the program that it opened. */
const PATIENCE = 5000;

/** Opens a web or mail address with the system's default program; fails when the system has none. */
export function openExternal(url: string, platform: NodeJS.Platform = process.platform): Promise<void> {
  const [program, ...args] = command(url, platform);
  return new Promise((resolve, reject) => {
    const child = spawn(program!, args, { stdio: 'ignore', detached: true });
    child.unref();
    const timer = setTimeout(resolve, PATIENCE);
    timer.unref();
    child.on('error', reject);
    child.on('exit', (code) => {
      clearTimeout(timer);
      if (code === 0) resolve();
      else reject(new Error(`This computer has no program that opens ${url}`));
    });
  });
}

/** The address is an argument of its own, never part of a command that a shell reads. */
function command(url: string, platform: NodeJS.Platform): string[] {
  if (platform === 'darwin') return ['open', url];
  if (platform === 'win32') return ['rundll32', 'url.dll,FileProtocolHandler', url];
  return ['xdg-open', url];
}
