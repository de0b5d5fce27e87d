// The program that gives the phone's page a public address: fetched once, and never run unless it is the very file that
// this build of the app was made with.

import { execFile } from 'node:child_process';
import { createHash } from 'node:crypto';
import { chmodSync, existsSync, rmSync } from 'node:fs';
import { readFile } from 'node:fs/promises';
import { join } from 'node:path';
import { promisify } from 'node:util';
import { _atomicWriteSync } from '../core/atomic-write';
import { readAll } from '../core/read-all';
import type { Host } from '../core/host';

export type Progress = (message: string) => void;

export interface ToolOptions extends Pick<Host, 'dataDir' | 'userDataDir' | 'platform' | 'settings'> {
  arch?: string;
}

const DOWNLOAD_TIME = 90_000;
const DOWNLOAD_MAX = 256 * 1024 * 1024;

/** Where the program lies, ready to run; null when this build has none for this computer or it can't be had now. */
export async function tunnelTool(options: ToolOptions, progress: Progress): Promise<string | null> {
  const { dataDir, userDataDir, platform, settings, arch = process.arch } = options;
  const { downloads, release, sha256 } = settings.tunnelTool;
  const asset = assetName(platform, arch);
  const expected = Object.hasOwn(sha256, asset) ? sha256[asset]!.toLowerCase() : '';
  if (!expected) return null;

  const tool = join(dataDir, platform === 'win32' ? 'cloudflared.exe' : 'cloudflared');
  const isPacked = platform === 'darwin';
  // The digest of an unpacked program is known only here. It lies where no restored backup reaches.
  const note = join(userDataDir, '.cloudflared-unpacked');
  const noted = async (): Promise<string> => `${expected} ${await digestOf(tool)}`;
  try {
    const isRight = isPacked
      ? (await readFile(note, 'utf8')) === (await noted())
      : (await digestOf(tool)) === expected;
    if (isRight) return tool;
  } catch {
    // It isn't here yet.
  }

  try {
    rmSync(tool, { force: true });
    progress('Downloading secure tunnel tool (one-time)…');
    const answer = await fetch(`${downloads}/${release}/${asset}`, {
      signal: AbortSignal.timeout(DOWNLOAD_TIME),
    });
    if (!answer.ok) {
      progress(`Download failed (HTTP ${answer.status}) — public link unavailable`);
      return null;
    }
    const total = Number(answer.headers.get('content-length'));
    const body = answer.body as unknown as AsyncIterable<Uint8Array>;
    const bytes = await readAll(body, DOWNLOAD_MAX, 'the file is too large', (size) => {
      if (total) progress(`Downloading… ${Math.round((size / total) * 100)}%`);
    });
    if (digest(bytes) !== expected) throw new Error('the file is not the one that Kinhaven knows');
    if (isPacked) {
      await unpack(bytes, dataDir, tool, progress);
      _atomicWriteSync(note, await noted());
    } else _atomicWriteSync(tool, bytes);
    if (platform !== 'win32') chmodSync(tool, 0o755);
    progress('Download complete — starting tunnel…');
    return tool;
  } catch (error) {
    progress(`Download failed — ${(error as Error).message}`);
    return null;
  }
}

function assetName(platform: NodeJS.Platform, arch: string): string {
  const system = platform === 'win32' ? 'windows' : platform === 'darwin' ? 'darwin' : 'linux';
  const ending = platform === 'win32' ? '.exe' : platform === 'darwin' ? '.tgz' : '';
  return `cloudflared-${system}-${arch === 'arm64' ? 'arm64' : 'amd64'}${ending}`;
}

async function unpack(bytes: Uint8Array, folder: string, tool: string, progress: Progress): Promise<void> {
  const archive = join(folder, 'cloudflared.tgz');
  try {
    _atomicWriteSync(archive, bytes);
    progress('Extracting…');
    await promisify(execFile)('tar', ['xzf', archive, '-C', folder]).catch(({ code }: { code: unknown }) => {
      throw new Error(`tar exit ${String(code)}`);
    });
  } finally {
    rmSync(archive, { force: true });
  }
  if (!existsSync(tool)) throw new Error('Binary not found after tar extraction');
}

async function digestOf(file: string): Promise<string> {
  return digest(await readFile(file));
}

function digest(bytes: Uint8Array): string {
  return createHash('sha256').update(bytes).digest('hex');
}
