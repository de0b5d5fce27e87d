// The relay of the demo: one for all demos that run, always at the same address, because the computers remember it.

import { mkdir, readFile, writeFile } from 'node:fs/promises';
import { connect, createServer } from 'node:net';
import { join } from 'node:path';
import { testCertificate, type TestCertificate } from './relay/certificate';
import { startRelay, type LocalRelay } from './relay/server';

export interface DemoRelay extends Pick<TestCertificate, 'certificate' | 'file' | 'spki'> {
  url: string;
  /** Null while another demo runs it. */
  own: LocalRelay | null;
  close(): Promise<void>;
}

const lookAgainMs = 500;

export async function openDemoRelay(dir: string): Promise<DemoRelay> {
  await mkdir(dir, { recursive: true });
  const port = await portOf(dir);
  const { certificate, file, spki } = await testCertificate();
  const start = () => startRelay({ port, dir });
  let timer: NodeJS.Timeout | undefined;
  const relay: DemoRelay = {
    certificate,
    file,
    spki,
    url: `https://127.0.0.1:${port}`,
    own: (await isTaken(port)) ? null : await start(),
    async close() {
      clearTimeout(timer);
      await relay.own?.close();
    },
  };
  /** The windows of this demo stay open when the one that runs the relay ends. */
  const takeOver = async () => {
    if (!(await isTaken(port))) relay.own = await start().catch(() => null);
    watch();
  };
  const watch = () => {
    if (!relay.own) timer = setTimeout(() => void takeOver(), lookAgainMs);
  };
  watch();
  return relay;
}

async function portOf(dir: string): Promise<number> {
  const file = join(dir, 'port');
  const chosen = Number(await readFile(file, 'utf8').catch(() => ''));
  if (chosen) return chosen;
  const port = await freePort();
  await writeFile(file, String(port));
  return port;
}

/** Below the ports that systems give to whoever asks for any, so that it is free next time too. */
async function freePort(): Promise<number> {
  for (let tries = 0; tries < 50; tries++) {
    const port = 20_000 + Math.floor(Math.random() * 10_000);
    const probe = createServer();
    const isFree = await new Promise<boolean>((done) => {
      probe.once('error', () => done(false));
      probe.listen(port, '127.0.0.1', () => done(true));
    });
    if (!isFree) continue;
    await new Promise((done) => probe.close(done));
    return port;
  }
  throw new Error('No port was free for the demo’s relay.');
}

function isTaken(port: number): Promise<boolean> {
  return new Promise((done) => {
    const probe = connect(port, '127.0.0.1');
    probe.once('connect', () => done(true)).once('error', () => done(false));
    probe.once('connect', () => probe.destroy());
  });
}
