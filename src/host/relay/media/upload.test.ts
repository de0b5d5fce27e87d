import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { expect, test, vi } from 'vitest';
import { createFamily } from '../../../../tools/phone';
import { MEDIA_CHUNK } from '../../../shared/media-objects';
import { handTimers } from '../test-computer';
import { phone, relay } from '../test-relay';
import { _archiveMomentRoute } from './context';
import { mediaComputer } from './test-media';
import { _jpegOf, _postEnvelope, _putObject, deleteObject, mimeOf, UnreadableFile } from './upload';

const clip = randomBytes(2 * MEDIA_CHUNK + 1);
const listed = async () => (await phone.listMedia()).eventIds;

test('a phone reads what was uploaded, whatever its size, name and form', async () => {
  const { _archiveRelayCtx, format, photo } = await mediaComputer(relay, phone);
  const ctx = _archiveRelayCtx();
  const cases: [key: string, size: number, n: number, mediaFmt: 'm1' | 'json'][] = [
    ['empty', 0, 1, 'm1'],
    ['full/? ä', MEDIA_CHUNK, 1, 'm1'],
    ['more', MEDIA_CHUNK + 1, 2, 'm1'],
    ['older', MEDIA_CHUNK + 1, 2, 'json'],
  ];
  for (const [key, size, n, mediaFmt] of cases) {
    format.configure({ mediaFmt });
    const bytes = clip.subarray(0, size);
    const source = n === 1 ? bytes : { path: photo('clip.mov', bytes) };
    expect(await _putObject(ctx, key, source, 'video/quicktime')).toEqual({ n, size });
    const found = await phone.getMedia(key);
    expect([found.mime, found.form]).toEqual(['video/quicktime', mediaFmt]);
    expect(found.bytes.equals(bytes)).toBe(true);
  }
  for (const key of ['', '.', '..']) await expect(_putObject(ctx, key, clip, '')).rejects.toThrow('name');
});

test('each part of a film gets the time that a slow line needs', async () => {
  const { after, end, waits } = handTimers();
  const { _archiveRelayCtx } = await mediaComputer(relay, phone, { after });
  relay.next('PUT /v1/media/clip/0', { delay: Infinity });
  const upload = _putObject(_archiveRelayCtx(), 'clip', clip, 'video/mp4');
  await vi.waitFor(() => expect(waits()).toContain(270_000));
  end(270_000);
  await expect(upload).rejects.toThrow('too long');
});

test('an upload that breaks off anywhere leaves nothing half, and the next one completes it', async () => {
  const { _archiveRelayCtx, photo } = await mediaComputer(relay, phone);
  const ctx = _archiveRelayCtx();
  const source = { path: photo('clip.mp4', clip) };
  const upload = () => _putObject(ctx, 'clip', source, 'video/mp4', { 'x-private': '1' });
  for (const part of ['0', '1', '2', 'manifest']) {
    relay.next(`PUT /v1/media/clip/${part}`, { cutRequestAt: 1 });
    await expect(upload()).rejects.toThrow('can’t be reached');
    relay.next(`PUT /v1/media/clip/${part}`, { status: 507, body: { error: 'over-cap' } });
    const name = part === 'manifest' ? 'clip manifest 507' : `clip chunk ${part} 507`;
    await expect(upload()).rejects.toMatchObject({ message: name, status: 507, body: { error: 'over-cap' } });
    expect(await listed()).toEqual([]);
  }
  await upload();
  expect((await phone.getMedia('clip')).bytes.equals(clip)).toBe(true);
  expect((await phone.listMedia()).items).toMatchObject([{ eventId: 'clip', vis: 'private' }]);
});

test('a file that can’t be read isn’t published', async () => {
  const { _archiveRelayCtx, dir } = await mediaComputer(relay, phone);
  // A folder can be opened, but not read.
  for (const path of [`${dir}.gone`, dir])
    await expect(_putObject(_archiveRelayCtx(), 'clip', { path }, 'video/mp4')).rejects.toThrow(
      UnreadableFile,
    );
  expect(await listed()).toEqual([]);
});

