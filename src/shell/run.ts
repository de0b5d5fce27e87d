// Runs the system's own programs. A value goes to them as an argument or in their environment, never into the text of
// a command or script.

import { execFile, type ChildProcess } from 'node:child_process';

export interface Done {
  /** Null when the program was ended from outside. */
  code: number | null;
  output: string;
  complaint: string;
}

/** Fails only when there is no such program, or once `until` has ended it. */
export type Run = (
  program: string,
  args: string[],
  env?: Record<string, string>,
  until?: AbortSignal,
) => Promise<Done>;

export const run: Run = (program, args, env, until) =>
  new Promise((resolve, reject) => {
    const child = execFile(
      program,
      args,
      { env: { ...process.env, ...env }, signal: until, windowsHide: true, maxBuffer: 64 * 1024 * 1024 },
      (error, output, complaint) => {
        if (typeof error?.code === 'string') reject(error);
        else resolve({ code: error ? (error.code ?? null) : 0, output, complaint });
      },
    );
    endWithApp(child);
  });

const running = new Set<ChildProcess>();

/** A dialog that nobody waits for any more closes with the app. */
export function endWithApp(child: ChildProcess): void {
  if (running.size === 0) process.once('exit', endAll);
  running.add(child);
  child.once('close', () => {
    running.delete(child);
    if (running.size === 0) process.off('exit', endAll);
  });
}

function endAll(): void {
  for (const child of running) child.kill();
}

/** The last thing that a failed program said, or else what it was to do. */
export function reasonOf({ complaint }: Done, otherwise: string): string {
  return complaint.trim().split('\n').at(-1) || otherwise;
}

/** A script for Windows' own shell; its values stand in `$env:`. */
export function powerShell(script: string): [program: string, args: string[]] {
  return ['powershell.exe', ['-NoProfile', '-STA', '-Command', script]];
}
