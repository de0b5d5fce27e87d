// Work on what can't be trusted to end well (a stranger's PDF, a library that may crash) is done in a process of its own:
// an endless loop, a flood of memory or a crash ends that process and nothing else.

import { spawn } from 'node:child_process';

const MEMORY_MAX = 1.5 * 1024 ** 3;

/**
 * Reaches the other process as its own text, so it sees its arguments and nothing else of this module. `load` is Node's
 * `require` there and takes absolute paths.
 */
export type Work<Setup, Question, Answer> = (
  load: NodeJS.Require,
  setup: Setup,
) => (question: Question) => Answer | Promise<Answer>;

export interface OwnProcess<Question, Answer> {
  /** Questions are answered one after the other. */
  readonly ask: (question: Question) => Promise<Answer>;
  readonly end: () => void;
}

export interface Limits {
  /** For each answer, in milliseconds. */
  time: number;
  memory?: number;
  /** What a parent is told when the process ends without an answer. */
  broken: string;
}

export function startProcess<Setup, Question, Answer>(
  work: Work<Setup, Question, Answer>,
  setup: Setup,
  { time, memory = MEMORY_MAX, broken }: Limits,
): OwnProcess<Question, Answer> {
  const script = `(${String(runWork)})(require, ${String(work)}, ${JSON.stringify(setup)}, ${String(watch)}, ${memory})`;
  const child = spawn(process.execPath, ['-e', script], {
    stdio: ['ignore', 'ignore', 'ignore', 'ipc'],
    serialization: 'advanced',
    windowsHide: true,
  });
  const ended = new Promise<never>((_, reject) => {
    for (const end of ['error', 'exit']) child.once(end, () => reject(new Error(broken)));
  });
  ended.catch(() => undefined);

  async function answerTo(question: Question): Promise<Answer> {
    const timer = setTimeout(() => child.kill('SIGKILL'), time);
    try {
      const reply = new Promise<Reply<Answer>>((resolve) => child.once('message', resolve as () => void));
      // A process that has gone can't be written to; `ended` tells.
      child.send({ question }, () => undefined);
      const { answer, error } = await Promise.race([reply, ended]);
      if (error !== undefined) throw new Error(error);
      return answer!;
    } finally {
      clearTimeout(timer);
    }
  }

  let last: Promise<unknown> = Promise.resolve();
  return {
    ask(question) {
      const answer = last.then(() => answerTo(question));
      last = answer.catch(() => undefined);
      return answer;
    },
    end: () => void child.kill('SIGKILL'),
  };
}

interface Reply<Answer> {
  answer?: Answer;
  error?: string;
}

/** The other process, from here on. */
function runWork(
  load: NodeJS.Require,
  work: Work<unknown, unknown, unknown>,
  setup: unknown,
  watching: typeof watch,
  memory: number,
): void {
  const { Worker } = load('node:worker_threads') as typeof import('node:worker_threads');
  new Worker(`(${String(watching)})(${process.ppid}, ${memory})`, { eval: true }).unref();
  let answerTo: ReturnType<typeof work> | undefined;
  const replyTo = async (question: unknown): Promise<Reply<unknown>> => {
    try {
      answerTo ??= work(load, setup);
      return { answer: await answerTo(question) };
    } catch (error) {
      return { error: (error as Error).message };
    }
  };
  process.on('message', ({ question }: { question: unknown }) => {
    void replyTo(question).then((reply) => process.send!(reply));
  });
}

/** In a thread beside the work, which may never let go of its own. */
function watch(parent: number, memory: number): void {
  setInterval(() => {
    try {
      process.kill(parent, 0);
      if (process.memoryUsage.rss() < memory) return;
    } catch {
      // The app has gone; nobody waits for an answer.
    }
    process.kill(process.pid, 'SIGKILL');
  }, 100);
}
