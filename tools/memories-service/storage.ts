// The parts of the export behind signed links, and what can go wrong on the way.

import { createReadStream, statSync } from 'node:fs';
import type { IncomingMessage, ServerResponse } from 'node:http';
import { basename } from 'node:path';
import { Readable } from 'node:stream';

/** A ZIP: where it lies, or its bytes and what it is called. */
export type PartSource = string | { name: string; bytes: Uint8Array };

/** What happens to one request for a part. */
export interface PartEffect {
  /** The connection breaks after so many bytes of the answer. */
  cutAt?: number;
  /** Nothing comes after so many bytes; the connection stays. */
  stallAt?: number;
  /** The whole part comes, whatever was asked for. */
  ignoreRange?: true;
  /** The part is said to have another size. */
  total?: number;
  /** Answered in place of the part, with `body`. */
  status?: number;
  body?: string;
  /** Happens to a press in the window, and not to what the app fetches by itself. */
  inWindow?: true;
}

export interface Part {
  name: string;
  size: number;
  readonly read: (from: number) => Readable;
}

export function partOf(source: PartSource): Part {
  if (typeof source === 'string')
    return {
      name: basename(source),
      size: statSync(source).size,
      read: (from) => createReadStream(source, { start: from }),
    };
  const { name, bytes } = source;
  return { name, size: bytes.length, read: (from) => Readable.from([bytes.subarray(from)]) };
}

/** In the words of the storage, which the service only rents. */
export function refuse(response: ServerResponse, status: number, code: string): void {
  const body = `<?xml version='1.0' encoding='UTF-8'?><Error><Code>${code}</Code></Error>`;
  response.writeHead(status, { 'content-type': 'application/xml; charset=UTF-8' }).end(body);
}

export function servePart(
  { name, size, read }: Part,
  request: IncomingMessage,
  response: ServerResponse,
  { cutAt, stallAt, ignoreRange, total = size, status, body }: PartEffect,
): void {
  if (status) return void response.writeHead(status).end(body);
  const asked = ignoreRange ? null : /^bytes=(\d+)-$/.exec(request.headers.range ?? '');
  const from = Number(asked?.[1] ?? 0);
  if (from >= size) return refuse(response, 416, 'InvalidRange');
  response.writeHead(asked ? 206 : 200, {
    'content-type': 'application/zip',
    'content-disposition': `attachment; filename="${name}"`,
    'content-length': size - from,
    ...(asked && { 'content-range': `bytes ${from}-${size - 1}/${total}` }),
  });
  const bytes = read(from);
  response.on('close', () => bytes.destroy());
  const end = cutAt ?? stallAt;
  if (end === undefined) return void bytes.pipe(response);
  sendUpTo(end, bytes, response)
    .then(() => cutAt !== undefined && response.destroy())
    // The caller has gone.
    .catch(() => undefined);
}

/** Settles once so much has really gone. */
async function sendUpTo(end: number, bytes: Readable, response: ServerResponse): Promise<void> {
  let left = end;
  for await (const piece of bytes as AsyncIterable<Buffer>) {
    const some = piece.subarray(0, left);
    left -= some.length;
    await new Promise((sent) => response.write(some, sent));
    if (left === 0) return;
  }
}
