// Counts a download as it comes in, and gives it up when nothing comes any more.

import type { Engine } from '../tools/engine';
import { StreamError } from '../tools/stream-error';

/** `count` hears of each chunk before it is handed on. The clock runs only while somebody waits for one. */
export async function* _srMeter(
  { tuning }: { tuning: Pick<Engine['tuning'], 'SR_STALL_MS'> },
  body: AsyncIterable<Uint8Array>,
  count: (bytes: number) => void,
): AsyncGenerator<Uint8Array, void> {
  const chunks = body[Symbol.asyncIterator]();
  try {
    for (;;) {
      const { done, value } = await inTime(chunks.next(), tuning.SR_STALL_MS);
      if (done) return;
      count(value.length);
      yield value;
    }
  } finally {
    // A body that has stalled wouldn't answer, so nobody waits for it.
    closeQuietly(chunks);
  }
}

export function closeQuietly(chunks: AsyncIterator<unknown>): void {
  chunks.return?.().catch(() => undefined);
}

/** Rejects when nothing has come by then. */
export async function inTime<T>(next: Promise<T>, ms: number): Promise<T> {
  let timer: NodeJS.Timeout | undefined;
  const stalled = new Promise<never>((_, fail) => {
    timer = setTimeout(() => fail(new StreamError('STALLED', 'the download stalled')), ms);
  });
  try {
    return await Promise.race([next, stalled]);
  } finally {
    clearTimeout(timer);
  }
}
