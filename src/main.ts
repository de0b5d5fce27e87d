// The host's entry: what starts, in which order, and how it ends.

import { readFileSync } from 'node:fs';
import { join } from 'node:path';
import { settleMoved } from './host/backup/restored-paths';
import { putBackAfterCut } from './host/backup/set-aside';
import { createAfterStart } from './host/core/after-start';
import { catchStrayErrors, createErrorLog } from './host/core/error-log';
import type { Host } from './host/core/host';
import { _linkFromArgv, createAppWindow } from './host/core/main-window';
import { ensureDataDir, removeStaleTwins } from './host/core/store';
import { createDispatch } from './host/dispatch';
import { features } from './host/features';
import { changeFamily, tellRefused } from './host/sync/change-family';
import { createAppTray } from './host/tray';
import { successorOf } from './host/updater/installation';
import { offerMoveToApplications } from './host/window-move';
import { startTrouble } from './host/window-trouble';
import { readSettings } from './shared/settings';
import { createDesktop } from './shell/desktop';

const appDir = import.meta.dirname;
const { platform } = process;
const { version } = JSON.parse(readFileSync(join(appDir, '..', 'package.json'), 'utf8')) as {
  version: string;
};
const shell = createDesktop({ appDir });
const dataDir = join(shell.userDataDir, 'kinhaven-data');
const errors = createErrorLog(join(dataDir, 'logs'));
catchStrayErrors(errors);

const settings = readSettings(process.env.KINHAVEN_SETTINGS);
const preload = readFileSync(join(appDir, 'preload.js'), 'utf8');
const window = createAppWindow({
  shell,
  platform,
  version,
  settings,
  appDir,
  preload,
  log: errors._logMainError,
  onHidden: () => tray._trayHintOnce(),
});
const tray = createAppTray({
  shell,
  platform,
  assetsDir: join(appDir, 'assets'),
  showMain: window._showMain,
});
const host: Host = {
  dataDir,
  userDataDir: shell.userDataDir,
  platform,
  version,
  settings,
  shell,
  now: Date.now,
  log: errors._logMainError,
  emit: window.emit,
};

shell.onAllWindowsClosed(() => {
  if (platform !== 'darwin') shell.quit();
});
// At the end of a log-on some systems send the last of them right behind the second.
for (const signal of ['SIGINT', 'SIGTERM', 'SIGHUP'] as const) process.on(signal, () => shell.quit());

let hasFailed = false;
try {
  await start();
} catch (error) {
  hasFailed = true;
  errors._logMainError('start', error);
  await shell.alert('Kinhaven can’t start', startTrouble(error, shell.userDataDir));
  process.exit(1);
}

async function start(): Promise<void> {
  const successor = successorOf(appDir);
  if (successor) {
    shell.relaunchAfterExit([...successor, ...process.argv.slice(2)]);
    return shell.quit();
  }
  const isFirst = await shell.claimSingleInstance((argv) => {
    // The trouble may be over, and the box that speaks of it out of sight: the later launch takes its place.
    if (hasFailed) process.exit(1);
    window._deliverLink(_linkFromArgv(argv));
  });
  if (!isFirst) return shell.quit();
  window._deliverLink(_linkFromArgv(process.argv));
  const refusal = changeFamily(dataDir);
  putBackAfterCut(dataDir);
  ensureDataDir(dataDir);
  removeStaleTwins(dataDir);
  try {
    settleMoved(dataDir);
  } catch (error) {
    errors._logMainError('moved folder', error);
  }
  const afterStart = createAfterStart();
  if (refusal) {
    errors._logMainError('families', refusal);
    afterStart.add('[families] not said:', () => tellRefused(dataDir, refusal, shell));
  }
  const [program, entry] = process.argv;
  afterStart.add(
    '[links] not registered:',
    // A copy on a data folder of its own, the demo's for instance, is not the one that a link should open.
    () => entry && !process.env.KINHAVEN_USER_DATA && shell.registerUrlScheme('kinhaven', [program!, entry]),
  );
  afterStart.add('[tray] none here:', tray.createTray);
  afterStart.add('[move-to-apps] check skipped:', () => offerMoveToApplications({ shell, platform }));
  await window.createWindow(createDispatch(features(host, errors, afterStart, window._showMain)));
  afterStart.run();
}
