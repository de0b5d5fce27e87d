import { existsSync, mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { join, relative } from 'node:path';
import { afterEach, expect, test } from 'vitest';
import { testArchive, type TestArchive } from './test-archive';

let computer: TestArchive;
afterEach(() => computer.remove());

const part = (i: number, text: string, rest = {}) => ({
  mediaId: 'a/../b.1',
  i,
  n: 3,
  name: 'First steps.MOV',
  b64: Buffer.from(text).toString('base64'),
  ...rest,
});

test('a clip becomes one file once all its parts are there, in whatever order they came', async () => {
  computer = testArchive();
  const { archive, ask } = computer;
  const assemble = (rest = {}) => ask['videos:try-assemble']({ mediaId: 'a/../b.1', ...rest });
  expect(await assemble()).toEqual({ ok: false, pending: true, have: 0 });
  for (const [i, text] of [
    [2, 'C'],
    [0, 'old'],
    [0, 'A'],
  ] as const)
    expect(archive._writeMediaChunk(part(i, text))).toBe(true);
  expect(readdirSync(archive.PENDING_MEDIA_DIR)).toEqual(['a____b_1']);
  expect(await assemble()).toEqual({ ok: false, pending: true, have: 1, n: 3 });

  archive._writeMediaChunk(part(1, 'B'));
  // The page may ask again while the clip is being put together.
  const [answer, same] = await Promise.all([assemble({ n: 3 }), assemble({ n: 3 })]);
  const path = answer.ok ? answer.path : '';
  expect(answer).toEqual({ ok: true, path, poster: null });
  expect(same).toEqual(answer);
  expect([relative(archive.VIDEO_DIR, path), readFileSync(path, 'utf8')]).toEqual([
    '2026/First steps.mov',
    'ABC',
  ]);
  expect(readdirSync(archive.PENDING_MEDIA_DIR)).toEqual([]);
  expect(await assemble()).toEqual({ ok: false, pending: true, have: 0 });
});

test('a part that no delivery can mend isn’t asked for again, one that the disk refuses is', async () => {
  computer = testArchive();
  const { archive, ask, log } = computer;
  const useless = [{ mediaId: '' }, { b64: '' }, { i: -1 }, { i: 1.5 }, { i: '0' }, { b64: 7 }];
  for (const rest of useless) expect(archive._writeMediaChunk(part(0, 'A', rest))).toBe(true);
  expect(existsSync(archive.PENDING_MEDIA_DIR)).toBe(false);

  mkdirSync(archive.VIDEO_DIR, { recursive: true });
  writeFileSync(archive.PENDING_MEDIA_DIR, 'in the way');
  expect([archive._writeMediaChunk(part(0, 'A')), log.length]).toEqual([false, 1]);
  for (const mediaId of ['', '..'])
    expect(await ask['videos:try-assemble']({ mediaId, n: 1 })).toMatchObject({ have: 0 });
});

test('a clip that was put together when the app ended isn’t kept twice', async () => {
  let giveUp = (): void => undefined;
  let poster = () => new Promise<void>((_, fail) => (giveUp = () => fail(new Error('no'))));
  computer = testArchive({ platform: 'darwin', run: () => poster() });
  const { archive, ask } = computer;
  archive._writeMediaChunk(part(0, 'A', { n: 1, name: 'run.exe' }));
  const cutOff = ask['videos:try-assemble']({ mediaId: 'a/../b.1' });
  const stored = join(archive.VIDEO_DIR, '2026', 'run.exe.mp4');
  const meta = join(archive.PENDING_MEDIA_DIR, 'a____b_1', 'meta.json');
  await expect.poll(() => readFileSync(meta, 'utf8')).toContain('path');

  // The relay may bring a part again meanwhile.
  archive._writeMediaChunk(part(0, 'A', { n: 1, name: 'run.exe' }));
  poster = () => Promise.reject(new Error('no'));
  const again = testArchive({ root: join(computer.host.userDataDir, '..') });
  expect(await again.ask['videos:try-assemble']({ mediaId: 'a/../b.1' })).toEqual({
    ok: true,
    path: stored,
    poster: null,
  });
  expect(readdirSync(join(archive.VIDEO_DIR, '2026'))).toEqual(['run.exe.mp4']);
  giveUp();
  await cutOff;
});
