import { afterEach, expect, test } from 'vitest';
import { startProcess, type OwnProcess } from './own-process';

let running: OwnProcess<string, string>[] = [];
afterEach(() => {
  for (const each of running.splice(0)) each.end();
  running = [];
});

const limits = { time: 15_000, memory: 400 * 1024 ** 2, broken: 'It broke.' };

function start(time = limits.time): OwnProcess<string, string> {
  const started = startProcess(
    (_, greeting: string) => (question: string) => {
      if (question === 'throw') throw new Error('No.');
      if (question === 'loop') for (;;);
      if (question === 'crash') process.abort();
      const flood: Buffer[] = [];
      while (question === 'flood') flood.push(Buffer.alloc(1024 ** 2, 1));
      return `${greeting} ${question}`;
    },
    'Hello',
    { ...limits, time },
  );
  running.push(started);
  return started;
}

test('answers come in the order of the questions, and a failure is one answer among them', async () => {
  const { ask } = start();
  const answers = await Promise.allSettled(['Mia', 'throw', 'Max'].map(ask));
  expect(answers).toEqual([
    { status: 'fulfilled', value: 'Hello Mia' },
    { status: 'rejected', reason: new Error('No.') },
    { status: 'fulfilled', value: 'Hello Max' },
  ]);
});

test('what never ends, crashes or takes all memory ends alone', async () => {
  const broken = new Error(limits.broken);
  await Promise.all([
    expect(start(1500).ask('loop')).rejects.toEqual(broken),
    expect(start(60_000).ask('flood')).rejects.toEqual(broken),
    (async () => {
      const { ask } = start();
      await expect(ask('crash')).rejects.toEqual(broken);
      await expect(ask('Mia')).rejects.toEqual(broken);
    })(),
  ]);
});
