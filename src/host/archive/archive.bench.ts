import { mkdirSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import sharp from 'sharp';
import { testArchive } from './test-archive';
import { jpegBytes } from './testing/media-files';

const ROUNDS = 15;
/** `LIBRARY=50000` tries a large one. */
const LIBRARY = Number(process.env.LIBRARY ?? 5000);

export default async function bench(): Promise<{ name: string; value: string }[]> {
  return [await thumbnail(), ...(await library())];
}

/** A photo of 12 megapixels through the app and through the codec alone, in turns. */
async function thumbnail(): Promise<{ name: string; value: string }> {
  const { ask, archive, remove } = testArchive();
  const noise = { type: 'gaussian', mean: 128, sigma: 30 } as const;
  const photo = sharp({ create: { width: 4000, height: 3000, channels: 3, background: '#000', noise } });
  const path = archive.savePhoto(await photo.jpeg({ quality: 90 }).toBuffer(), 'photo.jpg');
  const resize = { fit: 'inside', withoutEnlargement: true } as const;
  const steps = {
    ours: () => ask['photo:thumb']({ path, max: 640, quality: 70 }),
    bare: () => sharp(path).autoOrient().resize(640, 640, resize).jpeg({ quality: 70 }).toBuffer(),
  };
  const times = { ours: [] as number[], bare: [] as number[] };
  for (let round = 0; round < ROUNDS; round++)
    for (const name of ['ours', 'bare'] as const) {
      const start = performance.now();
      await steps[name]();
      times[name].push(performance.now() - start);
    }
  remove();
  const [ours, bare] = [times.ours, times.bare].map((each) => each.toSorted((a, b) => a - b)[ROUNDS >> 1]!);
  return {
    name: 'a thumbnail of a photo of 12 megapixels',
    value: `${ours!.toFixed(0)} ms, ${(ours! / bare!).toFixed(2)} times the codec alone`,
  };
}

async function library(): Promise<{ name: string; value: string }[]> {
  const { ask, archive, outside, remove } = testArchive({ now: Date.now });
  for (let at = 0; at < LIBRARY; at++) {
    const folder = join(outside, `roll ${Math.floor(at / 1000)}`);
    if (at % 1000 === 0) mkdirSync(folder);
    writeFileSync(join(folder, `IMG_${at}.jpg`), jpegBytes({ dto: `20${10 + (at % 15)}:03:01 12:00:00` }));
  }
  archive.rememberPhotoFolder(outside);

  let longest = 0;
  let peak = 0;
  let last = performance.now();
  const watch = setInterval(() => {
    longest = Math.max(longest, performance.now() - last - 10);
    last = performance.now();
    peak = Math.max(peak, process.memoryUsage().rss);
  }, 10);
  const before = process.memoryUsage().rss;
  const runs: number[] = [];
  for (let archived = 0; archived < LIBRARY;) {
    const start = performance.now();
    const answer = await ask['archive:index-folder']({ folder: outside });
    if (!answer.ok) throw new Error(answer.error);
    archived = answer.archived;
    runs.push(performance.now() - start);
  }
  const start = performance.now();
  await ask['archive:index-folder']({ folder: outside });
  const again = performance.now() - start;
  clearInterval(watch);
  remove();
  const seconds = runs.reduce((sum, each) => sum + each, 0) / 1000;
  return [
    {
      name: `linking a library of ${LIBRARY} photos`,
      value: `${seconds.toFixed(1)} s in ${runs.length} runs, last run ${(runs.at(-1)! / 1000).toFixed(1)} s`,
    },
    { name: '  looking through it again', value: `${again.toFixed(0)} ms` },
    {
      name: '  memory on top, and the longest that the host was busy',
      value: `${((peak - before) / 1e6).toFixed(0)} MB, ${longest.toFixed(0)} ms`,
    },
  ];
}
