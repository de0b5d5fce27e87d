// What a page asks for first is on its way while its scripts are still being read.

import type { Transport } from '../../shared/bridge/table';

export type Question = readonly [channel: string, about?: string];

/** Asks at once. Each answer is for the first request that is the same. */
export function askAhead(transport: Transport, questions: readonly Question[]): Transport {
  const answers = new Map<string, Promise<unknown>>();
  for (const [channel, ...about] of questions) {
    const answer = transport.request(channel, about);
    // Whoever asks hears of a failure.
    answer.catch(() => undefined);
    answers.set(nameOf(channel, about), answer);
  }
  return {
    ...transport,
    request(channel, args) {
      const name = nameOf(channel, args);
      const answer = answers.get(name);
      answers.delete(name);
      return answer ?? transport.request(channel, args);
    },
  };
}

function nameOf(channel: string, [about]: readonly unknown[]): string {
  return typeof about === 'string' ? `${channel} ${about}` : channel;
}
