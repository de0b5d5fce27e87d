// The system's keystore, reached through the program that the system has for it. That runs in a child process with a
// time limit, because a call that waits for a locked keyring may wait for ever. Values travel over standard input and
// output only: a command line can be read by every program of the computer.

import { execFile } from 'node:child_process';
import { existsSync, mkdirSync, readFileSync, renameSync, writeFileSync } from 'node:fs';
import { join } from 'node:path';
import { QuestionClosed, type Shell } from './index';
import { endWithApp } from './run';

export type Keystore = Shell['keystore'];

export interface Command {
  file: string;
  args: string[];
  input?: string;
  /** Milliseconds until the program is killed. */
  limit: number;
}
export interface Outcome {
  /** Null when the program was killed. */
  code: number | null;
  stdout: string;
  stderr: string;
}
/** Runs a program to its end; rejects when there is no such program. */
export type Run = (command: Command) => Promise<Outcome>;

export interface KeystoreOptions {
  userDataDir: string;
  platform?: NodeJS.Platform;
  env?: Readonly<Record<string, string | undefined>>;
  run?: Run;
}

const APPLICATION = 'kinhaven';
const QUICK = 15_000;
/** Long enough for a parent to find and type the password of a keyring. */
const WITH_QUESTION = 120_000;

/**
 * `available` answers false only where the system has no keystore at all. `get` answers null only when the keystore
 * surely has no such entry, and rejects while it can't tell: locked, busy, or not answering.
 */
export function createKeystore({
  userDataDir,
  platform = process.platform,
  env = process.env,
  run = runProgram,
}: KeystoreOptions): Keystore {
  if (platform === 'darwin') return keychain(run);
  if (platform === 'win32') return dataProtection(run, join(userDataDir, 'keystore'));
  return secretService(run, env);
}

/** Linux: whichever keyring answers on the session bus, through `secret-tool`. */
function secretService(run: Run, env: Readonly<Record<string, string | undefined>>): Keystore {
  let isRefused = false;
  const entry = (name: string) => ['application', APPLICATION, 'name', name];

  /** Never opens a question: it lists what is there, and the secret only when the keyring is unlocked. */
  const search = (name: string) =>
    run({ file: 'secret-tool', args: ['search', ...entry(name)], limit: QUICK });

  /** For commands on which the keyring may ask for its password. */
  async function withQuestion(args: string[], input?: string): Promise<Outcome> {
    if (isRefused) throw new QuestionClosed('The keyring is locked.');
    const outcome = await run({ file: 'secret-tool', args, input, limit: WITH_QUESTION });
    if (outcome.code === 0) return outcome;
    isRefused = true;
    throw new QuestionClosed(sentence('The keyring stayed locked', outcome));
  }

  return {
    async available() {
      const bus = env.DBUS_SESSION_BUS_ADDRESS || existsSync(join(env.XDG_RUNTIME_DIR ?? '', 'bus'));
      if (!bus) return false;
      try {
        return !/not provided by any/.test((await search('')).stderr);
      } catch (error) {
        if ((error as NodeJS.ErrnoException).code === 'ENOENT') return false;
        throw error;
      }
    },
    async get(name, asking) {
      const found = await search(name);
      if (found.code !== 0) throw failure('The keyring did not answer', found);
      if (!found.stdout.trim()) return null;
      const secret = /^secret = (.*)$/m.exec(found.stdout)?.[1];
      if (secret !== undefined) return secret;
      asking?.();
      return (await withQuestion(['lookup', ...entry(name)])).stdout;
    },
    async set(name, value) {
      await withQuestion(['store', '--label=Kinhaven', ...entry(name)], value);
    },
    askAgain: () => void (isRefused = false),
  };
}

/** What `security` ends with when there is no such entry, and when the parent closed its question. */
const NOT_FOUND = 44;
const CANCELED = 128;

