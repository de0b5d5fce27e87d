import { expect, test, vi } from 'vitest';
import { defaultSettings } from '../../shared/settings';
import { fakeShell } from '../../shell/fake';
import { _linkFromArgv, createAppWindow } from './main-window';

async function open(platform: NodeJS.Platform) {
  const shell = fakeShell({ openExternal: () => Promise.resolve() });
  const printed: string[] = [];
  const onHidden = vi.fn<() => void>();
  const app = createAppWindow({
    shell,
    platform,
    version: '0.1.38',
    settings: defaultSettings,
    appDir: '/app',
    preload: '',
    log: () => undefined,
    print: (line) => void printed.push(line),
    onHidden,
  });
  const create = async () => {
    await app.createWindow(() => Promise.resolve(null));
    return shell.windows.at(-1)!;
  };
  return { shell, app, create, printed, onHidden };
}

test('links wait for the page, then reach it once and in order, with the window in front', async () => {
  const { app, create } = await open('win32');
  app._deliverLink('kinhaven://join?invite=1');
  const window = await create();
  app._deliverLink('KINHAVEN://2');
  app._deliverLink(null);
  window.visible = false;
  expect(window.emitted).toEqual([]);
  for (let load = 0; load < 2; load++) {
    window.loading = false;
    window.options.onLoaded();
  }
  app._deliverLink('kinhaven://3');
  expect(window.emitted).toEqual([
    ['app:link', 'kinhaven://join?invite=1'],
    ['app:link', 'KINHAVEN://2'],
    ['app:link', 'kinhaven://3'],
  ]);
  expect(window.visible).toBe(true);
  window.options.onGone();
  app._deliverLink('kinhaven://4');
  const next = await create();
  next.loading = false;
  next.options.onLoaded();
  expect(next.emitted).toEqual([['app:link', 'kinhaven://4']]);
});

test('only the first link of a command line counts', () => {
  const argv = ['app', '--flag', 'KinHaven://Join?Invite=A', 'kinhaven://second'];
  expect([_linkFromArgv(argv), _linkFromArgv(['app', 'https://kinhaven'])]).toEqual([argv[2], null]);
});

test.each([
  ['darwin', 'onQuitBegin'],
  ['win32', 'onSessionEnding'],
] as const)('on %s closing hides the window until the app ends', async (platform, ending) => {
  const { shell, create, onHidden } = await open(platform);
  const { onCloseRequest } = (await create()).options;
  expect([onCloseRequest!(), onHidden.mock.calls.length]).toEqual(['hide', 1]);
  shell.tell(ending);
  expect([onCloseRequest!(), onHidden.mock.calls.length]).toEqual(['close', 1]);
});

test('on other systems a close goes through; web and mail addresses open outside, others nowhere', async () => {
  const { shell, create, printed } = await open('linux');
  const { options } = await create();
  expect(options.onCloseRequest).toBeNull();
  for (const url of ['https://a.example/', 'MAILTO:ana@example.com', 'file:///etc/passwd', 'javascript:1'])
    options.onNewWindow(url);
  expect(shell.calls.filter(([name]) => name === 'openExternal').map(([, url]) => url)).toEqual([
    'https://a.example/',
    'MAILTO:ana@example.com',
  ]);
  options.onConsole('warn', 'Slow', 'file:///app/index.js', 7);
  expect(printed).toEqual(['[RENDERER warn] Slow (file:///app/index.js:7)']);
});
