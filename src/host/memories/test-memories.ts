// The computer that keeps a family's archive, with parts of a Snapchat export among its downloads.

import { mkdirSync, readdirSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import type { SnapPass, SnapSummary } from '../../shared/bridge/snap-run';
import { fakeShell } from '../../shell/fake';
import type { Shell } from '../../shell/index';
import { jpegBytes, mp4Bytes, pngBytes } from '../archive/testing/media-files';
import type { OcrResult } from '../documents/ocr';
import { type ZipItem, zipBytes } from '../imports/zip/testing/zip-writer';
import { mediaComputer } from '../relay/media/test-media';
import { memoriesChannels, type MemoriesOptions } from './memories';

type Relay = Parameters<typeof mediaComputer>[0];
type Phone = Parameters<typeof mediaComputer>[1];

export interface ComputerOptions extends Partial<
  Pick<MemoriesOptions, 'settings' | 'env' | 'realFree' | 'now' | 'emit'>
> {
  /** That of an earlier one, after the app was started again. */
  dir?: string;
  openSiteWindow?: Shell['openSiteWindow'];
  /** What the words on an overlay are read as, by its name. */
  read?: (name: string) => OcrResult;
  /** Stands before each call to the relay. */
  line?: <T>(call: () => Promise<T>) => Promise<T>;
}

export async function archiveOf(
  relay: Relay,
  phone: Phone,
  { dir, read, openSiteWindow, line = (call) => call(), ...more }: ComputerOptions = {},
) {
  const computer = await mediaComputer(relay, phone, { dir });
  if (!dir)
    computer.meta.updateSyncMeta((meta) => void Object.assign(meta, { archiveOnly: true, flippedAt: 1 }));
  const power = { isOnBattery: async () => false, keepAwake: () => () => undefined };
  const shell = fakeShell({ power, openSiteWindow });
  const logged: string[] = [];
  const events: SnapSummary[] = [];
  const offered = new Set<string>();
  /** Clips of which the system can make a still. */
  const stills = { made: true };
  const channels = memoriesChannels({
    ...computer,
    userDataDir: computer.dir,
    platform: 'linux',
    shell,
    log: (_, detail) => void logged.push(String(detail)),
    emit(channel, payload) {
      if (channel === 'snap:progress') events.push(payload as SnapSummary);
    },
    _archiveRelayCtx() {
      const ctx = computer._archiveRelayCtx();
      return { ...ctx, ask: (...call) => line(() => ctx.ask(...call)) };
    },
    archive: {
      ...computer.archive,
      async _makeVideoPoster(_, poster) {
        if (stills.made) writeFileSync(poster!, jpegBytes());
        return stills.made ? poster! : null;
      },
    },
    documents: {
      _ocrImage: async (_, name) => read?.(name) ?? { ok: false, text: '', reason: 'no reader' },
    },
    offered,
    env: {},
    ...more,
  });
  const downloads = join(computer.dir, 'Downloads');

  return {
    ...computer,
    shell,
    logged,
    events,
    stills,
    channels,
    downloads,
    put(name: string, data: Buffer | string): string {
      const file = join(downloads, name);
      mkdirSync(dirname(file), { recursive: true });
      writeFileSync(file, data);
      return file;
    },
    /** Looks the downloads through, as after a parent's choice. */
    async create(...paths: string[]): Promise<SnapSummary> {
      const chosen = paths.length > 0 ? paths : [downloads];
      for (const path of chosen) offered.add(path);
      const run = await channels['snap:run-create']({ paths: chosen });
      if (!('runId' in run)) throw new Error(JSON.stringify(run));
      return run;
    },
    start: (runId: string) => channels['snap:run-start']({ runId }) as Promise<SnapPass>,
    resume: () => channels['snap:run-resume'](),
    /** All that this computer wrote down of its runs, and said of them. */
    written: () =>
      namesIn(join(computer.dataDir, 'snap-run'))
        .map((name) => readFileSync(join(computer.dataDir, 'snap-run', name), 'utf8'))
        .join('\n') + JSON.stringify([logged, events]),
  };
}

function namesIn(folder: string): string[] {
  return readdirSync(folder, { withFileTypes: true }).flatMap((entry) => (entry.isFile() ? entry.name : []));
}

export interface TestMemory {
  n: number;
  /** Without it a photo. */
  video?: boolean;
  overlay?: boolean;
  bytes?: Buffer;
}

const DAY = '2024-03-01';

export function snapIdOf(n: number): string {
  return `00000000-0000-4000-8000-${String(n).padStart(12, '0')}`;
}

export function entryOf({ n, video }: TestMemory, ending = video ? '-main.mp4' : '-main.jpg'): string {
  return `memories/${DAY}_${snapIdOf(n)}${ending}`;
}

/** One second after the other. */
export function timeOf(n: number): Date {
  return new Date(Date.UTC(2024, 2, 1, 0, 0, 4 * n));
}

/** A photo or clip like no other. */
export function mediaOf({ n, video, bytes }: TestMemory): Buffer {
  return bytes ?? Buffer.concat([video ? mp4Bytes() : jpegBytes(), Buffer.from(`memory ${n}`)]);
}

/** One part of an export as the service packs it. The first also holds the list of all. */
export function partOf(memories: readonly TestMemory[], all?: readonly TestMemory[]): Buffer {
  const stamp = (n: number) => timeOf(n).toISOString().slice(0, 19).replace('T', ' ');
  const items: ZipItem[] = [];
  if (all) {
    const rows = all.map(({ n, video }) => ({
      Date: `${stamp(n)} UTC`,
      'Media Type': video ? 'Video' : 'Image',
    }));
    items.push({ name: 'json/memories_history.json', data: JSON.stringify({ 'Saved Media': rows }) });
  }
  for (const memory of memories) {
    const time = stamp(memory.n);
    items.push({ name: entryOf(memory), data: mediaOf(memory), time, method: 0 });
    if (memory.overlay) items.push({ name: entryOf(memory, '-overlay.png'), data: pngBytes('rgba'), time });
  }
  return zipBytes(items);
}
