import { mkdirSync, mkdtempSync, rmSync, symlinkSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { afterEach, beforeEach, expect, test } from 'vitest';
import { fakeShell } from '../../shell/fake';
import { createDestinations, type DestinationsOptions } from './destinations';
import { createWinDrives, type WinDrive } from './windows-drives';

let home: string;
beforeEach(() => {
  home = mkdtempSync(join(tmpdir(), 'kh-home-'));
  make('Documents', 'data');
});
afterEach(() => rmSync(home, { recursive: true, force: true }));

function make(...names: string[]): void {
  for (const name of names) mkdirSync(join(home, name), { recursive: true });
}

const places = (options: Partial<DestinationsOptions> = {}) =>
  createDestinations({
    dataDir: join(home, 'data'),
    platform: 'linux',
    now: () => 0,
    shell: fakeShell({
      userFolders: async () => ({ downloads: null, documents: join(home, 'Documents'), desktop: null }),
    }),
    home,
    env: {},
    volumes: [join(home, 'volumes')],
    ...options,
  });
const offered = async (options?: Partial<DestinationsOptions>) =>
  (await places(options).list()).destinations.map(({ kind, name, path }) => [
    kind,
    name,
    path.replace(home, '~'),
  ]);

test('on a Mac drives come first, then clouds, then this computer, each with what it is worth', async () => {
  make('volumes/Family', 'Dropbox', 'Library/Mobile Documents/com~apple~CloudDocs');
  make(
    'Library/CloudStorage/GoogleDrive-mia@example.com/My Drive',
    'Library/CloudStorage/GoogleDrive-My Drive',
  );
  symlinkSync('/', join(home, 'volumes', 'Macintosh HD'));
  symlinkSync('nowhere', join(home, 'volumes', 'gone'));
  expect(await offered({ platform: 'darwin' })).toEqual([
    ['external', 'Family', '~/volumes/Family'],
    ['cloud', 'iCloud Drive', '~/Library/Mobile Documents/com~apple~CloudDocs'],
    ['cloud', 'Dropbox', '~/Dropbox'],
    ['cloud', 'Google Drive', '~/Library/CloudStorage/GoogleDrive-My Drive'],
    ['cloud', 'Google Drive', '~/Library/CloudStorage/GoogleDrive-mia@example.com/My Drive'],
    ['local', 'Documents on this Mac', '~/Documents'],
  ]);
  const mac = places({ platform: 'darwin' });
  writeFileSync(join(home, 'library.jpg'), 'x'.repeat(2000));
  symlinkSync(join(home, 'library.jpg'), join(home, 'data', 'linked.jpg'));
  const { archiveBytes, destinations } = await mac.list();
  expect(archiveBytes).toBe(2000);
  expect(destinations.map(({ free }) => typeof free)).toEqual(
    'number undefined undefined undefined undefined number'.split(' '),
  );
  expect(destinations[1]!.why).toBe('Syncs off this Mac. Apple can read what is in it.');
  const [drive] = destinations;
  expect([join(drive!.path, 'Kinhaven Backup'), home].map(mac.isExternal)).toEqual([true, false]);
});

test('on Linux only what is plugged in is a drive, not the folder that a drive left behind', async () => {
  make('volumes/left behind');
  expect(await offered()).toEqual([['local', 'Documents on this computer', '~/Documents']]);
  expect(await offered({ volumes: ['/'] })).toContainEqual(['external', 'dev', '/dev']);
});

test('on Windows a cloud’s drive is no external one, and each folder is offered once', async () => {
  make('D', 'E', 'G', 'OneDrive', 'Work');
  const row = (letter: string, label: string): WinDrive => {
    const googleDrive = label.includes('Google');
    return {
      letter: `${letter}:`,
      root: join(home, letter),
      label,
      type: letter === 'D' ? 3 : 2,
      googleDrive,
    };
  };
  const drives = {
    _winDrives: () => [row('D', 'Data'), row('E', 'Family'), row('G', 'Google Drive'), row('X', '')],
    _winDriveInfoRefresh: async () => null,
  };
  const env = { OneDrive: join(home, 'OneDrive'), OneDriveCommercial: join(home, 'Work') };
  expect(await offered({ platform: 'win32', drives, env })).toEqual([
    ['external', 'Data (D:)', '~/D'],
    ['external', 'Family (E:)', '~/E'],
    ['cloud', 'Google Drive', '~/G'],
    ['cloud', 'OneDrive', '~/OneDrive'],
    ['cloud', 'OneDrive', '~/Work'],
    ['local', 'Documents on this PC', '~/Documents'],
  ]);
  // A second disk inside the computer has a letter too.
  const { destinations } = await places({ platform: 'win32', drives, env }).list();
  expect(destinations.slice(0, 2).map(({ why }) => why.includes('inside this PC'))).toEqual([true, false]);
  // Only the folders in a cloud's drive take files.
  const _winDrives = () => [{ ...row('G', 'Google Drive'), root: '/' }];
  const { isInCloud } = places({ platform: 'win32', drives: { ...drives, _winDrives } });
  expect(isInCloud(join(home, 'G', 'My Drive'))).toBe(true);
});

test('Windows’ drives are there at once, and have their names when the system has told them', async () => {
  const rows = [
    { Name: 'C:\\', DriveType: 3, VolumeLabel: 'System' },
    { Name: 'd:\\', DriveType: 5, VolumeLabel: 'A film' },
    { Name: 'E:\\', DriveType: 2, VolumeLabel: ' Family ' },
    { Name: 'G:\\', DriveType: 3, VolumeLabel: 'MY GOOGLE DRIVE' },
    { Name: '\\\\nas', DriveType: 4 },
    null,
  ];
  let clock = 100_000;
  let asked = 0;
  let answer = JSON.stringify(rows);
  const { _winDrives, _winDriveInfoRefresh } = createWinDrives({
    now: () => clock,
    env: {},
    isThere: (root) => 'ACDEG'.includes(root[0]!),
    ask: async () => (asked++, answer),
  });
  const labels = () => _winDrives().map(({ letter, label, type }) => `${letter} ${label} ${type}`);
  expect(labels()).toEqual(['D:  3', 'E:  3', 'G:  3']);
  expect(await _winDriveInfoRefresh()).toEqual(rows);
  expect(asked).toBe(1);
  expect(labels()).toEqual(['E: Family 2', 'G: MY GOOGLE DRIVE 3']);
  expect(_winDrives()[1]!.googleDrive).toBe(true);

  // What can't be read changes nothing; a single drive comes without a list.
  clock += 60_001;
  answer = 'Access denied';
  expect(labels()).toHaveLength(2);
  expect(await _winDriveInfoRefresh()).toBeNull();
  expect(labels()).toHaveLength(2);
  await _winDriveInfoRefresh();
  answer = '{"Name":"E:\\\\","DriveType":2,"VolumeLabel":"Other"}\r\n';
  await _winDriveInfoRefresh();
  expect(labels()).toEqual(['D:  3', 'E: Other 2', 'G:  3']);
});
