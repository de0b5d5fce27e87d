// One running copy for each user-data folder: the first listens, a later one hands its command line over and ends.

import { createHash } from 'node:crypto';
import { mkdtempSync, rmSync, statSync, symlinkSync } from 'node:fs';
import { connect, createServer, type Server } from 'node:net';
import { tmpdir } from 'node:os';
import { join, resolve } from 'node:path';
import { makeUserDataFolder } from './user-data';

/** A command line longer than this comes from no launch of the app. */
const LONGEST = 1024 * 1024;
/** In the user-data folder, where no other user of the computer can listen. */
const SOCKET = 'instance.sock';
/** How long a later copy waits for the first one to take its command line. */
const PATIENCE = 5000;

/** True when this process is the one copy; `onSecond` then gets the command line of each later launch. */
export async function claimSingleInstance(
  userDataDir: string,
  argv: string[],
  onSecond: (argv: string[]) => void,
  platform: NodeJS.Platform = process.platform,
): Promise<boolean> {
  if (platform === 'win32') return claim(pipeOf(userDataDir), argv, onSecond);
  makeUserDataFolder(userDataDir);
  if (Buffer.byteLength(join(userDataDir, SOCKET)) < 100)
    return claim(join(userDataDir, SOCKET), argv, onSecond);
  // Systems cut the address of a socket off after about 100 bytes. A short way leads to it, which nobody else can lay.
  const lane = mkdtempSync(join(tmpdir(), 'kinhaven-'));
  try {
    symlinkSync(resolve(userDataDir), join(lane, 'to'));
    return await claim(join(lane, 'to', SOCKET), argv, onSecond);
  } finally {
    rmSync(lane, { recursive: true, force: true });
  }
}

async function claim(address: string, argv: string[], onSecond: (argv: string[]) => void): Promise<boolean> {
  for (let tries = 0; tries < 3; tries++) {
    if (await listen(address, onSecond)) return true;
    const found = markOf(address);
    if (await handOver(address, argv)) return false;
    // Nobody answers: a copy that was killed left its socket behind. Another launch may have put its own there since.
    if (found && markOf(address) === found) rmSync(address, { force: true });
  }
  return false;
}

function pipeOf(userDataDir: string): string {
  const name = createHash('sha256').update(userDataDir).digest('hex').slice(0, 16);
  return `\\\\.\\pipe\\kinhaven-${name}`;
}

/** Blank for a pipe of Windows, which goes with its process. */
function markOf(address: string): string {
  if (address.startsWith('\\\\')) return '';
  const found = statSync(address, { throwIfNoEntry: false });
  return found ? `${found.ino} ${found.ctimeMs}` : '';
}

function listen(address: string, onSecond: (argv: string[]) => void): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      let text = '';
      socket.setEncoding('utf8');
      socket.on('error', () => undefined);
      socket.on('data', (piece: string) => {
        text += piece;
        if (text.length > LONGEST) return void socket.destroy();
        if (!text.endsWith('\n')) return;
        socket.end('taken');
        const argv = readArgv(text);
        if (argv) onSecond(argv);
      });
    });
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(null) : reject(error),
    );
    server.listen(address, () => resolve(server.unref()));
  });
}

function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve) => {
    const socket = connect(address);
    socket.setTimeout(PATIENCE, () => socket.destroy());
    let reached = false;
    socket.on('connect', () => {
      reached = true;
      socket.write(`${JSON.stringify(argv)}\n`);
    });
    socket.on('error', () => undefined);
    socket.on('data', () => undefined);
    // A copy that listens but is too busy to answer still is the one copy.
    socket.on('close', () => resolve(reached));
  });
}

function readArgv(text: string): string[] | null {
  try {
    const argv: unknown = JSON.parse(text);
    return Array.isArray(argv) && argv.every((each) => typeof each === 'string') ? argv : null;
  } catch {
    return null;
  }
}
