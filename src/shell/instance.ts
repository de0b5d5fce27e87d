// One running copy for each user-data folder: the first listens, a later one hands its command line over and ends. One that
// comes while the first is ending waits for that and takes its place.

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
const ENDING = 'ending';
/** A copy may have to wait for the one before it, then to clear its socket away, and others may come in between. */
const TRIES = 5;
/** A copy that says nothing for this long hangs. */
const PATIENCE = 60_000;

/** Takes the command line of a later launch; false when this copy is ending. */
export type Take = (argv: string[]) => boolean | Promise<boolean>;

/**
 * True when this process is the one copy; `onSecond` then gets the command line of each later launch. Throws when the one
 * copy hangs: a second beside it would write into the same folder.
 */
export async function claimSingleInstance(
  userDataDir: string,
  argv: string[],
  onSecond: Take,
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

async function claim(address: string, argv: string[], onSecond: Take): Promise<boolean> {
  for (let left = TRIES; left > 0; left--) {
    if (await listen(address, onSecond)) return true;
    const found = markOf(address);
    if (await handOver(address, argv)) return false;
    // Nobody is there any more: a copy that ended left its socket behind. Another launch may have put its own there since.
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

function listen(address: string, onSecond: Take): Promise<Server | null> {
  return new Promise((resolve, reject) => {
    const server = createServer((socket) => {
      let text = '';
      socket.setEncoding('utf8');
      socket.on('error', () => undefined);
      socket.on('data', (piece: string) => {
        text += piece;
        if (text.length > LONGEST) return void socket.destroy();
        if (!text.endsWith('\n')) return;
        const argv = readArgv(text);
        // The line to a copy that waits closes with this process.
        void Promise.resolve(argv ? onSecond(argv) : true).then((isTaken) =>
          isTaken ? socket.end('taken') : socket.write(ENDING),
        );
      });
    });
    server.once('error', (error: NodeJS.ErrnoException) =>
      error.code === 'EADDRINUSE' ? resolve(null) : reject(error),
    );
    server.listen(address, () => resolve(server.unref()));
  });
}

/** False when no copy is there, or none any more. Throws when it doesn't answer. */
function handOver(address: string, argv: string[]): Promise<boolean> {
  return new Promise((resolve, reject) => {
    const socket = connect(address);
    let isThere = false;
    const timer = setTimeout(() => {
      reject(
        new Error(
          'It is already running on this computer, but doesn’t answer. Wait a few minutes and open it again. If that doesn’t help, restart the computer.',
        ),
      );
      socket.destroy();
    }, PATIENCE);
    socket.on('connect', () => void socket.write(`${JSON.stringify(argv)}\n`));
    socket.on('error', () => undefined);
    socket.on('data', (answer) => {
      if (answer.toString() !== ENDING) isThere = true;
    });
    socket.on('close', () => {
      clearTimeout(timer);
      resolve(isThere);
    });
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
