import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { fakeShell, type Answers } from '../../shell/fake';
import type { NoticeOptions } from '../../shell/index';
import { systemChannels } from './system';

function system(answers: Answers = {}) {
  const root = mkdtempSync(join(tmpdir(), 'kh-system-'));
  onTestFinished(() => rmSync(root, { recursive: true, force: true }));
  const dataDir = join(root, 'kinhaven-data');
  mkdirSync(join(dataDir, 'archive'), { recursive: true });
  const shell = fakeShell(answers);
  const log: unknown[] = [];
  const shown: unknown[] = [];
  const pickedPaths = new Set<string>();
  const ask = systemChannels(
    { shell, dataDir, platform: 'linux', version: '1.2.3', log: (...entry) => void log.push(entry) },
    { pickedPaths, showWindow: () => void shown.push('window') },
  );
  return { ask, shell, dataDir, root, pickedPaths, log, shown };
}

test('only what can’t be a program opens, and only within the archive or where a parent saved it', async () => {
  const { ask, shell, dataDir, root, pickedPaths } = system({
    openPath: async (path) => (path.endsWith('lost') ? 'It is gone.' : ''),
    showInFolder: async () => undefined,
  });
  const archive = join(dataDir, 'archive');
  for (const folder of ['Photos.app', 'photos']) mkdirSync(join(archive, folder));
  writeFileSync(join(archive, 'noextension'), '#!/bin/sh');
  const saved = join(root, 'Desktop', 'newsletter.html');
  pickedPaths.add(saved);

  const paths = {
    [dataDir]: 'opens',
    [join(archive, 'photos')]: 'opens',
    [join(archive, 'photos', '..', 'Mia.JPG')]: 'opens',
    [join(archive, 'report.pdf')]: 'opens',
    [join(archive, 'clip.mov')]: 'opens',
    [saved]: 'opens',
    [join(archive, 'setup.exe')]: 'is shown',
    [join(archive, 'letter.desktop')]: 'is shown',
    [join(archive, 'noextension')]: 'is shown',
    [join(archive, 'Photos.app')]: 'is shown',
    [join(root, 'Desktop', 'other.html')]: 'is refused',
    [`${dataDir}-other/a.jpg`]: 'is refused',
    [join(dataDir, '..', 'a.jpg')]: 'is refused',
    '': 'is refused',
  };
  const happened: Record<string, string> = {};
  for (const path of Object.keys(paths)) {
    shell.calls.length = 0;
    const problem = await ask['shell:open-path'](path);
    const [call] = shell.calls[0] ?? [];
    happened[path] = call === 'openPath' ? 'opens' : call ? 'is shown' : 'is refused';
    expect(problem === '').toBe(happened[path] !== 'is refused');
  }
  expect(happened).toEqual(paths);
  expect(await ask['shell:open-path'](join(archive, 'lost'))).toBe('It is gone.');
});

test('web, mail and message addresses go to the system; any other is refused', async () => {
  const { ask, shell } = system({ openExternal: async () => undefined });
  const good = [
    'https://kinhaven.example/terms?a=1',
    'mailto:gran@example.com?subject=Hi%0Ayou',
    'sms:+61400',
  ];
  for (const url of good) await ask['shell:open'](url);
  expect(shell.calls).toEqual(good.map((url) => ['openExternal', url]));
  for (const url of [
    'http://a.example',
    'file:///etc/passwd',
    'data:text/html,x',
    'javascript:1',
    'nonsense',
    '',
  ])
    await expect(ask['shell:open'](url)).rejects.toThrow('doesn’t open');
  expect(shell.calls).toHaveLength(good.length);
});

test('a click on a notice brings the window forward, and one that the system refuses doesn’t count as shown', async () => {
  const notices: NoticeOptions[] = [];
  const { ask, shown } = system({ notify: async (notice) => void notices.push(notice) });
  expect(await ask.notify({ title: 'Sam added a new moment', body: 'Take a look' })).toEqual({ ok: true });
  expect(notices[0]).toMatchObject({
    title: 'Sam added a new moment',
    body: 'Take a look',
    urgency: 'normal',
  });
  notices[0]!.onClick();
  expect(shown).toEqual(['window']);

  const without = system({ notify: () => Promise.reject(new Error('none here')) });
  expect(await without.ask.notify({ title: 'a' })).toEqual({
    ok: false,
    error: 'Notifications not supported',
  });
  expect(without.log).toEqual([['notification-failed', 'none here']]);
});

test('texts become codes to scan, and the clipboard is read and written', async () => {
  let held = 'old';
  const clipboard = {
    readText: async () => held,
    writeText: async (text: string) => void (held = text),
    readImage: async (): Promise<Uint8Array | null> => null,
  };
  const { ask } = system({ clipboard });
  const code = await ask['qr:make']({ text: 'mailto:kinhaven-1@in.example' });
  if (!code.ok) throw new Error(code.error);
  const png = Buffer.from(code.dataUrl.replace('data:image/png;base64,', ''), 'base64');
  expect([png.readUInt32BE(16), png.readUInt32BE(20)]).toEqual([160, 160]);
  expect(await ask['qr:make']({ text: 'x'.repeat(5000) })).toMatchObject({ ok: false });

  expect(await ask['clipboard:write']({ text: 'new' })).toEqual({ ok: true });
  expect(await ask['clipboard:read']()).toEqual({ ok: true, text: 'new' });
  expect(await ask['clipboard:read-image']()).toEqual({ ok: false, error: 'No image on clipboard' });
  clipboard.readImage = async () => Uint8Array.of(1, 2, 3);
  expect(await system({ clipboard }).ask['clipboard:read-image']()).toEqual({
    ok: true,
    dataUrl: 'data:image/png;base64,AQID',
  });
});
