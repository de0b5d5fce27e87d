// The app's one window: how it opens, what closing it does, and the links that wait for its page.

import { pathToFileURL } from 'node:url';
import { join } from 'node:path';
import type { Emit } from '../../shared/bridge/index';
import type { MainWindow, Plain, Shell, Written } from '../../shell/index';
import type { Dispatch } from '../dispatch';
import type { Host } from './host';

export interface AppWindow {
  createWindow(handle: Dispatch): Promise<void>;
  /** Brings the window forward; nothing when there is none. */
  readonly _showMain: () => void;
  /** Hands a `kinhaven://` link to the page, or keeps it until the page has loaded. */
  readonly _deliverLink: (link: string | null) => void;
  readonly emit: Emit;
}

export interface AppWindowOptions extends Pick<Host, 'platform' | 'version' | 'settings'> {
  shell: Shell;
  /** The folder of the built app. */
  appDir: string;
  /** The built bridge script. */
  preload: string;
  log: Host['log'];
  print?: (line: string) => void;
  /** Called when closing the window has only hidden it. */
  onHidden?: () => void;
}

export function createAppWindow({
  shell,
  platform,
  version,
  settings,
  appDir,
  preload,
  log,
  print = console.log,
  onHidden = () => undefined,
}: AppWindowOptions): AppWindow {
  const _pendingLinks: string[] = [];
  let mainWindow: MainWindow | null = null;
  let isQuitting = false;
  shell.onQuitBegin(() => void (isQuitting = true));
  shell.onSessionEnding(() => void (isQuitting = true));

  const emit: Emit = (channel, payload) => {
    mainWindow?.emit(channel, payload as Plain);
    return mainWindow !== null;
  };

  const showMain = (): void => void mainWindow?.show().catch(() => undefined);

  function deliverLink(link: string | null): void {
    if (!link) return;
    if (!mainWindow || mainWindow.isLoading()) return void _pendingLinks.push(link);
    showMain();
    emit('app:link', link);
  }

  const flushLinks = (): void => _pendingLinks.splice(0).forEach(deliverLink);

  // Where the system hides a closed window, sync and imports go on in it; elsewhere closing it ends the app.
  const hidesOnClose = platform === 'darwin' || platform === 'win32';
  const onCloseRequest = (): 'close' | 'hide' => {
    if (isQuitting) return 'close';
    onHidden();
    return 'hide';
  };

  async function createWindow(handle: Dispatch): Promise<void> {
    const window = await shell.openMainWindow({
      page: pathToFileURL(join(appDir, 'renderer', 'index.html')).href,
      width: 1200,
      height: 800,
      minWidth: 900,
      minHeight: 600,
      bridge: {
        values: { platform, version, settings: { ...settings } },
        script: preload,
        handle: (channel, args) => handle(channel, args) as Promise<Plain | Written>,
      },
      onConsole: (level, text, source, line) => print(`[RENDERER ${level}] ${text} (${source}:${line})`),
      onFailure: (what) => log('renderer', what),
      onNewWindow(url) {
        if (/^(https?|mailto):/i.test(url))
          shell.openExternal(url).catch((error: Error) => print(error.message));
      },
      mayClose: 'pageMayClose()',
      ask: 'askForHost',
      onCloseRequest: hidesOnClose ? onCloseRequest : null,
      onLoaded: flushLinks,
      onGone: () => void (mainWindow = null),
    });
    mainWindow = window;
    if (!window.isLoading()) flushLinks();
    if (shell.development) await window.openDevTools();
  }

  return {
    async createWindow(handle) {
      await createWindow(handle);
      shell.onActivate(() => (mainWindow ? showMain() : void createWindow(handle)));
    },
    _showMain: showMain,
    _deliverLink: deliverLink,
    emit,
  };
}

/** The first link of a command line, in its own letter case; null when there is none. */
export function _linkFromArgv(argv: readonly string[]): string | null {
  return argv.find((each) => each.toLowerCase().startsWith('kinhaven://')) ?? null;
}
