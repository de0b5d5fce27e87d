import {
  mkdirSync,
  mkdtempSync,
  readdirSync,
  readFileSync,
  rmSync,
  symlinkSync,
  writeFileSync,
} from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { createGuard } from './guard';
import { workspaceChannels } from './workspace';

function home(): string {
  const folder = mkdtempSync(join(tmpdir(), 'kh-home-'));
  onTestFinished(() => rmSync(folder, { recursive: true, force: true }));
  return folder;
}

const denied = (path: string) => ({
  ok: false,
  error: `Access denied: path outside allowed workspace (${path})`,
});

test('files are written, read, listed and deleted in the workspace', async () => {
  const ask = workspaceChannels(createGuard({ platform: 'linux', home: home() }));
  const root = await ask['workspace:path']();
  const file = join(root, 'lists', 'b.txt');
  expect(await ask['fs:list']({ dirPath: root })).toEqual({ ok: true, entries: [] });
  expect(await ask['fs:write']({ filePath: join(root, 'a/../lists/b.txt'), content: 'Grüße' })).toEqual({
    ok: true,
    filePath: file,
  });
  expect(await ask['fs:read']({ filePath: file })).toEqual({ ok: true, content: 'Grüße' });
  expect(await ask['fs:mkdir']({ dirPath: `${root}/lists/.hidden/` })).toEqual({
    ok: true,
    dirPath: join(root, 'lists', '.hidden'),
  });
  const listed = await ask['fs:list']({ dirPath: join(root, 'lists') });
  expect(listed.ok && listed.entries.toSorted((a, b) => a.name.localeCompare(b.name))).toEqual([
    { name: '.hidden', isDir: true, path: join(root, 'lists', '.hidden') },
    { name: 'b.txt', isDir: false, path: file },
  ]);
  expect(await ask['fs:list']({ dirPath: file })).toEqual({
    ok: false,
    error: expect.stringContaining('ENOTDIR'),
  });
  // A folder stands where the file would go: nothing is left half done.
  expect(await ask['fs:write']({ filePath: join(root, 'lists'), content: 'x' })).toMatchObject({ ok: false });
  expect(readdirSync(root)).toEqual(['lists']);

  expect(await ask['fs:delete']({ filePath: root })).toEqual({
    ok: false,
    error: 'Cannot delete workspace root',
  });
  for (const filePath of [join(root, 'lists'), join(root, 'never')])
    expect(await ask['fs:delete']({ filePath })).toEqual({ ok: true });
  expect(readdirSync(root)).toEqual([]);
});

test('no path and no link leads out of the workspace', async () => {
  const folder = home();
  const ask = workspaceChannels(createGuard({ platform: 'linux', home: folder }));
  const root = await ask['workspace:path']();
  mkdirSync(join(folder, '.ssh'));
  writeFileSync(join(folder, '.ssh', 'id'), 'secret');
  symlinkSync(join(folder, '.ssh'), join(root, 'keys'));
  symlinkSync(join(folder, '.ssh', 'id'), join(root, 'key'));

  for (const path of ['key', 'keys', 'keys/id', 'keys/new/file']) {
    const filePath = join(root, path);
    expect(await ask['fs:read']({ filePath })).toEqual(denied(filePath));
    expect(await ask['fs:write']({ filePath, content: 'x' })).toEqual(denied(filePath));
    expect(await ask['fs:delete']({ filePath })).toEqual(denied(filePath));
  }
  expect(await ask['fs:read']({ filePath: `${root}/a/../../.ssh/id` })).toEqual(
    denied(join(folder, '.ssh', 'id')),
  );
  expect(await ask['fs:list']({ dirPath: folder })).toEqual(denied(folder));
  expect(await ask['fs:list']({ dirPath: `${root}-other` })).toEqual(denied(`${root}-other`));
  expect(await ask['fs:read']({ filePath: 'relative.txt' })).toMatchObject({ ok: false });
  expect(readFileSync(join(folder, '.ssh', 'id'), 'utf8')).toBe('secret');
});

test('macOS counts letter case, and a home below a system folder has no workspace', () => {
  const mac = createGuard({ platform: 'darwin', home: '/Users/anna', realPath: (path) => path });
  expect(mac._fsGuard('/Users/anna/Kinhaven/a.txt')).toBe('/Users/anna/Kinhaven/a.txt');
  expect(() => mac._fsGuard('/Users/anna/kinhaven/a.txt')).toThrow('Access denied');
  const below = createGuard({ platform: 'linux', home: '/var/anna', realPath: (path) => path });
  expect(() => below._fsGuard('/var/anna/Kinhaven')).toThrow('Access denied');
});

test('Windows judges a path by its real name', () => {
  const disk: Record<string, string> = {
    'c:\\': 'C:\\',
    'c:\\users\\anna': 'C:\\Users\\Anna',
    'c:\\users\\anna~1': 'C:\\Users\\Anna',
    'c:\\users\\anna\\kinhaven': '\\\\?\\C:\\Users\\Anna\\Kinhaven',
    'c:\\users\\anna~1\\kinhaven': 'C:\\Users\\Anna\\Kinhaven',
    'c:\\users\\anna\\kinhaven\\system': 'C:\\Windows',
    'c:\\users\\anna\\kinhaven\\self': 'C:\\Users\\Anna\\Kinhaven',
  };
  const { _fsGuard, isRoot } = createGuard({
    platform: 'win32',
    home: 'C:\\Users\\Anna',
    env: { SystemRoot: 'C:\\Windows', ProgramData: 'C:\\Users\\Anna\\Kinhaven\\Program' },
    realPath(path) {
      const real = disk[path.toLowerCase()];
      if (!real) throw new Error('ENOENT');
      return real;
    },
  });
  for (const path of ['C:\\USERS\\anna\\KINHAVEN\\new\\a.txt', 'C:\\Users\\ANNA~1\\Kinhaven\\a.txt'])
    expect(_fsGuard(path)).toBe(path);
  for (const path of [
    'C:\\Users\\Anna\\Kinhaven\\system\\win.ini',
    'C:\\Users\\Anna\\.ssh\\id',
    'C:\\Users\\Anna\\Kinhaven2\\a.txt',
    'C:\\Users\\Anna\\Kinhaven\\PROGRAM\\a.txt',
    'D:\\Users\\Anna\\Kinhaven\\a.txt',
  ])
    expect(() => _fsGuard(path)).toThrow(`Access denied: path outside allowed workspace (${path})`);
  // Folders whose names only begin alike are others.
  expect(_fsGuard('C:\\Users\\Anna\\Kinhaven\\Program (x86)')).toContain('x86');
  expect([isRoot('c:\\users\\anna\\kinhaven\\SELF'), isRoot('C:\\Users\\Anna\\Kinhaven\\a')]).toEqual([
    true,
    false,
  ]);
});
