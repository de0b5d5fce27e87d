import { mkdirSync, utimesSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { expect, onTestFinished, test } from 'vitest';
import { _guessImportSource } from '../../shared/export-name';
import { testImports, type ImportTestOptions } from './test-imports';

function computer(options?: ImportTestOptions) {
  const made = testImports(options);
  onTestFinished(made.remove);
  const put = (...names: string[]) => {
    for (const name of names) {
      mkdirSync(join(made.outside, name, '..'), { recursive: true });
      writeFileSync(join(made.outside, name), 'x'.repeat(10));
    }
  };
  return { ...made, put };
}

test.each([
  ['takeout-2024 from facebook.zip', 'google'],
  ['MYDATA~17.ZIP', 'snapchat'],
  ['Our memories', 'snapchat'],
  ['ig_anna.zip', 'instagram'],
  ['fb-anna.zip', 'facebook'],
  ['Apple media and data 1.zip', 'icloud'],
  ['iCloud Photos Part 1 of 3.zip', 'icloud'],
  ['big-and-small.zip', null],
])('%s comes from %s', (name, service) => expect(_guessImportSource(name)).toBe(service));

test('a parent is told what was chosen, and can have only that read', async () => {
  const chosen: (string | null)[] = [];
  const { imports, outside, put } = computer({
    shell: { pickFileOrFolder: async () => chosen.shift()! },
  });
  put('export/a.zip', 'export/b.ZIP', 'export/.c.zip', 'export/in/photo.JPG', 'export/in/deep/clip.mov');
  put('export/in/.hidden.jpg', 'notes.txt', 'one.heic');
  const paths = ['export', 'export/a.zip', 'one.heic', 'notes.txt', 'gone.jpg'].map((name) =>
    join(outside, name),
  );
  const [folder, zip, photo] = [
    { kind: 'folder', path: paths[0], name: 'export', imageCount: 2, zipCount: 2, zipBytes: 20 },
    { kind: 'zip', path: paths[1], name: 'a.zip', sizeBytes: 10 },
    { kind: 'file', path: paths[2], name: 'one.heic', sizeBytes: 10, isVideo: false },
  ];
  for (const path of paths)
    for (const ask of ['import:inspect', 'import:ingest'] as const)
      expect(await imports[ask]({ srcPath: path, folderName: '' })).toEqual({
        ok: false,
        error: 'Choose this file or folder again, so that Kinhaven may read it.',
      });

  chosen.push(...paths, null);
  const pick = () => imports['import:pick-source']();
  for (const source of [folder, zip, photo]) expect(await pick()).toEqual({ ok: true, ...source });
  const refused = 'Please choose a .zip file, a folder, or a photo or video.';
  expect(await pick()).toEqual({ ok: false, error: refused });
  expect(await pick()).toEqual({ ok: false, error: 'That file isn’t there any more.' });
  expect(await pick()).toEqual({ ok: false, canceled: true });

  for (const source of [folder, zip, photo])
    expect(await imports['import:inspect']({ srcPath: source!.path! })).toEqual({ ok: true, ...source });
  expect(await imports['import:inspect']({ srcPath: paths[3]! })).toMatchObject({ ok: false });
});

test('exports and albums are found among the downloads and on the desktop, the newest first', async () => {
  let folders: { downloads: string; documents: null; desktop: string };
  const { imports, outside, put } = computer({ shell: { userFolders: async () => folders } });
  folders = { downloads: join(outside, 'downloads'), documents: null, desktop: join(outside, 'desktop') };
  mkdirSync(join(outside, 'downloads', 'Takeout 2024'), { recursive: true });
  put(
    'desktop/two/1.jpg',
    'desktop/two/2.jpg',
    'desktop/three/1.jpg',
    'desktop/three/2.jpg',
    'desktop/three/3.mp4',
  );
  put('downloads/photo.jpg', 'downloads/letter.pdf', 'downloads/mydata.zip');
  for (const name of ['desktop/three', 'downloads/Takeout 2024']) utimesSync(join(outside, name), 1e9, 1e9);
  utimesSync(join(outside, 'downloads/mydata.zip'), 2e9, 2e9);

  const scan = async () => {
    const answer = await imports['import:scan-downloads']();
    return answer.ok ? answer.items : [];
  };
  const found = await scan();
  expect(found[0]).toEqual({
    kind: 'zip',
    path: join(outside, 'downloads/mydata.zip'),
    name: 'mydata.zip',
    guess: 'snapchat',
    mtimeMs: 2e12,
    sizeBytes: 10,
  });
  expect(found.slice(1)).toMatchObject([
    { kind: 'folder', name: 'Takeout 2024', guess: 'google', sizeBytes: 0 },
    { kind: 'folder', name: 'three', guess: null },
  ]);
  expect(await imports['import:inspect']({ srcPath: found[0]!.path })).toMatchObject({ kind: 'zip' });

  for (let at = 0; at < 15; at++) {
    put(`desktop/${at}.zip`);
    utimesSync(join(outside, `desktop/${at}.zip`), 3e9 + at, 3e9 + at);
  }
  expect((await scan()).map(({ name }) => name)).toEqual(
    Array.from({ length: 12 }, (_, at) => `${14 - at}.zip`),
  );
  folders.desktop = folders.downloads = join(outside, 'nowhere');
  expect(await scan()).toEqual([]);
});

test('the folder where the family’s photos live is remembered for the archive', async () => {
  const picked: string[] = [];
  const { imports, ask, outside, put } = computer({ shell: { pickFolder: async () => picked[0]! } });
  picked.push(outside);
  put('a.jpg', 'b/c.png', 'b/clip.mp4');
  expect(await ask['archive:index-folder']({ folder: outside })).toMatchObject({ ok: false });
  expect(await imports['dialog:pick-folder']()).toEqual({ ok: true, folder: outside, imageCount: 2 });
  expect(await ask['archive:index-folder']({ folder: outside })).toMatchObject({ ok: true, total: 2 });
});
