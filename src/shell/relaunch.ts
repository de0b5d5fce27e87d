import { spawn } from 'node:child_process';

/** Waits for the process of the first argument to end, then starts the rest as a program of its own. */
const waiter = `
  const [pid, program, ...args] = process.argv.slice(1);
  const look = setInterval(() => {
    try {
      process.kill(Number(pid), 0);
    } catch {
      clearInterval(look);
      require('node:child_process').spawn(program, args, { detached: true, stdio: 'ignore' }).unref();
    }
  }, 100);
`;

/** Starts a program once this process has ended, however it does: by then its locks and folders are free. */
export function startAfterExit(command: readonly string[], pid = process.pid): void {
  const args = ['-e', waiter, '--', String(pid), ...command];
  spawn(process.execPath, args, { detached: true, stdio: 'ignore', windowsHide: true }).unref();
}
