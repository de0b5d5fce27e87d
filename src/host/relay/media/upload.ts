// The one uploader into the relay's media store: numbered sealed chunks, then the manifest that puts them in force.

import { open, stat, type FileHandle } from 'node:fs/promises';
import { MEDIA_CHUNK, type MediaManifest, type VisibilityDeclaration } from '../../../shared/media-objects';
import { _MIME, extensionOf } from '../../archive/media-types';
import type { Pictures } from '../../archive/pictures';
import { KHM1_HEAD, TAG_LENGTH } from '../../core/envelope';
import { perMib, sealed } from '../push-sealed';
import { Pieces, type Received } from '../request';
import { _mediaChunkBody, sealedPieces } from './chunk-format';
import type { MediaContext } from './context';

/** Bytes, or the file that holds them. */
export type MediaSource = Uint8Array | { path: string };

/** The relay said no. */
export class RelayRefusal extends Error {
  constructor(
    operation: string,
    readonly status: number,
    /** What it wrote; null when that is no JSON. */
    readonly body: { error?: unknown; [more: string]: unknown } | null,
  ) {
    super(`${operation} ${status}`);
  }
}

/** The file is the trouble, not the relay. */
export class UnreadableFile extends Error {}

const SECOND = 1000;
/** The most that the relay takes for moments of an archive machine; kept on both routes. */
const ENVELOPE_MAX = 64 * 1024;

/**
 * Uploads one object; whoever looks for it finds it whole or not at all. Throws a `RelayRefusal`, an `UnreadableFile`, or
 * what the call failed with.
 */
export async function _putObject(
  ctx: MediaContext,
  key: string,
  source: MediaSource,
  mime: string,
  headers: Record<string, string> = {},
): Promise<{ n: number; size: number }> {
  const at = mediaPath(key);
  return ctx.inTurn(key, async () => {
    const from = await openSource(source);
    try {
      const { size } = from;
      const n = Math.max(1, Math.ceil(size / MEDIA_CHUNK));
      const form = ctx._mediaFmtWrite();
      let next = from.read(0);
      for (let i = 0; i < n; i++) {
        const raw = await next;
        const body = form
          ? new Pieces(KHM1_HEAD + raw.length + TAG_LENGTH, {
              // Whoever asks again sends it again.
              [Symbol.iterator]: () => sealedPieces(raw, ctx.key, i),
            })
          : _mediaChunkBody(raw, ctx.key, i, form);
        // A slow line would never get a part of a film through, and begin anew with it at each pass.
        const limit = Math.max(120 * SECOND, perMib(body, 30 * SECOND));
        const sending = ctx.ask(`PUT ${at}/${i}`, { body, headers, limit });
        // While this one travels; a failure is told when its turn comes.
        if (i + 1 < n) (next = from.read(i + 1)).catch(() => undefined);
        const answer = await sending;
        if (!answer.ok) throw _relayRefusal(`${key} chunk ${i}`, answer);
      }
      await from.checkUnchanged();
      const manifest: MediaManifest = { n, mime, size, updatedAt: ctx.now(), ...(form && { enc: form }) };
      const answer = await ctx.ask(`PUT ${at}/manifest`, { body: manifest, headers, limit: 30 * SECOND });
      if (!answer.ok) throw _relayRefusal(`${key} manifest`, answer);
      return { n, size };
    } finally {
      await from.close();
    }
  });
}

/** A tile or a proxy, which the page has cut: one chunk, in place of the one that is there. */
export async function putThumb(
  ctx: MediaContext,
  key: string,
  jpeg: Uint8Array,
  headers: Record<string, string>,
): Promise<void> {
  const at = mediaPath(key);
  await ctx.inTurn(key, async () => {
    const form = ctx._mediaFmtWrite();
    const sending = { headers, limit: 30 * SECOND };
    const chunk = await ctx.ask(`PUT ${at}/0`, {
      ...sending,
      body: _mediaChunkBody(jpeg, ctx.key, 0, form),
    });
    if (!chunk.ok) throw _relayRefusal('thumb chunk', chunk);
    const body: MediaManifest = {
      n: 1,
      mime: 'image/jpeg',
      updatedAt: ctx.now(),
      ...(form && { enc: form }),
    };
    const manifest = await ctx.ask(`PUT ${at}/manifest`, { ...sending, body });
    if (!manifest.ok) throw _relayRefusal('thumb manifest', manifest);
  });
}

