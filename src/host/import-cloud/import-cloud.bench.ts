import { randomBytes } from 'node:crypto';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import sharp from 'sharp';
import { createFamily } from '../../../tools/phone';
import type { RelayAddress } from '../../../tools/phone';
import { mediaKey, PROXY, TILE } from '../../shared/media-objects';
import { benchComputer, fastest, forgetMedia, startRelayApart } from '../relay/bench-computer';
import { createRelayMedia } from '../relay/media/media';
import { _jpegOf, _putObject, mimeOf } from '../relay/media/upload';
import { createImportRuns, importCloudChannels } from './import-cloud';
import type { NewItem } from './runs';

const PHOTOS = 48;
const CLIPS = 4;
const CLIP = 24 * 1024 * 1024;
const ROUNDS = 3;

/** An import on its way to the family, and the uploader alone with the same originals, previews and tiles. */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelayApart();
  try {
    return await measure(relay, dir);
  } finally {
    relay.stop();
    rmSync(dir, { recursive: true, force: true });
  }
}

async function measure(relay: RelayAddress, dir: string): Promise<{ name: string; value: string }[]> {
  const phone = await createFamily(relay);
  const computer = await benchComputer({
    relay,
    phone,
    dir,
    kind: 'archive',
    settings: { defaultRelay: relay.url },
  });
  const { archive, dataDir } = computer;
  const runs = createImportRuns(computer);
  const media = createRelayMedia({ ...computer, imports: runs });
  const channels = importCloudChannels({ ...computer, ...media, runs });
  const { items, bytes } = await bringIn(dataDir);

  async function uploadAlone(): Promise<void> {
    const ctx = media._archiveRelayCtx();
    for (const { eventId, path, kind } of items) {
      const still = kind === 'video' ? path.replace('.mp4', '.poster.jpg') : path;
      const proxy = _jpegOf(archive, still, PROXY);
      const tile = proxy.then((jpeg) => _jpegOf(archive, jpeg!, TILE));
      await _putObject(ctx, eventId, { path }, mimeOf(path));
      await _putObject(ctx, mediaKey.proxy(eventId), (await proxy)!, 'image/jpeg');
      await _putObject(ctx, mediaKey.tile(eventId), (await tile)!, 'image/jpeg');
    }
  }

  async function run(): Promise<void> {
    const runId = await runs._icCreateFromIngest({ id: 'f1', name: 'Old phone', minted: true }, items);
    const answer = await channels['import:cloud-run']({ runId, retryHeld: false });
    if (!('counts' in answer) || answer.counts?.sent !== items.length)
      throw new Error(JSON.stringify(answer));
    // The next round begins as if there had been none.
    const { sent, folder } = runs._icLoad(runId)!;
    sent.clear();
    folder.id = runId;
  }

  const best = await fastest(
    {
      'an import on its way to the family': run,
      'the uploader alone, with the same cuts': uploadAlone,
    },
    ROUNDS,
    () => forgetMedia(phone),
  );
  const sent = best[0]![1];
  return best.map(([name, seconds]) => ({
    name,
    value: `${(bytes / 1e6 / seconds).toFixed(0)} MB/s${seconds === sent ? '' : ` (the import: ${((seconds / sent) * 100).toFixed(0)} %)`}`,
  }));
}

async function bringIn(dataDir: string): Promise<{ items: NewItem[]; bytes: number }> {
  const place = join(dataDir, 'archive', 'imports', '2019');
  mkdirSync(place, { recursive: true });
  const noise = { type: 'gaussian', mean: 128, sigma: 12 } as const;
  const photo = await sharp({ create: { width: 4032, height: 3024, channels: 3, background: 'teal', noise } })
    .jpeg({ quality: 90 })
    .toBuffer();
  const clip = randomBytes(CLIP);
  const items = Array.from({ length: PHOTOS + CLIPS }, (_, at): NewItem => {
    const isClip = at % (PHOTOS / CLIPS + 1) === 0;
    const path = join(place, `${at}.${isClip ? 'mp4' : 'jpg'}`);
    writeFileSync(path, isClip ? clip : photo);
    if (isClip) writeFileSync(join(place, `${at}.poster.jpg`), photo);
    return { eventId: `m${at}`, path, kind: isClip ? 'video' : 'photo', takenAt: at };
  });
  const moments = items.map(({ eventId: id, path, kind }) => ({
    id,
    source: 'import',
    folderId: 'f1',
    [kind]: path,
  }));
  writeFileSync(join(dataDir, 'events.json'), JSON.stringify(moments));
  writeFileSync(join(dataDir, 'config.json'), '{"folderVisibility":{"f1":{"visibility":"family"}}}');
  return { items, bytes: PHOTOS * photo.length + CLIPS * clip.length };
}
