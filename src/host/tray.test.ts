import { existsSync, mkdirSync, mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fakeShell, type Answers } from '../shell/fake';
import { createAppTray } from './tray';
import { offerMoveToApplications } from './window-move';

function folder(): string {
  const dir = mkdtempSync(join(tmpdir(), 'kh-tray-'));
  onTestFinished(() => rmSync(dir, { recursive: true, force: true }));
  return dir;
}

test('Windows is told once where the hidden app is, and again only when that failed', async () => {
  const userDataDir = folder();
  const balloons: string[] = [];
  let broken = true;
  const balloon = (title: string): void => {
    if (broken) throw new Error('There is no balloon.');
    balloons.push(title);
  };
  const createTray: Answers['createTray'] = () => Promise.resolve({ balloon });
  const start = async (platform: NodeJS.Platform) => {
    const shell = fakeShell({ userDataDir, createTray });
    const tray = createAppTray({ shell, platform, assetsDir: '/a', showMain: () => undefined });
    tray._trayHintOnce();
    await tray.createTray();
    return tray;
  };
  const tray = await start('win32');
  tray._trayHintOnce();
  broken = false;
  (await start('darwin'))._trayHintOnce();
  expect(balloons).toEqual([]);
  for (const each of [tray, tray, await start('win32')]) each._trayHintOnce();
  expect(balloons).toEqual(['Kinhaven is still running']);
});

test.each([
  ['moved', 0, false],
  ['left for the installed copy', 0, true],
  ['kept where it is', 1, false],
] as const)('an app in the downloads folder is %s, and asked about once', async (_, answer, installed) => {
  const dir = folder();
  const applications = join(dir, 'Applications');
  const bundle = join(dir, 'Downloads', 'Kinhaven 2.app');
  for (const each of [applications, join(bundle, 'Contents')]) mkdirSync(each, { recursive: true });
  if (installed) mkdirSync(join(applications, 'Kinhaven.app'));
  writeFileSync(join(bundle, 'Contents', 'node'), '');
  const shell = fakeShell({
    userDataDir: dir,
    packaged: true,
    ask: () => Promise.resolve(answer),
    relaunchAfterExit: () => undefined,
  });
  const offer = (platform: NodeJS.Platform, from = bundle) =>
    offerMoveToApplications({ shell, platform, applications, executable: join(from, 'Contents', 'node') });
  await offer('linux');
  await offer('darwin', join(applications, 'Kinhaven.app'));
  expect(shell.calls).toEqual([]);
  await offer('darwin');
  if (answer === 1) await offer('darwin');

  const names = shell.calls.map(([name]) => name);
  expect(names).toEqual(answer === 0 ? ['ask', 'mayQuit', 'relaunchAfterExit', 'quit'] : ['ask']);
  const text = JSON.stringify(shell.calls[0]);
  expect(text.match(/your Downloads folder/g)?.length).toBe(installed ? 2 : 1);
  expect([existsSync(bundle), readdirSync(applications)]).toEqual([
    answer === 1 || installed,
    answer === 1 ? [] : ['Kinhaven.app'],
  ]);
});
