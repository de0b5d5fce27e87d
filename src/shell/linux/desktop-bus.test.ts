import { spawn, spawnSync } from 'node:child_process';
import { once } from 'node:events';
import { join } from 'node:path';
import { expect, onTestFinished, test, vi } from 'vitest';
import { connectBus, sessionBus } from './bus';
import { createNotices } from './notices';
import { createStatusItem } from './status-item';

const hasBus = ['dbus-daemon', 'dbus-send'].every((name) => spawnSync('which', [name]).status === 0);
const icon = join(import.meta.dirname, '../../../assets/icon.png');
const BUS = 'org.freedesktop.DBus';
const WATCHER = 'org.kde.StatusNotifierWatcher';
const NOTICES = 'org.freedesktop.Notifications';

/** A real bus with nothing on it, and the test in the place of the desktop. */
async function desktop() {
  const daemon = spawn('dbus-daemon', ['--session', '--nofork', '--print-address']);
  onTestFinished(() => void daemon.kill());
  const [line] = (await once(daemon.stdout, 'data')) as [Buffer];
  const address = line.toString().trim();
  const connect = () => connectBus(sessionBus({ DBUS_SESSION_BUS_ADDRESS: address }));
  const bus = await connect();
  const own = (name: string) => bus.call(BUS, '/org/freedesktop/DBus', `${BUS}.RequestName`, 'su', name, 0);
  const signal = (...args: string[]) =>
    spawnSync('dbus-send', [`--bus=${address}`, '--type=signal', ...args]).status;
  return { bus, connect, own, signal };
}

test.skipIf(!hasBus)(
  'the tray shows the icon with its menu, also when it comes up after the app',
  async () => {
    const { bus, connect, own } = await desktop();
    const done: string[] = [];
    await createStatusItem(
      {
        icon,
        tooltip: 'Kinhaven',
        menu: [
          { label: 'Open Kinhaven', run: () => done.push('open') },
          'separator',
          { label: 'Quit', run: () => done.push('quit') },
        ],
        onDoubleClick: () => done.push('double'),
      },
      connect,
    );
    const registered = vi.fn<(name: string) => void>();
    bus.serve('/StatusNotifierWatcher', WATCHER, {
      methods: { RegisterStatusNotifierItem: { run: registered } },
      properties: () => ({}),
    });
    await own(WATCHER);
    await expect.poll(() => registered.mock.calls.length).toBe(1);

    const [name] = registered.mock.calls[0]!;
    const item = '/StatusNotifierItem';
    const read = (property: string) =>
      bus.call(name, item, `${BUS}.Properties.Get`, 'ss', 'org.kde.StatusNotifierItem', property);
    const [menuPath] = (await read('Menu')) as [string];
    const [[small]] = (await read('IconPixmap')) as [[number, number, number[]][]];
    // In the middle lies the golden dot.
    const [alpha, red, green, blue] = small![2].slice(4 * (8 * 16 + 8)) as [number, number, number, number];
    expect([small![0], alpha, red > green && green > blue]).toEqual([16, 255, true]);

    const menu = 'com.canonical.dbusmenu';
    expect(await bus.call(name, menuPath, `${menu}.GetLayout`, 'iias', 0, -1, [])).toEqual([
      1,
      [
        0,
        { 'children-display': 'submenu' },
        [
          [1, { label: 'Open Kinhaven' }, []],
          [2, { type: 'separator' }, []],
          [3, { label: 'Quit' }, []],
        ],
      ],
    ]);
    for (const id of [1, 2, 3, 9])
      await bus.call(name, menuPath, `${menu}.Event`, 'isvu', id, 'clicked', ['s', ''], 0);
    await bus.call(name, item, 'org.kde.StatusNotifierItem.Activate', 'ii', 5, 5);
    expect(done).toEqual(['open', 'quit', 'double']);
  },
);

test.skipIf(!hasBus)('a click on a notice is heard, and its words are no markup', async () => {
  const { bus, connect, own, signal } = await desktop();
  const connection = connect();
  const notify = createNotices(() => connection, icon);
  const clicked = vi.fn<() => void>();
  const notice = { title: 'Mia', body: 'Dad & Mum <3', onClick: clicked };
  await expect(notify(notice)).rejects.toThrow(NOTICES);

  const shown: unknown[][] = [];
  bus.serve('/org/freedesktop/Notifications', NOTICES, {
    methods: {
      GetCapabilities: { answers: 'as', run: () => [['actions', 'body-markup']] },
      Notify: { answers: 'u', run: (...values: unknown[]) => [shown.push(values)] },
    },
    properties: () => ({}),
  });
  await own(NOTICES);
  await notify(notice);
  expect(shown[0]!.slice(3, 6)).toEqual(['Mia', 'Dad &#38; Mum &#60;3', ['default', 'Open']]);
  for (const id of [7, 1])
    signal('/org/freedesktop/Notifications', `${NOTICES}.ActionInvoked`, `uint32:${id}`, 'string:default');
  await expect.poll(() => clicked.mock.calls.length).toBe(1);
});
