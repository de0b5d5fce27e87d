// Keeps a download alive that must wait for room: now and then a single chunk is read ahead, so that the connection never
// stands still for minutes. Storage hangs up on such ones.

import type { Engine } from '../tools/engine';
import type { RunBuffer } from '../tools/live-state';
import { SR_KA_SLICE } from '../tools/tuning';
import { closeQuietly } from './meter';

export interface Pump extends AsyncIterable<Uint8Array> {
  /** Reads one chunk ahead. False when there is no room for it, or nothing to read. */
  readonly trickle: () => boolean;
  /** Gives up the download, with what was read ahead. */
  readonly drop: () => void;
}

export function _srPump(
  { tuning, _srCapOf }: Pick<Engine, 'tuning' | '_srCapOf'>,
  metered: AsyncIterable<Uint8Array>,
  buffer: RunBuffer,
): Pump {
  const chunks = metered[Symbol.asyncIterator]();
  const ahead: Uint8Array[] = [];
  /** The one read that is under way, for whoever waits. */
  let reading: Promise<void> | null = null;
  let isOver = false;
  let failure: { error: unknown } | null = null;

  function read(): Promise<void> {
    reading ??= chunks
      .next()
      .then(
        ({ done, value }) => {
          if (done) isOver = true;
          else if (isOver) return;
          else if (value.length > 0) {
            ahead.push(value);
            buffer.over += value.length;
            buffer.peak = Math.max(buffer.peak, buffer.bytes + buffer.over);
          }
        },
        (error: unknown) => void (failure ??= { error }),
      )
      .finally(() => void (reading = null));
    return reading;
  }

  const leave = (bytes: number) => void (buffer.over = Math.max(0, buffer.over - bytes));

  return {
    async *[Symbol.asyncIterator]() {
      try {
        for (;;) {
          const chunk = ahead.shift();
          if (chunk) {
            leave(chunk.length);
            yield chunk;
          } else if (failure) throw failure.error;
          else if (isOver) return;
          else await read();
        }
      } finally {
        closeQuietly(chunks);
      }
    },

    trickle() {
      if (reading || isOver || failure) return false;
      const { SR_KA_BUDGET, SR_BUF_MARGIN } = tuning;
      const over = buffer.over + SR_KA_SLICE;
      if (over > SR_KA_BUDGET || buffer.bytes + over + SR_BUF_MARGIN / 2 > _srCapOf(buffer)) return false;
      buffer.ka++;
      void read();
      return true;
    },

    drop() {
      isOver = true;
      leave(ahead.splice(0).reduce((sum, { length }) => sum + length, 0));
      closeQuietly(chunks);
    },
  };
}