test('two uploads and a deletion of one object follow each other', async () => {
  const ctx = (await mediaComputer(relay, phone))._archiveRelayCtx();
  const other = Buffer.alloc(clip.length, 'other');
  await Promise.all([
    _putObject(ctx, 'm-ed', clip, 'image/jpeg'),
    deleteObject(ctx, 'm-ed'),
    _putObject(ctx, 'm-ed', other, 'image/png'),
  ]);
  const found = await phone.getMedia('m-ed');
  expect([found.mime, found.bytes.equals(other)]).toEqual(['image/png', true]);
});

test('nothing of one family reaches another when the account changes meanwhile', async () => {
  const { _archiveRelayCtx, ask } = await mediaComputer(relay, phone);
  const ctx = _archiveRelayCtx();
  const other = await createFamily(relay);
  relay.next('PUT /v1/media/clip/0', { delay: 300 });
  const upload = _putObject(ctx, 'clip', clip, 'video/mp4');
  const refused = expect(upload).rejects.toThrow('isn’t connected to that family any more');
  await ask['relay:pair-accept']({ code: other.pairingCode() });
  await refused;
  expect([await listed(), (await other.listMedia()).eventIds]).toEqual([[], []]);
});

test('an envelope reaches the other devices unless the relay would refuse its size', async () => {
  const { _archiveRelayCtx, deviceId } = await archiveMachine();
  const ctx = _archiveRelayCtx();
  expect(ctx).toMatchObject({ route: '/v1/archive/moment', deviceId });
  const text = 'x'.repeat(48_900);
  expect(await _postEnvelope(ctx, [{ id: 'm1', text }])).toMatchObject({ status: 200 });
  expect(await _postEnvelope(ctx, [{ id: 'm2' }], true)).toMatchObject({ status: 200 });
  // A computer that handed the family over to its phones has kept the admin's token.
  const computers = [{}, { flippedAt: 5 }, { flippedAt: 5, joinedViaInvite: true }];
  const [joined, flipped] = ['/v1/archive/moment', '/v1/push'];
  expect(computers.map(_archiveMomentRoute)).toEqual([joined, flipped, joined]);

  const calls = relay.calls.length;
  expect(await _postEnvelope(ctx, [{ id: 'm3', text: `${text}${'x'.repeat(300)}` }])).toEqual({
    tooLarge: true,
  });
  expect(relay.calls.length).toBe(calls);
  // The second one is for devices of the archive's own role.
  expect((await phone.pull()).items).toMatchObject([{ id: 'm1', text, _role: 'archive' }]);
});

test('cuts JPEGs that are never larger than the picture', async () => {
  const { archive, photo } = await mediaComputer(relay, phone);
  const picture = (width: number, height: number) =>
    sharp({ create: { width, height, channels: 3, background: 'teal' } })
      .png()
      .toBuffer();
  const cut = async (content: Uint8Array, max: number) => {
    const jpeg = await _jpegOf(archive, photo('a.png', content), { max, quality: 60 });
    if (!jpeg) return null;
    const { format, width, height } = await sharp(jpeg).metadata();
    return [format, width, height];
  };
  expect(await cut(await picture(1200, 800), 1600)).toEqual(['jpeg', 1200, 800]);
  expect(await cut(await picture(4000, 3000), 256)).toEqual(['jpeg', 256, 192]);
  expect(await cut(Buffer.from('no picture'), 256)).toBeNull();
});

test('only what is known to be a clip is called one', () => {
  const cases: [path: string, isVideo: boolean | undefined, mime: string][] = [
    ['a.HEIF', false, 'image/heif'],
    ['a.tif', false, 'image/tiff'],
    ['a.mov', false, 'application/octet-stream'],
    ['a', false, 'application/octet-stream'],
    ['a.mov', true, 'video/quicktime'],
    ['a', true, 'video/mp4'],
    ['a.jpg', true, 'video/mp4'],
    ['a.mov', undefined, 'video/quicktime'],
    ['a.xyz', undefined, 'application/octet-stream'],
  ];
  expect(cases.map(([path, isVideo]) => mimeOf(path, isVideo))).toEqual(cases.map(([, , mime]) => mime));
});

async function archiveMachine() {
  const computer = await mediaComputer(relay, phone, { kind: 'archive' });
  return { ...computer, deviceId: computer.binding._deviceId() };
}
