// Lays out the app as a family installs it: its own runtime, the packages it needs, and a launcher. What it looks like
// inside is `src/host/updater/installation.ts`'s to say.
import { spawn } from 'node:child_process';
import { once } from 'node:events';
import { createWriteStream, existsSync, readFileSync } from 'node:fs';
import { chmod, copyFile, cp, mkdir, readdir, readFile, writeFile } from 'node:fs/promises';
import { dirname, join } from 'node:path';
import { pipeline } from 'node:stream/promises';
import { createGzip } from 'node:zlib';
import { defaultSettings } from '../src/shared/settings';
import { rootInArchive, runtimeName, tarProgram } from '../src/host/updater/installation';

const { platform } = process;

export const ownVersion = (): string =>
  (JSON.parse(readFileSync('package.json', 'utf8')) as { version: string }).version;

/** Lays the built app out in `folder`, and answers the file that starts it. */
export async function layOut(folder: string, version = ownVersion()): Promise<string> {
  const installed = join(folder, rootInArchive(platform));
  const home = join(installed, 'versions', version);
  await mkdir(join(home, 'node_modules'), { recursive: true });
  const built = (await readdir('dist')).filter((name) => /^(renderer|assets|.*\.js)$/.test(name));
  await Promise.all([
    copyRuntime(home),
    ...built.map((name) => copy(join('dist', name), join(home, 'app', name))),
    ...productionPackages().map((name) => copy(name, join(home, name))),
    writeFile(
      join(home, 'package.json'),
      JSON.stringify({ name: 'kinhaven', version, private: true, type: 'module' }, null, 2),
    ),
    writeFile(join(installed, 'current'), `${version}\n`),
  ]);
  return writeLauncher(folder, version);
}

/** Packs what `layOut` made; `level` is how hard to squeeze it, up to 9. */
export async function pack(folder: string, archive: string, level = 9): Promise<void> {
  const names = await readdir(folder);
  if (platform === 'win32') {
    const args = ['-a', '-c', '-f', archive, '-C', folder, ...names];
    return ended(spawn(tarProgram(platform), args, { stdio: 'inherit' }));
  }
  // Whoever unpacks it owns it, not somebody with the number of the account that built it.
  const owner = platform === 'linux' ? ['--owner=0', '--group=0'] : [];
  const tar = spawn('tar', ['-c', ...owner, '-C', folder, ...names], {
    stdio: ['ignore', 'pipe', 'inherit'],
  });
  await Promise.all([ended(tar), pipeline(tar.stdout, createGzip({ level }), createWriteStream(archive))]);
}

export function archiveName(): string {
  const ending = platform === 'win32' ? 'zip' : 'tar.gz';
  return `Kinhaven-${ownVersion()}-${platform}-${process.arch}.${ending}`;
}

async function ended(child: ReturnType<typeof spawn>): Promise<void> {
  const [code] = (await once(child, 'exit')) as [number | null];
  if (code !== 0) throw new Error(`${child.spawnfile} failed (${code}).`);
}

/** The packages of the lock file that the app itself needs, as far as they are made for this computer. */
function productionPackages(): string[] {
  const { packages } = JSON.parse(readFileSync('package-lock.json', 'utf8')) as {
    packages: Record<string, { dev?: boolean }>;
  };
  return Object.keys(packages).filter(
    (name) => /^node_modules\/(@[^/]+\/)?[^/]+$/.test(name) && !packages[name]!.dev && existsSync(name),
  );
}

async function copy(from: string, to: string): Promise<void> {
  await cp(from, to, {
    recursive: true,
    filter: (path) => !/\.(map|d\.[cm]?ts)$/.test(path),
  });
}

async function copyRuntime(home: string): Promise<void> {
  if ((process.config.variables as { node_shared?: unknown }).node_shared === true)
    throw new Error('This Node needs libraries of this computer. Package with one from nodejs.org.');
  const runtime = join(home, runtimeName(platform));
  if (platform === 'win32') await writeFile(runtime, withoutConsole(await readFile(process.execPath)));
  else await copyFile(process.execPath, runtime);
  await chmod(runtime, 0o755);
  const bin = dirname(process.execPath);
  const licence = [bin, join(bin, '..'), join(bin, '..', 'share', 'doc', 'nodejs')]
    .map((place) => join(place, 'LICENSE'))
    .find(existsSync);
  if (licence) await copyFile(licence, join(home, 'LICENSE-node'));
}

/** Windows opens a black window beside every program that is marked as made for one. */
function withoutConsole(program: Buffer): Buffer {
  const SUBSYSTEM = 0x5c;
  const GRAPHICAL = 2;
  program.writeUInt16LE(GRAPHICAL, program.readUInt32LE(0x3c) + SUBSYSTEM);
  return program;
}

async function writeLauncher(folder: string, version: string): Promise<string> {
  if (platform === 'win32') {
    const launcher = join(folder, 'Kinhaven', 'Kinhaven.cmd');
    const start = '"%~dp0versions\\%version%\\node.exe" "%~dp0versions\\%version%\\app\\main.js"';
    const lines = ['@echo off', 'set /p version=<"%~dp0current"', `start "" ${start} %*`, ''];
    await writeFile(launcher, lines.join('\r\n'));
    return launcher;
  }
  const isBundle = platform === 'darwin';
  const contents = join(folder, 'Kinhaven.app', 'Contents');
  const launcher = isBundle ? join(contents, 'MacOS', 'Kinhaven') : join(folder, 'Kinhaven', 'kinhaven');
  await mkdir(dirname(launcher), { recursive: true });
  await writeFile(
    launcher,
    `#!/bin/sh
here=$(dirname "$(readlink -f "$0")")${isBundle ? '/../Resources' : ''}
read -r version < "$here/current"
exec "$here/versions/$version/node" "$here/versions/$version/app/main.js" "$@"
`,
    { mode: 0o755 },
  );
  if (isBundle) await writeFile(join(contents, 'Info.plist'), bundleFacts(version));
  return launcher;
}

function bundleFacts(version: string): string {
  const facts = {
    CFBundleName: 'Kinhaven',
    CFBundleExecutable: 'Kinhaven',
    CFBundleIdentifier: defaultSettings.applicationId,
    CFBundlePackageType: 'APPL',
    CFBundleShortVersionString: version,
  };
  const lines = Object.entries(facts).map(([key, value]) => `<key>${key}</key><string>${value}</string>`);
  return `<?xml version="1.0" encoding="UTF-8"?>\n<plist version="1.0"><dict>\n${lines.join('\n')}\n</dict></plist>\n`;
}
