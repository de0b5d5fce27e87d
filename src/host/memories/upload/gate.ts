// The uploads of a pass wait together. When the relay is busy or can't be reached, the one that hears of it makes all others
// wait too, and the wait grows with the failures of all.

import { setTimeout as passed } from 'node:timers/promises';
import type { MediaAsk } from '../../relay/media/context';
import { NoAnswer, type Received } from '../../relay/request';
import type { Engine } from '../tools/engine';
import type { JobTimings } from './timings';

export interface BackoffGate {
  /** No request is sent before, by a clock that only goes on: this computer's may be set back. */
  until: number;
  /** Failures in a row, of all uploads. */
  streak: number;
}

export const _srGate = (): BackoffGate => ({ until: 0, streak: 0 });

export const SR_RETRY_MAX = 6;
const SR_BACKOFF_MAX = 60_000;
const RETRY_LIMIT = 120_000;

export interface GateOptions extends Pick<Engine, '_srLog'> {
  tuning: Pick<Engine['tuning'], 'SR_BACKOFF_BASE'>;
  sleep?: typeof _srSleep;
  steady?: () => number;
  random?: () => number;
}

/**
 * Calls to the relay that go through the gate. What may be sent twice is tried again; a POST waits its turn like the others
 * and goes out once.
 */
export function _srGatedFetch(
  { tuning, _srLog, sleep = _srSleep, steady = () => performance.now(), random = Math.random }: GateOptions,
  ask: MediaAsk,
  gate: BackoffGate,
  timings?: Pick<JobTimings, 'req' | 'backoff'>,
): MediaAsk {
  /** Others may have put it off further by the time that the wait is over. */
  async function opened(): Promise<void> {
    for (let left = gate.until - steady(); left > 0; left = gate.until - steady()) {
      await sleep(left);
      if (timings) timings.backoff += left;
    }
  }

  function backOff(tried: Tried): number {
    gate.streak++;
    const grown = tuning.SR_BACKOFF_BASE * 2 ** Math.min(10, gate.streak - 1);
    const jitter = Math.floor(random() * Math.min(250, tuning.SR_BACKOFF_BASE / 4 + 1));
    const wait = Math.max(retryAfter(tried), Math.min(SR_BACKOFF_MAX, grown)) + jitter;
    gate.until = Math.max(gate.until, steady() + wait);
    return wait;
  }

  return async (call, asking) => {
    const mayRepeat = /^(?:GET|HEAD|PUT) /i.test(call);
    for (let attempt = 1; ; attempt++) {
      await opened();
      if (timings) timings.req++;
      // A part of a film needs its own, longer limit at each try.
      const limit = attempt === 1 ? asking.limit : Math.max(asking.limit, RETRY_LIMIT);
      const tried = await attemptOf(ask(call, { ...asking, limit }));
      if ('answer' in tried && !_srRetryable(tried.answer.status)) {
        gate.streak = 0;
        return tried.answer;
      }
      if (!mayRepeat || attempt === SR_RETRY_MAX) {
        if ('answer' in tried) return tried.answer;
        throw tried.failure;
      }
      const seconds = (backOff(tried) / 1000).toFixed(1);
      _srLog(
        `relay busy (${nameOf(tried)}) — every upload waits ${seconds} s (try ${attempt + 1} of ${SR_RETRY_MAX})`,
      );
    }
  };
}

export function _srRetryable(status: number): boolean {
  return status === 408 || status === 429 || (status >= 500 && status <= 599);
}

export async function _srSleep(ms: number): Promise<void> {
  await passed(ms);
}

type Tried = { answer: Received } | { failure: NoAnswer };

/** Rejects with whatever isn't the relay's doing, such as that this computer has left its family. */
async function attemptOf(asked: Promise<Received>): Promise<Tried> {
  try {
    return { answer: await asked };
  } catch (failure) {
    if (failure instanceof NoAnswer) return { failure };
    throw failure;
  }
}

/** What the relay asks for, in milliseconds; a date isn't read. */
function retryAfter(tried: Tried): number {
  const seconds = 'answer' in tried ? Number(tried.answer.headers['retry-after'] ?? NaN) : NaN;
  return seconds >= 0 ? Math.min(SR_BACKOFF_MAX, seconds * 1000) : 0;
}

function nameOf(tried: Tried): string {
  if ('answer' in tried) return `HTTP ${tried.answer.status}`;
  const { timedOut, cause } = tried.failure;
  return timedOut ? 'no answer in time' : ((cause as NodeJS.ErrnoException | undefined)?.code ?? 'network');
}
