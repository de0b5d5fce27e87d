// The voice model that dictation needs: fetched once, kept in the data folder, and used only when it is what this build
// expects to the last byte.

import { createHash } from 'node:crypto';
import { createReadStream, createWriteStream, mkdirSync } from 'node:fs';
import { rename, rm } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import type { Download, Settings } from '../../shared/settings';
import { hasRoomFor } from '../core/room';
import { removeStaleTwins } from '../core/store';

export interface VoiceModel {
  encoder: string;
  decoder: string;
  tokens: string;
}

const SIZE_MAX = 1024 ** 3;
/** A download that brings nothing for this long has failed. */
const PATIENCE = 60_000;

/** Answers where the model's files lie; fetches what is missing or damaged. */
export async function fetchModel(
  { speechModel }: Pick<Settings, 'speechModel'>,
  folder: string,
): Promise<VoiceModel> {
  mkdirSync(folder, { recursive: true });
  // Of downloads that ended with the app.
  removeStaleTwins(folder);
  const { encoder, decoder, tokens } = speechModel;
  return {
    encoder: await fetchFile(encoder, join(folder, 'encoder.onnx')),
    decoder: await fetchFile(decoder, join(folder, 'decoder.onnx')),
    tokens: await fetchFile(tokens, join(folder, 'tokens.txt')),
  };
}

async function fetchFile(source: Download, path: string): Promise<string> {
  if ((await digestOf(path)) !== source.sha256) await download(source, path);
  return path;
}

/** Null when there is no such file. */
async function digestOf(path: string): Promise<string | null> {
  const hash = createHash('sha256');
  try {
    for await (const chunk of createReadStream(path)) hash.update(chunk as Buffer);
    return hash.digest('hex');
  } catch {
    return null;
  }
}

async function download({ url, sha256 }: Download, path: string): Promise<void> {
  const stalled = new AbortController();
  const timer = setTimeout(() => stalled.abort(), PATIENCE);
  const twin = `${path}.tmp-${process.pid}`;
  const hash = createHash('sha256');
  let size = 0;
  try {
    const response = await fetch(url, { signal: stalled.signal });
    if (!response.ok || !response.body) throw new Error(`${url} answers ${response.status}.`);
    if (!(await hasRoomFor(dirname(path), Number(response.headers.get('content-length')))))
      throw Object.assign(new Error(), { code: 'ENOSPC', syscall: 'write' });
    await pipeline(
      response.body,
      async function* (chunks: AsyncIterable<Uint8Array>) {
        for await (const chunk of chunks) {
          timer.refresh();
          hash.update(chunk);
          if ((size += chunk.length) > SIZE_MAX) throw new Error(`${url} is too large.`);
          yield chunk;
        }
      },
      createWriteStream(twin, { flush: true }),
    );
    if (hash.digest('hex') !== sha256) throw new Error(`${url} holds another file than expected.`);
    await rename(twin, path);
  } catch (error) {
    await rm(twin, { force: true });
    // What the disk says is for the parent; what the network says is not.
    if ((error as NodeJS.ErrnoException).syscall) throw error;
    throw new Error('The voice model could not be downloaded. Check the internet connection and try again.', {
      cause: error,
    });
  } finally {
    clearTimeout(timer);
  }
}
