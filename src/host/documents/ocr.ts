// Reads the words in a picture with a small program that comes with the app for macOS and uses that system's own text
// recognition. A picture without words and a picture that wasn't read are two different answers.

import { execFile } from 'node:child_process';
import { randomBytes } from 'node:crypto';
import { existsSync } from 'node:fs';
import { rm, writeFile } from 'node:fs/promises';
import { tmpdir } from 'node:os';
import { extname, join } from 'node:path';
import type { Host } from '../core/host';

export type OcrResult =
  /** `fast`: read with the less exact of the system's two models, so an empty text proves nothing. */
  { text: string; ok: true; fast: boolean } | { text: ''; ok: false; reason: string };

export interface Ocr {
  /** Never fails. */
  readonly _ocrImage: (bytes: Uint8Array, filename: string) => Promise<OcrResult>;
  readonly _ocrImageText: (bytes: Uint8Array, filename: string) => Promise<string>;
  readonly _logOcrFailure: (filename: string, reason: string) => void;
}

export interface OcrProgram {
  path?: string;
  /** How long one picture may take, in milliseconds. */
  time?: number;
}

const OUTPUT_MAX = 8 * 1024 * 1024;
/** An import may hold thousands of pictures; they must not fill the log. */
const LOG_MAX = 50;

export function createOcr(
  { platform, now, log }: Pick<Host, 'platform' | 'now' | 'log'>,
  // The built app is one module, with its assets beside it.
  { path = join(import.meta.dirname, 'assets', 'bin', 'kinhaven-ocr'), time = 40_000 }: OcrProgram = {},
): Ocr {
  let fastOnly = false;
  let failuresLogged = 0;

  function _logOcrFailure(filename: string, reason: string): void {
    if (failuresLogged >= LOG_MAX) return;
    failuresLogged++;
    const last = failuresLogged === LOG_MAX ? ' (further OCR failures this session are not logged)' : '';
    log('ocr', `${filename || 'image'} could not be read — ${reason}${last}`);
  }

  function failure(filename: string, reason: string): OcrResult {
    _logOcrFailure(filename, reason);
    return { text: '', ok: false, reason };
  }

  async function _ocrImage(bytes: Uint8Array, filename: string): Promise<OcrResult> {
    if (platform !== 'darwin') return { text: '', ok: false, reason: 'text recognition runs on macOS only' };
    if (!existsSync(path)) {
      _logOcrFailure(filename, `helper missing: ${path}`);
      return { text: '', ok: false, reason: 'helper missing' };
    }
    const random = randomBytes(6).toString('hex');
    const extension = extname(filename).toLowerCase() || '.jpg';
    const picture = join(tmpdir(), `kh-ocr-${now()}-${random}${extension}`);
    try {
      await writeFile(picture, bytes, { mode: 0o600, flag: 'wx' });
      const askedFast = fastOnly;
      const { output, complaint, failed } = await run(
        path,
        [...(askedFast ? ['--fast'] : []), picture],
        time,
      );
      const fellBack = complaint.includes('accurate unavailable');
      if (fellBack && !fastOnly) {
        fastOnly = true;
        const [words] = complaint.split('\n');
        log(
          'ocr',
          `the accurate text model is unavailable on this Mac, so this session reads with the fast model — ${words}`,
        );
      }
      return failed === null
        ? { text: output.trim(), ok: true, fast: askedFast || fellBack }
        : failure(filename, failed);
    } catch (error) {
      return failure(filename, (error as Error).message);
    } finally {
      await rm(picture, { force: true }).catch(() => undefined);
    }
  }

  return { _ocrImage, _ocrImageText: async (...image) => (await _ocrImage(...image)).text, _logOcrFailure };
}

interface Reading {
  output: string;
  complaint: string;
  /** Why it came to nothing. */
  failed: string | null;
}

/** Fails when the program can't be started. */
function run(program: string, args: string[], timeout: number): Promise<Reading> {
  return new Promise((resolve, reject) => {
    const options = { timeout, killSignal: 'SIGKILL', maxBuffer: OUTPUT_MAX } as const;
    execFile(program, args, options, (error, output, errorOutput) => {
      const complaint = errorOutput.trim();
      const wasStopped = error?.killed || error?.code === 'ERR_CHILD_PROCESS_STDIO_MAXBUFFER';
      if (!error) resolve({ output, complaint, failed: null });
      else if (wasStopped) resolve({ output, complaint, failed: 'timed out' });
      else if (typeof error.code === 'string') reject(error);
      else {
        const lastWords = complaint.split('\n').at(-1)!.trim();
        resolve({ output, complaint, failed: lastWords || `exit ${error.code ?? error.signal}` });
      }
    });
  });
}
