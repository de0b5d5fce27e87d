// macOS: offers to move the app out of the downloads folder or the installer's disk image.

import { execFile } from 'node:child_process';
import { existsSync, renameSync, rmSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { promisify } from 'node:util';
import type { Shell } from '../shell/index';

export interface MoveOfferOptions {
  shell: Pick<Shell, 'ask' | 'mayQuit' | 'packaged' | 'quit' | 'relaunchAfterExit' | 'userDataDir'>;
  platform: NodeJS.Platform;
  executable?: string;
  applications?: string;
  now?: () => number;
  print?: (...words: string[]) => void;
}

export async function offerMoveToApplications({
  shell,
  platform,
  executable = process.execPath,
  applications = '/Applications',
  now = Date.now,
  print = console.error,
}: MoveOfferOptions): Promise<void> {
  const [bundle] = /^.*?\.app(?=\/)/.exec(executable) ?? [];
  const declined = join(shell.userDataDir, '.move-to-apps-declined');
  if (platform !== 'darwin' || !shell.packaged || !bundle) return;
  if (bundle.startsWith(`${applications}/`) || existsSync(declined)) return;

  const onImage = executable.includes('/Volumes/');
  const place = onImage ? 'the installer disk image' : 'your Downloads folder';
  // A copy that was downloaded twice bears a number in its name.
  const installed = join(applications, 'Kinhaven.app');
  const isInstalled = existsSync(installed);
  const question = isInstalled
    ? {
        message: 'Use the Kinhaven in your Applications folder',
        detail: `This copy is running from ${place}, but Kinhaven is already installed in Applications. Quit this one, delete the copy in ${onImage ? 'Downloads (and eject the installer)' : 'your Downloads folder'}, and open Kinhaven from Applications — all your family data carries over automatically.`,
        buttons: ['Quit — I’ll open the Applications copy', 'Not now'],
      }
    : {
        message: 'Move Kinhaven to your Applications folder?',
        detail: `Kinhaven is running from ${place}. Moving it to Applications keeps it easy to find in Launchpad and lets updates install cleanly.`,
        buttons: ['Move to Applications', 'Not now'],
      };
  if ((await shell.ask({ ...question, default: 0, cancel: 1 })) !== 0) {
    try {
      writeFileSync(declined, String(now()));
    } catch {
      // The offer then comes again at the next start.
    }
    return;
  }
  if (!(await shell.mayQuit())) return;
  try {
    if (!isInstalled) await move(bundle, installed);
    // Both copies use the same records, so the other one starts only once this one has ended.
    shell.relaunchAfterExit(['open', '-n', installed]);
    shell.quit();
  } catch (error) {
    print('[move-to-apps]', (error as Error).message);
  }
}

/** What lies on another disk is copied, and stays there. A copy that was cut off must not pass for an installed app. */
async function move(bundle: string, to: string): Promise<void> {
  try {
    renameSync(bundle, to);
  } catch {
    const twin = `${to}.tmp-${process.pid}`;
    try {
      await promisify(execFile)('ditto', [bundle, twin]);
      renameSync(twin, to);
    } finally {
      rmSync(twin, { recursive: true, force: true });
    }
  }
}
