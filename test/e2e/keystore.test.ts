import { execFileSync, spawnSync } from 'node:child_process';
import { mkdirSync, mkdtempSync, rmSync, writeFileSync } from 'node:fs';
import { tmpdir } from 'node:os';
import { join } from 'node:path';
import { onTestFinished, test } from 'vitest';
import { launch } from './app';
import { isLive, localRelay, phoneOf } from './family';

const programs = ['dbus-daemon', 'dbus-send', 'gnome-keyring-daemon', 'secret-tool'];
const hasKeyring = programs.every((program) => spawnSync('which', [program]).status === 0);

/** A keyring on a bus of its own; nobody is there to type its password. */
function startKeyring() {
  const home = mkdtempSync(join(tmpdir(), 'kh-ring-'));
  const own = { HOME: home, XDG_RUNTIME_DIR: home, XDG_DATA_HOME: home, DISPLAY: '', WAYLAND_DISPLAY: '' };
  const run = (program: string, args: string[], more = {}, input = '') =>
    execFileSync(program, args, {
      env: { ...process.env, ...own, ...more },
      input,
      encoding: 'utf8',
      stdio: ['pipe', 'pipe', 'ignore'],
    });
  // The bus would begin this service of the desktop by itself, which then holds a folder in `home`.
  const services = join(home, 'dbus-1/services');
  mkdirSync(services, { recursive: true });
  writeFileSync(
    join(services, 'documents.service'),
    '[D-BUS Service]\nName=org.freedesktop.portal.Documents\nExec=/bin/false\n',
  );
  const started = run('dbus-daemon', ['--session', '--fork', '--print-address=1', '--print-pid=1']);
  const [address, pid] = started.split('\n') as [string, string];
  onTestFinished(() => {
    process.kill(Number(pid));
    rmSync(home, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 });
  });
  const bus = { DBUS_SESSION_BUS_ADDRESS: address };
  const service = '/org/freedesktop/secrets';
  const lock = ['--session', '--print-reply', '--dest=org.freedesktop.secrets', service];
  return {
    env: { ...own, ...bus },
    unlock: () => run('gnome-keyring-daemon', ['--replace', '--unlock', '--components=secrets'], bus, 'pw'),
    lock: () =>
      run(
        'dbus-send',
        [...lock, 'org.freedesktop.Secret.Service.Lock', `array:objpath:${service}/collection/login`],
        bus,
      ),
  };
}

test.skipIf(!hasKeyring)(
  'a family whose keyring is locked, or not there, hears so and gets back in step by one button',
  async () => {
    const relay = await localRelay();
    const keyring = startKeyring();
    const userData = mkdtempSync(join(tmpdir(), 'kh-app-'));
    onTestFinished(() => rmSync(userData, { recursive: true, force: true, maxRetries: 20, retryDelay: 100 }));
    keyring.unlock();
    const data = { config: { setupComplete: true }, family: [{ id: 'k1', name: 'Mia', dob: '2019-04-02' }] };
    const app = await launch({ userData, relay, data, env: keyring.env });
    await isLive(app);
    const phone = await phoneOf(app, relay);

    keyring.lock();
    await app.restart();
    await app.page.getByText('finish pairing').click();
    await app.page.getByText('keychain stayed locked').waitFor();
    keyring.unlock();
    await app.page.getByText('Ask me again').click();
    await isLive(app);
    await app.page.getByText('Synced ✓').first().waitFor();
    await app.close();

    const elsewhere = await launch({
      userData,
      relay,
      env: { DBUS_SESSION_BUS_ADDRESS: '', XDG_RUNTIME_DIR: '' },
    });
    const { page } = elsewhere;
    await page.getByText('finish pairing').click();
    await page.getByText('has no keychain').waitFor();
    await page.getByText('Link it up again').click();
    await page.getByRole('dialog').getByRole('button', { name: 'Enter a code' }).click();
    await page.getByLabel('Paste the pairing code').first().fill(phone.pairingCode());
    await page.getByText('Join this family').click();
    await isLive(elsewhere);
  },
);
