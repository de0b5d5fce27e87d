// The icon that keeps the app in reach while its window is hidden.

import { existsSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import type { Shell, Tray } from '../shell/index';

export interface AppTrayOptions {
  shell: Pick<Shell, 'createTray' | 'mayQuit' | 'quit' | 'userDataDir'>;
  platform: NodeJS.Platform;
  /** Where the icons lie. */
  assetsDir: string;
  showMain: () => void;
  now?: () => number;
}

export interface AppTray {
  /** A desktop without a tray goes without one. */
  readonly createTray: () => Promise<void>;
  /** The first time that closing the window only hides it, Windows says where the app has gone. */
  readonly _trayHintOnce: () => void;
}

export function createAppTray({
  shell,
  platform,
  assetsDir,
  showMain,
  now = Date.now,
}: AppTrayOptions): AppTray {
  let tray: Tray | null = null;
  const icon = platform === 'darwin' ? 'trayTemplate.png' : platform === 'win32' ? 'tray.ico' : 'icon.png';

  const quit = async (): Promise<void> => {
    if (await shell.mayQuit()) shell.quit();
  };

  return {
    async createTray() {
      tray = await shell.createTray({
        icon: join(assetsDir, icon),
        tooltip: 'Kinhaven',
        menu: [
          { label: 'Open Kinhaven', run: showMain },
          'separator',
          { label: 'Quit', run: () => void quit() },
        ],
        onDoubleClick: showMain,
      });
    },

    _trayHintOnce() {
      const shown = join(shell.userDataDir, '.tray-hint-shown');
      if (platform !== 'win32' || !tray || existsSync(shown)) return;
      try {
        tray.balloon(
          'Kinhaven is still running',
          'It keeps your family archive in sync in the background. Right-click the Kinhaven icon here to quit.',
        );
        writeFileSync(shown, String(now()));
      } catch {
        // It comes again the next time.
      }
    },
  };
}
