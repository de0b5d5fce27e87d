// Keeps the installed app current while the family works: looks for a newer build, says how its download goes, and offers
// a restart when it is ready.

import type { updater, UpdaterStatus } from '../../shared/bridge/updater';
import type { Handlers } from '../../shared/bridge/table';
import type { Result } from '../../shared/result';
import { attempt } from '../core/failures';
import type { Host } from '../core/host';
import { createUpdateClient, type UpdateClient, type UpdateEvent } from './client';
import { findInstallation } from './installation';

/** A download that shows no progress for this long counts as stalled. */
export const STALL_MS = 60_000;
const FIRST_CHECK_MS = 8_000;
const CHECK_EVERY_MS = 6 * 60 * 60 * 1000;

export interface Updater {
  /** Called once the window is open; later calls do nothing. */
  readonly initAutoUpdate: () => void;
  readonly checkNow: () => Promise<Result<{ version: string | null }>>;
  readonly retryDownload: () => Promise<Result>;
  readonly channels: Handlers<typeof updater>;
}

export interface UpdaterOptions {
  env?: Readonly<Record<string, string | undefined>>;
  /** Null in a copy that can't update itself. */
  createClient?: (host: UpdaterHost, tell: (event: UpdateEvent) => void) => UpdateClient | null;
}

type UpdaterHost = Pick<Host, 'shell' | 'settings' | 'version' | 'log' | 'emit'>;

export function createUpdater(
  host: UpdaterHost,
  { env = process.env, createClient = clientOfInstallation }: UpdaterOptions = {},
): Updater {
  const { shell, log } = host;
  let isStarted = false;
  let client: UpdateClient | null = null;
  let stallTimer: NodeJS.Timeout | undefined;
  let hasPrompted = false;
  /** Why this copy never updates itself. */
  let refusal = '';

  const send = (status: UpdaterStatus): void => void host.emit('updater:status', status);

  function initAutoUpdate(): void {
    if (isStarted) return;
    isStarted = true;
    if (!shell.packaged) return;
    if (env.KINHAVEN_SMOKE === '1') return console.log('[updater] skipped — KINHAVEN_SMOKE');
    client = createClient(host, onEvent);
    if (!client) {
      refusal = 'This copy of Kinhaven can’t update itself: get a new one from where you got this one';
      return console.log('[updater] skipped — no update feed, or no folder of versions');
    }
    shell.onQuitBegin(install);
    // Windows ends the app with the log-on, and may leave it no time to quit.
    shell.onSessionEnding(install);
    // A check that fails is told by the client's error event.
    const check = (): void => void client?.check().catch(() => undefined);
    setTimeout(check, FIRST_CHECK_MS).unref();
    setInterval(check, CHECK_EVERY_MS).unref();
  }

  function onEvent(event: UpdateEvent): void {
    clearTimeout(stallTimer);
    switch (event.kind) {
      case 'checking':
        return send({ state: 'checking' });
      case 'none':
        return send({ state: 'current' });
      case 'found':
        watch(0);
        return send({ state: 'downloading', version: event.version, percent: 0 });
      case 'progress': {
        const percent = Math.round(event.percent);
        watch(percent);
        return send({ state: 'downloading', percent, bps: Math.round(event.bps) });
      }
      case 'downloaded':
        send({ state: 'ready', version: event.version });
        return void offerRestart(event.version).catch(() => undefined);
      case 'error':
        log('updater', reasonsOf(event.error));
        return send({ state: 'error', message: event.error.message });
    }
  }

  /** Only tells: whether to try again or to open the app anew is the family's choice. */
  function watch(percent: number): void {
    clearTimeout(stallTimer);
    stallTimer = setTimeout(() => {
      console.warn(`[updater] no progress since ${percent} %`);
      send({ state: 'stalled', percent });
    }, STALL_MS).unref();
  }

  async function offerRestart(version: string): Promise<void> {
    if (hasPrompted) return;
    hasPrompted = true;
    // The question stands in the window, so a hidden one shows it when it comes back.
    const pressed = await shell.ask({
      title: 'Update ready',
      message: `Kinhaven ${version} is ready to install.`,
      detail: 'The update will finish the next time you quit — restart now to get it straight away.',
      buttons: ['Restart now', 'Later'],
      default: 0,
      cancel: 1,
    });
    if (pressed !== 0 || !(await shell.mayQuit())) return;
    shell.relaunchAfterExit(install() ?? undefined);
    shell.quit();
  }

  /** Whatever keeps a new version from its place, the app quits and the old one starts again. */
  function install(): string[] | null {
    try {
      return client?.install() ?? null;
    } catch (error) {
      log('updater', error);
      return null;
    }
  }

  function needClient(notYet: string): UpdateClient {
    if (client) return client;
    throw new Error(
      shell.packaged ? refusal || notYet : 'Updates only run in the installed app (not in dev)',
    );
  }

  const checkNow = (): Promise<Result<{ version: string | null }>> =>
    attempt(async () => ({
      version: await needClient('Updater not ready yet — try again in a few seconds').check(),
    }));

  const retryDownload = (): Promise<Result> =>
    attempt(async () => {
      const ours = needClient('Updater not ready yet');
      send({ state: 'downloading', percent: 0 });
      watch(0);
      try {
        await ours.download();
        return {};
      } catch (error) {
        clearTimeout(stallTimer);
        send({ state: 'error', message: (error as Error).message });
        throw error;
      }
    });

  return {
    initAutoUpdate,
    checkNow,
    retryDownload,
    channels: { 'updater:check': checkNow, 'updater:retry': retryDownload },
  };
}

function clientOfInstallation(
  { settings, version }: UpdaterHost,
  tell: (event: UpdateEvent) => void,
): UpdateClient | null {
  const installation = findInstallation(import.meta.dirname);
  if (!installation || !settings.updates.feed) return null;
  return createUpdateClient({ settings: settings.updates, version, installation, tell });
}

/** For the log: what the parent reads, and behind it what really happened. */
function reasonsOf({ message, cause }: Error): string {
  return cause instanceof Error ? `${message} (${reasonsOf(cause)})` : message;
}