/** macOS: the login keychain, through `security`. */
function keychain(run: Run): Keystore {
  let isRefused = false;
  async function security(args: string[], input?: string): Promise<Outcome> {
    if (isRefused) throw new QuestionClosed('The keychain is locked.');
    const outcome = await run({ file: '/usr/bin/security', args, input, limit: WITH_QUESTION });
    isRefused = outcome.code === CANCELED || outcome.code === null;
    if (isRefused) throw new QuestionClosed(sentence('The keychain stayed locked', outcome));
    return outcome;
  }

  return {
    available: () => Promise.resolve(true),
    async get(name) {
      const found = await security(['find-generic-password', '-s', APPLICATION, '-a', name, '-w']);
      if (found.code === NOT_FOUND) return null;
      if (found.code !== 0) throw failure('The keychain did not answer', found);
      return found.stdout.trimEnd();
    },
    async set(name, value) {
      if (/["\\\s]/.test(name + value)) throw new TypeError('The keychain takes one plain word.');
      // The program reads its commands from standard input and ends well whatever became of them.
      const input = `add-generic-password -U -s ${APPLICATION} -a "${name}" -w "${value}"\n`;
      const kept = await security(['-i'], input);
      if (kept.code !== 0 || kept.stderr.trim()) throw failure('The keychain did not take the key', kept);
    },
    askAgain: () => void (isRefused = false),
  };
}

/** Exit code of the script below when what it was given can never be opened again by this account. */
const UNREADABLE = 44;

/** Windows: one file an entry, which only this account on this computer can open. */
function dataProtection(run: Run, folder: string): Keystore {
  const fileOf = (name: string) => join(folder, `${name.replace(/[^A-Za-z0-9-]/g, '_')}.dpapi`);
  const protect = (method: 'Protect' | 'Unprotect', input: string) =>
    run({
      file: 'powershell.exe',
      args: ['-NoProfile', '-NonInteractive', '-Command', protectionScript(method)],
      input,
      limit: QUICK * 2,
    });

  return {
    available: () => Promise.resolve(true),
    async get(name) {
      if (!existsSync(fileOf(name))) return null;
      const opened = await protect('Unprotect', readFileSync(fileOf(name), 'utf8'));
      if (opened.code === UNREADABLE) return null;
      if (opened.code !== 0) throw failure('Windows did not open the key', opened);
      return Buffer.from(opened.stdout, 'base64').toString('utf8');
    },
    async set(name, value) {
      const sealed = await protect('Protect', Buffer.from(value).toString('base64'));
      if (sealed.code !== 0 || !sealed.stdout) throw failure('Windows did not seal the key', sealed);
      mkdirSync(folder, { recursive: true });
      const twin = `${fileOf(name)}.tmp-${process.pid}`;
      writeFileSync(twin, sealed.stdout, { flush: true });
      renameSync(twin, fileOf(name));
    },
    // Whoever is logged in can open it.
    askAgain: () => undefined,
  };
}

/** Base64 in, base64 out. The two codes say "wrong key" and "damaged"; every other failure may pass. */
function protectionScript(method: 'Protect' | 'Unprotect'): string {
  return [
    `$ErrorActionPreference = 'Stop'`,
    `Add-Type -AssemblyName System.Security`,
    `$bytes = [Convert]::FromBase64String([Console]::In.ReadToEnd())`,
    `try { $made = [Security.Cryptography.ProtectedData]::${method}($bytes, $null, 'CurrentUser') }`,
    `catch { if (-2146893813, -2147024883 -contains $_.Exception.InnerException.HResult) { exit ${UNREADABLE} }; throw }`,
    `[Console]::Out.Write([Convert]::ToBase64String($made))`,
  ].join('; ');
}

function failure(what: string, outcome: Outcome): Error {
  return new Error(sentence(what, outcome));
}

/** With what the program said: it never repeats the secret that it was handed. */
function sentence(what: string, { code, stderr }: Outcome): string {
  return `${what} (${stderr.trim() || (code === null ? 'no answer in time' : `code ${code}`)}).`;
}

function runProgram({ file, args, input, limit }: Command): Promise<Outcome> {
  return new Promise((resolve, reject) => {
    const env = { ...process.env, LC_ALL: 'C' };
    const how = { env, windowsHide: true, timeout: limit, killSignal: 'SIGKILL' } as const;
    const child = execFile(file, args, how, (error, stdout, stderr) => {
      if (typeof error?.code === 'string') reject(error);
      else resolve({ code: error ? (error.code ?? null) : 0, stdout, stderr });
    });
    endWithApp(child);
    // A program that ended without reading says why on its own.
    child.stdin!.on('error', () => undefined).end(input);
  });
}
