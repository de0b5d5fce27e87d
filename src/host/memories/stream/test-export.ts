// A family's memories as the service exports them: several ZIPs, the list with the dates in the first, and now and then an
// overlay that comes in the part behind its photo.

import { randomBytes } from 'node:crypto';
import sharp from 'sharp';
import { zipBytes, type ZipItem } from '../../imports/zip/testing/zip-writer';

export interface TestExport {
  parts: { name: string; bytes: Buffer }[];
  memories: TestMemory[];
}

export interface TestMemory {
  snapId: string;
  ts: string;
  photo: Buffer;
  overlay: Buffer | null;
}

export interface ExportShape {
  photos: number;
  parts: number;
  /** Of each photo, about. */
  bytes?: number;
  /** Every so many have something drawn over them. */
  overlayEach?: number;
  /** In place of a small one. */
  jpeg?: Buffer;
  /** Memories that the list names and no part holds. */
  lacking?: number;
}

const DAY = 24 * 60 * 60 * 1000;
const FIRST = Date.UTC(2024, 2, 1, 8);

export async function testExport({
  photos,
  parts,
  bytes = 20_000,
  overlayEach = 3,
  jpeg: given,
  lacking = 0,
}: ExportShape): Promise<TestExport> {
  const jpeg = given ?? (await picture('jpeg'));
  const png = await picture('png');
  const perPart = Math.ceil(photos / parts);
  const memories = Array.from({ length: photos }, (_, i): TestMemory => {
    const tail = Buffer.concat([Buffer.from(`memory ${i}`), randomBytes(Math.max(0, bytes - jpeg.length))]);
    return {
      snapId: `00000000-0000-4000-8000-${String(i).padStart(12, '0')}`,
      ts: new Date(FIRST + i * 62_000).toISOString(),
      photo: Buffer.concat([jpeg, tail]),
      overlay: i % overlayEach === 0 ? Buffer.concat([png, Buffer.from(`overlay ${i}`)]) : null,
    };
  });

  const items: ZipItem[][] = Array.from({ length: parts }, () => []);
  items[0]!.push({
    name: 'json/memories_history.json',
    data: listOf(memories, lacking),
    time: clockOf(memories[0]!),
  });
  for (const [i, memory] of memories.entries()) {
    const at = Math.floor(i / perPart);
    const stem = `memories/${memory.ts.slice(0, 10)}_${memory.snapId.toUpperCase()}`;
    const time = clockOf(memory);
    const descriptor = i % 2 ? ('short' as const) : undefined;
    items[at]!.push({ name: `${stem}-main.jpg`, data: memory.photo, time, descriptor });
    const isLast = i % perPart === perPart - 1 && at + 1 < parts;
    if (memory.overlay)
      items[isLast ? at + 1 : at]!.push({
        name: `${stem}-overlay.png`,
        data: memory.overlay,
        method: 0,
        time,
      });
  }
  return {
    memories,
    parts: items.map((entries, at) => ({
      name: `mydata~1767225600000${at ? `-${at + 1}` : ''}.zip`,
      bytes: zipBytes(entries),
    })),
  };
}

function listOf(memories: readonly TestMemory[], lacking: number): string {
  const lost = Array.from({ length: lacking }, (_, i) => ({
    ts: new Date(FIRST - (i + 1) * DAY).toISOString(),
  }));
  const rows = [...lost, ...memories].map(({ ts }) => ({ Date: `${clock(ts)} UTC`, 'Media Type': 'Image' }));
  return JSON.stringify({ 'Saved Media': rows });
}

const clock = (ts: string) => ts.slice(0, 19).replace('T', ' ');
const clockOf = ({ ts }: TestMemory) => clock(ts);

async function picture(form: 'jpeg' | 'png'): Promise<Buffer> {
  return sharp({ create: { width: 64, height: 48, channels: 3, background: 'teal' } })
    .toFormat(form)
    .toBuffer();
}
