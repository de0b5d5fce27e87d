import { existsSync, mkdirSync, readdirSync, readFileSync, rmSync, statSync, writeFileSync } from 'node:fs';
import { dirname, join, relative } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { testArchive, type TestArchive } from './test-archive';
import { jpegBytes } from './testing/media-files';

let computer: TestArchive;
afterEach(() => computer.remove());
const place = (path: string) => relative(join(computer.host.dataDir, 'archive'), path);

test('mail attachments are kept under their name and type', async () => {
  computer = testArchive();
  const { ask, archive, outside } = computer;
  const buffer = [1, 2, 3];
  const save = async (name: string, mimeType?: string, category?: string) => {
    const answer = await ask['attachment:save']({ buffer, name, mimeType, category });
    return answer.ok ? place(answer.path) : answer.error;
  };
  expect(await save('Term 3 notes.v2.pdf', 'application/pdf')).toBe('photos/2026/Term_3_notes.pdf');
  expect(await save('scan', 'image/png')).toBe('photos/2026/scan.png');
  expect(await save('README', 'text/plain')).toBe('photos/2026/README.bin');
  expect(await save('IMG_1.HEIC', 'image/heic')).toBe('photos/2026/IMG_1.HEIC');
  expect(await save('a.jpeg', 'image/jpeg; name=a.jpeg', 'folders/f-1')).toBe('folders/f-1/2026/a.jpg');
  expect(await save('a.jpeg', 'image/jpeg', 'folders/f-1')).toBe('folders/f-1/2026/a-1.jpg');
  expect(await save('.pdf', 'application/pdf', 'documents/misc')).toBe('documents/misc/2026/file.pdf');
  // A sentence with a dot in it has no extension, and is longer than a name may be.
  expect(await save(`Liebe Eltern. ${'Morgen '.repeat(40)}`)).toMatch(/^photos\/2026\/Liebe_Eltern\. Morgen/);
  expect(await save('')).toBe('Missing buffer or name');
  expect(readFileSync(join(archive.ARCHIVE_DIR, '2026', 'scan.png'))).toEqual(Buffer.from(buffer));

  const sibling = `${archive.attachmentsDir}-old`;
  for (const folder of [archive.attachmentsDir, sibling]) {
    mkdirSync(folder);
    writeFileSync(join(folder, '7-letter.txt'), 'Dear parents');
  }
  writeFileSync(join(outside, 'x.txt'), '');
  const savePath = (filePath: string) => ask['attachment:save']({ filePath, name: 'letter.txt' });
  const saved = await savePath(join(archive.attachmentsDir, '7-letter.txt'));
  expect(readFileSync(saved.ok ? saved.path : '', 'utf8')).toBe('Dear parents');
  for (const path of [join(sibling, '7-letter.txt'), join(archive.attachmentsDir, '..', 'a'), outside])
    expect(await savePath(path)).toEqual({ ok: false, error: 'path outside pending dir' });
});

test('an attachment is shown from a private place, and a program never runs', async () => {
  const opened: string[] = [];
  computer = testArchive({
    shell: {
      openPath(path) {
        opened.push(readFileSync(path, 'utf8'));
        return Promise.resolve(path.endsWith('.ics') ? 'No program for it.' : '');
      },
    },
  });
  const { host, ask } = computer;
  const previews = join(host.userDataDir, '..', 'previews');
  const open = (name: string, text = 'hello') =>
    ask['attachment:open-temp']({ buffer: Buffer.from(text), name });

  for (const name of ['setup.exe', 'letter.pdf.exe', 'letter.pdf ', 'x.pdf\u202Egpj.bat', '', 'a.mp4'])
    expect(await open(name)).toMatchObject({ ok: false });
  expect([existsSync(previews), await open('a.txt', '')]).toEqual([
    false,
    { ok: false, error: 'Missing buffer' },
  ]);

  const name = `${'x'.repeat(250)}/Plan für März.PDF`;
  const answer = await open(name);
  const path = answer.ok ? answer.path : '';
  expect(relative(previews, path)).toMatch(new RegExp(`^${host.now()}-x+_Plan_f_r_M_rz.PDF$`));
  expect([statSync(previews).mode & 0o77, statSync(path).mode & 0o77, opened]).toEqual([0, 0, ['hello']]);
  expect(await open('a.ics')).toEqual({ ok: false, error: 'No program for it.' });

  // Something of somebody else's has the name.
  rmSync(previews, { recursive: true });
  writeFileSync(previews, '');
  const instead = [await open('b.txt'), await open('c.txt')].map((each) =>
    each.ok ? dirname(each.path) : '',
  );
  expect(instead[0]).toMatch(/previews-\w+$/);
  expect([instead[1], statSync(instead[0]!).mode & 0o77]).toEqual([instead[0], 0]);

  testArchive({ root: join(host.userDataDir, '..') });
  expect([previews, ...instead].some(existsSync)).toBe(false);
});

test('a health record’s photo joins the photos, its other documents lie by child', async () => {
  let chosen: string[] = [];
  computer = testArchive({ shell: { pickFiles: () => Promise.resolve(chosen) } });
  const { ask, outside } = computer;
  const pick = async (name: string, childId?: string) => {
    writeFileSync(join(outside, name), jpegBytes());
    chosen = [join(outside, name)];
    const answer = await ask['health:pick-attachment']({ childId });
    return answer.ok ? { ...answer, path: place(answer.path) } : answer;
  };
  const document = { ok: true, isImage: false };
  expect(await pick('rash.JPG', 'c1')).toEqual({
    ok: true,
    isImage: true,
    path: 'photos/2026/rash.JPG',
    name: 'rash.JPG',
    mime: 'image/jpeg',
  });
  expect(await pick('photo.tif', 'c1')).toEqual({
    ...document,
    path: 'health/c1/2026/photo.tif',
    name: 'photo.tif',
    mime: 'image/tiff',
  });
  expect(await pick('plan.pdf')).toEqual({
    ...document,
    path: 'health/general/2026/plan.pdf',
    name: 'plan.pdf',
    mime: 'application/octet-stream',
  });
  chosen = [];
  expect(await ask['health:pick-attachment']({})).toEqual({ ok: false, canceled: true });
  expect(readdirSync(join(computer.host.dataDir, 'archive'))).toEqual(['health', 'photos']);
});
