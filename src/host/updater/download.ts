// Brings one large file home over a line that may break: what has arrived stays, and the next try goes on from there.

import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream } from 'node:fs';
import { rm, stat } from 'node:fs/promises';
import { pipeline } from 'node:stream/promises';

export interface Wanted {
  url: URL;
  size: number;
  /** In hex. */
  sha512: string;
}

export interface DownloadOptions {
  fetch: typeof fetch;
  now: () => number;
  abort: AbortController;
  /** Told about twice a second while bytes arrive. */
  onProgress: (percent: number, bytesPerSecond: number) => void;
}

/** A transfer that brings nothing for this long has failed. */
const PATIENCE = 5 * 60_000;
const PROGRESS_EVERY = 500;

/** Returns once `path` holds the wanted file, to the last byte. */
export async function download(wanted: Wanted, path: string, options: DownloadOptions): Promise<void> {
  const held = (await stat(path).catch(() => null))?.size ?? 0;
  if (held < wanted.size) await transfer(wanted, path, held, options);
  if ((await digestOf(path)) === wanted.sha512) return;
  await rm(path, { force: true });
  throw new Error('The download isn’t the file that Kinhaven expects');
}

async function transfer(
  { url, size }: Wanted,
  path: string,
  held: number,
  { fetch, now, abort, onProgress }: DownloadOptions,
): Promise<void> {
  const timer = setTimeout(() => abort.abort(new Error('The download stopped on its way')), PATIENCE);
  try {
    const answer = await fetch(url, {
      // A server that unpacks the archive on its way would send another file.
      headers: { 'accept-encoding': 'identity', ...(held > 0 && { range: `bytes=${held}-` }) },
      signal: abort.signal,
    });
    if (!answer.ok || !answer.body) throw new Error(`The update server answered ${answer.status}`);
    const goesOn = answer.status === 206;
    let arrived = goesOn ? held : 0;
    const [began, from] = [now(), arrived];
    let told = -Infinity;
    await pipeline(
      answer.body,
      async function* (pieces: AsyncIterable<Uint8Array>) {
        for await (const piece of pieces) {
          timer.refresh();
          arrived += piece.length;
          if (arrived > size) break;
          yield piece;
          const time = now();
          if (time - told < PROGRESS_EVERY) continue;
          told = time;
          onProgress((arrived / size) * 100, time > began ? ((arrived - from) / (time - began)) * 1000 : 0);
        }
      },
      createWriteStream(path, { flags: goesOn ? 'a' : 'w' }),
      { signal: abort.signal },
    );
    if (arrived < size) throw new Error('The download broke off');
  } catch (error) {
    throw abort.signal.aborted ? abort.signal.reason : error;
  } finally {
    clearTimeout(timer);
  }
}

async function digestOf(path: string): Promise<string> {
  const hash = createHash('sha512');
  for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
  return hash.digest('hex');
}
