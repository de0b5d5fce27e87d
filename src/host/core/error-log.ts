// One bounded log for the stray failures of host and page, and the facts that a support report is made of.

import { appendFileSync, readFileSync, renameSync, rmSync, statSync } from 'node:fs';
import { release } from 'node:os';
import { join } from 'node:path';
import type { diagnostics } from '../../shared/bridge/diagnostics';
import type { Handlers } from '../../shared/bridge/table';
import type { Host } from './host';

/** The log is at most this long, and so is the one older generation beside it. */
const LOG_MAX = 10 * 1024 * 1024;

export interface ErrorLog {
  /** Writes one entry; never throws. */
  readonly _logMainError: (kind: string, error: unknown) => void;
  clear(): void;
  /** How many entries the log holds, and its end. */
  summary(): { errorCount: number; logTail: string };
}

export function createErrorLog(
  logsDir: string,
  now: () => number = Date.now,
  echo: (line: string) => void = (line) => void process.stderr.write(`${line}\n`),
): ErrorLog {
  const current = join(logsDir, 'main-errors.log');
  const older = join(logsDir, 'main-errors.1.log');
  let _logBytes: number | null = null;
  let _logBusy = false;

  function write(kind: string, error: unknown): void {
    const line = `[${new Date(now()).toISOString()}] ${kind}: ${textOf(error)}`;
    try {
      echo(line);
    } catch {
      // The file is the log; the echo is a convenience.
    }
    const size = Buffer.byteLength(line) + 1;
    _logBytes ??= statSync(current, { throwIfNoEntry: false })?.size ?? 0;
    if (_logBytes + size > LOG_MAX) {
      try {
        renameSync(current, older);
      } catch {
        // Tried again once the count passes the limit the next time.
      }
      _logBytes = 0;
    }
    appendFileSync(current, `${line}\n`);
    _logBytes += size;
  }

  return {
    _logMainError(kind, error) {
      // Logging may fail in a way that leads back here; without this the log would fill the disk with itself.
      if (_logBusy) return;
      _logBusy = true;
      try {
        write(kind, error);
      } catch {
        // A full disk or no folder yet: there is nowhere left to say so.
      } finally {
        _logBusy = false;
      }
    },

    clear() {
      try {
        rmSync(current, { force: true });
      } catch {
        // It stays, and grows on from here.
      }
      _logBytes = 0;
    },

    summary() {
      let lines: string[];
      try {
        lines = readFileSync(current, 'utf8').trim().split(/\r?\n/);
      } catch {
        return { errorCount: 0, logTail: '' };
      }
      return {
        errorCount: lines.filter((line) => line.startsWith('[')).length,
        logTail: lines.slice(-120).join('\n').slice(-24_000),
      };
    },
  };
}

/** Nothing that goes wrong in the host ends it or shows a dialog. Called before anything else runs. */
export function catchStrayErrors(errors: ErrorLog): void {
  // A broken stream must not count as a stray error: logging it would write to the same stream again.
  for (const stream of [process.stdout, process.stderr]) stream.on('error', () => undefined);
  process.on('uncaughtException', (error) => errors._logMainError('uncaughtException', error));
  process.on('unhandledRejection', (reason) => errors._logMainError('unhandledRejection', reason));
}

/** `live` is what only the relay client knows: this computer's id and the state of its wake socket. */
export function diagnosticsChannels(
  { version, platform }: Pick<Host, 'version' | 'platform'>,
  errors: ErrorLog,
  live: { deviceId(): string; wsState(): 'idle' | 'connecting' | 'open' },
): Handlers<typeof diagnostics> {
  return {
    'diag:info': () => ({
      ok: true,
      version,
      platform,
      arch: process.arch,
      osVersion: release(),
      deviceId: live.deviceId(),
      ...errors.summary(),
      wsState: live.wsState(),
    }),
    'diag:log-error': ({ source, message }) => {
      errors._logMainError(source || 'renderer', (message || '(no message)').slice(0, 4000));
      return { ok: true };
    },
    'diag:clear-log': () => {
      errors.clear();
      return { ok: true };
    },
  };
}

function textOf(error: unknown): string {
  const { stack, message, cause } = (error ?? {}) as { stack?: unknown; message?: unknown; cause?: unknown };
  const own = String(stack || message || error);
  // Of a request that failed, only the cause says why.
  return cause ? `${own}\nCaused by ${textOf(cause)}` : own;
}
