// A `fetch` for tests that trusts the local relay's certificate, and no other: Node's own reads whom it trusts only when
// the process starts.
import { Agent, request as send } from 'node:https';
import { Readable } from 'node:stream';
import type { ReadableStream } from 'node:stream/web';

const WITHOUT_BODY = new Set([204, 205, 304]);

export function trustingFetch(certificate: string): typeof fetch {
  const agent = new Agent({ ca: certificate, keepAlive: true });
  return async (input, init) => {
    const request = new Request(input, init);
    const { signal } = request;
    const body = Buffer.from(await request.arrayBuffer());
    signal.throwIfAborted();
    return new Promise((answered, failed) => {
      const headers: Record<string, string | number> = Object.fromEntries(request.headers);
      if (body.length > 0 || !['GET', 'HEAD'].includes(request.method))
        headers['content-length'] = body.length;
      const call = send(request.url, { method: request.method, headers, agent, signal }, (message) => {
        const answer = new Headers();
        for (let i = 0; i < message.rawHeaders.length; i += 2)
          answer.append(message.rawHeaders[i]!, message.rawHeaders[i + 1]!);
        const status = message.statusCode ?? 500;
        const empty = WITHOUT_BODY.has(status) || request.method === 'HEAD';
        if (empty) message.resume();
        const stream = empty ? null : (Readable.toWeb(message) as ReadableStream<Uint8Array<ArrayBuffer>>);
        answered(
          new Response(stream as BodyInit | null, {
            status,
            statusText: message.statusMessage,
            headers: answer,
          }),
        );
      });
      call.on('error', (cause) =>
        failed(signal.aborted ? signal.reason : new TypeError('fetch failed', { cause })),
      );
      call.end(body);
    });
  };
}
