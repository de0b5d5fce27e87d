// What macOS' own programs can do for the archive: turn the photos of iPhones into JPEGs and take stills from videos.
// Other systems have no such programs.

import { spawn } from 'node:child_process';
import { mkdtempSync, readdirSync, readFileSync, rmSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';

/** Runs a program to its end and drops what it prints. Rejects when it fails or takes longer than `timeout` ms. */
export type Run = (program: string, args: string[], timeout: number) => Promise<void>;

export function runProgram(program: string, args: string[], timeout: number): Promise<void> {
  return new Promise((resolve, reject) => {
    const child = spawn(program, args, { stdio: 'ignore', timeout });
    child.once('error', reject);
    child.once('exit', (code) =>
      code === 0 ? resolve() : reject(new Error(`${program} failed (${code}).`)),
    );
  });
}

/** The photo as a JPEG; null when that can't be done. */
export function heicToJpeg(photo: string, run: Run): Promise<Buffer | null> {
  return inTempFolder('kh-heic-', async (folder) => {
    const jpeg = join(folder, 'photo.jpg');
    await run('sips', ['-s', 'format', 'jpeg', photo, '--out', jpeg], 120_000);
    return readFileSync(jpeg);
  });
}

/** A PNG still of a video, 640 pixels long; null when none can be made. */
export function videoStill(video: string, run: Run): Promise<Buffer | null> {
  return inTempFolder('kh-ql-', async (folder) => {
    await run('qlmanage', ['-t', '-s', '640', '-o', folder, video], 15_000);
    const still = readdirSync(folder).find((name) => /\.png$/i.test(name));
    return still ? readFileSync(join(folder, still)) : null;
  });
}

async function inTempFolder(
  name: string,
  make: (folder: string) => Promise<Buffer | null>,
): Promise<Buffer | null> {
  let folder = '';
  try {
    folder = mkdtempSync(join(tmpdir(), name));
    return await make(folder);
  } catch {
    return null;
  } finally {
    if (folder) rmSync(folder, { recursive: true, force: true });
  }
}
