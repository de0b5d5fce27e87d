// The project's commands. Each does its own set-up on a bare machine, so nothing but Node is used until the
// packages are there.
import { spawn, spawnSync } from 'node:child_process';
import { existsSync, readFileSync, writeFileSync } from 'node:fs';
import { dirname, join } from 'node:path';
import { fileURLToPath, pathToFileURL } from 'node:url';

const root = join(dirname(fileURLToPath(import.meta.url)), '..');
const [command = '', ...rest] = process.argv.slice(2);

/** The window, its signs, folder dialogs, the keystore's door, and what opens a file or an address. */
const DEBIAN = ['chromium', 'fonts-noto-color-emoji', 'zenity', 'libsecret-tools', 'xdg-utils'];

const commands = {
  async start() {
    needDisplay();
    await needBrowser();
    await built();
    return run(process.execPath, ['dist/main.js', ...rest]);
  },
  async demo() {
    // The phone has no window here.
    if (rest[0] !== 'photo') {
      needDisplay();
      await needBrowser();
    }
    await built();
    return run(process.execPath, [await tool('tools/demo'), ...rest]);
  },
  async dev() {
    needDisplay();
    await needBrowser();
    return develop();
  },
  async build() {
    await built();
    return 0;
  },
  async package() {
    await built();
    return run(process.execPath, [await tool('tools/package')]);
  },
  async release() {
    return run(process.execPath, [await tool('tools/release'), ...rest]);
  },
  async exports() {
    return run(process.execPath, [await tool('tools/sample-exports-run'), ...rest]);
  },
  async test() {
    await needBrowser();
    const bin = (name) => join('node_modules', '.bin', process.platform === 'win32' ? `${name}.cmd` : name);
    const steps = [
      ['formatting', bin('oxfmt'), ['--check', 'src', 'test', 'tools', 'vitest.config.ts']],
      ['lint', bin('oxlint'), ['--type-aware', 'src', 'test', 'tools']],
      ['types', process.execPath, ['tools/types.mjs']],
      ['tests', bin('vitest'), ['run', ...rest]],
    ];
    for (const [what, file, args] of steps) {
      console.log(`\n${String(what)}`);
      const code = await run(file, args);
      if (code !== 0) return code;
    }
    return 0;
  },
  async bench() {
    await needBrowser();
    await built();
    return run(process.execPath, ['tools/bench.mjs', ...rest]);
  },
};

if (!Object.hasOwn(commands, command)) {
  console.error(`Say what to run: ${Object.keys(commands).join(', ')}.`);
  process.exit(2);
}
process.chdir(root);
needPackages();
process.exitCode = await commands[command]();

/** Installs the packages when they are missing or belong to another lock file. */
function needPackages() {
  const mark = join(root, 'node_modules', '.kinhaven-lock');
  const lock = readFileSync(join(root, 'package-lock.json'), 'utf8');
  if (existsSync(mark) && readFileSync(mark, 'utf8') === lock) return;
  console.log('Installing the packages that the project is built with (npm ci) …');
  const npm = process.platform === 'win32' ? 'npm.cmd' : 'npm';
  const done = spawnSync(npm, ['ci', '--no-audit', '--no-fund'], {
    cwd: root,
    stdio: ['ignore', 'inherit', 'inherit'],
    shell: process.platform === 'win32',
  });
  if (done.status !== 0) fail('The packages could not be installed; npm says why above.');
  writeFileSync(mark, lock);
}

/** The window is a Chromium browser's. Debian gets one installed; elsewhere one sentence says what to install. */
async function needBrowser() {
  const { findBrowser } = await import(pathToFileURL(await tool('src/shell/browser/find')).href);
  if (findBrowser()) return;
  const missing =
    'Kinhaven opens its window with an installed browser: install Chromium, Google Chrome or Microsoft Edge.';
  const isThere = (name) => !spawnSync(name, ['--version']).error;
  if (process.platform !== 'linux' || !isThere('apt-get')) fail(missing);
  const sudo = process.getuid?.() === 0 ? [] : isThere('sudo') ? ['sudo'] : fail(missing);
  console.log(
    `Installing the browser that draws the window, and what its dialogs need (${DEBIAN.join(', ')}) …`,
  );
  for (const args of [
    ['update', '-q'],
    ['install', '-y', '-q', '--no-install-recommends', ...DEBIAN],
  ]) {
    const [file, ...before] = [...sudo, 'apt-get'];
    const done = spawnSync(file, [...before, ...args], {
      stdio: ['ignore', 'ignore', 'inherit'],
      env: { ...process.env, DEBIAN_FRONTEND: 'noninteractive' },
    });
    if (done.status !== 0 && args[0] === 'install') fail(missing);
  }
}

function needDisplay() {
  const { DISPLAY, WAYLAND_DISPLAY, KINHAVEN_HEADLESS } = process.env;
  if (process.platform !== 'linux' || DISPLAY || WAYLAND_DISPLAY || KINHAVEN_HEADLESS) return;
  fail('There is no display to open a window on. Set KINHAVEN_HEADLESS=1 to run the app without one.');
}

async function built() {
  const { build } = await import('./build.mjs');
  await build();
}

async function tool(name) {
  const { buildTool } = await import('./build.mjs');
  return buildTool(name);
}

/** Runs the app and starts it again after each change of its source. */
async function develop() {
  const { watch } = await import('./build.mjs');
  let app = null;
  let pending = null;
  const restart = () => {
    clearTimeout(pending);
    pending = setTimeout(() => {
      const start = () => {
        app = spawn(process.execPath, ['dist/main.js', ...rest], {
          cwd: root,
          stdio: 'inherit',
          env: { ...process.env, KINHAVEN_DEV: '1' },
        });
      };
      if (!app || app.exitCode !== null || app.signalCode !== null) return start();
      app.once('exit', start);
      app.kill('SIGTERM');
    }, 150);
  };
  await watch(restart);
  return new Promise(() => undefined);
}

function run(file, args) {
  return new Promise((done) => {
    const child = spawn(file, args, { cwd: root, stdio: 'inherit', shell: file.endsWith('.cmd') });
    for (const signal of ['SIGINT', 'SIGTERM']) process.on(signal, () => child.kill(signal));
    // Whoever ends npm itself means what it started too.
    const starter = process.ppid;
    setInterval(() => process.ppid !== starter && child.kill('SIGTERM'), 1000).unref();
    child.on('error', (error) => fail(error.message));
    child.on('exit', (code) => done(code ?? 1));
  });
}

function fail(sentence) {
  console.error(sentence);
  process.exit(1);
}
