// Finds newer builds on the update feed, brings them home, and puts them in place when the app quits. Nothing is unpacked
// that the makers of this build haven't signed.

import { mkdir, readdir, rm, stat } from 'node:fs/promises';
import { join } from 'node:path';
import type { Settings } from '../../shared/settings';
import { inWords } from '../core/failures';
import { readAll } from '../core/read-all';
import { hasRoomFor } from '../core/room';
import { download } from './download';
import type { Installation } from './installation';
import { isNewer, readRelease, type Release } from './release';

export type UpdateEvent =
  | { kind: 'error'; error: Error }
  | { kind: 'checking' }
  | { kind: 'found'; version: string }
  | { kind: 'none' }
  | { kind: 'progress'; percent: number; bps: number }
  | { kind: 'downloaded'; version: string };

export interface UpdateClient {
  /** Answers the version that the feed offers. The download of a newer one begins at once, and nobody waits for it. */
  readonly check: () => Promise<string | null>;
  /** Begins the download of the newer version again, in place of one that still runs. */
  readonly download: () => Promise<void>;
  /** From now on a downloaded version is the one that starts. Answers the command for it; null when there is none. */
  readonly install: () => string[] | null;
}

export interface UpdateClientOptions {
  settings: Settings['updates'];
  /** The running version. */
  version: string;
  installation: Installation;
  tell: (event: UpdateEvent) => void;
  /** The kind of computer. */
  target?: string;
  fetch?: typeof fetch;
  now?: () => number;
  hasRoom?: typeof hasRoomFor;
}

interface Running {
  release: Release;
  abort: AbortController;
  transfer: Promise<void>;
  /** Settles once the build is home, by this transfer or one that took its place. */
  done: Promise<void>;
}

const FEED_MAX = 1024 * 1024;
const FEED_TIME = 30_000;
/** How many times the size of its archive a version takes on the disk, at most. */
const UNPACKED = 4;

export function createUpdateClient({
  settings,
  version,
  installation,
  tell,
  target = `${process.platform}-${process.arch}`,
  fetch = globalThis.fetch,
  now = Date.now,
  hasRoom = hasRoomFor,
}: UpdateClientOptions): UpdateClient {
  let newer: Release | null = null;
  let running: Running | null = null;
  let ready: Release | null = null;
  const tidied = installation.tidy().catch(() => undefined);

  async function check(): Promise<string | null> {
    tell({ kind: 'checking' });
    try {
      // Half a download gives its room back where the family needs it, also without a line to the feed.
      if (!running && !(await hasRoom(installation.downloads)))
        await rm(installation.downloads, { recursive: true, force: true });
      const release = readRelease(await readFeed(settings.feed, fetch), target, settings.publicKey);
      newer = release && isNewer(release.version, version) ? release : null;
      if (newer) {
        tell({ kind: 'found', version: newer.version });
        if (running?.release.sha512 !== newer.sha512) start(newer).catch(() => undefined);
      } else {
        tell({ kind: 'none' });
        if (!running && !ready) await rm(installation.downloads, { recursive: true, force: true });
      }
      return release?.version ?? null;
    } catch (error) {
      throw failed(error);
    }
  }

  function start(release: Release): Promise<void> {
    const before = running;
    const abort = new AbortController();
    before?.abort.abort();
    // Both write to the same file.
    const transfer = Promise.resolve(before?.transfer.catch(() => undefined)).then(() =>
      bringHome(release, abort),
    );
    const done = transfer.then(
      () => {
        if (running === mine) running = null;
        ready = release;
        tell({ kind: 'downloaded', version: release.version });
      },
      (error) => {
        // Whoever waits for a transfer that was begun again waits for the new one.
        if (running && running !== mine) return running.done;
        running = null;
        throw failed(error);
      },
    );
    const mine: Running = { release, abort, transfer, done };
    running = mine;
    return done;
  }

  async function bringHome(release: Release, abort: AbortController): Promise<void> {
    await tidied;
    // It can be in place already, and only waits for the next start.
    if (ready?.sha512 === release.sha512 || !isNewer(release.version, installation.next())) return;
    const name = release.sha512.slice(0, 32);
    const archive = join(installation.downloads, name);
    await mkdir(installation.downloads, { recursive: true });
    for (const other of await readdir(installation.downloads))
      if (other !== name) await rm(join(installation.downloads, other), { recursive: true, force: true });
    try {
      await needRoom(release, archive);
      await download({ ...release, url: new URL(release.file, settings.feed) }, archive, {
        fetch,
        now,
        abort,
        onProgress: (percent, bps) => tell({ kind: 'progress', percent, bps }),
      });
      await unpack(release, archive);
    } catch (error) {
      // What has arrived waits for the next try only where the family doesn't need the room.
      if (!(await hasRoom(installation.downloads))) await rm(archive, { force: true });
      throw error;
    }
  }

  async function needRoom({ size }: Release, archive: string): Promise<void> {
    const held = (await stat(archive).catch(() => null))?.size ?? 0;
    if (!(await hasRoom(installation.downloads, size - held + UNPACKED * size)))
      throw new Error('There isn’t enough room on this computer’s disk for the update');
  }

  async function unpack({ version: fresh }: Release, archive: string): Promise<void> {
    // It has a limit of its own, and a slow disk isn't a stalled download.
    const alive = setInterval(() => tell({ kind: 'progress', percent: 100, bps: 0 }), 20_000);
    try {
      await installation.add(archive, fresh);
    } finally {
      clearInterval(alive);
    }
  }

  function failed(error: unknown): Error {
    const told = new Error(explain(error as Error), { cause: error });
    tell({ kind: 'error', error: told });
    return told;
  }

  return {
    check,
    download: () => (newer ? start(newer) : Promise.reject(new Error('There is no update to download'))),
    install() {
      if (!ready) return null;
      if (isNewer(ready.version, installation.next())) installation.startWith(ready.version);
      return installation.commandOf(installation.next());
    },
  };
}

async function readFeed(address: string, fetch: typeof globalThis.fetch): Promise<string> {
  const answer = await fetch(address, {
    headers: { 'cache-control': 'no-cache' },
    signal: AbortSignal.timeout(FEED_TIME),
  });
  if (!answer.ok || !answer.body) throw new Error(`The update server answered ${answer.status}`);
  const body = answer.body as unknown as AsyncIterable<Uint8Array>;
  return (await readAll(body, FEED_MAX, 'The update server’s answer is too large')).toString();
}

/** Stands in the middle of a sentence of the settings screen, so it ends without a full stop. */
function explain(error: Error): string {
  const { code } = error as NodeJS.ErrnoException;
  if (code === 'EACCES' || code === 'EPERM' || code === 'EROFS')
    return 'Kinhaven isn’t allowed to change the folder that it is installed in';
  if (error instanceof TypeError || error.name === 'TimeoutError' || code === 'ECONNRESET')
    return 'The connection to the update server failed';
  return inWords(error).replace(/\.$/, '') || 'unknown';
}
