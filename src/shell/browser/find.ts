// Finds an installed browser that can show the window.

import { accessSync, constants, statSync } from 'node:fs';
import { posix, win32 } from 'node:path';

type Env = Readonly<Record<string, string | undefined>>;

const onLinux = ['google-chrome-stable', 'google-chrome', 'chromium', 'chromium-browser', 'microsoft-edge'];
const onMac = ['Google Chrome', 'Microsoft Edge', 'Chromium'];
const onWindows = [
  ['Google', 'Chrome', 'Application', 'chrome.exe'],
  ['Microsoft', 'Edge', 'Application', 'msedge.exe'],
  ['Chromium', 'Application', 'chrome.exe'],
];

/** The program's path; null when none is installed. `KINHAVEN_BROWSER` names one instead of the search. */
export function findBrowser(
  platform: NodeJS.Platform = process.platform,
  env: Env = process.env,
  isProgram: (path: string) => boolean = canRun,
): string | null {
  if (env.KINHAVEN_BROWSER) return env.KINHAVEN_BROWSER;
  return candidates(platform, env).find(isProgram) ?? null;
}

function candidates(platform: NodeJS.Platform, env: Env): string[] {
  if (platform === 'win32') {
    const places = [env.ProgramFiles, env['ProgramFiles(x86)'], env.LocalAppData].filter((place) => !!place);
    return onWindows.flatMap((steps) => places.map((place) => win32.join(place!, ...steps)));
  }
  if (platform === 'darwin') {
    const places = ['/Applications', posix.join(env.HOME ?? '/', 'Applications')];
    return onMac.flatMap((app) => places.map((place) => `${place}/${app}.app/Contents/MacOS/${app}`));
  }
  const places = (env.PATH ?? '').split(':').filter((place) => !!place);
  return onLinux.flatMap((name) => places.map((place) => posix.join(place, name)));
}

function canRun(path: string): boolean {
  try {
    accessSync(path, constants.X_OK);
    return statSync(path).isFile();
  } catch {
    return false;
  }
}
