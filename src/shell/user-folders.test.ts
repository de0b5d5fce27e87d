import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import type { Run } from './run';
import { userFolders } from './user-folders';

const never: Run = () => Promise.reject(new Error('no such program'));

test('downloads, documents and desktop are found where this person keeps them', async () => {
  const home = mkdtempSync(join(tmpdir(), 'kh-home-'));
  onTestFinished(() => rmSync(home, { recursive: true, force: true }));
  const usual = {
    downloads: join(home, 'Downloads'),
    documents: join(home, 'Documents'),
    desktop: join(home, 'Desktop'),
  };
  for (const platform of ['linux', 'darwin', 'win32'] as const)
    expect(await userFolders(platform, {}, never, home)).toEqual(usual);

  mkdirSync(join(home, '.config'));
  const named = '# made by the desktop\nXDG_DESKTOP_DIR="$HOME/"\nXDG_DOWNLOAD_DIR="$HOME/Téléchargements"\n';
  writeFileSync(join(home, '.config', 'user-dirs.dirs'), named);
  expect(await userFolders('linux', {}, never, home)).toEqual({
    ...usual,
    downloads: join(home, 'Téléchargements'),
    desktop: null,
  });
  writeFileSync(join(home, 'user-dirs.dirs'), 'XDG_DOWNLOAD_DIR="/data/new \\"things\\""\n');
  expect(await userFolders('linux', { XDG_CONFIG_HOME: home }, never, home)).toEqual({
    ...usual,
    downloads: '/data/new "things"',
  });

  const output = 'D:\\Neu\r\n\r\nC:\\Users\\Jörg\\OneDrive\\Desktop\r\n';
  const run: Run = () => Promise.resolve({ code: 0, output, complaint: '' });
  expect(await userFolders('win32', {}, run, home)).toEqual({
    ...usual,
    downloads: 'D:\\Neu',
    desktop: 'C:\\Users\\Jörg\\OneDrive\\Desktop',
  });
});