/** Whatever the relay answers: an object that isn't there is as good as deleted. */
export async function deleteObject(ctx: MediaContext, key: string): Promise<void> {
  const call = `DELETE ${mediaPath(key)}` as const;
  await ctx.inTurn(key, () => ctx.ask(call, { limit: 30 * SECOND }));
}

/** The picture as a JPEG whose longest side is at most `max`; null when this computer can't decode it. */
export async function _jpegOf(
  { decodeImage }: Pick<Pictures, 'decodeImage'>,
  source: string | Uint8Array,
  { max, quality }: { max: number; quality: number },
): Promise<Buffer | null> {
  const picture = await decodeImage(source).catch(() => null);
  return picture && picture.toJpeg({ max, quality }).catch(() => null);
}

/** Sends moments and ops to the family's other devices; `closed`: only to those of this computer's own role. */
export async function _postEnvelope(
  ctx: MediaContext,
  ops: readonly object[],
  closed = false,
): Promise<Received | { tooLarge: true }> {
  const { deviceId, key, route, now } = ctx;
  const body = sealed({ deviceId, updatedAt: now(), events: ops }, key);
  if (body.length > ENVELOPE_MAX) return { tooLarge: true };
  const headers: Record<string, string> = closed ? { 'x-private': '1' } : {};
  return ctx.ask(`POST ${route}`, { body, headers, limit: 60 * SECOND });
}

export function _relayRefusal(operation: string, { status, body }: Received): RelayRefusal {
  let said: unknown = null;
  try {
    said = JSON.parse(body.toString('utf8'));
  } catch {
    // A page of some server on the way, for one.
  }
  return new RelayRefusal(operation, status, said as RelayRefusal['body']);
}

/** The relay drops clips sooner than photos, so an unknown extension must never turn a photo into one. */
export function mimeOf(path: string, isVideo?: boolean): string {
  const known = _MIME[extensionOf(path)] ?? '';
  if (isVideo) return known.startsWith('video/') ? known : 'video/mp4';
  const fits = isVideo === undefined ? known : known.startsWith('image/');
  return fits ? known : 'application/octet-stream';
}

export function visibility(declared: unknown): Record<string, VisibilityDeclaration> {
  return declared === '1' || declared === '0' ? { 'x-private': declared } : {};
}

function mediaPath(key: string): `/v1/media/${string}` {
  // Written as they are they would lead to another call.
  if (!key || key === '.' || key === '..') throw new Error(`"${key}" can't name a media object.`);
  return `/v1/media/${encodeURIComponent(key)}`;
}

interface OpenSource {
  readonly size: number;
  /** The bytes of one chunk. They last while the next is read, not longer. */
  read(index: number): Promise<Uint8Array>;
  /** Throws when what was read may be of two versions. */
  checkUnchanged(): Promise<void>;
  close(): Promise<void>;
}

async function openSource(source: MediaSource): Promise<OpenSource> {
  if (source instanceof Uint8Array)
    return {
      size: source.length,
      read: async (index) => source.subarray(index * MEDIA_CHUNK, (index + 1) * MEDIA_CHUNK),
      checkUnchanged: async () => undefined,
      close: async () => undefined,
    };
  const file = await open(source.path, 'r').catch(unreadable);
  const close = () => file.close().catch(() => undefined);
  try {
    const { size, mtimeMs } = await file.stat();
    const rooms = [0, MEDIA_CHUNK].map((before) =>
      Buffer.allocUnsafeSlow(Math.max(0, Math.min(MEDIA_CHUNK, size - before))),
    );
    return {
      size,
      close,
      async read(index) {
        const start = index * MEDIA_CHUNK;
        const part = rooms[index % 2]!.subarray(0, size - start);
        await fill(file, part, start);
        return part;
      },
      async checkUnchanged() {
        // By its name: another file may have taken its place.
        const now = await stat(source.path).catch(unreadable);
        if (now.size !== size || now.mtimeMs !== mtimeMs)
          throw new Error('The file was changed while it was sent.');
      },
    };
  } catch (error) {
    await close();
    return unreadable(error);
  }
}

async function fill(file: FileHandle, part: Buffer, start: number): Promise<void> {
  for (let at = 0; at < part.length;) {
    const { bytesRead } = await file.read(part, at, part.length - at, start + at).catch(unreadable);
    // It is being written anew, for one: a later pass finds it whole.
    if (!bytesRead) throw new Error('The file became shorter while it was sent.');
    at += bytesRead;
  }
}

function unreadable(cause: unknown): never {
  throw new UnreadableFile((cause as Error).message, { cause });
}
