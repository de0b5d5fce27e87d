import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { mkdtempSync, readdirSync, rmSync, writeFileSync } from 'node:fs';
import { globalAgent } from 'node:https';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { setTimeout as wait } from 'node:timers/promises';
import sharp from 'sharp';
import type { MemoriesService } from '../../../../tools/memories-service/server';
import { downloadOf, signIn } from '../../../../tools/memories-service/session';
import { createFamily, type RelayAddress } from '../../../../tools/phone';
import { testCertificate } from '../../../../tools/relay/certificate';
import { mediaKey, PROXY, TILE } from '../../../shared/media-objects';
import { requestAs } from '../../../shell/browser/site-request';
import { fakeShell } from '../../../shell/fake';
import type { SiteWindow, SiteWindowOptions } from '../../../shell/index';
import { benchComputer, fastest, forgetMedia, startApart, startRelayApart } from '../../relay/bench-computer';
import { createRelayMedia } from '../../relay/media/media';
import { _jpegOf, _putObject } from '../../relay/media/upload';
import { memoriesChannels } from '../memories';
import { testExport } from './test-export';

type Settings = MemoriesService['settings'];

const PARTS = 6;
const PHOTOS = 120;
const ROUNDS = 2;

/**
 * An export on its way from the service to the family, and the same by hand: every part downloaded with curl and unpacked, and
 * its photos sent by the bare uploader with their previews, one after the other.
 */
export default async function bench(): Promise<{ name: string; value: string }[]> {
  const dir = mkdtempSync(join(tmpdir(), 'kh-bench-'));
  const relay = await startRelayApart();
  const service = await startServiceApart(dir);
  globalAgent.options.ca = relay.certificate;
  try {
    return await measure(relay, service.settings, dir);
  } finally {
    // Left there without a value it would still stand before that of every later request.
    delete globalAgent.options.ca;
    service.stop();
    relay.stop();
    rmSync(dir, { recursive: true, force: true });
  }
}

async function measure(relay: RelayAddress, service: Settings, dir: string) {
  const phone = await createFamily(relay);
  const cookie = await signIn(service, relay.certificate);
  let site: SiteWindowOptions | null = null;
  const identity = { userAgent: 'bench', cookies: async () => [{ name: 'session', value: cookie }] };
  const window: Partial<SiteWindow> = {
    run: async () => null,
    url: () => '',
    show: () => undefined,
    close: async () => site?.onClosed(),
    forgetSignIn: () => undefined,
    request: (url, how) => requestAs(url, how, identity),
  };
  const shell = fakeShell({
    power: { isOnBattery: async () => false, keepAwake: () => () => undefined },
    openSiteWindow: async (options) => {
      site = options;
      return window as SiteWindow;
    },
  });

  const computer = await benchComputer({ relay, phone, dir, shell, settings: service });
  computer.meta.updateSyncMeta((record) => void Object.assign(record, { archiveOnly: true, flippedAt: 1 }));
  const { archive, dataDir } = computer;
  const media = createRelayMedia(computer);

  /** The most memory that was in use while each part was read. */
  const memory: number[] = [];

  async function stream(): Promise<void> {
    rmSync(join(dataDir, 'snap-run'), { recursive: true, force: true });
    const channels = memoriesChannels({
      ...computer,
      ...media,
      log: () => undefined,
      documents: { _ocrImage: async () => ({ ok: false, text: '', reason: 'none' }) },
      offered: new Set(),
      env: { KINHAVEN_SNAP_AUTOPRESS: '0' },
    });
    await channels['snap:window-open']({});
    for (let part = 1; part <= PARTS; part++) {
      const url = downloadOf(service, part);
      const name = `mydata~17${part > 1 ? `-${part}` : ''}.zip`;
      site!.onDownload({ url, chain: [url], name, mime: 'application/zip', total: 0 });
    }
    for (;;) {
      await wait(100);
      const answer = await channels['snap:run-status']({});
      const run = 'runs' in answer ? answer.runs[0]! : null;
      const part = run!.queue!.filter(({ st }) => st === 'done').length;
      memory[part] = Math.max(memory[part] ?? 0, process.memoryUsage().rss);
      if (run!.state === 'done' && run!.counts.sent === PHOTOS) return;
      if (run!.state === 'done') throw new Error(JSON.stringify(run));
    }
  }

  async function byHand(): Promise<void> {
    const ctx = media._archiveRelayCtx();
    for (let part = 1; part <= PARTS; part++) {
      const zip = join(dir, 'part.zip');
      const folder = join(dir, 'unpacked');
      const how = ['--silent', '--location', '--cacert', (await testCertificate()).file];
      await run('curl', [
        ...how,
        '--cookie',
        `session=${cookie}`,
        '--output',
        zip,
        downloadOf(service, part),
      ]);
      await run('unzip', ['-q', zip, '-d', folder]);
      const memories = join(folder, 'memories');
      for (const name of readdirSync(memories)) {
        const path = join(memories, name);
        const id = `hand-${part}-${name}`;
        if (name.endsWith('.png')) {
          await _putObject(ctx, mediaKey.overlay(id), { path }, 'image/png');
          continue;
        }
        const proxy = await _jpegOf(archive, path, PROXY);
        const tile = await _jpegOf(archive, proxy!, TILE);
        await _putObject(ctx, id, { path }, 'image/jpeg');
        await _putObject(ctx, mediaKey.proxy(id), proxy!, 'image/jpeg');
        await _putObject(ctx, mediaKey.tile(id), tile!, 'image/jpeg');
      }
      rmSync(folder, { recursive: true });
    }
  }

  const ways = { 'from the service to the family': stream, 'the same by hand, one after the other': byHand };
  const best = await fastest(ways, ROUNDS, () => forgetMedia(phone));
  const streamed = best[0]![1];
  const inMB = (bytes = 0) => `${(bytes / 1e6).toFixed(0)} MB`;
  return [
    ...best.map(([name, seconds]) => ({
      name: `${PHOTOS} photos in ${PARTS} parts ${name}`,
      value: `${seconds.toFixed(1)} s${seconds === streamed ? '' : ` (the stream: ${((streamed / seconds) * 100).toFixed(0)} %)`}`,
    })),
    {
      name: 'memory in use while the first and the last part were read',
      value: `${inMB(memory[0])}, ${inMB(memory[PARTS - 1])}`,
    },
  ];
}

async function run(program: string, args: string[]): Promise<void> {
  const [code] = (await once(spawn(program, args, { stdio: 'inherit' }), 'exit')) as [number];
  if (code !== 0) throw new Error(`${program} failed with ${code}.`);
}

async function startServiceApart(dir: string): Promise<{ settings: Settings; stop: () => void }> {
  const noise = { type: 'gaussian', mean: 128, sigma: 12 } as const;
  const jpeg = await sharp({ create: { width: 1080, height: 1920, channels: 3, background: 'teal', noise } })
    .jpeg({ quality: 85 })
    .toBuffer();
  const { parts } = await testExport({ photos: PHOTOS, parts: PARTS, jpeg });
  const files = parts.map(({ name, bytes }) => {
    writeFileSync(join(dir, name), bytes);
    return join(dir, name);
  });
  const { greeting, stop } = await startApart('tools/memories-service/cli', ...files);
  return { settings: JSON.parse(greeting) as Settings, stop };
}
